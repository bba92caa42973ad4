// Which node of a concert is played, and the steps to the next one.
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"

std::shared_ptr<WsAbstractNode> WsDocument::currentNode() const
{
    return m_corvinaEngine ? nodeFromEngineNode(m_corvinaEngine->currentNode()) : nullptr;
}

void WsDocument::setCurrentNode(const std::shared_ptr<WsAbstractNode>& node)
{
    // Also when the current node is chosen again while another one waits to follow it.
    if (node && m_corvinaEngine && node->engineNode() != m_corvinaEngine->chosenNode())
        playNode(node->engineNode());
}

void WsDocument::playNode(const std::shared_ptr<WsNodeEngine>& node)
{
    if (node)
        m_corvinaEngine->setCurrentNode(node);
}

void WsDocument::selectPatchWithIndex(int index)
{
    const auto patches = m_concert ? m_concert->enabledPatches() : WsNodes();
    if (const auto count = patches.size())
        setCurrentNode(patches[(index % count + count) % count]);
}

QString WsDocument::currentSetName() const
{
    auto node = currentNode();
    if (node && node->isPatch())
        node = node->parent();
    return node && node->isSet() ? node->name() : "---";
}

void WsDocument::previousPatch(QObject*)
{
    playNode(m_corvinaEngine->previousPatchAfterNode(m_corvinaEngine->chosenNode()));
}

void WsDocument::nextPatch(QObject*)
{
    playNode(m_corvinaEngine->nextPatchAfterNode(m_corvinaEngine->chosenNode()));
}

void WsDocument::previousSet(QObject*)
{
    const auto set = m_corvinaEngine->previousSetAfterNode(m_corvinaEngine->chosenNode());
    playNode(m_corvinaEngine->nextPatchAfterNode(set));
}

void WsDocument::nextSet(QObject*)
{
    const auto set = m_corvinaEngine->nextSetAfterNode(m_corvinaEngine->chosenNode());
    playNode(m_corvinaEngine->nextPatchAfterNode(set));
}
