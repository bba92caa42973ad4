// The menu of plug-ins for a slot: "No Plug-in", then the plug-ins in submenus by category, "Other" last.
#pragma once

#include <QList>
#include <QStringList>
#include <functional>
#include <memory>

class DfPlugIn;
class WsRadioMenu;

// `plugIns` comes from sortedPlugInsFromSlot(); `current` is marked and may be null. `choose` is called with null for
// "No Plug-in".
std::unique_ptr<WsRadioMenu> newPlugInMenu(const QList<std::shared_ptr<DfPlugIn>>& plugIns,
    const std::shared_ptr<DfPlugIn>& current, const std::function<void(const std::shared_ptr<DfPlugIn>&)>& choose);
