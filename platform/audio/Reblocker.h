// Calls a procedure with blocks of one size, whatever sizes the audio arrives in. When these are multiples of the block
// it works on the caller's own buffers and adds no delay; otherwise it adds the shortest delay that never runs dry.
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

    // Neither locks nor allocates. `outputs` are cleared, and stay so in a cycle of more than `longestCycle` frames.
    void play(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames);

private:
    void playDirectly(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames);
    void prepareFor(uint32_t frames);
    void playBlock();

    const uint32_t m_frames;
    const std::function<void(const AudioBlock&)> m_procedure;
    uint32_t m_cycle = 0;    // the cycle's length that the following is prepared for
    uint32_t m_heard = 0;    // frames in m_inputs, less than a block
    uint32_t m_waiting = 0;  // frames in m_outputs that have not been handed out
    std::vector<std::vector<float>> m_inputs;
    std::vector<std::vector<float>> m_outputs;
    std::vector<const float*> m_blockInputs;
    std::vector<float*> m_blockOutputs;
};
