// The menu of a channel strip's settings, and its keyboard shortcuts. Main thread only.
#pragma once

#include <functional>
#include <memory>

class QKeyEvent;
class QMenu;
class QString;
class WsAbstractChannel;

// Commands for the next and the previous setting, save and reset; recent settings; all settings for the type of the
// channel. `failed` is called with the name of a setting that could not be loaded.
std::unique_ptr<QMenu> newChannelStripMenu(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::function<void(const QString& name)>& failed);

// Handles the shortcuts for the next and the previous setting. Returns false for other keys.
bool plugInChannelStripMenuKeyEquivalent(WsAbstractChannel& channel, const QKeyEvent& event);

// Asks where to save the channel strip as a setting, and saves it.
void channelStripSaveAction(WsAbstractChannel& channel);
