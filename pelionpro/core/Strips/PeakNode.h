// A peak meter that can be inserted anywhere in a stream, for points where the engine has none. Passes the signal
// through unchanged.
#pragma once

#include <array>
#include <atomic>

#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class PeakNode final : public OwnNode {
public:
    // Returns the highest peak since the last call. Main thread only.
    float takePeak(size_t channel) { return m_peaks[channel].exchange(0); }

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    std::array<std::atomic<float>, 2> m_peaks {};
};

}  // namespace pelion
