#pragma once

#include <array>
#include <cstdint>

// The host's transport state for one block: 13 numbers that are only interpreted by the host and the receiving devices.
// The constructor's callback fills them; the others are 0.
class CMusicalContext {
public:
    using Callback = void (*)(int32_t position, int32_t frames, CMusicalContext* context);

    CMusicalContext(int32_t position, int32_t frames, Callback callback) { callback(position, frames, this); }

    std::array<int32_t, 13> words {};
};
