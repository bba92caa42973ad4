// The menu of a channel strip's settings. Main thread only.
#pragma once

#include <functional>
#include <memory>

class QMenu;
class QString;
class WsAbstractChannel;

// Next and previous, save and reset, the last ones used, and all that there are for the type of the channel. `failed`
// is told the name of a setting that could not be loaded.
std::unique_ptr<QMenu> newChannelStripMenu(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::function<void(const QString& name)>& failed);
