// Mixes a surround signal down to stereo. Every speaker is heard from where it stands: between the two front speakers its
// sound is shared out at equal power, beyond them it comes from one side, and what stands behind the listener is softer by
// 3 dB. The low-frequency channel is left out. Used by one thread at a time; nothing in it allocates or locks.
#pragma once

#include <array>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CDownMixer {
public:
    // Prepares for signals of the format `source`, whose speakers stand at `sourceAngles`; `target` is kBusStereo, with the
    // angles of its speakers. Both tables come from AngleForChannelTab.
    void Coefficients(TAudioBusFormat target, TAudioBusFormat source, const float* targetAngles,
                      const float* sourceAngles);
    // What it was prepared for last.
    TAudioBusFormat target() const { return m_target; }
    TAudioBusFormat source() const { return m_source; }

    // `inputs` are the channels of the source in the order of channelOrder(); a null one is silent. The mix goes to the first
    // two of `outputs`, which may be the first two inputs.
    void Process(const float* const* inputs, float* const* outputs, int32_t frames) const;

private:
    struct Gains {
        float left = 0;
        float right = 0;
    };
    std::array<Gains, 8> m_gains;
    TAudioBusFormat m_target = kBusUnknown;
    TAudioBusFormat m_source = kBusUnknown;
};
