/*
 * Opens, closes or toggles the window of the plug-in in one slot, by passing the channel's
 * instID() and the slot to the plug-in manager of the channel's document.
 */
#include "corvina/Source/Mixer/Views/PlugInWindows.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "pelionpro/ui/CPnPluginManager.h"

namespace {

CPnPluginManager* pluginManagerOf(const WsAbstractChannel& channel)
{
    const auto* document = WsDocument::of(channel.document());
    return document ? document->pluginManager() : nullptr;
}

}  // namespace

bool openPlugIn(const WsAbstractChannel& channel, int slot)
{
    auto* manager = pluginManagerOf(channel);
    // Without a document or a manager the result is false, as for an empty slot.
    return manager && manager->openPlugin(channel.instID(), slot);
}

bool closePlugIn(const WsAbstractChannel& channel, int slot)
{
    auto* manager = pluginManagerOf(channel);
    return manager && manager->closePlugin(channel.instID(), slot);
}

bool togglePlugIn(const WsAbstractChannel& channel, int slot)
{
    auto* manager = pluginManagerOf(channel);
    return manager && manager->togglePlugin(channel.instID(), slot);
}
