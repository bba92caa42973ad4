// The MIDI events that wait for an instrument, and the notes that sound on it. An instrument has two: one for events
// with a time, one for live events.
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

    // When an event is to be played that has no time of its own.
    static constexpr Position kNow = INT64_MIN;

    // Queues an event and, for a length above 0, the end of its note; both or none. `due` counts, not the event's time.
    // kQueueFullErr when there is no room. A live queue takes 1024 events, the last 256 of them only note-offs; a timed
    // one 127. Thread-safe.
    Long push(const MidiRegion& event, Position due = kNow);

    // Thread-safe.
    bool isEmpty() const;

    // The rest belongs to the real-time thread the stream, or to the host's while none does.

    struct Waiting : MidiRegion {
        Position due = kNow;
    };
    // The first event, in order of time, or null.
    const Waiting* first();
    // Takes it away. With `played`, keeps account of the notes that it starts and ends.
    void pop(bool played);

    // Bit c is set while a note sounds on channel c, for each key, and once channel c was used at all.
    std::array<uint16_t, 128> noteChannels {};
    Relaxed<uint32_t> usedChannels = 0U;

    // Ends the late note of the event's key and channel, see MidiRegion::isLate. False when none sounds any more.
    bool endLateNote(const MidiRegion& event);

    // Drops everything but the ends of notes that sound, which become due at once. Answers the channels that were in
    // use since the last call.
    uint32_t keepOnlyNoteEnds();

private:
    void account(const MidiRegion& event);

    struct Events;
    std::unique_ptr<Events> m_events;
    std::array<uint16_t, 128> m_lateNotes {};  // as noteChannels
};

}  // namespace kxaudioengine
