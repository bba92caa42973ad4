/*
 * Builds a menu of plug-ins from the category path of each, with the current one selected.
 * MenuMaker groups the list by one level of that path and calls itself for a group that needs a
 * submenu. The items are made by a callback from newPlugInMenu, which also notices the current
 * plug-in on the way. All of this runs before the menu is returned; the items keep copies of what
 * they need afterwards.
 */
#include "corvina/Source/Mixer/Views/PlugInMenu.h"

#include <algorithm>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"

namespace {

using PlugIns = QList<std::shared_ptr<DfPlugIn>>;

class MenuMaker {
public:
    // Returns the item for a plug-in, whose title is added to the menu.
    using AddItem =
        std::function<void(WsRadioMenu& menu, const QString& title, const std::shared_ptr<DfPlugIn>& plugIn)>;
    // Counts over the whole list, so that equal names get their maker even when they land in
    // different submenus.
    MenuMaker(const PlugIns& plugIns, AddItem addItem) : m_addItem(std::move(addItem))
    {
        for (const auto& plugIn : plugIns)
            ++m_repetitions[plugIn->menuName()];
    }

    // Adds a submenu for each category on this level, but not for a single plug-in.
    void add(WsRadioMenu& menu, const PlugIns& plugIns, int level = 0) const
    {
        QMap<QString, PlugIns> byCategory;
        // Past the end of a path, value() gives an empty string, which ends the recursion: with
        // the path Reverb, Hall a plug-in is listed directly at level 2.
        for (const auto& plugIn : plugIns)
            byCategory[plugIn->category().value(level)].append(plugIn);
        auto categories = byCategory.keys();
        // False sorts before true, so Other goes last; the empty category comes first.
        std::ranges::stable_sort(
            categories, {}, [](const auto& name) { return std::pair(name == "Other", name.toCaseFolded()); });
        for (const auto& category : categories) {
            auto group = byCategory[category];
            if (category.isEmpty()) {
                // Effects for sends come last: they leave out the dry sound, and would silence the instrument in an
                // insert.
                const auto forSends = std::ranges::stable_partition(
                    group, [](const auto& plugIn) { return !PnLv2PlugInIsForSends(plugIn->catalogueIndex()); });
                for (auto plugIn = group.begin(); plugIn != group.end(); ++plugIn) {
                    // There is no separator if the group holds only one of the two kinds.
                    if (plugIn == forSends.begin() && plugIn != group.begin())
                        menu.addSeparator();
                    m_addItem(menu, titleOf(**plugIn), *plugIn);
                }
            } else if (group.size() == 1) {
                const auto title = titleOf(*group.first());
                // "Hall" alone in Reverb becomes "Reverb: Hall", while "Spring Reverb" stays as it
                // is. Deeper levels of its path are ignored.
                const bool isPlain = category == "Other" || title.contains(category, Qt::CaseInsensitive);
                m_addItem(menu, isPlain ? title : category + ": " + title, group.first());
            } else {
                auto* submenu = new WsRadioMenu({}, &menu);
                submenu->setShowsIndicatorItem(false);
                addMenuItem(menu, category)->setMenu(submenu);
                add(*submenu, group, level + 1);
            }
        }
    }

private:
    QString titleOf(const DfPlugIn& plugIn) const
    {
        const auto name = plugIn.menuName();
        return m_repetitions[name] == 1 || plugIn.maker().isEmpty() ? name : name + " – " + plugIn.maker();
    }

    const AddItem m_addItem;
    QHash<QString, int> m_repetitions;
};

}  // namespace

std::unique_ptr<WsRadioMenu> newPlugInMenu(const QList<std::shared_ptr<DfPlugIn>>& plugIns,
    const std::shared_ptr<DfPlugIn>& current, const std::function<void(const std::shared_ptr<DfPlugIn>&)>& choose)
{
    auto menu = std::make_unique<WsRadioMenu>();
    auto* selected = addMenuItem(*menu, DfPlugIn::tr("No Plug-in"), -1, [choose](QAction*) { choose(nullptr); });
    menu->addSeparator();
    const auto addItem = [&](WsRadioMenu& to, const QString& title, const std::shared_ptr<DfPlugIn>& plugIn) {
        auto* item = addMenuItem(to, title, plugIn->catalogueIndex(), [=](QAction*) { choose(plugIn); });
        // If `current` is null or matches nothing, "No Plug-in" stays selected.
        if (current && current->isSameChoice(*plugIn))
            selected = item;
    };
    MenuMaker(plugIns, addItem).add(*menu, plugIns);
    menu->setSelectedItem(selected);
    return menu;
}
