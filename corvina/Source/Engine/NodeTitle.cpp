/*
 * Gives a node's title: its own name, which for a folder may be empty, else the channel's name,
 * else a translated placeholder.
 */
#include "corvina/Source/Engine/NodeTitle.h"

#include <QCoreApplication>

#include "corvina/Source/Engine/WsFolderEngine.h"

QString titleOf(const WsNodeEngine& node)
{
    const auto name = node.name();
    if (!name.isEmpty() || dynamic_cast<const WsFolderEngine*>(&node))
        return name;
    const auto channelName = node.channelName();
    return channelName.isEmpty() ? QCoreApplication::translate("WsPatchListController", "Untitled Patch") : channelName;
}
