// Delays a signal by a fixed number of frames. The engine uses it for latency compensation between signal paths, and to
// keep the latency of bypassed plug-ins.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"

class MDDelayLine {
public:
    explicit MDDelayLine(TAudioBusFormat format);

    // Sets the delay. Returns 0 or kMemFullErr. Without `resize` no memory is allocated: a delay that is too long is
    // ignored. No thread may process meanwhile.
    Long SetDelay(Long frames, bool resize);

    // Delays the channels that exist in both `inputs` and `outputs`, which may be the same. Real-time thread. The first
    // sound after creation is faded in, as it may start in the middle of a signal.
    void process(const float* const* inputs, float* const* outputs, Long frames);
    // Clears the buffer. The next sound is not faded in.
    void clear();

    Long delay() const { return m_delay; }
    TAudioBusFormat format() const { return m_format; }

private:
    std::array<SoundBuffer, kNumChannelSlots> m_rings;
    Long m_delay = 0;
    Long m_maxDelay = 0;
    Long m_position = 0;  // index of the oldest frame in the ring buffers
    static constexpr Long kFadeIn = 512;
    Long m_fadeIn = kFadeIn;  // frames left of the fade-in
    int m_numChannels = 0;  // highest channel slot of the format + 1
    TAudioBusFormat m_format;
};
