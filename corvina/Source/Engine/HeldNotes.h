// Held notes, and the keys that they press on strips and external instruments. Two keyboards can hold the same key of
// an instrument. Its note-off then waits for the last of them, so that no player cuts off another one's note. An
// instrument receives as many note-offs as note-ons. Drum triggers may send no note-offs: their hits of one key are one
// note here. For the MIDI thread: the list never grows.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "corvina/Source/Engine/Performance.h"

inline namespace performance_engine {

// How a channel changes a controller. A copy, as the channel may be deleted before its notes end.
struct ControllerTransform {
    int32_t in = -1;  // -1: none is changed
    int32_t out = 0;
    std::array<uint8_t, 128> values {};
};

struct HeldNote {
    MIDIInput input;
    int32_t key = 0;
    PartDestination destination;
    int32_t soundingKey = 0;
    uint32_t channelNumber = 0;  // see WsChannelEngine::number
    // Whether the channel gets these controls as they come.
    bool takesPressure = true;
    bool takesBreath = true;
    bool takesExpression = true;
    bool takesModulation = true;
    // Makes breath, expression or modulation of another controller, or changes its values.
    ControllerTransform transform {};
    int32_t numPresses = 1;  // note-ons without a note-off between them
    bool isOfFormerPatch = false;
    bool isReleased = false;  // its note-off waits, because another note holds the same key of the instrument
    bool isOver = false;      // used within release()

    bool pressesSameKeyAs(const HeldNote& other) const
    {
        return soundingKey == other.soundingKey && destination == other.destination;
    }
    // False for the note of an alias, which can take other controllers.
    bool repeats(const HeldNote& other) const
    {
        return !isReleased && !other.isReleased && key == other.key && input == other.input
            && channelNumber == other.channelNumber && pressesSameKeyAs(other);
    }
};

class HeldNotes {
public:
    HeldNotes() { m_notes.reserve(mostNotes); }

    // A note that has no room could never be released.
    bool isFull() const { return m_notes.size() == mostNotes; }

    // Call before the note-on is sent. Calls `end` for earlier notes whose note-off still waits: see release().
    template <typename End>
    void add(const HeldNote& note, const End& end)
    {
        if (m_numReleased > 0)
            endWhere([&](const HeldNote& held) { return held.isReleased && held.pressesSameKeyAs(note); }, end);
        if (m_pressed[placeOf(note)] > 0) {
            const auto repeats = [&](const HeldNote& held) { return held.repeats(note); };
            if (const auto known = std::ranges::find_if(m_notes, repeats); known != m_notes.end()) {
                const int32_t numPresses = std::min(known->numPresses + 1, mostPresses);
                *known = note;
                known->numPresses = numPresses;
                return;
            }
        }
        m_notes.push_back(note);
        ++m_pressed[placeOf(note)];
    }

    // Releases the notes for which `which` returns true. Calls `end` for each note whose note-off is due.
    template <typename Which, typename End>
    void release(const Which& which, const End& end)
    {
        bool hasReleased = false;
        for (auto& note : m_notes) {
            if (note.isReleased || !which(note))
                continue;
            note.isReleased = hasReleased = true;
            ++m_numReleased;
            --m_pressed[placeOf(note)];
        }
        if (hasReleased)
            endWhere([this](const HeldNote& note) { return note.isReleased && !isPressed(note); }, end);
    }

    template <typename Use>
    void forEachHeld(const Use& use) const
    {
        for (const auto& note : m_notes)
            if (!note.isReleased)
                use(note);
    }

    // Updates isOfFormerPatch. Call for each new performance.
    template <typename IsInPlay>
    void leavePatch(const IsInPlay& isInPlay)
    {
        for (auto& note : m_notes)
            note.isOfFormerPatch = !isInPlay(note);
    }

    bool isHeld(const PartDestination& destination, int32_t soundingKey) const
    {
        return std::ranges::any_of(m_notes, [&](const HeldNote& note) {
            return !note.isReleased && note.soundingKey == soundingKey && note.destination == destination;
        });
    }

private:
    static constexpr size_t mostNotes = 8192;
    // No instrument plays more voices of one key, and thousands of note-offs at once would hold up a MIDI cable.
    static constexpr int32_t mostPresses = 64;

    static size_t placeOf(const HeldNote& note)
    {
        const auto instrument = note.destination.strip >= 0 ? note.destination.strip : note.destination.port.index;
        return (static_cast<size_t>(instrument) * 128 + static_cast<size_t>(note.soundingKey)) % mostNotes;
    }

    // Whether another note still holds this key of the instrument.
    bool isPressed(const HeldNote& note) const
    {
        return m_pressed[placeOf(note)] > 0 && std::ranges::any_of(m_notes, [&](const HeldNote& other) {
            return !other.isReleased && other.pressesSameKeyAs(note);
        });
    }

    template <typename Which, typename End>
    void endWhere(const Which& which, const End& end)
    {
        for (auto& note : m_notes)
            note.isOver = which(note);
        std::erase_if(m_notes, [&](const HeldNote& note) {
            if (note.isOver) {
                --m_numReleased;
                end(note);
            }
            return note.isOver;
        });
    }

    std::vector<HeldNote> m_notes;
    size_t m_numReleased = 0;  // of m_notes
    // The number of notes that are not released, by placeOf(). Spares the search for others with many parts.
    std::array<uint16_t, mostNotes> m_pressed {};
};

}  // namespace performance_engine
