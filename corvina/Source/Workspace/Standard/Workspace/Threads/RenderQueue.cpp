/*
 * Sends a command straight to the queue or, between beginGroup() and endGroup(), into a map that
 * each thread has for itself, so gathering needs no lock.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Threads/RenderQueue.h"

#include <map>

namespace {

struct OpenGroup {
    renderItemStore::Group commands;
    int depth = 0;
};
// The key keeps the groups of several queues apart. An entry exists just while its depth is above
// zero.
thread_local std::map<const RenderQueue*, OpenGroup> groupsOfThisThread;

}  // namespace

void RenderQueue::add(renderItemStore command)
{
    if (!m_hasRenderer)
        return;
    if (const auto group = groupsOfThisThread.find(this); group != groupsOfThisThread.end())
        return group->second.commands.push_back(std::move(command));
    m_drawQueue.addObject(std::move(command));
    m_wakeDrawThread();
}

void RenderQueue::beginGroup() { ++groupsOfThisThread[this].depth; }

void RenderQueue::endGroup()
{
    const auto group = groupsOfThisThread.find(this);
    if (group == groupsOfThisThread.end() || --group->second.depth > 0)
        return;
    if (!group->second.commands.empty()) {
        m_drawQueue.addObject({RIS_GROUP, std::move(group->second.commands)});
        // Set after the group is in the queue, so that a thread woken because of the flag finds
        // the group there.
        m_drawItemUpdateFlag = true;
    }
    groupsOfThisThread.erase(group);
}

void RenderQueue::wakeForGroups()
{
    if (m_drawItemUpdateFlag.exchange(false))
        m_wakeDrawThread();
}
