// Measures what arrives where it stands in a stream, and changes nothing: for places that the engine has no meter for.
#pragma once

#include <array>
#include <atomic>

#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class PeakNode final : public OwnNode {
public:
    // The highest since the last call. Main thread.
    float takePeak(size_t channel) { return m_peaks[channel].exchange(0); }

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    std::array<std::atomic<float>, 2> m_peaks {};
};

}  // namespace pelion
