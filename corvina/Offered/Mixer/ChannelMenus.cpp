/*
 * Shows both menus with exec(), which returns only when the menu has closed. The callbacks write
 * the user's choice into local variables that they capture by reference, so these must outlive
 * exec().
 */
#include "corvina/Offered/Mixer/ChannelMenus.h"

#include <QWidget>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Mixer/Views/PlugInMenu.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"

PlugInChoice showPlugInMenuForSlotAtPointInView(
    const WsAbstractChannel& channel, int slot, const QPoint& point, QWidget* view)
{
    PlugInChoice choice;
    const auto take = [&](const auto& plugIn) {
        // A null plug-in gives {-1, -1}. Without a call to this function, `choice` keeps its
        // initial value, `cancelled` (-2).
        choice = plugIn ? PlugInChoice {plugIn->catalogueIndex(), plugIn->configuration()} : PlugInChoice {-1};
    };
    const auto menu = newPlugInMenu(channel.sortedPlugInsFromSlot(slot), channel.currentPlugInForSlot(slot), take);
    menu->exec(view ? view->mapToGlobal(point) : point);
    return choice;
}

int showChannelStripMenuForViewAtPoint(
    const std::shared_ptr<WsAbstractChannel>& channel, QWidget* view, const QPoint& point)
{
    constexpr int loaded = 0;
    constexpr int failed = 1;
    int result = loaded;
    const auto menu = newChannelStripMenu(channel, [&](const QString&) { result = failed; });
    // exec() returns null if the user chose nothing, and then `result` doesn't count.
    return menu->exec(view ? view->mapToGlobal(point) : point) ? result : channelStripMenuCancelled;
}
