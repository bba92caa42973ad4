// Delays a signal by a fixed number of frames. The engine uses it to let signals that took paths of different latency
// arrive together, and to keep a bypassed plug-in's latency.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"

class MDDelayLine {
public:
    explicit MDDelayLine(TAudioBusFormat format);

    // Makes room for a delay and sets it: 0, or kMemFullErr. Without `resize` only what fits into the room there is: a
    // longer delay changes nothing. No thread may process meanwhile.
    Long SetDelay(Long frames, bool resize);

    // Delays the channels that both sides have; `inputs` and `outputs` may be the same. Real-time thread. What enters a
    // new line first fades in: it may be in the middle of a sound.
    void process(const float* const* inputs, float* const* outputs, Long frames);
    // Forgets all sound. The next one enters as it is.
    void clear();

    Long delay() const { return m_delay; }
    TAudioBusFormat format() const { return m_format; }

private:
    std::array<SoundBuffer, kNumChannelSlots> m_rings;
    Long m_delay = 0;
    Long m_maxDelay = 0;
    Long m_position = 0;  // of the oldest frame in the rings
    static constexpr Long kFadeIn = 512;
    Long m_fadeIn = kFadeIn;  // frames until the sound enters as it is
    int m_numChannels = 0;  // the highest slot of the format, and 1
    TAudioBusFormat m_format;
};
