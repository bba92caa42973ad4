#include "pelionpro/core/Strips/PnEvent.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float silence = -144;
constexpr int32_t lastPosition = 233;
constexpr int32_t unityPosition = 165;

// Converts between two scales, linearly below and above `unity` (0 dB).
int32_t rescaled(int32_t value, int32_t unity, int32_t max, int32_t newUnity, int32_t newMax)
{
    value = std::clamp(value, 0, max);
    const double result = value <= unity
        ? double(value) * newUnity / unity
        : newUnity + double(value - unity) * (newMax - newUnity) / (max - unity);
    return int32_t(std::lround(result));
}

}  // namespace

// The gain is the square of volume / unity.
float PnEvent_AutomationVolumeToDb(int32_t volume)
{
    if (volume <= 0)
        return silence;
    return std::max(silence, float(40 * std::log10(double(volume) / kPnVolumeUnity)));
}

int32_t PnEvent_AutomationDbToVolume(float dB)
{
    if (!(dB > silence))
        return 0;
    // For loud volumes, a float has a precision of 32 units. Rounding to multiples of 64 restores fader positions
    // exactly.
    constexpr double grain = 64;
    const double volume = kPnVolumeUnity * std::pow(10, double(dB) / 40);
    return int32_t(std::min<double>(std::round(volume / grain) * grain, kPnVolumeMax));
}

int32_t PnEvent_Volume233ToAutomation(int32_t position)
{
    return rescaled(position, unityPosition, lastPosition, kPnVolumeUnity, kPnVolumeMax);
}

int32_t PnEvent_AutomationToVolume233(int32_t volume)
{
    return rescaled(volume, kPnVolumeUnity, kPnVolumeMax, unityPosition, lastPosition);
}
