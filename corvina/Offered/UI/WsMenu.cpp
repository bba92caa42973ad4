/*
 * Turns the first character of a title into the item's state and leaves the rest as its text.
 */
#include "corvina/Offered/UI/WsMenu.h"

QAction* WsMenu::addItemWithTitle(const QString& title, const MenuAction& action, QAction* before)
{
    if (title == "-")
        return insertSeparator(before);
    const bool isDisabled = title.startsWith('-');
    const bool isHidden = title.startsWith('!');
    if (!isDisabled && !isHidden)
        return addMenuItem(*this, title, 0, action, before);
    // Removes one character only, so "--A" becomes a disabled "-A".
    auto* item = addMenuItem(*this, title.mid(1), 0, {}, before);
    item->setEnabled(!isDisabled);
    item->setVisible(!isHidden);
    return item;
}
