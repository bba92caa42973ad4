// Refers to a MIDI port by its slot in the program's port table, or to all ports, or to none.
#pragma once

#include <cstdint>

// 8 bytes, so that std::atomic<WsMIDIPortReference> is lock-free.
struct alignas(8) WsMIDIPortReference {
    enum Type : int32_t { Internal = 0, Hardware = 1, ReWire = 2 };

    int32_t type = Internal;
    int32_t index = 0;

    static constexpr WsMIDIPortReference all() { return { Internal, 0 }; }
    static constexpr WsMIDIPortReference none() { return { Internal, -1 }; }
    static constexpr WsMIDIPortReference unknown() { return { Internal, -2 }; }

    bool operator==(const WsMIDIPortReference&) const = default;
};
