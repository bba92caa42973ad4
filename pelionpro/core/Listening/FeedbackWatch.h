// Listens for feedback on a device input. Main thread only, unless noted.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "pelionpro/core/Listening/FeedbackDetector.h"
#include "pelionpro/core/Listening/LoopProbe.h"
#include "pelionpro/core/Listening/ProbeSchedule.h"

class CDriver;

namespace pelion {

class TapNode;

class FeedbackWatch {
public:
    // Watches an input stream with `numChannels` (1 or 2) channels. The engine must outlive this object.
    FeedbackWatch(CDriver& engine, short stream, int32_t numChannels);
    ~FeedbackWatch();
    FeedbackWatch(const FeedbackWatch&) = delete;
    FeedbackWatch& operator=(const FeedbackWatch&) = delete;

    // Returns the channels on which feedback was detected since the last call, with a bit for each.
    uint32_t takeFeedback() { return m_feedback.load() ? m_feedback.exchange(0) : 0; }

private:
    // Each channel can be the microphone of another singer.
    struct Channel {
        FeedbackDetector detector;
        ProbeSchedule probes;
    };
    bool hasFeedback(size_t index);
    void probeSteadyTones();

    CDriver& m_engine;
    const short m_stream;
    TapNode* const m_node;
    // Only used on the listening thread.
    std::vector<Channel> m_channels;
    std::vector<float> m_samples;
    std::vector<float> m_repeating;  // a longer part
    LoopProbe m_probe;
    size_t m_probedChannel = 0;
    std::atomic<uint32_t> m_feedback = 0;
};

}  // namespace pelion
