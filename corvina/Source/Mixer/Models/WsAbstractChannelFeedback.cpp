// What a channel knows of feedback at its input.
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/NotificationCenter.h"

void WsAbstractChannel::setFeedbackProtectionEnabled(bool isEnabled)
{
    // TODO(PnStripSetFeedbackProtected): have the engine watch the input.
    change("isFeedbackProtectionEnabled", m_shared->isFeedbackProtected, isEnabled,
        &WsAbstractChannel::setFeedbackProtectionEnabled, tr("Toggle Feedback Protection"));
}

// TODO(PnInputGetFeedback): the engine does not listen for feedback yet, so none is found.
bool WsAbstractChannel::isFeedbackDetected() const { return false; }
void WsAbstractChannel::setFeedbackDetected(bool) {}

bool WsAbstractChannel::isFeedbackPossible() const
{
    return hasAudioInput() && !isFeedbackProtectionEnabled() && getInputIndex() && isSignalFlowAudible();
}

void WsAbstractChannel::debugSimulateFeedback()
{
    if (m_document)
        NotificationCenter::defaultCenter().post(WsDocument::audioDidFeedBackNotification, m_document.data());
}
