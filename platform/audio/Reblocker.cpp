/*
 * Gathers input until a block is full, runs the procedure on it and queues the output behind what
 * still waits for delivery. Between buffered cycles, m_heard + m_waiting stays at m_frames minus
 * the greatest common divisor of cycle and block, which is why the output cannot run short.
 */
#include "platform/audio/Reblocker.h"

#include <algorithm>
#include <numeric>
#include <utility>

Reblocker::Reblocker(uint32_t inputs, uint32_t outputs, uint32_t frames,
    std::function<void(const AudioBlock&)> procedure)
    : m_frames(frames),
      m_procedure(std::move(procedure)),
      m_inputs(inputs, std::vector<float>(frames)),
      m_outputs(outputs, std::vector<float>(longestCycle + 2 * size_t(frames))),
      m_blockInputs(inputs),
      m_blockOutputs(outputs)
{
}

void Reblocker::play(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames)
{
    if (frames > longestCycle)
        return;
    if (frames != m_cycle)
        prepareFor(frames);
    // prepareFor() has left nothing waiting in this case, as the divisor is then the block size
    // itself.
    if (frames % m_frames == 0)
        return playDirectly(inputs, outputs, frames);

    for (uint32_t done = 0; done < frames;) {
        const uint32_t count = std::min(frames - done, m_frames - m_heard);
        for (size_t i = 0; i < inputs.size(); ++i)
            std::copy_n(inputs[i] + done, count, m_inputs[i].data() + m_heard);
        done += count;
        m_heard += count;
        if (m_heard == m_frames)
            playBlock();
    }
    m_waiting -= frames;
    for (size_t i = 0; i < outputs.size(); ++i) {
        auto* const from = m_outputs[i].data();
        std::copy_n(from, frames, outputs[i]);
        // Moves the undelivered rest to the front, where the next cycle starts reading; m_waiting
        // already excludes the delivered frames.
        std::copy_n(from + frames, m_waiting, from);
    }
}

void Reblocker::playDirectly(std::span<const float* const> inputs, std::span<float* const> outputs, uint32_t frames)
{
    for (uint32_t done = 0; done < frames; done += m_frames) {
        for (size_t i = 0; i < inputs.size(); ++i)
            m_blockInputs[i] = inputs[i] + done;
        for (size_t i = 0; i < outputs.size(); ++i)
            m_blockOutputs[i] = outputs[i] + done;
        m_procedure({m_frames, m_blockInputs, m_blockOutputs});
    }
}

// Drops what is buffered from cycles of another length: the server's output has a gap there anyway.
void Reblocker::prepareFor(uint32_t frames)
{
    m_cycle = frames;
    m_heard = 0;
    // The initial silence is the delay. With cycles of 480 and blocks of 512 the divisor is 32, so
    // 480 frames wait: the first cycle delivers them all without completing a block, and the
    // second completes one and leaves 32.
    m_waiting = m_frames - std::gcd(frames, m_frames);
    for (auto& output : m_outputs)
        std::fill_n(output.begin(), m_waiting, 0.0F);
}

void Reblocker::playBlock()
{
    for (size_t i = 0; i < m_inputs.size(); ++i)
        m_blockInputs[i] = m_inputs[i].data();
    for (size_t i = 0; i < m_outputs.size(); ++i) {
        m_blockOutputs[i] = m_outputs[i].data() + m_waiting;
        // Old samples remain here after earlier deliveries, so the procedure would otherwise find
        // them in its output.
        std::fill_n(m_blockOutputs[i], m_frames, 0.0F);
    }
    m_procedure({m_frames, m_blockInputs, m_blockOutputs});
    m_waiting += m_frames;
    m_heard = 0;
}
