// Functions for the current node, which only the engine stores. Steps start at the node that waits until all keys are
// released, if there is one.
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"

// Null while there is no engine. This is the node that the engine has now; chosenNode(), which the
// steps use, can already be one that waits for the keys to be released.
std::shared_ptr<WsAbstractNode> WsDocument::currentNode() const
{
    return m_corvinaEngine ? nodeFromEngineNode(m_corvinaEngine->currentNode()) : nullptr;
}

// While the layout is edited, the proxy is current, so the answer is the node that
// switchToLayoutProxyNode() has saved. That one is held weakly, and the result is null if it no
// longer exists.
std::shared_ptr<WsAbstractNode> WsDocument::lastPlayedNode() const
{
    const auto current = currentNode();
    return current == m_layoutProxyNode ? m_savedNode.lock() : current;
}

void WsDocument::setCurrentNode(const std::shared_ptr<WsAbstractNode>& node)
{
    // Compared with chosenNode(), not currentNode(): while another node waits for the keys,
    // choosing the current one again must still reach the engine, and choosing the waiting one
    // twice must not.
    if (m_concert && node && node->engineNode() != m_corvinaEngine->chosenNode())
        m_corvinaEngine->setCurrentNode(node->engineNode());
}

void WsDocument::setPatchlistHasMultipleSelection(bool hasMultiple)
{
    // The new value is stored before the notification goes out, so observers that ask the document
    // read the new state. Setting the same value again posts nothing.
    if (std::exchange(m_patchlistHasMultipleSelection, hasMultiple) != hasMultiple)
        NotificationCenter::defaultCenter().post(patchlistHasMultipleSelectionNotification, this);
}

void WsDocument::showNode(const std::shared_ptr<WsAbstractNode>& node)
{
    const bool isLayout = node == m_layoutProxyNode;
    if (m_mainWindowController)
        m_mainWindowController->setWindowMode(
            isLayout ? WsWindowMode::Layout : WsWindowMode::Edit, WsMainWindowController::ModeChange::IsNeeded);
    // The layout proxy is not made current here; switchToLayoutProxyNode() does that, as it must
    // first save the node to return to. A node without a document is no longer in the concert and
    // is skipped, though the window has changed its mode by then.
    if (!isLayout && node && node->document())
        setCurrentNode(node);
}

// ---- Changes of the tree ----

void WsDocument::nodesWillBeDeleted(const WsNodes& nodes)
{
    // Call this while the nodes are still in the tree: both the test for descendants and the
    // search for a successor walk from nodes that are about to go.
    emit treeWillChange();
    // A node also goes if one of its ancestors is in the list, so deleting a set counts for the
    // patches in it.
    const auto goes = [&](const auto& node) { return nodes.contains(node) || node->isDescendantOfNodeInArray(nodes); };
    const auto current = currentNode();
    if (!current || !goes(current))
        return;
    // The search runs on from the current node and may come round to the start. With patches A, B,
    // C and B current, deleting B and C tries C, then finds A. Deleting all three tries C, A and
    // B, meets C again and gives up; without that check the loop would not end.
    const auto first = current->nextNodeOfClass(typeid(WsPatch));
    auto next = first;
    while (next && goes(next)) {
        next = next->nextNodeOfClass(typeid(WsPatch));
        if (next == first)
            next = nullptr;
    }
    // With no patch left, the concert itself becomes current, so that the engine does not keep a
    // deleted node.
    const auto survivor = next ? next : m_concert;
    m_corvinaEngine->replaceCurrentNode(survivor->engineNode());
}

// ---- Editing the layout ----

void WsDocument::switchToLayoutProxyNode()
{
    // Takes the chosen node, so that one still waiting for the keys is what the user comes back
    // to. If the proxy were already chosen, saving it would make restoreNode() return to the
    // layout, hence the check below.
    const auto current = m_corvinaEngine ? nodeFromEngineNode(m_corvinaEngine->chosenNode()) : nullptr;
    if (!m_concert || !satisfied(current != m_layoutProxyNode, "Cannot cache node to be saved when in layout mode."))
        return;
    m_savedNode = current;
    // Noted before the sequencer stops, since restoreNode() starts it again only if it was playing
    // here.
    m_sequencerShouldStartOnSwitch = sequencerIsPlaying();
    if (m_sequencerShouldStartOnSwitch)
        sequencerStop();
    setCurrentNode(m_layoutProxyNode);
}

void WsDocument::restoreNode()
{
    // Reading the saved node also clears it, so a second call without a switch in between selects
    // the concert.
    const auto saved = std::exchange(m_savedNode, {}).lock();
    // A deleted node can still exist because something else holds it. That it has lost its
    // document shows that it is out of the tree.
    const bool wasDeleted = !saved || !saved->document();
    setCurrentNode(wasDeleted ? m_concert : saved);
    if (std::exchange(m_sequencerShouldStartOnSwitch, false))
        sequencerStartWithRewind(false);
}

// ---- Patches by number ----

void WsDocument::selectPatchWithIndex(qsizetype index)
{
    const auto patches = m_concert ? m_concert->enabledPatches() : WsNodes();
    // The index wraps in both directions. The remainder of a negative number is negative in C++,
    // so count is added: of 5 patches, index 5 gives 0, and -1 gives (-1 + 5) % 5 = 4. The test
    // for count avoids a division by zero.
    if (const auto count = patches.size(); count > 0)
        setCurrentNode(patches[(index % count + count) % count]);
}

void WsDocument::selectPatchWithProgramChange(int program)
{
    // Out of range numbers are clamped and do not wrap as an index does: 128 becomes 127.
    if (m_corvinaEngine)
        playNode(m_corvinaEngine->patchForProgramChange(std::clamp(program, 0, 127)));
}

// ---- Steps ----

// If there is no enabled patch, the current node stays.
void WsDocument::playNode(const std::shared_ptr<WsNodeEngine>& twin)
{
    // A twin comes from the engine, so if there is one, the engine exists, too.
    if (twin)
        m_corvinaEngine->setCurrentNode(twin);
}

void WsDocument::stepPatches(int count)
{
    // Walks along the engine's nodes and plays just the last one, so a step of 10 does not load or
    // sound the nine between. If the walk ends in null, the current node stays.
    auto patch = m_corvinaEngine ? m_corvinaEngine->chosenNode() : nullptr;
    for (int i = 0; patch && i < std::abs(count); ++i)
        patch = count > 0 ? m_corvinaEngine->nextPatchAfterNode(patch) : m_corvinaEngine->previousPatchAfterNode(patch);
    playNode(patch);
}

void WsDocument::nextPatch(QObject*) { stepPatches(1); }
void WsDocument::previousPatch(QObject*) { stepPatches(-1); }
void WsDocument::next10Patch() { stepPatches(10); }
void WsDocument::prev10Patch() { stepPatches(-10); }

void WsDocument::nextSet(QObject*)
{
    if (const auto engine = m_corvinaEngine)
        playNode(engine->nextPatchAfterNode(engine->nextSetAfterNode(engine->chosenNode())));
}

void WsDocument::previousSet(QObject*)
{
    // Goes forward from the set that was found, as nextSet() does, and so lands at the start of
    // the previous set, not on its last patch.
    if (const auto engine = m_corvinaEngine)
        playNode(engine->nextPatchAfterNode(engine->previousSetAfterNode(engine->chosenNode())));
}

std::shared_ptr<WsAbstractNode> WsDocument::findNextSet() const
{
    const auto engine = m_corvinaEngine;
    // Looks from the current node, not from the chosen one as nextSet() does, and changes nothing.
    // While a node waits for the keys, the two can differ.
    return engine ? nodeFromEngineNode(engine->nextSetAfterNode(engine->currentNode())) : nullptr;
}

std::shared_ptr<WsAbstractNode> WsDocument::findPreviousSet() const
{
    const auto engine = m_corvinaEngine;
    return engine ? nodeFromEngineNode(engine->previousSetAfterNode(engine->currentNode())) : nullptr;
}

QString WsDocument::currentSetName() const
{
    // A patch is named by its parent. If that is no set, or there is no node, the result is "---".
    auto node = currentNode();
    if (node && node->isPatch())
        node = node->parent();
    return node && node->isSet() ? node->name() : "---";
}

// ---- The engine has changed the node ----

void WsDocument::updateCurrentPatchPath(const std::shared_ptr<WsAbstractNode>& node)
{
    // For a folder, the first patch in it counts. A node that leads to no patch, or to one without
    // a path, leaves the former path in place.
    const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(node);
    const auto patch = std::dynamic_pointer_cast<WsPatch>(folder ? folder->getPatchAtIndex(0) : node);
    if (patch && !patch->patchPath().isEmpty())
        m_currentPatchPath = patch->patchPath();
}

void WsDocument::currentNodeDidChange()
{
    updateCurrentPatchPath(currentNode());
    const auto* window = m_mainWindowController;
    // Null in the performing modes, where the inspector is therefore not reloaded.
    const auto* workspace =
        window && !isPerforming(window->windowMode()) ? window->standardWorkspaceController() : nullptr;
    if (auto* inspector = workspace ? workspace->pluginController() : nullptr)
        inspector->reloadValues();
    // For the first node this is done when the window exists: while the concert is being read, a script would find it
    // incomplete.
    if (const auto node = currentNode(); window && node && node->isPatch())
        runEventScript("changePatch.scpt", *this);
    // Posted last, when the patch path and the inspector are up to date.
    auto* patchList = m_mainWindowController ? m_mainWindowController->outlineController() : nullptr;
    NotificationCenter::defaultCenter().post(selectionChangedNotification, this, {.sender = patchList});
}
