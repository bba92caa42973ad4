/*
 * Queues the events of a port in order of arrival for as long as the port has a hold. A hold ends
 * when its request is answered or its wait is too long; the queued events stay.
 */
#include "corvina/Source/Engine/PatchChangeQueue.h"

#include <algorithm>

PatchChangeQueue::PatchChangeQueue()
{
    m_holds.reserve(64);
    m_events.reserve(4096);
}

void PatchChangeQueue::holdPort(WsMIDIPortReference port, uint64_t request, uint64_t now)
{
    // The reserved capacity is the limit, so this never allocates; a hold beyond it is dropped.
    if (m_holds.size() < m_holds.capacity())
        m_holds.push_back({port, request, now});
}

bool PatchChangeQueue::keepsBack(WsMIDIPortReference port, const CEv& event)
{
    if (!isHeld(port) || isFull())
        return false;
    m_events.push_back({port, event});
    m_events.back().event.frame = 0;  // the event is already late
    return true;
}

void PatchChangeQueue::forget(WsMIDIPortReference port)
{
    const auto isHere = [port](const auto& entry) { return entry.port == port; };
    std::erase_if(m_holds, isHere);
    std::erase_if(m_events, isHere);
}

void PatchChangeQueue::clear()
{
    m_holds.clear();
    m_events.clear();
}

bool PatchChangeQueue::isHeld(WsMIDIPortReference port) const
{
    return std::ranges::find(m_holds, port, &Hold::port) != m_holds.end();
}

bool PatchChangeQueue::endHolds(uint64_t answered, uint64_t now)
{
    // With requests 3 and 5 on one port, answered = 3 leaves the port held by 5 until that times
    // out.
    const auto hasEnded = [=](const Hold& hold) { return hold.request <= answered || now - hold.since > longestWait; };
    return std::erase_if(m_holds, hasEnded) > 0;
}
