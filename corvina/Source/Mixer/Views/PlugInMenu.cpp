#include "corvina/Source/Mixer/Views/PlugInMenu.h"

#include <algorithm>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"

namespace {

// The submenu for a category, created on first use.
WsRadioMenu& submenuAt(QMap<QStringList, WsRadioMenu*>& menus, const QStringList& category)
{
    if (!menus.contains(category)) {
        auto& parent = submenuAt(menus, category.first(category.size() - 1));
        auto* submenu = new WsRadioMenu({}, &parent);
        submenu->setShowsIndicatorItem(false);
        addMenuItem(parent, category.last())->setMenu(submenu);
        menus.insert(category, submenu);
    }
    return *menus[category];
}

QStringList lowerCase(QStringList texts)
{
    for (auto& text : texts)
        text = text.toCaseFolded();
    return texts;
}

}  // namespace

std::unique_ptr<WsRadioMenu> newPlugInMenu(const QList<std::shared_ptr<DfPlugIn>>& plugIns,
    const std::shared_ptr<DfPlugIn>& current, const std::function<void(const std::shared_ptr<DfPlugIn>&)>& choose)
{
    auto menu = std::make_unique<WsRadioMenu>();
    auto* selected = addMenuItem(*menu, DfPlugIn::tr("No Plug-in"), -1, [choose](QAction*) { choose(nullptr); });
    menu->addSeparator();

    QMap<QStringList, QList<std::shared_ptr<DfPlugIn>>> byCategory;
    for (const auto& plugIn : plugIns)
        byCategory[plugIn->category()].append(plugIn);
    QMap<QStringList, WsRadioMenu*> menus {{QStringList(), menu.get()}};
    auto categories = byCategory.keys();
    std::ranges::stable_sort(categories, {}, lowerCase);
    for (const auto& category : categories) {
        for (const auto& plugIn : byCategory[category]) {
            auto* item = addMenuItem(submenuAt(menus, category), plugIn->menuName(), plugIn->catalogueIndex(),
                [choose, plugIn = plugIn](QAction*) { choose(plugIn); });
            if (current && current->isSameChoice(*plugIn))
                selected = item;
        }
    }
    menu->setSelectedItem(selected);
    return menu;
}

WsAbstractChannel::PlugInChoice WsAbstractChannel::showPlugInMenuForSlotAtPointInView(
    int slot, const QPoint& point, QWidget* view) const
{
    PlugInChoice choice;
    const auto menu = newPlugInMenu(sortedPlugInsFromSlot(slot), currentPlugInForSlot(slot), [&](const auto& plugIn) {
        choice = plugIn ? PlugInChoice {plugIn->catalogueIndex(), plugIn->configuration()} : PlugInChoice {-1};
    });
    menu->exec(view ? view->mapToGlobal(point) : point);
    return choice;
}
