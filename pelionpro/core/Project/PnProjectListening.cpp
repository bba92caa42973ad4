// The tuner and feedback protection of a project.
#include "pelionpro/core/Project/PnProject.h"

#include <set>

#include "pelionpro/core/PnRuntime.h"

using namespace pelion;

// The tuner gets its settings when it is created, so a change drops the old one and lets
// updateTuner() make another. Equal settings leave a running tuner alone.
void PnProject::setTuner(const TunerSettings& settings)
{
    if (settings == std::exchange(m_tunerSettings, settings))
        return;
    m_tuner = nullptr;
    updateTuner();
}

void PnProject::updateTuner()
{
    const MidiLock lock;
    // m_sound only exists together with an engine, so testing it also covers the engine pointer
    // used below.
    if (!m_sound || !m_tunerSettings.isOn)
        m_tuner = nullptr;
    else if (!m_tuner)
        m_tuner = std::make_unique<Tuner>(*PnRuntime::shared().audio.engine(), m_tunerSettings, tunedFrequency);
}

void PnProject::updateFeedbackWatches()
{
    // A set, so that several strips that hear the same pair share one watch.
    std::set<int32_t> wanted;
    for (const auto& [instance, strip] : m_strips) {
        const int32_t numChannels = std::min(strip->settings.numChannels, 2);
        const auto& input = strip->settings.input;
        if (!m_sound || !strip->isFeedbackProtected || input.kind != PnStripInput::DeviceInputs)
            continue;
        // Each input strip is a pair of device inputs.
        if (const auto pair = PnInstance(kPnInputStrip, input.index * numChannels / 2); find(pair))
            wanted.insert(pair);
    }
    const MidiLock lock;
    std::erase_if(m_feedbackWatches, [&](const auto& watch) { return !wanted.contains(watch.first); });
    for (const int32_t input : wanted) {
        if (!m_feedbackWatches.contains(input))
            m_feedbackWatches[input] = m_sound->watchForFeedback(*find(input));
    }
}

void PnProject::feedbackCame(Strip& input, uint32_t channels) const
{
    // The bits add up, so channels reported earlier stay marked.
    input.feedback |= channels;
    if (callbacks.feedbackDetected)
        callbacks.feedbackDetected();
}

void PnProject::reportFeedback()
{
    // The reports are collected first, because a callback that changed the watches would
    // invalidate the iterator of the loop. A watch is null if its input strip has no stream.
    std::vector<std::pair<int32_t, uint32_t>> reports;
    for (const auto& [input, watch] : m_feedbackWatches) {
        if (const auto channels = watch ? watch->takeFeedback() : 0)
            reports.emplace_back(input, channels);
    }
    for (const auto& [input, channels] : reports)
        feedbackCame(*find(input), channels);
}

void PnProject::endListening()
{
    m_tuner = nullptr;
    m_feedbackWatches.clear();
}
