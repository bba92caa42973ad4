/*
 * Hands the input on to the output, then raises a stored maximum per channel to the block's
 * largest magnitude, so that it builds up over several blocks until it is taken.
 */
#include "pelionpro/core/Strips/PeakNode.h"

#include <algorithm>
#include <cmath>

namespace pelion {

void PeakNode::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
    const float*, eProcessLevel)
{
    passOn(*inputs, *outputs, frames);
    const auto& output = outputs->buses[0];
    for (size_t channel = 0; channel < numChannels(output); ++channel) {
        float peak = m_peaks[channel];
        for (Long i = 0; i < frames; ++i)
            peak = std::max(peak, std::abs(output.channels[channel][i]));
        m_peaks[channel] = peak;
    }
}

}  // namespace pelion
