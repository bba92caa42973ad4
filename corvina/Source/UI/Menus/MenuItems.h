// Items of menus that the program builds while it runs. An item's data() is its tag, a number that identifies it.
#pragma once

#include <QString>
#include <functional>

class QAction;
class QMenu;

// What happens when the user chooses the item.
using MenuAction = std::function<void(QAction* item)>;

// Adds an item, before another one or at the end. Its title can be any text, "&" included.
QAction* addMenuItem(
    QMenu& menu, const QString& title, int tag = 0, const MenuAction& action = {}, QAction* before = nullptr);

// Marks the item as the chosen one, or removes the mark. Unlike the mark of a check box, it does not change when the
// user clicks.
void setMenuItemMarked(QAction* item, bool isMarked);

// The first item with the tag in the menu and its submenus, or null. Separators and items that open a submenu have no
// tag.
QAction* menuItemWithTag(const QMenu& menu, int tag);
