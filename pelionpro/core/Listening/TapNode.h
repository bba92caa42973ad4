// Lets another thread hear what a stream plays, and changes nothing: no sound, no delay.
#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class TapNode final : public OwnNode {
public:
    // The last samples, all channels in one, up to a second of them. False when there have not been as many yet. Any
    // thread.
    bool copyLatest(std::span<float> samples) const;
    double rate() const { return m_rate; }

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long PlugInfo(short selector) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    double m_rate = 44100;
    std::vector<Relaxed<float>> m_ring;
    std::atomic<uint64_t> m_numWritten = 0;
};

}  // namespace pelion
