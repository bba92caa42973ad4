/*
 * Plays a queue of 16-bit buffers through a device stream and resamples it on the way. Two threads
 * share the ring: the device's thread reads in play(), and the thread started by start() refills.
 * The buffers from m_numPlayed up to m_numFilled are ready to play, and each thread advances only
 * its own counter.
 */
#include "platform/audio/Offered/AudioQueue.h"

#include <algorithm>
#include <utility>

#include "platform/audio/AudioDevices.h"

namespace {

constexpr int priority = 5;  // that of a client of the audio server
constexpr uint32_t preferredBlock = 512;

}  // namespace

AudioQueue::AudioQueue(double rate, uint32_t framesPerBuffer, std::function<void(std::span<int16_t>)> fill)
    : m_rate(rate), m_fill(std::move(fill))
{
    // Filled here, since m_numFilled starts at kNumBuffers. Two samples make a frame.
    for (auto& buffer : m_buffers) {
        buffer.resize(2 * size_t(framesPerBuffer));
        m_fill(buffer);
    }
}

AudioQueue::~AudioQueue()
{
    // The stream goes first, as its procedure uses the other members. m_ends must be set before
    // the post, or refill() could wake, miss it and wait again.
    m_stream.reset();
    m_ends = true;
    m_wake.post();
    m_thread.reset();
}

bool AudioQueue::start()
{
    if (m_stream)
        return m_stream->start();
    const auto* devices = AudioDevices::current();
    const auto device = devices ? devices->defaultDevice(AudioSide::Output) : nullptr;
    const double deviceRate = device ? device->rate().value_or(0) : 0;
    if (deviceRate <= 0)
        return false;
    // For example, 32000 / 48000 advances 2/3 of a queue frame per device frame.
    m_step = m_rate / deviceRate;
    m_stream = device->open({.hasOutputs = true,
        .frames = device->blockSizes().clamp(preferredBlock),
        .procedure = [this](const AudioBlock& block) { play(block); }});
    if (!m_stream)
        return false;
    m_thread.emplace("audio queue", priority, [this] { refill(); });
    return m_stream->start();
}

void AudioQueue::play(const AudioBlock& block)
{
    for (uint32_t frame = 0; frame < block.frames; ++frame, m_phase += m_step) {
        for (; m_phase >= 1; m_phase -= 1) {
            // On an underrun the rest of the block stays unwritten; m_phase remains at least 1, so
            // the next block resumes here.
            if (!advance())
                return;
        }
        for (size_t side = 0; side < std::min<size_t>(block.outputs.size(), 2); ++side)
            block.outputs[side][frame] = m_last[side] + static_cast<float>(m_phase) * (m_next[side] - m_last[side]);
    }
}

// Takes the next frame of the queue. False while it waits for one.
bool AudioQueue::advance()
{
    const uint32_t current = m_numPlayed;
    if (current == m_numFilled)
        return false;
    const auto& buffer = m_buffers[current % kNumBuffers];
    m_last = m_next;
    for (float& next : m_next)
        next = static_cast<float>(buffer[m_sample++]) / 32768;
    if (m_sample == buffer.size()) {
        m_sample = 0;
        // Counted only after the last sample is read, since refill() then overwrites this buffer.
        m_numPlayed = current + 1;
        m_wake.post();
    }
    return true;
}

void AudioQueue::refill()
{
    while (true) {
        m_wake.wait();
        if (m_ends)
            return;
        m_fill(m_buffers[m_numFilled % kNumBuffers]);
        // Counted after filling, so that advance() never reads a half-filled buffer.
        ++m_numFilled;
    }
}
