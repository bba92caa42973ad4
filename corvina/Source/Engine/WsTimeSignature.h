#pragma once

#include <cstdint>

#include "pelionpro/core/Time/PnSong.h"

// One unit of 8 bytes: std::atomic<WsTimeSignature> needs no lock.
struct alignas(8) WsTimeSignature {
    int32_t numerator = 4;
    int32_t denominator = 2;  // the power of two: 2 stands for quarters

    PnMeter meter() const { return {numerator, denominator >= 0 && denominator < 31 ? 1 << denominator : 0}; }
    bool isValid() const { return PnIsMeter(meter()); }
    bool operator==(const WsTimeSignature&) const = default;
};
