// Gives new channels the format, the routes and the keyboard that the user has chosen in the New Channel Strip sheet.
// One object serves all channels of a command: it asks only once about feedback, and the answer holds for all of them.
// Main thread only.
#pragma once

#include <QCoreApplication>
#include <optional>

#include "corvina/Source/Mixer/Commands/NewChannelChoices.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/ui/Alert.h"

class NewChannelConfiguration {
    Q_DECLARE_TR_FUNCTIONS(WsNewChannelController)

public:
    // For a channel of the mixer that is not in the node yet.
    void configureChannelForNode(WsAbstractChannel& channel, WsAbstractNode& node);

private:
    void setInput(WsAbstractChannel& channel, const WsAbstractNode& node);
    // The channel is in no node yet, which would see to that.
    static void ensureAuxesExist(const WsAbstractChannel& channel, WsAbstractNode& node);
    // A microphone that is opened in front of the loudspeakers: the user may have it protected or muted.
    void checkFeedbackForChannel(WsAbstractChannel& channel, const WsAbstractNode& node);
    static Alert::Answer askAboutFeedback();

    const NewChannelChoices m_choices = NewChannelChoices::remembered();
    std::optional<Alert::Answer> m_feedbackAnswer;
};
