// A menu with one chosen item, in this menu or in a submenu. The item is marked, and so are the items that lead to it.
// An item that was chosen in a submenu is also shown at the top of the menu.
//
//     auto* menu = new WsRadioMenu(tr("Output"));
//     addMenuItem(*menu, tr("No Output"), -1, setOutput);
//     addMenuItem(*menu, tr("Bus"))->setMenu(busMenu);
//     menu->setSelectedItem(menuItemWithTag(*menu, channel->outputTag()));
//
// A click does not move the mark: the code that handles the click must call setSelectedItem(). A submenu that has
// submenus of its own is a radio menu, too.
#pragma once

#include <QList>
#include <QMenu>
#include <QPointer>

class WsRadioMenu : public QMenu {
    Q_OBJECT
public:
    explicit WsRadioMenu(const QString& title = {}, QWidget* parent = nullptr);
    ~WsRadioMenu() override;

    // The menu's own items, without the two hidden items at its beginning. Add new items before one of these or at the
    // end.
    QList<QAction*> items() const { return actions().mid(2); }

    // The chosen item. Null if there is none, or it was deleted.
    QAction* selectedItem() const { return m_selectedItem; }
    void setSelectedItem(QAction* item);

    // True if an item that was chosen in a submenu is also shown at the top.
    void setShowsIndicatorItem(bool shows);

    // ---- Offered: Corvina does not call these ----

    // The item of this menu whose submenu leads to the chosen one, or null.
    QAction* selectedParentItem() const { return m_selectedParentItem; }
    bool showsIndicatorItem() const { return m_showsIndicatorItem; }

private:
    // Removes the marks of all items that lead to the chosen one.
    void clearPath();
    void setSelectedParentItem(QAction* item);
    void updateIndicatorItem();

    QAction* m_indicatorItem;
    QAction* m_indicatorSeparator;
    bool m_showsIndicatorItem = true;
    QPointer<QAction> m_selectedItem;
    QMetaObject::Connection m_itemDestroyed;
    QPointer<QAction> m_selectedParentItem;
};
