#pragma once

#include <cstdint>

// One unit of 8 bytes: std::atomic<WsTimeSignature> needs no lock.
struct alignas(8) WsTimeSignature {
    int32_t numerator = 4;
    int32_t denominator = 2;  // the power of two: 2 stands for quarters

    bool operator==(const WsTimeSignature&) const = default;
};
