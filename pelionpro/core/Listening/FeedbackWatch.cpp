#include "pelionpro/core/Listening/FeedbackWatch.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "pelionpro/core/Listening/ListeningThread.h"
#include "pelionpro/core/Listening/TapNode.h"

namespace pelion {

FeedbackWatch::FeedbackWatch(CDriver& engine, short stream, int32_t numChannels)
    : m_engine(engine),
      m_stream(stream),
      m_node(static_cast<TapNode*>(OwnNode::make(engine, OwnNode::Tap, numChannels))),
      m_detectors(size_t(numChannels)),
      m_samples(FeedbackDetector::kNumSamples),
      m_repeating(FeedbackDetector::kNumRepeating)
{
    if (!m_node)
        return;
    constexpr short last = 255;  // after all plug-ins of the input
    m_engine.InsertPlug(m_node, kInputStream, m_stream, last);
    ListeningThread::shared().add(this, [this] {
        for (size_t channel = 0; channel < m_detectors.size(); ++channel) {
            auto& detector = m_detectors[channel];
            if (m_node->copyLatest(m_samples, channel) && detector.hear(m_samples))
                m_hasFeedback = true;
            if (detector.standsAtLimit() && m_node->copyLatest(m_repeating, channel)
                && FeedbackDetector::repeatsExactly(m_repeating))
                m_hasFeedback = true;
        }
    });
}

FeedbackWatch::~FeedbackWatch()
{
    if (!m_node)
        return;
    ListeningThread::shared().remove(this);
    m_engine.RemovePlug(m_node, kInputStream, m_stream);
    m_engine.DisposePlug(m_node);
}

}  // namespace pelion
