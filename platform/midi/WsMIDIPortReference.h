// Names a MIDI port by its slot in the program's port table, or stands for all of them or none.
#pragma once

#include <cstdint>

// One unit of 8 bytes: std::atomic<WsMIDIPortReference> needs no lock, and a reader never sees half a change.
struct alignas(8) WsMIDIPortReference {
    enum Type : int32_t { Internal = 0, Hardware = 1, ReWire = 2 };

    int32_t type = Internal;
    int32_t index = 0;

    static constexpr WsMIDIPortReference all() { return { Internal, 0 }; }
    static constexpr WsMIDIPortReference none() { return { Internal, -1 }; }
    static constexpr WsMIDIPortReference unknown() { return { Internal, -2 }; }

    bool operator==(const WsMIDIPortReference&) const = default;
};
