// State shared by the parts of SamplerPlayer: instrument, control values, and MIDI controllers. Only used on the
// real-time thread.
#pragma once

#include <array>

#include "kxaudioengine/Sampler/Playing/ModulationMatrix.h"
#include "kxaudioengine/Sampler/Playing/PlayedControls.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

class CSamplerInst;

inline namespace kxaudioengine {
class ZoneMatrix;
}  // namespace kxaudioengine

inline namespace kxaudioengine {

struct SamplerState {
    SamplerState(const SamplerValues& allValues, double rate, int outputs, bool surround)
        : values(allValues), sampleRate(rate), numOutputs(outputs), isSurround(surround),
          killFadeLength(Long(rate * 4 * 0.001))
    {
    }

    const SamplerValues& values;
    const double sampleRate;
    const int numOutputs;
    const bool isSurround;      // the outputs are the speakers of one signal
    const Long killFadeLength;  // fade-out of voices that are cut

    PlayedControls controls;
    ModulationMatrix modulation;
    SamplerRandom random;

    // Null if there is nothing to play. Only valid during SamplerPlayer::process.
    const CSamplerInst* instrument = nullptr;
    const ZoneMatrix* matrix = nullptr;

    std::array<uint8_t, 128> controllers {};
    Long bendValue = 0;       // -8192 to 8191
    Long bendCents = 0;
    Long remoteTuneCents = 0;  // tuning that is set by keys
    Long holdState = 0;       // not 0: released keys keep sounding
    Long keySwitch = -1;      // last key switch that was pressed
    float expressionGain = 1;
    float relativeVolumeGain = 1;

    bool isMono() const { return values[kControlMonoMode] != kPoly; }
    bool isLegato() const { return values[kControlMonoMode] == kLegato; }
    Long framesOf(double milliseconds) const { return Long(milliseconds * sampleRate * 0.001); }
};

}  // namespace kxaudioengine
