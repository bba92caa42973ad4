/*
 * Taps an input stream and, on the listening thread, checks its channels for feedback. What
 * hasFeedback() finds becomes a bit in m_feedback, which collects until takeFeedback() clears it.
 * Then probeSteadyTones() may start the one LoopProbe, which the channels share, and passes the
 * delay it asks for to the node.
 */
#include "pelionpro/core/Listening/FeedbackWatch.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "pelionpro/core/Listening/ListeningThread.h"
#include "pelionpro/core/Listening/TapNode.h"

namespace pelion {

FeedbackWatch::FeedbackWatch(CDriver& engine, short stream, int32_t numChannels)
    : m_engine(engine),
      m_stream(stream),
      m_node(static_cast<TapNode*>(OwnNode::make(engine, OwnNode::Tap, numChannels))),
      m_channels(size_t(numChannels)),
      m_samples(FeedbackDetector::kNumSamples),
      m_repeating(FeedbackDetector::kNumRepeating)
{
    if (!m_node)
        return;
    constexpr short last = 255;  // after all plug-ins of the input
    m_engine.InsertPlug(m_node, kInputStream, m_stream, last);
    ListeningThread::shared().add(this, [this] {
        for (size_t channel = 0; channel < m_channels.size(); ++channel) {
            if (hasFeedback(channel))
                m_feedback |= 1U << channel;
        }
        probeSteadyTones();
    });
}

FeedbackWatch::~FeedbackWatch()
{
    if (!m_node)
        return;
    // Comes first: once it returns, no listening call can still use the node.
    ListeningThread::shared().remove(this);
    m_engine.RemovePlug(m_node, kInputStream, m_stream);
    m_engine.DisposePlug(m_node);
}

bool FeedbackWatch::hasFeedback(size_t index)
{
    auto& detector = m_channels[index].detector;
    if (m_node->copyLatest(m_samples, index) && detector.hear(m_samples))
        return true;
    if (detector.standsAtLimit() && m_node->copyLatest(m_repeating, index)
        && FeedbackDetector::repeatsExactly(m_repeating))
        return true;
    // Borrows the start of the buffer, 8192 of its 32768 samples, as repeatsExactly() has finished
    // with them by now.
    const std::span latest(m_repeating.data(), LoopProbe::kNumSamples);
    return m_probe.isRunning() && index == m_probedChannel && m_node->copyLatest(latest, index) && m_probe.hear(latest);
}

void FeedbackWatch::probeSteadyTones()
{
    for (size_t index = 0; index < m_channels.size(); ++index) {
        auto& channel = m_channels[index];
        if (!channel.probes.isDue(channel.detector, m_probe.isRunning()))
            continue;
        m_probe.start(channel.detector.steadyTone());
        m_probedChannel = index;
    }
    // Needed in each call, even without a new start, as m_probe.hear() may just have switched the
    // delay.
    m_node->setDelay(m_probe.delay());
}

}  // namespace pelion
