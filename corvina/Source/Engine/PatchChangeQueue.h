// Keeps back what follows a program change on its port until the new patch's parts are there, so that a note sent
// right after the change plays the new patch. Other ports play on meanwhile. For the MIDI thread; it never allocates
// after it is made.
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
    // A request that has no answer after so many microseconds holds nothing up: the old patch is better than silence.
    static constexpr uint64_t longestWait = 250'000;

    PatchChangeQueue();

    bool isEmpty() const { return m_holds.empty(); }
    // No further event can be kept back; release all with `everyRequest`.
    bool isFull() const { return m_events.size() == m_events.capacity(); }
    static constexpr uint64_t everyRequest = UINT64_MAX;

    // What comes in at the port from now on waits for the answer to that request. Requests are numbered upwards.
    void holdPort(WsMIDIPortReference port, uint64_t request, uint64_t now);
    // Takes the event if its port is held.
    bool keepsBack(WsMIDIPortReference port, const CEv& event);

    // Runs, in order, what has waited for requests up to `answered`, or for too long. When one of these events holds
    // its port again, the ones after it wait on.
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

    // Drop what waits.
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
