// The mixer during a performance: the tuner, the protection against feedback, and plug-ins' requests to the transport.
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "platform/model/application/UserSettings.h"

// ---- The tuner ----

bool WsMixerViewController::isTunerEnabled() const
{
    // The model keeps the tuner's state, so without a document or a model the tuner counts as off.
    const auto mixer = m_document ? m_document->mixerModel() : nullptr;
    return mixer && mixer->isTunerEnabled();
}

// Returns whether the wanted state was reached. Turning the tuner on fails without a channel for
// tuning, or when that channel has no input. Asking for the present state succeeds and changes
// nothing.
bool WsMixerViewController::setTunerEnabled(bool isOn)
{
    if (isOn == isTunerEnabled())
        return true;
    if (isOn && !m_channelForTuning)
        return false;
    // Turning off needs no check of m_document here: the early return has dealt with a tuner that
    // is off, and one that is on implies a document with a model.
    if (isOn)
        updateTuner();
    else
        m_document->mixerModel()->setTunerEnabledNumChannelsInputIndexInputIsBus(false, 0, -1, false);
    // Read the state back, since updateTuner() gives up when the channel has no input. The tuner
    // is then still off, null is passed on so that nothing is bypassed, and the result is false.
    const bool isEnabled = isTunerEnabled();
    bypassTunedInput(isEnabled ? m_channelForTuning : nullptr);
    Commands::validateToolBars();
    return isEnabled == isOn;
}

void WsMixerViewController::setChannelForTuning(const std::shared_ptr<WsAbstractChannel>& channel)
{
    if (channel == m_channelForTuning)
        return;
    // Turning the tuner off first also restores the inputs that were bypassed for the former
    // channel. The block below is then skipped.
    if (!channel)
        setTunerEnabled(false);
    m_channelForTuning = channel;
    if (isTunerEnabled()) {
        bypassTunedInput(channel);
        updateTuner();
    }
    updateBadges();
    Commands::validateToolBars();
}

void WsMixerViewController::updateTuner()
{
    const auto input = m_channelForTuning ? m_channelForTuning->getInputIndex() : std::nullopt;
    if (!input) {
        qWarning("The tuner has no channel with an input.");
        return;
    }
    // The model is given an input, not a channel, so this must run again whenever the channel for
    // tuning, its input or its number of channels changes.
    m_document->mixerModel()->setTunerEnabledNumChannelsInputIndexInputIsBus(
        true, m_channelForTuning->numChannels(), input->index, input->isBus);
}

// Restores the inputs even if the setting has changed since; otherwise the instrument would stay silent.
void WsMixerViewController::bypassTunedInput(const std::shared_ptr<WsAbstractChannel>& channel)
{
    for (const auto& former : std::exchange(m_bypassedForTuning, {}))
        former->setBypassingInput(false, WsAbstractChannel::InputBypass::Tuner);
    if (!channel || !UserSettings::standard().boolForKey("BypassWhileTuning"))
        return;
    // Strips are compared by source, so others that share the input of the tuned one are silenced
    // along with it.
    for (const auto& other : m_selectedNode->effectiveChannels()) {
        if (deviceRoutes::haveSameSource(*other, *channel)) {
            other->setBypassingInput(true, WsAbstractChannel::InputBypass::Tuner);
            m_bypassedForTuning.append(other);
        }
    }
}

// ---- Feedback ----

// Strips can share an input, and thus its mark for detected feedback. So mute all of them before clearing any mark.
// Inaudible strips stay muted until the question about the others is answered.
void WsMixerViewController::audioDidFeedBack()
{
    if (!m_document || !m_selectedNode)
        return;
    WsChannels muted;
    for (const auto& channel : m_selectedNode->effectiveChannels()) {
        // A strip whose input is bypassed already, for the tuner or since an earlier notification,
        // is skipped. So it is neither listed twice in m_mutedForFeedback nor asked about again.
        if (!channel->hasAudioInput() || !channel->isFeedbackProtectionEnabled() || !channel->isFeedbackDetected()
            || channel->isBypassingInput())
            continue;
        channel->setBypassingInput(true, WsAbstractChannel::InputBypass::Feedback);
        muted.append(channel);
    }
    m_mutedForFeedback.append(muted);
    WsChannels audible;
    std::copy_if(muted.begin(), muted.end(), std::back_inserter(audible),
        [](const auto& channel) { return channel->isSignalFlowAudible(); });
    // With nothing audible there is nothing to ask, so the inputs are restored at once. While the
    // panel is open, that would also free the strips it is asking about, so it is left to the
    // answer.
    if (audible.isEmpty()) {
        if (!m_feedbackPanel.isOpen())
            clearFeedback();
        return;
    }
    auto* controller = m_document->mainWindowController();
    if (controller)
        controller->performInWindow();
    m_feedbackPanel.open(audible, window(), controller && isPerforming(controller->windowMode()),
        [this](FeedbackPanel::Answer answer) { endFeedback(answer); });
}

void WsMixerViewController::endFeedback(FeedbackPanel::Answer answer)
{
    for (const auto& channel : m_feedbackPanel.channels()) {
        if (answer == FeedbackPanel::Answer::Mute)
            ChannelStripSetting::of(*channel).muteForFeedback(*channel);
        else if (answer == FeedbackPanel::Answer::TurnOffProtection)
            channel->setFeedbackProtectionEnabled(false);
    }
    // This comes last because it lifts the bypass: strips that are to be muted must be muted by
    // then, or the feedback could start again.
    clearFeedback();
}

// Restores the muted inputs, and monitors them again.
void WsMixerViewController::clearFeedback()
{
    for (const auto& channel : std::exchange(m_mutedForFeedback, {}))
        channel->setBypassingInput(false, WsAbstractChannel::InputBypass::Feedback);
    if (!m_document || !m_document->mixerModel())
        return;
    for (const auto& input : m_document->mixerModel()->inputChannels())
        if (input->isFeedbackDetected())
            input->setFeedbackDetected(false);
}

// ---- Requests of plug-ins ----

void WsMixerViewController::hintSpecialHandler(qint32 instID, int slot, int parameterIndex)
{
    // Values of parameterIndex that stand for requests. Others end in the default case and are
    // ignored.
    enum Request {
        MetronomeOff = -10000,
        MetronomeOn = -9999,
        HoldMetronome = -9998,
        LetGoOfMetronome = -9997,
        Start = -9996,
        StartInTempo = -9995,
    };
    constexpr int tempoParam = 14;
    auto* controller = m_document ? m_document->mainWindowController() : nullptr;
    const auto channel = m_document ? m_document->mixerModel()->channelForInstID(instID) : nullptr;
    const auto plugIn = channel ? channel->currentPlugInForSlot(slot) : nullptr;
    // A plug-in that is found must be the loopback or a song. If none is found, the request still
    // passes, but StartInTempo then does nothing, as it has no parameter to read the tempo from.
    if (!controller || (plugIn && plugIn->plugInID() != kPnLoopback && !plugIn->isSong()))
        return;
    switch (parameterIndex) {
    case MetronomeOff:
    case MetronomeOn: return UserSettings::standard().setValue(parameterIndex == MetronomeOn, "metronomeEnabled");
    case HoldMetronome:
        return controller->retainMetronome();
    case LetGoOfMetronome:
        return controller->releaseMetronome();
    case Start:
        return controller->actionStart();
    case StartInTempo:
        if (!plugIn)
            return;
        // Maps the parameter linearly to the tempo: 0 gives 40, 0.4 gives 120 and 1 gives 240. The
        // tempo is set before the start, so that playing begins with it.
        m_document->corvinaEngine()->corvinaConfiguration().setTempo(plugIn->floatValueOfParam(tempoParam) * 200 + 40);
        // The plug-in has started the song already, at the end of its take.
        if (!m_document->sequencerIsPlaying())
            controller->actionStart();
        return;
    default:
        return;
    }
}
