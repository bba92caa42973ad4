/*
 * Tells the archiver how to refer to an object: a channel by its ID, a node by the numbers of its
 * index path.
 */
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

QVariant WsArchiverDelegate::identityForExternalObject(const QVariant& object)
{
    // Returning the object itself makes the archiver write it in full.
    if (const auto channel = objectIn<WsAbstractChannel>(object))
        return channel->parent() ? variantOf(channel->channelID()) : object;
    const auto node = objectIn<WsAbstractNode>(object);
    if (!node)
        return {};
    const auto path = node->indexPath();
    return QVariantList(path.begin(), path.end());
}
