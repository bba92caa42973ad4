// Holds back the events that follow a program change on its port until the new patch is ready, so that a note sent
// right after the change plays the new patch. Other ports are not delayed. For the MIDI thread; allocates only in its
// constructor.
//
//     if (!queue.keepsBack(port, event))
//         run(port, event);                       // which may call holdPort(port, request, now)
//     queue.release(lastAnsweredRequest, now, run);
#pragma once

#include <cstdint>
#include <vector>

#include "platform/midi/CEv.h"
#include "platform/midi/WsMIDIPortReference.h"

class PatchChangeQueue {
public:
    // In microseconds. After that, events no longer wait for an unanswered request: the old patch is better than
    // silence.
    static constexpr uint64_t longestWait = 250'000;

    PatchChangeQueue();

    bool isEmpty() const { return m_holds.empty(); }
    // True if there is no room for another event: call release() with `everyRequest`.
    bool isFull() const { return m_events.size() == m_events.capacity(); }
    static constexpr uint64_t everyRequest = UINT64_MAX;

    // Holds back further events of this port until the request is answered. Request numbers must increase.
    void holdPort(WsMIDIPortReference port, uint64_t request, uint64_t now);
    // Stores the event and returns true if its port is on hold.
    bool keepsBack(WsMIDIPortReference port, const CEv& event);

    // Runs, in order, the events that waited for requests up to `answered`, or for too long. If one of them puts its
    // port on hold again, the events after it keep waiting.
    template <typename Run>
    void release(uint64_t answered, uint64_t now, Run run)
    {
        if (!endHolds(answered, now))
            return;
        auto kept = m_events.begin();
        for (const auto& waiting : m_events) {
            if (isHeld(waiting.port))
                *kept++ = waiting;
            else
                run(waiting.port, waiting.event);
        }
        m_events.erase(kept, m_events.end());
    }

    // Discard waiting events.
    void forget(WsMIDIPortReference port);
    void clear();

private:
    struct Hold {
        WsMIDIPortReference port;
        uint64_t request = 0;
        uint64_t since = 0;
    };
    struct WaitingEvent {
        WsMIDIPortReference port;
        CEv event;
    };

    bool isHeld(WsMIDIPortReference port) const;
    bool endHolds(uint64_t answered, uint64_t now);

    std::vector<Hold> m_holds;
    std::vector<WaitingEvent> m_events;
};
