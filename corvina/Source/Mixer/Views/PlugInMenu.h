// The menu of what a slot can hold: "No Plug-in", and the plug-ins in submenus by their categories.
#pragma once

#include <QList>
#include <QStringList>
#include <functional>
#include <memory>

class DfPlugIn;
class WsRadioMenu;

// The plug-ins are those of sortedPlugInsFromSlot(), and `current`, which may be null, is marked. `choose` gets null
// for none.
std::unique_ptr<WsRadioMenu> newPlugInMenu(const QList<std::shared_ptr<DfPlugIn>>& plugIns,
    const std::shared_ptr<DfPlugIn>& current, const std::function<void(const std::shared_ptr<DfPlugIn>&)>& choose);
