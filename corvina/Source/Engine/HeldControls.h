// The keys, pedals and wheels that are held, each with its last event.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/midi/MidiMessage.h"
#include "platform/midi/WsMIDIPortReference.h"

// For one thread, which may be a real-time thread: the list never grows.
class HeldControls {
public:
    HeldControls() { m_held.reserve(most); }

    bool isEmpty() const { return m_held.empty(); }
    // Call with each event, and when it came, in microseconds. False if the list is full.
    bool note(WsMIDIPortReference port, const CEv& event, uint64_t time = 0);

    // Call before note(). A keyboard that plays several channels sends its sustain pedal on all of them, but when it
    // comes up, only on those that it plays by then. Returns the event that releases the pedal on another channel.
    std::optional<CEv> restOfSamePedal(WsMIDIPortReference port, const CEv& event) const;

    // Calls `run(port, event)` with the event that releases each control, optionally of one port only.
    template <typename Run>
    void letGo(Run run)
    {
        for (const auto& held : m_held)
            run(held.port, restOf(held.event));
        m_held.clear();
    }
    template <typename Run>
    void letGo(WsMIDIPortReference port, Run run)
    {
        letGoWhere([&](const Held& held) { return held.port == port; }, run);
    }
    // Only the keys of this channel.
    template <typename Run>
    void letGoKeys(WsMIDIPortReference port, int channel, Run run)
    {
        letGoWhere(
            [&](const Held& held) {
                return held.port == port && held.event.isNoteOn() && held.event.channel() == channel;
            },
            run);
    }

private:
    static constexpr size_t most = 4096;
    struct Held {
        WsMIDIPortReference port;
        CEv event;  // the last event of this control
        uint64_t time = 0;
    };
    static CEv restOf(const CEv& event);
    template <typename Matches, typename Run>
    void letGoWhere(Matches matches, Run& run)
    {
        std::erase_if(m_held, [&](const Held& held) {
            const bool isLetGo = matches(held);
            if (isLetGo)
                run(held.port, restOf(held.event));
            return isLetGo;
        });
    }

    std::vector<Held> m_held;
};
