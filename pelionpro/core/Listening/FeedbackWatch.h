// Listens for feedback on an input of the device. Main thread, except for what says otherwise.
#pragma once

#include <atomic>
#include <vector>

#include "pelionpro/core/Listening/FeedbackDetector.h"

class CDriver;

namespace pelion {

class TapNode;

class FeedbackWatch {
public:
    // Of an input stream with so many channels. The engine outlives it.
    FeedbackWatch(CDriver& engine, short stream, int32_t numChannels);
    ~FeedbackWatch();
    FeedbackWatch(const FeedbackWatch&) = delete;
    FeedbackWatch& operator=(const FeedbackWatch&) = delete;

    // Whether there has been some since the last call.
    bool takeFeedback() { return m_hasFeedback.load() && m_hasFeedback.exchange(false); }

private:
    CDriver& m_engine;
    const short m_stream;
    TapNode* const m_node;
    FeedbackDetector m_detector;  // the listening thread's
    std::vector<float> m_samples;
    std::atomic<bool> m_hasFeedback = false;
};

}  // namespace pelion
