// The sets of channels that the mixer and audio files know. Files and settings store the numbers.
#pragma once

#include <cstdint>

enum TAudioBusFormat : int32_t {
    kBusUnknown = 0,
    kBusMono = 1,
    kBusStereo = 2,
    kBusQuad = 3,      // left, right, left surround, right surround
    kBusLCRS = 4,      // left, right, centre, centre surround
    kBus5_1 = 5,
    kBus6_1 = 6,       // 5.1 and a centre surround
    kBus7_1 = 7,       // 5.1 and two side speakers
    kBus7_1Front = 8   // 5.1 and two speakers beside the centre
};
constexpr int kNumBusFormats = 9;
