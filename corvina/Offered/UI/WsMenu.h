// A menu made of a list of titles, some of which say more than the text that they show:
//     "-"         is a separator,
//     "-Title"    cannot be chosen,
//     "!Title"    is hidden; a pop-up button shows it while it is the selected one.
#pragma once

#include <QMenu>

#include "corvina/Source/UI/Menus/MenuItems.h"

class WsMenu : public QMenu {
    Q_OBJECT
public:
    using QMenu::QMenu;

    // Adds an item, before another one or at the end. Items that cannot be chosen get no action.
    QAction* addItemWithTitle(const QString& title, const MenuAction& action = {}, QAction* before = nullptr);
};
