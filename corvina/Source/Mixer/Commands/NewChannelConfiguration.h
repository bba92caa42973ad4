// Gives new channels the format, routing and keyboard that the user has chosen in the New Channel Strip sheet. Use one
// object for all channels of a command: it asks only once about feedback, and applies the answer to all. Main thread
// only.
#pragma once

#include <QCoreApplication>
#include <optional>

#include "corvina/Source/Mixer/Commands/NewChannelChoices.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/ui/Alert.h"

class NewChannelConfiguration {
    Q_DECLARE_TR_FUNCTIONS(WsNewChannelController)

public:
    // For a channel that is in the mixer, but not in the node yet.
    void configureChannelForNode(WsAbstractChannel& channel, WsAbstractNode& node);

private:
    void setInput(WsAbstractChannel& channel, const WsAbstractNode& node);
    // Needed because the channel is in no node yet; a node would do this itself.
    static void ensureAuxesExist(const WsAbstractChannel& channel, WsAbstractNode& node);
    // Asks the user to protect or mute a channel whose microphone could feed back through the loudspeakers.
    void checkFeedbackForChannel(WsAbstractChannel& channel, const WsAbstractNode& node);
    static Alert::Answer askAboutFeedback();

    const NewChannelChoices m_choices = NewChannelChoices::remembered();
    std::optional<Alert::Answer> m_feedbackAnswer;
};
