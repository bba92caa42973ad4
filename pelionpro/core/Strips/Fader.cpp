/*
 * Multiplies volume, expression and pan into one level for each side, with mute as zero, and
 * rounds only at the end.
 */
#include "pelionpro/core/Strips/Fader.h"

#include <algorithm>

#include "kxaudioengine/Engine/Streams/MDCDriverTrack.h"

namespace pelion {

namespace {

// 127.9 becomes 0 and 128.6 becomes 129. The upper limit keeps the conversion to an integer from
// overflowing.
int32_t engineLevel(double level)
{
    constexpr double least = 128;
    return level < least ? 0 : int32_t(std::min(level + 0.5, double(INT32_MAX)));
}

// Returns the level that results from the fader.
double faderLevel(const Fader& fader)
{
    return fader.isMuted ? 0.0 : double(std::max(fader.volume, 0)) * fader.expression / 127.0;
}

SideLevels panned(double level, const Fader& fader)
{
    const PanGains gains = panGains(fader.pan, char(fader.panLaw));
    return { engineLevel(level * double(gains.left)), engineLevel(level * double(gains.right)) };
}

}  // namespace

SideLevels outputLevels(const Fader& fader) { return panned(faderLevel(fader), fader); }

SideLevels sendLevels(const Fader& fader, int32_t sendVolume, PnSend::Mode mode)
{
    double level = std::max(sendVolume, 0);
    // Dividing by unity makes the fader a factor: at kPnVolumeUnity with full expression, the send
    // level stays as it is.
    if (mode != PnSend::PreFader)
        level *= faderLevel(fader) / kPnVolumeUnity;
    const int32_t both = engineLevel(level);
    return mode == PnSend::PostPan ? panned(level, fader) : SideLevels { both, both };
}

}  // namespace pelion
