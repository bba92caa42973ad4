// Calls a procedure with blocks of a fixed size, whatever sizes the audio arrives in. Cycles that are multiples of the
// block size are processed in place without delay; others are buffered with the shortest delay that cannot underrun.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "platform/audio/AudioDevice.h"

class Reblocker {
public:
    static constexpr uint32_t longestCycle = 8192;

    Reblocker(uint32_t inputs, uint32_t outputs, uint32_t frames, std::function<void(const AudioBlock&)> procedure);

    // Real-time safe. `outputs` must be cleared by the caller; they stay silent if a cycle exceeds `longestCycle`
    // frames.
    void play(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames);

private:
    void playDirectly(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames);
    void prepareFor(uint32_t frames);
    void playBlock();

    const uint32_t m_frames;
    const std::function<void(const AudioBlock&)> m_procedure;
    uint32_t m_cycle = 0;    // cycle length that the buffers below are prepared for
    uint32_t m_heard = 0;    // input frames buffered, less than a block
    uint32_t m_waiting = 0;  // output frames buffered but not yet delivered
    std::vector<std::vector<float>> m_inputs;
    std::vector<std::vector<float>> m_outputs;
    std::vector<const float*> m_blockInputs;
    std::vector<float*> m_blockOutputs;
};
