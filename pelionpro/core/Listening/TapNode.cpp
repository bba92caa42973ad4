#include "pelionpro/core/Listening/TapNode.h"

#include <algorithm>

namespace pelion {

Long TapNode::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    // Twice the maximum length of a read, so that reading never overlaps with writing.
    m_ring = std::vector<Relaxed<float>>(size_t(2 * std::max(sampleRate, 1)));
    m_numWritten = 0;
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
    const float share = 1.0F / float(numChannels(output));
    for (Long i = 0; i < frames; ++i) {
        float sum = 0;
        for (size_t channel = 0; channel < numChannels(output); ++channel)
            sum += output.channels[channel][i];
        m_ring[size_t((start + uint64_t(i)) % m_ring.size())] = sum * share;
    }
    m_numWritten.store(start + uint64_t(frames), std::memory_order_release);
}

bool TapNode::copyLatest(std::span<float> samples) const
{
    const uint64_t end = m_numWritten.load(std::memory_order_acquire);
    if (end < samples.size() || samples.size() > m_ring.size() / 2)
        return false;
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = m_ring[size_t((end - samples.size() + i) % m_ring.size())];
    return true;
}

}  // namespace pelion
