// Mixes a surround signal down to stereo. Each speaker is panned by its angle: with equal power between the front
// speakers, and fully to one side beyond them. Rear speakers are attenuated by 3 dB. The low-frequency channel is
// omitted. Real-time safe; use it from one thread at a time.
#pragma once

#include <array>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CDownMixer {
public:
    // Calculates the gains for the format `source` with speakers at `sourceAngles`; `target` must be kBusStereo. Both
    // angle tables come from AngleForChannelTab.
    void Coefficients(TAudioBusFormat target, TAudioBusFormat source, const float* targetAngles,
                      const float* sourceAngles);
    // The formats of the last call of Coefficients().
    TAudioBusFormat target() const { return m_target; }
    TAudioBusFormat source() const { return m_source; }

    // `inputs` are the source's channels in the order of channelOrder(); null: silent. The mix is written to the first
    // two `outputs`, which may equal the first two inputs.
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
