// The menus of a channel, shown modally. Corvina's own mixer shows them without waiting, by newPlugInMenu() and
// newChannelStripMenu(). Points are in the view's coordinates, or on the screen without a view. Main thread only.
#pragma once

#include <QtGlobal>
#include <memory>

class QPoint;
class QWidget;
class WsAbstractChannel;

// Lets the user choose one of sortedPlugInsFromSlot(), and changes nothing.
struct PlugInChoice {
    static constexpr qint32 cancelled = -2;
    qint32 plugIn = cancelled;  // in the engine framework's catalogue; -1 for none
    qint32 configuration = -1;
};
PlugInChoice showPlugInMenuForSlotAtPointInView(
    const WsAbstractChannel& channel, int slot, const QPoint& point, QWidget* view);

// Lets the user load a setting. Returns 0 if one was loaded, or an error.
constexpr int channelStripMenuCancelled = -1;
int showChannelStripMenuForViewAtPoint(
    const std::shared_ptr<WsAbstractChannel>& channel, QWidget* view, const QPoint& point);
