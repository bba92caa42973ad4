// A test tone for devices.
#pragma once

#include <atomic>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "platform/audio/AudioDevice.h"

inline namespace platform_tests {

struct Tone {
    double frequency = 440;
    double level = 0.5;
    double rate = 48000;
    std::atomic<uint64_t> position = 0;
    std::atomic<int> dirtyOutputs = 0;  // output samples that were not cleared before the call

    // Plays on all channels.
    void operator()(const AudioBlock& block)
    {
        for (uint32_t frame = 0; frame < block.frames; ++frame, ++position) {
            const double phase = 2 * std::numbers::pi * frequency * static_cast<double>(position) / rate;
            for (auto* output : block.outputs) {
                dirtyOutputs += output[frame] != 0;
                output[frame] = static_cast<float>(level * std::sin(phase));
            }
        }
    }
};

}  // namespace platform_tests
