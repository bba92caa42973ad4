/*
 * Turns the rows of the action table into browser items, and an action's number back into the
 * short texts for a mapping's path. A tag is the action's number added to the first action tag, so
 * the tag range must span all numbers in the table.
 */
#include "corvina/Source/Patchlist/Browser/Targets/ActionTargets.h"

#include "corvina/Source/Mappings/Actions/ActionTable.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserKorvanScriptItem.h"
#include "resources/KxResources/KxResources.h"

namespace {

QString translated(const char* text) { return QCoreApplication::translate("Actions", text); }

// The browser's own title takes precedence over the general name.
QString titleOf(const ActionRow& row) { return translated(row.browser.title ? row.browser.title : row.name); }

}  // namespace

WsBrowserItems WsBrowserActionsParentItem::childrenAtIndex(int)
{
    WsBrowserItems items;
    for (const auto& row : actionRows()) {
        const auto title = titleOf(row);
        const int tag = targetTags::firstAction + int(row.action);
        const auto icon = PelionImageFromName(row.icon);
        if (row.action == WsAction::Script)
            items.append(std::make_shared<WsBrowserKorvanScriptItem>(parent(), title, tag, icon));
        else
            items.append(std::make_shared<WsBrowserItem>(parent(), title, tag, icon));
    }
    return items;
}

bool WsBrowserActionsParentItem::mayHoldTagAtIndex(int tag, int)
{
    return tag >= targetTags::firstAction && tag <= targetTags::lastAction;
}

ActionDisplay displayOfAction(int action)
{
    const auto& row = rowOf(WsAction(action));
    // A row without an icon stands for no action here.
    if (!row.icon)
        return {};
    const auto& [title, pathTitle, pathIcon] = row.browser;
    // Title and icon fall back separately: a row with only a path title still shows its normal
    // icon.
    return {pathTitle ? translated(pathTitle) : titleOf(row), PelionImageFromName(pathIcon ? pathIcon : row.icon)};
}
