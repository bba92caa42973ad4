// Adds channel strips to the node that is played. Main thread only.
#pragma once

#include <QCoreApplication>
#include <memory>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsNewChannelController {
    Q_DECLARE_TR_FUNCTIONS(WsNewChannelController)

public:
    // An instrument comes with a piano, so that it can be played at once. Null when there can be no further channel,
    // which the user is told.
    static std::shared_ptr<WsAbstractChannel> createChannelWithTypeDocumentAtIndex(
        WsChannelType type, WsDocument& document, qsizetype index);

private:
    static void configureChannelForNode(WsAbstractChannel& channel, const WsAbstractNode& node);
};
