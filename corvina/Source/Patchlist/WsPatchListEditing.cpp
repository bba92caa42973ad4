// Adding and deleting patches and sets.
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"

namespace {

constexpr int programChanges = 128;

}  // namespace

// ---- Adding --------------------------------------------------------------------------------------------------------

void WsPatchListController::addPatch(QObject*)
{
    const auto patch = WsPatch::patchWithNameAndDocument({}, m_document);
    {
        const UndoRegistrationDisabled disabled(m_document->undoManager());
        const int number = m_document->concert()->patchCount();
        patch->setPatchChangeNumber(std::min(number, programChanges - 1));
        patch->setHasProgramChange(number < programChanges);
    }
    addNodes({patch}, {placeOfNewPatch()}, tr("Create New Patch"));
    m_outlineView->setFocus();
    m_outlineView->edit(m_model.indexOf(variantOf(patch)));
}

void WsPatchListController::addSet(QObject*)
{
    const auto& concert = m_document->concert();
    const auto set = make<WsSet>(m_document);
    {
        const UndoRegistrationDisabled disabled(m_document->undoManager());
        set->setUniqueUntitledNameInFolder(*concert, tr("Untitled Set"), tr("Untitled Set %1"));
    }
    set->setExpanded(true);
    addNodes({set}, {{concert, concertInsertIndex()}}, tr("Create New Set"));
}

WsPatchListController::Place WsPatchListController::placeOfNewPatch() const
{
    const auto selected = selectedNodes();
    auto anchor = selected.isEmpty() ? m_document->concert() : selected.first();
    if (const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(anchor))
        return {folder, folder->numberOfChildren()};
    const auto folder = anchor->parent();
    for (const auto& node : selected.sliced(1)) {
        if (node->parent() != folder)
            break;
        anchor = node;
    }
    return {folder, folder->indexOfChild(*anchor) + 1};
}

qsizetype WsPatchListController::concertInsertIndex() const
{
    const auto& concert = m_document->concert();
    auto node = selectedNodes().value(0);
    if (node && node->isPatch())
        node = node->parent();
    return node && node->isSet() ? concert->indexOfChild(*node) : concert->numberOfChildren();
}

void WsPatchListController::addNodes(const WsNodes& nodes, const Places& places, const QString& undoName)
{
    for (qsizetype i = 0; i < nodes.size(); ++i)
        places[i].folder->insertChildAtIndex(nodes[i], places[i].index);
    reload();
    selectItemsByExtendingSelection(nodes, false);
    auto& undo = *m_document->undoManager();
    undo.registerUndo(this, [=](auto& list) { list.removeNodes(nodes, undoName); });
    undo.setActionName(undoName);
}

// ---- Deleting ------------------------------------------------------------------------------------------------------

void WsPatchListController::delete_(QObject*)
{
    if (!isTheConcertSelected())
        deleteNodes(WsAbstractNode::minimumNodeCoverFromNodesInArray(selectedNodes()), tr("Delete"));
}

void WsPatchListController::deleteNodes(const WsNodes& nodes, const QString& undoName)
{
    if (nodes.isEmpty())
        return;
    const int row = m_outlineView->shownRowOf(m_model.indexOf(variantOf(nodes.first())));
    {
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        removeNodesDeleteChannels(nodes, true, undoName);
    }
    reload();
    selectRow(row);
}

// Takes back what was added.
void WsPatchListController::removeNodes(const WsNodes& nodes, const QString& undoName)
{
    const int row = m_outlineView->shownRowOf(m_model.indexOf(variantOf(nodes.first())));
    selectRow(row - 1);
    removeNodesDeleteChannels(nodes, false, undoName);
    reload();
}

void WsPatchListController::removeNodesDeleteChannels(
    WsNodes nodes, bool deleteChannels, const QString& undoName)
{
    Places places;
    for (const auto& node : nodes)
        places.append({node->parent(), node->parent()->indexOfChild(*node)});
    for (const auto& node : nodes) {
        const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(node);
        if (folder && folder->numberOfChildren())
            removeNodesDeleteChannels(folder->children(), deleteChannels, undoName);
        node->parent()->removeChildDeleteChannels(node, deleteChannels);
    }
    auto& undo = *m_document->undoManager();
    undo.registerUndo(this, [=](auto& list) { list.addNodes(nodes, places, undoName); });
    undo.setActionName(undoName);
}

// The last one when the list is shorter.
void WsPatchListController::selectRow(int row)
{
    if (const auto node = objectIn<WsAbstractNode>(m_model.object(m_outlineView->indexOfShownRow(row))))
        selectItemsByExtendingSelection({node}, false);
}
