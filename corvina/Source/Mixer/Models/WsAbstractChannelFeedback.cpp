// Handles feedback at the inputs of a channel.
#include <algorithm>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Listening/PnFeedback.h"

// Keeps a strip's feedback protection and reports, simulates or clears feedback. Protection
// reaches the engine only if change() reports a real change, and change() is also given this
// setter for undo. Detection belongs to the input channels: an input asks about itself, while
// other strips ask the inputs that feed them, and one hit is enough.
void WsAbstractChannel::setFeedbackProtectionEnabled(bool isEnabled)
{
    if (change("isFeedbackProtectionEnabled", m_shared->isFeedbackProtected, isEnabled,
            &WsAbstractChannel::setFeedbackProtectionEnabled, tr("Toggle Feedback Protection")))
        PnStripSetFeedbackProtected(pelionDocument(), instID(), isEnabled);
}

bool WsAbstractChannel::isFeedbackDetected() const
{
    if (isInput())
        return PnInputGetFeedback(pelionDocument(), instID());
    // An input strip has two inputs of the device, which can be a microphone and a guitar.
    const auto heard = getInputIndex();
    // Limits the question to one side for a mono strip: input index 3 gives side 3 % 2 = 1, index
    // 2 gives side 0. Otherwise no side is passed.
    const auto side = heard && numChannels() == 1 ? std::optional(heard->index % 2) : std::nullopt;
    return std::ranges::any_of(inputChannels(),
        [&](const auto& input) { return PnInputGetFeedback(input->pelionDocument(), input->instID(), side); });
}

void WsAbstractChannel::setFeedbackDetected(bool isDetected)
{
    for (const auto& input : isInput() ? WsChannels {self(this)} : inputChannels()) {
        if (isDetected)
            PnInputSimulateFeedback(input->pelionDocument(), input->instID());
        else
            PnInputClearFeedback(input->pelionDocument(), input->instID());
    }
}

bool WsAbstractChannel::isFeedbackPossible() const
{
    return hasAudioInput() && !isFeedbackProtectionEnabled() && getInputIndex() && isSignalFlowAudible();
}

void WsAbstractChannel::debugSimulateFeedback() { setFeedbackDetected(true); }
