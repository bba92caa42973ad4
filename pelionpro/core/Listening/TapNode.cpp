/*
 * Records the latest two seconds of a stream in one ring per channel, while the signal passes. The
 * audio side writes the samples first and then raises m_numWritten, from which copyLatest() on
 * another thread knows what it may read. A delayed output is read back from the same rings, which
 * therefore hold the sound before the delay.
 */
#include "pelionpro/core/Listening/TapNode.h"

#include <algorithm>

namespace pelion {

Long TapNode::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    // Twice the maximum length of a read, so that reading never overlaps with writing.
    for (auto& ring : m_rings)
        ring = std::vector<Relaxed<float>>(size_t(2 * std::max(sampleRate, 1)));
    // The count and the delay start from 0 together. As the delay then grows by far less than one
    // per sample, delay() does not reach back before the first sample.
    m_numWritten = 0;
    m_delay = 0;
    return MDPlug::Load(blockSize, sampleRate, largestBlock);
}

Long TapNode::PlugInfo(short selector)
{
    return selector == kInfoAlwaysRuns || selector == kInfoNeedsLiveLevel ? 1 : MDPlug::PlugInfo(selector);
}

void TapNode::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
    const float*, eProcessLevel)
{
    passOn(*inputs, *outputs, frames);
    const auto& output = outputs->buses[0];
    const uint64_t start = m_numWritten.load(std::memory_order_relaxed);
    for (size_t channel = 0; channel < m_rings.size(); ++channel) {
        auto& ring = m_rings[channel];
        // A mono stream has only channel 0, so both rings get it.
        const float* samples = output.channels[std::min(channel, numChannels(output) - 1)];
        for (Long i = 0; i < frames; ++i)
            ring[size_t((start + uint64_t(i)) % ring.size())] = samples[i];
    }
    // The release pairs with the acquire in copyLatest(): whoever sees the new count also sees the
    // samples below it.
    m_numWritten.store(start + uint64_t(frames), std::memory_order_release);
    // Goes on after the wanted delay is back at 0, until the real one has come down too. The rings
    // must already hold this block, as the output is overwritten from them.
    if (m_delay > 0 || m_wantedDelay > 0)
        delay(output, start, frames);
}

void TapNode::delay(const MDPlugBus& output, uint64_t start, Long frames)
{
    constexpr double change = 0.0035;  // per sample: the pitch changes by six cents meanwhile
    const double wanted = m_wantedDelay;
    const size_t channels = std::min(numChannels(output), m_rings.size());
    for (Long i = 0; i < frames; ++i) {
        // A new delay of 441 samples is reached after 126,000 samples, which is nearly three
        // seconds at 44,100 Hz.
        m_delay += std::clamp(wanted - m_delay, -change, change);
        // The curve through four samples, the latest of which is at most one sample later than the wanted place.
        const auto latest = uint64_t(std::max(m_delay - 1, 0.0));
        const uint64_t place = start + uint64_t(i) - latest;
        // Four samples are needed, back to place - 3. Until there are that many, the signal stays
        // undelayed.
        if (place < 3)
            continue;
        // For a delay of 10.5, latest is 9 and x is 1.5, so the samples 9 to 12 back get the
        // weights -0.0625, 0.5625, 0.5625 and -0.0625. For a delay of 0, the first weight is 1 and
        // the others are 0.
        const double x = m_delay - double(latest);
        const std::array weights {-(x - 1) * (x - 2) * (x - 3) / 6, x * (x - 2) * (x - 3) / 2,
            -x * (x - 1) * (x - 3) / 2, x * (x - 1) * (x - 2) / 6};
        for (size_t channel = 0; channel < channels; ++channel) {
            const auto& ring = m_rings[channel];
            double sum = 0;
            for (size_t back = 0; back < weights.size(); ++back)
                sum += weights[back] * ring[size_t((place - back) % ring.size())];
            output.channels[channel][i] = float(sum);
        }
    }
}

bool TapNode::copyLatest(std::span<float> samples, std::optional<size_t> channel) const
{
    const uint64_t end = m_numWritten.load(std::memory_order_acquire);
    const size_t length = m_rings[0].size();
    if (end < samples.size() || samples.size() > length / 2)
        return false;
    for (size_t i = 0; i < samples.size(); ++i) {
        const size_t place = (end - samples.size() + i) % length;
        // With a channel given, both terms are the same sample, and half their sum is that sample
        // again.
        samples[i] = (m_rings[channel.value_or(0)][place] + m_rings[channel.value_or(1)][place]) / 2;
    }
    return true;
}

}  // namespace pelion
