#include "corvina/Source/Patchlist/WsPatchListController.h"

#include <QAction>
#include <QScopedValueRollback>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Views/WsOutlineViewAdditions.h"

QString WsPatchListController::titleOf(const WsAbstractNode& node)
{
    if (!node.isPatch() || !node.name().isEmpty())
        return node.name();
    const auto channelName = node.engineNode()->channelName();
    return channelName.isEmpty() ? tr("Untitled Patch") : channelName;
}

WsPatchListController::WsPatchListController(
    WsDocument* document, WsPatchListOutlineView& outlineView, QObject* parent)
    : QObject(parent), m_document(document), m_outlineView(&outlineView)
{
    m_model.columns = {{tr("Name"), "name"}};
    m_model.children = [this](const QVariant& object) {
        if (const auto folder = objectIn<WsAbstractFolder>(object))
            return listOf(folder->children());
        return m_document && m_document->concert() ? QVariantList {variantOf(m_document->concert())} : QVariantList();
    };
    m_model.isLeaf = [](const QVariant& object) {
        const auto node = objectIn<WsAbstractNode>(object);
        return node->isPatch() || node->disabled();
    };
    m_model.dataFor = [](const QVariant& object, int, int role) {
        const bool isTitle = role == Qt::DisplayRole || role == Qt::ToolTipRole;
        return isTitle ? QVariant(titleOf(*objectIn<WsAbstractNode>(object))) : QVariant();
    };
    m_model.flagsFor = [](const QVariant& object, int) {
        const auto node = objectIn<WsAbstractNode>(object);
        const bool canBeNamed = !node->isConcert() && !node->disabled();
        return Qt::ItemIsEnabled | Qt::ItemIsSelectable | (canBeNamed ? Qt::ItemIsEditable : Qt::NoItemFlags);
    };
    outlineView.setModel(&m_model);
    reload();
    const auto current = document->currentNode();
    selectItemsByExtendingSelection({current ? current : document->concert()}, false);
    observe();
}

void WsPatchListController::observe()
{
    auto& center = NotificationCenter::defaultCenter();
    const auto hear = [&](NotificationName<> name, void (WsPatchListController::*handler)()) {
        m_observations.push_back(center.addObserver(
            name, m_document->corvinaEngine(), [this, handler](const auto&) { (this->*handler)(); }));
    };
    hear(WsCorvinaEngine::currentNodeChangedNotification, &WsPatchListController::nodeChanged);
    hear(WsCorvinaEngine::nodesUpdatedNotification, &WsPatchListController::reload);
    hear(WsCorvinaEngine::nodeReconfiguredNotification, &WsPatchListController::reload);
    m_observations.push_back(
        center.addObserver(WsMainWindowController::windowModeChangedNotification, [this](const auto&) {
            reload();
            nodeChanged();
        }));
    connect(m_document, &WsDocument::closed, this, &WsPatchListController::documentDidClose);
    connect(m_outlineView->selectionModel(), &QItemSelectionModel::selectionChanged, this,
        &WsPatchListController::selectionDidChange);
    connect(m_outlineView, &QTreeView::expanded, this, &WsPatchListController::itemDidExpand);
    connect(m_outlineView, &QTreeView::collapsed, this, &WsPatchListController::itemDidCollapse);
    connect(m_outlineView, &WsPatchListOutlineView::becameFirstResponder, this,
        &WsPatchListController::postSelectionChanged);
}

void WsPatchListController::documentDidClose()
{
    m_observations.clear();
    m_nodeObservations.clear();
    m_delayed.cancelAll();
    m_document = nullptr;
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    m_model.reload();  // lets go of the nodes
}

bool WsPatchListController::isPerforming() const
{
    const auto* window = m_document->mainWindowController();
    return window && ::isPerforming(window->windowMode());
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

void WsPatchListController::reload()
{
    // While a patch is performed the list does not show; it catches up afterwards.
    if (isPerforming())
        return;
    const auto selected = selectedNodes();
    {
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        m_model.reload();
        restoreExpandedChildren();
        // The view selects a neighbour of its own choice when the current row goes.
        if (selectedNodes() != selected)
            ::selectItemsByExtendingSelection(*m_outlineView, listOf(selected), false);
    }
    m_nodeObservations.clear();
    const auto& concert = m_document->concert();
    if (!concert)
        return;
    concert->resetCurrentPatchNumbers();
    for (const auto& node : concert->allNodes()) {
        m_nodeObservations.push_back(node->observeKeys([this](const QString& key) {
            if (key == "name" || key == "disabled" || key == "imagePath")
                reloadSoon();
        }));
    }
    if (!selected.isEmpty() && selectedNodes().isEmpty())
        nodeChanged();
}

void WsPatchListController::reloadSoon()
{
    m_delayed.cancel("reload");
    m_delayed.perform("reload", 0, [this] { reload(); });
}

void WsPatchListController::restoreExpandedChildren()
{
    const auto& concert = m_document->concert();
    if (!concert)
        return;
    m_outlineView->expand(m_model.indexOf(variantOf(concert)));
    for (const auto& child : concert->children()) {
        if (child->isSet())
            m_outlineView->setExpanded(m_model.indexOf(variantOf(child)), child->expanded() && !child->disabled());
    }
}

void WsPatchListController::itemDidExpand(const QModelIndex& index)
{
    objectIn<WsAbstractNode>(m_model.object(index))->setExpanded(true);
}

void WsPatchListController::itemDidCollapse(const QModelIndex& index)
{
    const auto node = objectIn<WsAbstractNode>(m_model.object(index));
    if (node->isConcert())
        return m_outlineView->expand(index);
    node->setExpanded(false);
    // What was selected inside is so no more; the set takes its place.
    const auto selected = m_outlineView->selectionModel()->selectedRows();
    const bool hidSelection = std::ranges::any_of(selected, [&](const auto& row) { return row.parent() == index; });
    if (hidSelection && !m_isUpdatingSelection)
        selectItemsByExtendingSelection(selectedNodes() << node, false);
}

// ---- Selection -----------------------------------------------------------------------------------------------------

WsNodes WsPatchListController::selectedNodes() const
{
    WsNodes nodes;
    for (const auto& item : allSelectedItems(*m_outlineView))
        nodes.append(objectIn<WsAbstractNode>(item));
    return nodes;
}

bool WsPatchListController::isTheConcertSelected() const
{
    return m_outlineView->selectionModel()->isSelected(m_model.index(0, 0));
}

void WsPatchListController::selectItemsByExtendingSelection(const WsNodes& nodes, bool extend)
{
    if (!nodes.isEmpty())
        showItem(nodes.first());
    {
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        ::selectItemsByExtendingSelection(*m_outlineView, listOf(nodes), extend);
        if (!nodes.isEmpty()) {
            const auto row = m_model.indexOf(variantOf(nodes.first()));
            m_outlineView->selectionModel()->setCurrentIndex(row, QItemSelectionModel::NoUpdate);
            m_outlineView->scrollTo(row);
        }
    }
    selectionDidChange();
}

void WsPatchListController::showItem(const std::shared_ptr<WsAbstractNode>& node)
{
    const auto parent = node ? node->parent() : nullptr;
    if (parent && parent->isSet())
        m_outlineView->expand(m_model.indexOf(variantOf(parent)));
}

void WsPatchListController::selectionDidChange()
{
    if (!m_document || !m_document->concert())
        return;
    m_document->concert()->resetCurrentPatchNumbers();
    const auto selected = selectedNodes();
    m_document->setPatchlistHasMultipleSelection(selected.size() > 1);
    if (!m_isUpdatingSelection && !selected.isEmpty()) {
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        if (selected.first() == m_document->currentNode())
            postSelectionChanged();
        m_document->setCurrentNode(selected.first());
    }
    Commands::validateToolBars();
}

void WsPatchListController::nodeChanged()
{
    if (m_isUpdatingSelection || isPerforming())
        return;
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    const auto node = m_document->currentNode();
    if (node && node != m_document->layoutProxyNode() && !selectedNodes().contains(node))
        selectItemsByExtendingSelection({node}, false);
    postSelectionChanged();
}

void WsPatchListController::postSelectionChanged()
{
    if (m_document)
        NotificationCenter::defaultCenter().post(
            WsDocument::selectionChangedNotification, m_document, {.sender = this});
}

void WsPatchListController::selectAll(QObject*) { m_outlineView->selectAll(); }

bool WsPatchListController::validate(const QString& command, QAction&)
{
    return command != "delete_" || (!selectedNodes().isEmpty() && !isTheConcertSelected());
}
