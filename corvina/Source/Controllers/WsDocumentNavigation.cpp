// Which node of the concert is played. Only the engine keeps it; a node that waits for the keys to come up counts as
// chosen already.
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "platform/base/Log.h"
#include "platform/model/NotificationCenter.h"

// Asks the engine each time instead of keeping a copy. Before the engine exists the answer is
// null.
std::shared_ptr<WsAbstractNode> WsDocument::currentNode() const
{
    return m_corvinaEngine ? nodeFromEngineNode(m_corvinaEngine->currentNode()) : nullptr;
}

// Null is ignored, which restoreNode() relies on when its saved node is gone.
void WsDocument::setCurrentNode(const std::shared_ptr<WsAbstractNode>& node)
{
    if (!m_concert || !node)
        return;
    // Stores the present selection state for the next call and returns the former one. Going from
    // several selected nodes back to one thus reaches the engine even if the node is the same.
    const bool hadMultiple = std::exchange(m_patchlistHadMultipleSelection, m_patchlistHasMultipleSelection);
    if (node->engineNode() != m_corvinaEngine->chosenNode() || hadMultiple != m_patchlistHasMultipleSelection)
        m_corvinaEngine->setCurrentNode(node->engineNode());
}

// ---- The tree changes ----

void WsDocument::nodesWillBeDeleted(const WsNodes& nodes)
{
    // Must come before the current node is read: the window answers this signal by switching to
    // edit mode, and leaving layout mode brings back the saved node.
    emit treeWillChange();
    const auto goes = [&](const auto& node) { return nodes.contains(node) || node->isDescendantOfNodeInArray(nodes); };
    const auto current = currentNode();
    if (!current || !goes(current))
        return;
    // Looks for the next patch that stays. If patch 2 plays and patches 2 and 3 are deleted, the
    // loop passes 3 and stops at 4. It also ends at null or on coming round to the start.
    auto next = current;
    do
        next = next->nextNodeOfClass(typeid(WsPatch));
    while (next && next != current && goes(next));
    // With no other patch left, the concert itself takes over, so the engine never keeps a node
    // that is about to go.
    const auto& survivor = next && next != current ? next : std::static_pointer_cast<WsAbstractNode>(m_concert);
    m_corvinaEngine->replaceCurrentNode(survivor->engineNode());
}

// ---- The layout is edited ----

void WsDocument::switchToLayoutProxyNode()
{
    const auto current = currentNode();
    // A second call in layout mode would save the proxy itself and lose the node to return to.
    if (!satisfied(current != m_layoutProxyNode, "Cannot cache node to be saved when in layout mode."))
        return;
    m_savedNode = current;
    setCurrentNode(m_layoutProxyNode);
}

void WsDocument::restoreNode()
{
    // The saved node is held weakly and may have been deleted or taken out of the concert
    // meanwhile; then the current node stays as it is.
    const auto saved = std::exchange(m_savedNode, {}).lock();
    setCurrentNode(saved && saved->document() ? saved : nullptr);
}

// ---- Patches by number ----

void WsDocument::selectPatchWithIndex(qsizetype index)
{
    const auto patches = m_concert->enabledPatches();
    // Wraps in both directions. With 5 patches, index 7 gives 2, and -1 gives (-1 + 5) % 5 = 4.
    // The second remainder brings indexes that were not negative back into range.
    if (const auto count = patches.size(); count > 0)
        setCurrentNode(patches[(index % count + count) % count]);
}

void WsDocument::selectPatchWithProgramChange(int program)
{
    program = std::clamp(program, 0, 127);
    const auto answers = [program](const auto& node) {
        const auto patch = std::dynamic_pointer_cast<WsPatch>(node);
        return patch && patch->hasProgramChange() && patch->patchChangeNumber() == program;
    };
    const auto current = currentNode();
    // If several patches share a number, the one that plays is kept instead of jumping to the
    // first of them. While the layout is edited, program changes do nothing.
    if (current == m_layoutProxyNode || answers(current))
        return;
    const auto patches = m_concert->enabledPatches();
    if (const auto patch = std::ranges::find_if(patches, answers); patch != patches.end())
        setCurrentNode(*patch);
}

// ---- Steps ----

// Without an enabled patch the current node goes on playing.
void WsDocument::playNode(const std::shared_ptr<WsNodeEngine>& twin)
{
    if (twin)
        m_corvinaEngine->setCurrentNode(twin);
}

void WsDocument::nextPatch(QObject*)
{
    // Steps from the chosen node, not the sounding one, so pressing twice while keys are held
    // moves two patches on.
    playNode(m_corvinaEngine->nextPatchAfterNode(m_corvinaEngine->chosenNode()));
}

void WsDocument::previousPatch(QObject*)
{
    playNode(m_corvinaEngine->previousPatchAfterNode(m_corvinaEngine->chosenNode()));
}

void WsDocument::next10Patch()
{
    // Only the tenth patch is handed to the engine; the nine before it are merely passed.
    auto patch = m_corvinaEngine->chosenNode();
    for (int i = 0; i < 10; ++i)
        patch = m_corvinaEngine->nextPatchAfterNode(patch);
    playNode(patch);
}

void WsDocument::prev10Patch()
{
    auto patch = m_corvinaEngine->chosenNode();
    for (int i = 0; i < 10; ++i)
        patch = m_corvinaEngine->previousPatchAfterNode(patch);
    playNode(patch);
}

void WsDocument::nextSet(QObject*)
{
    const auto set = m_corvinaEngine->nextSetAfterNode(m_corvinaEngine->chosenNode());
    // A set is not played itself: the patch that follows its node is.
    playNode(m_corvinaEngine->nextPatchAfterNode(set));
}

void WsDocument::previousSet(QObject*)
{
    const auto set = m_corvinaEngine->previousSetAfterNode(m_corvinaEngine->chosenNode());
    // The search for the set goes backwards, but the patch is looked for forwards from there, so
    // the set is entered at its beginning.
    playNode(m_corvinaEngine->nextPatchAfterNode(set));
}

std::shared_ptr<WsAbstractNode> WsDocument::findNextSet() const
{
    // Starts from the node that plays, unlike nextSet(), so a node still waiting for the keys does
    // not affect the answer.
    return nodeFromEngineNode(m_corvinaEngine->nextSetAfterNode(m_corvinaEngine->currentNode()));
}

std::shared_ptr<WsAbstractNode> WsDocument::findPreviousSet() const
{
    return nodeFromEngineNode(m_corvinaEngine->previousSetAfterNode(m_corvinaEngine->currentNode()));
}

QString WsDocument::currentSetName() const
{
    auto node = currentNode();
    // A patch directly below the concert has no set as its parent and gives "---", while a set
    // that is current itself gives its own name.
    if (node && node->isPatch())
        node = node->parent();
    return node && node->isSet() ? node->name() : "---";
}

// ---- The engine plays another node ----

void WsDocument::currentNodeDidChange()
{
    const auto node = currentNode();
    const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(node);
    const auto patch = std::dynamic_pointer_cast<WsPatch>(folder ? folder->getPatchAtIndex(0) : node);
    // A folder stands for its first patch. Nodes without a patch path leave the last known path in
    // place.
    if (patch && !patch->patchPath().isEmpty())
        m_currentPatchPath = patch->patchPath();
    NotificationCenter::defaultCenter().post(selectionChangedNotification, this, {});
}
