// Queued MIDI events of an instrument, and its sounding notes. Each instrument has two queues: for timed events and for
// live events.
#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

class MidiEventQueue {
public:
    enum Kind { Timed, Live };
    explicit MidiEventQueue(Kind kind);
    ~MidiEventQueue();

    // Due time of events that are played immediately.
    static constexpr Position kNow = INT64_MIN;

    // Queues an event and, if its length is above 0, also its note-off (both or neither). `due` is used instead of the
    // event's own time. Returns kQueueFullErr if there is no room. A live queue holds 1024 events, the last 256
    // reserved for note-offs; a timed queue holds 127. Thread-safe.
    Long push(const MidiRegion& event, Position due = kNow);

    // Thread-safe.
    bool isEmpty() const;

    // The rest is only used on the real-time thread that plays the stream, or on the host thread while none does.

    struct Waiting : MidiRegion {
        Position due = kNow;
    };
    // Returns the earliest event, or null.
    const Waiting* first();
    // Removes the event that first() has returned. If `played`, updates the sounding notes.
    void pop(bool played);

    // noteChannels: for each key, bit c is set while it sounds on channel c. usedChannels: bit c is set once channel c
    // was used.
    std::array<uint16_t, 128> noteChannels {};
    Relaxed<uint32_t> usedChannels = 0U;

    // Ends the late note of the event's key and channel, see MidiRegion::isLate. Returns false if it has already ended.
    bool endLateNote(const MidiRegion& event);

    // Drops all events except the note-offs of sounding notes, which become due immediately. Returns the channels that
    // were used since the last call.
    uint32_t keepOnlyNoteEnds();

private:
    void account(const MidiRegion& event);

    struct Events;
    std::unique_ptr<Events> m_events;
    std::array<uint16_t, 128> m_lateNotes {};  // like noteChannels, for late notes
};

}  // namespace kxaudioengine
