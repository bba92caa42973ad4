// A menu that is built from titles, in which some characters have a special meaning:
//     "-"         is a separator,
//     "-Title"    is disabled,
//     "!Title"    is hidden; a pop-up button shows it while it is the selected one.
#pragma once

#include <QMenu>

#include "corvina/Source/UI/Menus/MenuItems.h"

class WsMenu : public QMenu {
    Q_OBJECT
public:
    using QMenu::QMenu;

    // Adds an item, before another one or at the end. Disabled and hidden items ignore `action`.
    QAction* addItemWithTitle(const QString& title, const MenuAction& action = {}, QAction* before = nullptr);
};
