// The frequency of a tone between the bins of a spectrum.
#pragma once

#include <algorithm>

namespace pelion {

// Distance in bins from the strongest bin to the tone's frequency. For magnitudes of a Hann-windowed spectrum.
inline double offsetOfPeak(double below, double strongest, double above)
{
    const double ratio = std::max(below, above) / strongest;
    const double offset = (2 * ratio - 1) / (ratio + 1);
    return above > below ? offset : -offset;
}

}  // namespace pelion
