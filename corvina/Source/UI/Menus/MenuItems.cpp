#include "corvina/Source/UI/Menus/MenuItems.h"

#include <QActionGroup>
#include <QMenu>

#include "corvina/Source/UI/Menus/WsRadioMenu.h"

QAction* addMenuItem(QMenu& menu, const QString& title, int tag, const MenuAction& action, QAction* before)
{
    auto* item = new QAction(QString(title).replace('&', "&&"), &menu);
    item->setData(tag);
    // Insert the item before connecting its action, so that the menu's own signal comes first: the action may change
    // the choice.
    menu.insertAction(before, item);
    if (action)
        QObject::connect(item, &QAction::triggered, item, [item, action] { action(item); });
    return item;
}

void setMenuItemMarked(QAction* item, bool isMarked)
{
    // The user cannot uncheck the only item of an exclusive group.
    delete item->actionGroup();
    if (isMarked)
        (new QActionGroup(item))->addAction(item);
    item->setCheckable(isMarked);
    item->setChecked(isMarked);
}

QAction* menuItemWithTag(const QMenu& menu, int tag)
{
    const auto* radioMenu = qobject_cast<const WsRadioMenu*>(&menu);
    const auto items = radioMenu ? radioMenu->items() : menu.actions();
    for (auto* item : items) {
        if (const auto* submenu = item->menu()) {
            if (auto* found = menuItemWithTag(*submenu, tag))
                return found;
        } else if (!item->isSeparator() && item->data().toInt() == tag) {
            return item;
        }
    }
    return nullptr;
}
