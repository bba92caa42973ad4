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

    // Whether the paths name channel strip settings, and the node has that place among its normal channels.
    static bool canCreateChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, const WsAbstractNode& node);
    // Adds a channel for each file. False at the first that fails, which the user is told; the caller takes back the
    // others with its undo group. `interactively` has the mixer select them and take the keyboard.
    static bool createChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, WsAbstractNode& node, bool interactively = true);

private:
    static std::shared_ptr<WsAbstractChannel> createChannelWithCSTPath(
        const QString& path, const WsAbstractNode& node, QString& error);
    static void configureChannelForNode(WsAbstractChannel& channel, const WsAbstractNode& node);
};
