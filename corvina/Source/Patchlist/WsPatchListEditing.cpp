// Adding, skipping, moving and deleting patches and sets.
#include <QGuiApplication>
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Commands/DeletionQuestions.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "platform/model/undo/AllOrNothing.h"
#include "platform/ui/Alert.h"

namespace {

// Edits the concert's tree of sets and patches and keeps every edit undoable in pairs. An action
// reads the selection, works out a Place (a folder and an index in it) and hands it to addNodes(),
// moveNodes() or removeNodesDeleteChannels(), which change the tree and register the opposite
// step. An action that is to restore the selection calls selectWhenUndone() before these.
// m_newPatch marks a patch whose channel is still being chosen, and as long as it is set an undo
// group stays open. m_isUpdatingSelection is set while the list reloads or passes through a
// selection that is not the final one.
constexpr int programChanges = 128;
// From this many selected patches on, newPatchFromSelection() asks first: three are combined
// without a question, four are not.
constexpr int manyPatches = 4;

// For each screen control: the settings of the first node that has any, and those that the later ones add.
Dictionary mergedControlSettings(const WsNodes& nodes)
{
    Dictionary merged;
    for (const auto& node : nodes) {
        const auto ofNode = node->engineNode()->uiPluginDataDictionary();
        for (auto entry = ofNode.begin(); entry != ofNode.end(); ++entry) {
            // Entries of another type are passed over and do not get into the result.
            const auto settings = objectIn<WsPluginHierarchicalDictionary>(entry.value());
            if (!settings)
                continue;
            // The first node's settings go in as a copy, because later nodes are added to that
            // very object. Without copy(), combining patches would change the settings of the
            // first one.
            if (const auto first = objectIn<WsPluginHierarchicalDictionary>(merged.value(entry.key())))
                first->addMaskedDictionary(*settings);
            else
                merged.insert(entry.key(), variantOf(settings->copy()));
        }
    }
    return merged;
}

// A control that overrides its parents' settings and mappings in one of the nodes also does so in the patch.
void overrideParentsAs(const WsNodes& nodes, const WsAbstractNode& patch)
{
    for (const auto& node : nodes) {
        const auto& twin = *node->engineNode();
        // Controls count if they are mapped or if they merely have settings of their own, hence
        // the union below. The override is only ever switched on here, so a node that does not
        // override cannot cancel one that does.
        const auto mapped = twin.parameterMappingMap()->nonDefaultEffectiveMappedKeys();
        for (const auto& control : mapped + twin._uiPluginDataDictIdentities())
            if (node->overrideParentMappingForIdentity(control))
                patch.engineNode()->parameterMappingMap()->setOverrideForKey(true, control);
    }
}

// Copied channels bring their mappings along. This adds what the controls do besides, such as actions: for each control
// what it does in the first node that maps it, if that is possible in the patch.
void addOtherMappings(const WsNodes& nodes, WsAbstractNode& patch)
{
    // The caller has already put the copied channels into the patch. A mapping to a channel is
    // possible if a channel with the same ID is among these, and one that names no channel is
    // possible anywhere.
    const auto channels = patch.effectiveChannels();
    const auto isPossible = [&](const WsMapping& mapping) {
        const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(&mapping);
        const auto id = ofChannel ? ofChannel->channelID() : nullptr;
        return !id || std::ranges::any_of(channels, [&](const auto& one) { return one->channelID()->isEqual(*id); });
    };
    // Holds the controls that a node has already settled. A control is entered even if none of
    // that node's mappings turn out to be possible, so later nodes do not fill in for it. A node
    // that leaves the control to its parents does not settle it.
    KeySet done;
    for (const auto& node : nodes) {
        const auto mapped = node->engineNode()->parameterMappingMap()->_dictionaryEntries().keys();
        for (const auto& control : mapped) {
            if (done.contains(control) || node->isParentMappingInForceForIdentity(control))
                continue;
            done.insert(control);
            // The size is read anew for each insertion, so the mappings go behind those that came
            // with the channels and keep their own order. If the copies brought two, the next ones
            // get the indexes 2 and 3.
            for (const auto& mapping : node->parameterMappingsForPluginIdentity(control))
                if (isPossible(*mapping))
                    patch.insertParameterMappingAtVirtualIndexForPluginIdentity(
                        mapping, patch.parameterMappingsForPluginIdentity(control).size(), control);
        }
    }
}

// Call before the node is moved into the folder. Its controls no longer drive what does not sound there.
void leaveStripsOfFormerSet(WsAbstractNode& node, const WsAbstractFolder& folder)
{
    // Climbs from the old parent until it meets a folder that also surrounds the new place. From a
    // set to the concert, the mappings to the set's channels go and the loop ends at the concert.
    // From the concert into a set, it ends at once, as the concert's channels still sound there.
    for (auto former = node.parent(); former; former = former->parent()) {
        if (former.get() == &folder || folder.isDescendantOfNode(*former))
            return;
        for (const auto& moved : node.allNodes())
            for (const auto& channel : former->channels())
                moved->removeParameterMappingsForPluginIdentities(moved->parameterMappingsForChannel(*channel));
    }
}

bool isTaken(int programChange, const WsNodes& patches)
{
    return std::ranges::any_of(
        patches, [=](const auto& patch) { return patch->engineNode()->answersProgramChange(programChange); });
}

// Assigns the first free number, starting with the number of other patches; no program change if all are taken.
void takeFreeProgramChange(const WsAbstractNode& patch, const WsNodes& others)
{
    // With five other patches the search starts at 5. If one of them answers to 5, it tries 6, and
    // so on up to 127.
    auto number = int(others.size());
    while (number < programChanges && isTaken(number, others))
        ++number;
    // None of this registers undo, or marks the concert as changed.
    patch.engineNode()->setProgramChangeNumber(std::min(number, programChanges - 1));
    // At 128 or above nothing was found. The line before has then stored 127, which keeps the
    // number in range, and the flag switches it off.
    patch.engineNode()->setHasProgramChangeNumber(number < programChanges);
}

}  // namespace

// ---- Places --------------------------------------------------------------------------------------------------------

WsPatchListController::Place WsPatchListController::placeOf(const WsAbstractNode& node)
{
    // The node must have a parent, since it is dereferenced. Callers therefore rule out the
    // concert, which is at the top of the tree, before they ask for a place.
    return {node.parent(), node.parent()->indexOfChild(node)};
}

// Turns a wished place into one that can hold the nodes. A set refuses them if it is skipped or if
// one of them is a set itself, and then they go right behind it. For a set at index 2 of the
// concert, that is index 3 of the concert.
WsPatchListController::Place WsPatchListController::placeThatTakes(const WsNodes& nodes, const Place& place)
{
    const bool takesThem = !place.folder->isSet()
        || (!place.folder->disabled() && std::ranges::none_of(nodes, &WsAbstractNode::isSet));
    if (!takesThem)
        return {place.folder->parent(), placeOf(*place.folder).index + 1};
    // The index may have been worked out before the folder lost children, so it is capped at the
    // end.
    return {place.folder, std::min(place.index, place.folder->numberOfChildren())};
}

// Without a selection, the patch goes to the end of the concert, and with a folder selected first,
// to the end of that folder. Otherwise it follows the last of the leading selected nodes that
// share a parent: with A1 and A2 of one set and B1 of another selected, it goes behind A2.
WsPatchListController::Place WsPatchListController::placeOfNewPatch() const
{
    const auto selected = selectedNodes();
    auto anchor = selected.isEmpty() ? m_document->concert() : selected.first();
    // With no nodes given, the only reason for a set to refuse is that it is skipped.
    if (const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(anchor))
        return placeThatTakes({}, {folder, folder->numberOfChildren()});
    const auto folder = anchor->parent();
    for (const auto& node : selected.sliced(1)) {
        if (node->parent() != folder)
            break;
        anchor = node;
    }
    return {folder, folder->indexOfChild(*anchor) + 1};
}

// New sets go in front of the set that is selected first or that contains the first selected
// patch. A patch directly in the concert leads to the concert, which is no set, so the new one
// goes to the end, as it does without a selection.
qsizetype WsPatchListController::concertInsertIndex() const
{
    const auto& concert = m_document->concert();
    auto node = selectedNodes().value(0);
    if (node && node->isPatch())
        node = node->parent();
    return node && node->isSet() ? concert->indexOfChild(*node) : concert->numberOfChildren();
}

// Hierarchy indexes are positions in the concert's allNodes(), a flat list in which a folder's
// nodes follow it. An index outside of it gives null.
std::shared_ptr<WsAbstractNode> WsPatchListController::nodeAtIndex(qsizetype index) const
{
    return m_document->concert()->allNodes().value(index);
}

// Gives -1 for a node that is not in the concert.
qsizetype WsPatchListController::indexInHierarchy(const std::shared_ptr<WsAbstractNode>& node) const
{
    return m_document->concert()->allNodes().indexOf(node);
}

// Finds the place by looking at the node that now comes just before the index. If that is a
// folder, the new node becomes its first child, otherwise its next sibling. For index 5 and a
// patch at position 4 that is child 2 of its set, the node becomes child 3 there.
void WsPatchListController::insertNodeAtHierarchyIndex(const std::shared_ptr<WsAbstractNode>& node, qsizetype index)
{
    const auto all = m_document->concert()->allNodes();
    // Index 0 is treated like 1, as nothing can go in front of the first entry, the concert
    // itself.
    const auto& before = all[std::clamp<qsizetype>(index - 1, 0, all.size() - 1)];
    const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(before);
    const auto place =
        placeThatTakes({node}, folder ? Place {folder, 0} : Place {before->parent(), placeOf(*before).index + 1});
    place.folder->insertChildAtIndex(node, place.index);
}

// ---- Undo ----------------------------------------------------------------------------------------------------------

bool WsPatchListController::allOrNothing(const std::function<bool()>& work)
{
    // The leading colons reach the free function. Without them, the lookup would stop at this
    // member of the same name.
    return ::allOrNothing(*m_document->undoManager(), work);
}

// Call this first in an action: undo runs the steps in reverse order, so this one comes last.
void WsPatchListController::selectWhenUndone(const WsNodes& nodes)
{
    auto* undo = m_document->undoManager();
    undo->registerUndo(this, [=](auto& list) {
        list.reload();  // the nodes may have become visible just now
        list.selectItemsByExtendingSelection(nodes, false);
        // Registered during undo, this becomes a step of redo. There it selects nothing but
        // registers the selection step again, so the next undo has it, too.
        undo->registerUndo(&list, [=](auto& again) { again.selectWhenUndone(nodes); });
    });
}

// ---- Adding patches ------------------------------------------------------------------------------------------------

std::shared_ptr<WsPatch> WsPatchListController::newPatch(const QString& name) const
{
    const auto patch = WsPatch::patchWithNameAndDocument(name, m_document);
    // The patch is not in the concert yet, so all patches found there are others. Its number is
    // set before it is inserted and thus needs no undo step.
    takeFreeProgramChange(*patch, m_document->concert()->patches());
    return patch;
}

// Call this before the nodes are in the concert, or each would collide with itself. Patches
// without a number are left as they are.
void WsPatchListController::keepProgramChangesApart(const WsNodes& newNodes) const
{
    auto others = m_document->concert()->patches();
    for (const auto& node : newNodes) {
        for (const auto& patch : node->patches()) {
            const auto& twin = *patch->engineNode();
            if (twin.hasProgramChangeNumber() && isTaken(twin.programChangeNumber(), others))
                takeFreeProgramChange(*patch, others);
            // Later new patches must also avoid the numbers given out here. If three patches hold
            // 0 to 2 and two new ones both bring 1, the first gets 3, and the second, now with
            // four others, gets 4.
            others.append(patch);
        }
    }
}

// The place depends on the selection, which addNodes() replaces by the new patch.
std::shared_ptr<WsPatch> WsPatchListController::insertNewPatch()
{
    const auto patch = newPatch();
    addNodes({patch}, {placeOfNewPatch()}, tr("Create New Patch"));
    return patch;
}

void WsPatchListController::addPatch(QObject*)
{
    const auto patch = insertNewPatch();
    takeFocus();
    // If the library is visible, the user can choose a sound at once. Otherwise start editing the name.
    if (!m_inspectors->showLibrary())
        m_outlineView->edit(indexOf(patch));
}

// Leaves an undo group open when it returns, until didCreateNewChannel() or
// didCancelCreateChannel() closes it. While m_newPatch is set, further calls do nothing, so there
// is never a second group to close.
void WsPatchListController::addPatchWithChannelStrip(QObject*)
{
    if (m_newPatch)
        return;
    // The group has to begin before the patch is inserted, as cancelling undoes the group and must
    // take the patch out again.
    m_document->undoManager()->beginUndoGrouping();
    m_newPatch = insertNewPatch();
    // Comes last because an answer to this signal finds the patch through m_newPatch. With that
    // still null, it would return without closing the group.
    emit newChannelPanelWanted();
}

void WsPatchListController::addPatchFromPlusButton(QObject* sender)
{
    // Shift works, too, because many window managers use Alt-clicks themselves.
    if (QGuiApplication::keyboardModifiers() & (Qt::AltModifier | Qt::ShiftModifier))
        addPatchWithChannelStrip(sender);
    else
        addPatch(sender);
}

bool WsPatchListController::isNewPatch(const WsAbstractNode& node) const { return m_newPatch.get() == &node; }

// Makes the waiting patch current again if another node has become so in the meantime, since the
// channel being created is meant for it.
void WsPatchListController::returnToNewPatch()
{
    if (m_newPatch && m_newPatch != m_document->currentNode())
        m_document->corvinaEngine()->replaceCurrentNode(m_newPatch->engineNode());
}

// May be called for channels that have nothing to do with a new patch. Reading and clearing
// m_newPatch in one step makes these calls return early and closes the group just once.
void WsPatchListController::didCreateNewChannel()
{
    if (!std::exchange(m_newPatch, nullptr))
        return;
    m_document->undoManager()->setActionName(tr("Create New Patch"));
    m_document->undoManager()->endUndoGrouping();
    m_outlineView->viewport()->update();
}

void WsPatchListController::didCancelCreateChannel()
{
    const auto newPatch = std::exchange(m_newPatch, nullptr);
    if (!newPatch)
        return;
    // The group must be closed before it can be undone as a whole. The local pointer keeps the
    // patch alive although m_newPatch is already cleared.
    m_document->undoManager()->endUndoGrouping();
    finish(newPatch, [this] { m_document->undoManager()->undoNestedGroup(); });
}

// Combines the selected nodes into one new patch and leaves them as they are. Settings and
// overrides are set before the patch is in the concert, channels and mappings after it. If the
// channels cannot be copied, the insertion is taken back as well.
void WsPatchListController::newPatchFromSelection(QObject*)
{
    const auto selected = selectedNodes();
    if (selected.isEmpty() || isTheConcertSelected())
        return;
    if (selected.size() >= manyPatches) {
        Alert alert(Alert::Warning, tr("Creating a patch from multiple patches"),
            tr("A patch created from multiple patches may exceed available CPU resources. Be sure to test the new "
               "patch thoroughly before using it in performance. Do you want to continue?"));
        alert.setButtons(tr("Create"), tr("Cancel"));
        alert.setDontWarnDefaultsKey("dontWarnAgain_combineManyPatches", Alert::Default);
        if (alert.runModal() != Alert::Default)
            return;
    }
    WsChannels channels;
    // A strip that two of the patches share is in this list twice. copyChannelsToNode() needs both
    // entries, as each patch may have its own mappings to it.
    for (const auto& node : selected)
        channels += node->channels();
    const auto patch = newPatch(tr("Untitled Patch"));
    patch->engineNode()->setUIPluginDataDictionary(mergedControlSettings(selected));
    overrideParentsAs(selected, *patch);
    const auto undoName = tr("Create New Patch from Selection");
    const auto create = [&] {
        const savedValues::SavedForNow asTheySound(selected);
        selectWhenUndone(selected);
        // The new patch takes the index of the first selected node and so appears directly in
        // front of it.
        addNodes({patch}, {placeOf(*selected.first())}, undoName);
        const bool isCopied = copyChannelsToNode(channels, *patch);
        // Has to follow the copying: it appends to the mappings that the copies have brought, and
        // looks for channels among those that the patch now has.
        addOtherMappings(selected, *patch);
        m_document->undoManager()->setActionName(undoName);
        return isCopied;
    };
    finish(selected.first(), [&] { allOrNothing(create); });
}

// ---- Adding sets ---------------------------------------------------------------------------------------------------

std::shared_ptr<WsAbstractFolder> WsPatchListController::insertNewSet(qsizetype index)
{
    // The set is inserted and also selected on return, because addNodes() selects what it adds.
    const auto& concert = m_document->concert();
    const auto set = make<WsSet>();  // not in a concert yet, so naming it needs no undo
    set->setUniqueUntitledNameInFolder(*concert, tr("Untitled Set"), tr("Untitled Set %1"));
    set->setExpanded(true);
    addNodes({set}, {{concert, index}}, tr("Create New Set"));
    return set;
}

void WsPatchListController::addSet(QObject*) { insertNewSet(concertInsertIndex()); }

// Works with patches alone, so one selected set or the concert makes it do nothing.
void WsPatchListController::addSetFromSelection(QObject*)
{
    const auto patches = selectedNodes();
    if (patches.isEmpty() || !std::ranges::all_of(patches, &WsAbstractNode::isPatch))
        return;
    const auto& first = *patches.first();
    selectWhenUndone(patches);
    {
        // The new set is selected in passing, before the patches are in it. With the flag on, this
        // does not count as the user's choice, and selectionDidChange() below is called once for
        // the final selection.
        const QScopedValueRollback keepsPlaying(m_isUpdatingSelection, true);
        // A set cannot be put into another set, so the new one goes in front of the set around the
        // first patch. If that is at index 2, the new set takes 2 and the old one moves to 3.
        Place place {insertNewSet(placeOf(first.parent()->isSet() ? *first.parent() : first).index), 0};
        performMoveOperationForNodes(patches, place);
    }
    selectionDidChange();
    // Replaces the names that inserting the set and moving the patches have given to the same
    // action.
    m_document->undoManager()->setActionName(tr("New Set from Selection"));
}

// Inserts the nodes one after the other, so each index has to count the nodes inserted before it.
// Together with removeNodes() and removeNodesDeleteChannels() it forms the undo pair for adding
// and deleting: each registers the other direction.
void WsPatchListController::addNodes(const WsNodes& nodes, const Places& places, const QString& undoName)
{
    // Remembered before anything changes, as removeNodes() gives this selection back on undo. With
    // an empty selection, the current node stands in for it.
    auto selected = selectedNodes();
    if (selected.isEmpty())
        selected = {m_document->currentNode()};
    for (qsizetype i = 0; i < nodes.size(); ++i)
        places[i].folder->insertChildAtIndex(nodes[i], places[i].index);
    reload();
    auto& undo = *m_document->undoManager();
    // Deleted patches get their channels back after this, and are selected last: see selectWhenUndone(). Selected now,
    // they would restore the values of strips that are not there yet.
    if (!undo.isUndoing())
        selectItemsByExtendingSelection(nodes, false);
    undo.registerUndo(this, [=](auto& list) { list.removeNodes(nodes, selected, undoName); });
    undo.setActionName(undoName);
}

// ---- Skipping and numbering ----------------------------------------------------------------------------------------

void WsPatchListController::disableSelection(QObject*) { setSelectionDisabled(true); }
void WsPatchListController::enableSelection(QObject*) { setSelectionDisabled(false); }

// Each node registers its own undo, so nodes that were already skipped stay skipped.
void WsPatchListController::setSelectionDisabled(bool disabled)
{
    const auto selected = selectedNodes();
    auto nodes = selected;
    // The concert itself cannot be skipped. It still belongs to the selection that undo restores,
    // which is why this changes a copy.
    nodes.removeOne(m_document->concert());
    if (nodes.isEmpty())
        return;
    selectWhenUndone(selected);
    for (const auto& node : std::as_const(nodes))
        node->setDisabled(disabled);
    m_document->undoManager()->setActionName(disabled ? tr("Skip") : tr("Don't Skip"));
    reload();
    selectionDidChange();
}

void WsPatchListController::renumberProgramChanges(QObject*)
{
    const auto title = tr("Reset Program Change Numbers");
    Alert alert(Alert::Warning, title,
        tr("This will delete any program change numbers you have added manually, and assign program change numbers "
           "according to the order in the patch list."));
    alert.setButtons(tr("Reset"), tr("Cancel"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_renumberProgramChanges", Alert::Default);
    if (alert.runModal() != Alert::Default)
        return;
    m_document->concert()->reorderPatchChangeNumbers();
    m_document->undoManager()->setActionName(title);
    reload();
}

// ---- Moving --------------------------------------------------------------------------------------------------------

// Undo moves the nodes back in reverse order, each to where it was just before its own move.
void WsPatchListController::moveNodes(
    const WsNodes& nodes, const std::function<Place(const WsAbstractNode&)>& nextPlace)
{
    // The keys are bare pointers. They stay valid because the undo step below also holds the nodes
    // themselves.
    QHash<const WsAbstractNode*, Place> oldPlaces;
    WsNodes inOtherFolders;
    for (const auto& node : nodes) {
        const auto from = oldPlaces[node.get()] = placeOf(*node);
        // Ask for each node exactly once and just before it moves, as
        // performMoveOperationForNodes() passes a function that counts its index on with every
        // call.
        const auto to = nextPlace(*node);
        if (to.folder != from.folder)
            inOtherFolders.append(node);
        // Must come before the move, because it starts from the parent that the node still has.
        leaveStripsOfFormerSet(*node, *to.folder);
        from.folder->moveChildToFolderAtIndex(node, *to.folder, to.index);
    }
    auto& undo = *m_document->undoManager();
    if (!undo.isUndoing() && !undo.isRedoing())  // or else the outputs come back by themselves
        for (const auto& node : inOtherFolders)
            CopiedChannels::ensureAreHeard(
                {node}, oldPlaces[node.get()].folder->effectiveChannels() + m_document->mixerModel()->channels());
    // If A and B move behind C in a list A, B, C, both leave from index 0, as B has moved up by
    // then. Undo puts B back to 0 first, which gives B, C, A, and then A to 0, which gives A, B,
    // C. In the original order they would end up swapped.
    undo.registerUndo(this, [reversed = WsNodes(nodes.rbegin(), nodes.rend()), oldPlaces](auto& list) {
        list.moveNodes(reversed, [&](const WsAbstractNode& node) { return oldPlaces[&node]; });
    });
    undo.setActionName(tr("Move"));
    {
        // Reloading may disturb the selection. The flag is off again when the moved nodes are
        // selected, so that this change is handled.
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        reload();
    }
    selectItemsByExtendingSelection(nodes, false);
}

// Changes the caller's place: afterwards it lies behind the last node moved, ready for more nodes
// or for moveAgain().
void WsPatchListController::performMoveOperationForNodes(const WsNodes& nodes, Place& place)
{
    place = placeThatTakes(nodes, place);
    moveNodes(WsAbstractNode::minimumNodeCoverFromNodesInArray(nodes), [&](const WsAbstractNode& node) {
        // A node that leaves the same folder from further up makes all later ones move up by one.
        // Moving child 0 to place 3 therefore inserts it at 2, and the count goes on at 3.
        if (node.parent() == place.folder && placeOf(node).index < place.index)
            --place.index;
        return Place {place.folder, place.index++};
    });
}

// Moves the selection behind what was last moved here or pasted, or to where nodes were last
// deleted. A remembered folder without a document is no longer in the concert and is not used.
void WsPatchListController::moveAgain(QObject*)
{
    const auto selected = selectedNodes();
    const auto& [folder, index] = m_moveAgainPlace;
    if (!folder || !folder->document() || selected.isEmpty() || isTheConcertSelected())
        return;
    // The place lies behind the last node put there. If that node is also the last one selected,
    // everything is already where it should be.
    if (folder->childAtIndex(index - 1) != selected.last())
        performMoveOperationForNodes(selected, m_moveAgainPlace);
}

// ---- Deleting ------------------------------------------------------------------------------------------------------

void WsPatchListController::delete_(QObject*) { deleteSelectedItems(tr("Delete")); }

// Returns false without any change if nothing can be deleted or the user declines. cut() relies on
// this to leave the clipboard alone. The question comes last in the condition, so it appears only
// when deleting is possible.
bool WsPatchListController::deleteSelectedItems(const QString& undoName)
{
    const auto selected = selectedNodes();
    const auto nodes = minimumSelectedNodeCover();
    if (nodes.isEmpty() || isTheConcertSelected() || !DeletionQuestions::confirmDeletion(nodes))
        return false;
    selectWhenUndone(selected);
    m_moveAgainPlace = placeOf(*nodes.first());
    // Taken while the nodes are still in the list. Afterwards the same row shows what has moved up
    // into their place.
    const int row = m_outlineView->shownRowOf(indexOf(nodes.first()));
    const auto played = chosenNode();
    const bool isPlayed = selected.contains(played);
    finish(isPlayed ? played : selected.first(), [&] {
        {
            const QScopedValueRollback guard(m_isUpdatingSelection, true);
            // The concert takes over before the strips go, so that no patch is current while its
            // channels are being deleted.
            if (isPlayed)
                m_document->setCurrentNode(m_document->concert());
            removeNodesDeleteChannels(nodes, true, undoName);
            reload();
        }
        selectRow(row);
    });
    return true;
}

// Undoes addNodes(). It gives back the earlier selection and takes the nodes out without deleting
// channels here.
void WsPatchListController::removeNodes(const WsNodes& nodes, const WsNodes& selectedBefore, const QString& undoName)
{
    // The user never deletes nodes while the concert is selected. Undo selects it before it brings back the nodes that
    // redo deletes here again.
    const bool isDeletedAgain =
        m_document->undoManager()->isRedoing() && selectedBefore == WsNodes {m_document->concert()};
    // A row can be determined only if the node is visible, and its set may be closed at this
    // point.
    if (isDeletedAgain)
        showItem(nodes.first());
    const int row = m_outlineView->shownRowOf(indexOf(nodes.first()));
    selectItemsByExtendingSelection(selectedBefore, false);
    removeNodesDeleteChannels(nodes, false, undoName);
    reload();
    if (isDeletedAgain)
        selectRow(row);
}

void WsPatchListController::removeNodesDeleteChannels(
    const WsNodes& nodes, bool deleteChannels, const QString& undoName)
{
    // All places are recorded before the first node leaves. If B and D go from A, B, C, D, these
    // are 1 and 3, and adding B at 1 and then D at 3 restores the list. Recorded between removals,
    // D would have 2.
    Places places;
    for (const auto& node : nodes)
        places.append(placeOf(*node));
    // Do this while all nodes are still in the concert: deleting a channel also deletes its aliases, which may be in
    // other nodes.
    for (const auto& top : deleteChannels ? nodes : WsNodes())
        for (const auto& node : top->allNodes())
            node->deleteAllChannelsInteractively(false);
    for (const auto& node : nodes)
        node->removeFromParent();
    auto& undo = *m_document->undoManager();
    // Registered after the deletion of the channels, so undo runs it before their return: the
    // nodes are back in the concert when their channels come.
    undo.registerUndo(this, [=](auto& list) { list.addNodes(nodes, places, undoName); });
    undo.setActionName(undoName);
}

// Selects the last row if the list is shorter.
void WsPatchListController::selectRow(int row)
{
    // If the list has no such row, no node is found and the selection stays as it is.
    if (const auto node = objectIn<WsAbstractNode>(m_model.object(m_outlineView->indexOfShownRow(row))))
        selectItemsByExtendingSelection({node}, false);
}
