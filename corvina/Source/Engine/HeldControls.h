// The keys, pedals and wheels that are not at rest, as the last events have left them.
#pragma once

#include <cstddef>
#include <vector>

#include "platform/midi/MidiMessage.h"
#include "platform/midi/WsMIDIPortReference.h"

// One thread, which may play: the list never grows.
class HeldControls {
public:
    HeldControls() { m_held.reserve(most); }

    bool isEmpty() const { return m_held.empty(); }
    // False for one that there is no room for.
    bool note(WsMIDIPortReference port, const CEv& event);

    // Calls `run(port, event)` with what brings each to rest, or each of one port.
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
        std::erase_if(m_held, [&](const Held& held) {
            if (held.port == port)
                run(port, restOf(held.event));
            return held.port == port;
        });
    }

private:
    static constexpr size_t most = 4096;
    struct Held {
        WsMIDIPortReference port;
        CEv event;  // its last one
    };
    static CEv restOf(const CEv& event);

    std::vector<Held> m_held;
};
