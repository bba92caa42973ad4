// Lets another thread read the sound of a stream. Passes the signal through unchanged, and without delay unless it is
// told to.
#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class TapNode final : public OwnNode {
public:
    // Copies the latest samples (at most one second) of one channel (0 or 1), or by default of both, mixed. Returns
    // false if there are not enough samples yet. Thread-safe.
    bool copyLatest(std::span<float> samples, std::optional<size_t> channel = {}) const;
    double rate() const { return m_rate; }
    // Passes the signal on that many samples later. The delay changes so slowly that nobody hears it. Thread-safe.
    void setDelay(int samples) { m_wantedDelay = samples; }

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long PlugInfo(short selector) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    void delay(const MDPlugBus& output, uint64_t start, Long frames);

    double m_rate = 44100;
    std::array<std::vector<Relaxed<float>>, 2> m_rings;  // one for each channel; both hold the sound of a mono stream
    std::atomic<uint64_t> m_numWritten = 0;
    std::atomic<int> m_wantedDelay = 0;
    double m_delay = 0;
};

}  // namespace pelion
