// Lets another thread read the sound of a stream. Passes the signal through unchanged and without delay.
#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class TapNode final : public OwnNode {
public:
    // Copies the latest samples (at most one second), with all channels mixed. Returns false if there are not enough
    // samples yet. Thread-safe.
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
