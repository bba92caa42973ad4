#pragma once

#include <array>
#include <cstdint>

// The transport as the host describes it for one block: 13 numbers whose meaning is between the host and the devices that
// get them. The callback fills them during construction; unfilled ones are 0.
class CMusicalContext {
public:
    using Callback = void (*)(int32_t position, int32_t frames, CMusicalContext* context);

    CMusicalContext(int32_t position, int32_t frames, Callback callback) { callback(position, frames, this); }

    std::array<int32_t, 13> words {};
};
