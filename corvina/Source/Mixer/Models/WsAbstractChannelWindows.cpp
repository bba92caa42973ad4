// Opens and closes the windows of a channel's plug-ins.
#include <QScopedValueRollback>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/ui/CPnPluginManager.h"

namespace {

CPnPluginManager* pluginManagerOf(const ConcertDocument* document)
{
    // Without a document there is no manager, and the three methods below then return false.
    return document ? document->pluginManager() : nullptr;
}

}  // namespace

bool WsAbstractChannel::openPlugIn(qint32 slot)
{
    auto* manager = pluginManagerOf(document());
    return manager && manager->openPlugin(instID(), slot);
}

bool WsAbstractChannel::closePlugIn(qint32 slot)
{
    auto* manager = pluginManagerOf(document());
    return manager && manager->closePlugin(instID(), slot);
}

bool WsAbstractChannel::togglePlugIn(qint32 slot)
{
    auto* manager = pluginManagerOf(document());
    return manager && manager->togglePlugin(instID(), slot);
}

void WsAbstractChannel::setPlugInBypassedForSlot(bool bypasses, int slot)
{
    // Both calls come before the lookup, so that the state compared and changed below is the one
    // that remains once comparing has ended.
    takeComparedPlugIn(slot);
    setCompareActive(false);
    const auto plugIn = currentPlugInForSlot(slot);
    if (!plugIn || plugIn->isBypass() == bypasses)
        return;
    willEditStrip();
    // Marks the setting as being edited while the plug-in changes; the former value returns when
    // the method ends.
    const QScopedValueRollback editing(ChannelStripSetting::of(*this).isEditing, true);
    // The opposite value is the right one for undo, because the test above has made sure that the
    // state really changes. Undo runs the same method, which registers the step for redo.
    registerUndo([channel = self(this), bypasses, slot] { channel->setPlugInBypassedForSlot(!bypasses, slot); },
        tr("Bypass Plug-in"));
    plugIn->setBypass(bypasses);
    savedValues::didEditStrip(*this, BaseplateParameter::Bypass + slot);
}
