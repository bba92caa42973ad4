// A menu in which one item is the chosen one, be it in this menu or in a submenu. The item has a mark, and so have
// those that lead to it. A choice in a submenu also stands at the top, so that it can be seen at once.
//
//     auto* menu = new WsRadioMenu(tr("Output"));
//     addMenuItem(*menu, tr("No Output"), -1, setOutput);
//     addMenuItem(*menu, tr("Bus"))->setMenu(busMenu);
//     menu->setSelectedItem(menuItemWithTag(*menu, channel->outputTag()));
//
// The user's click does not move the mark: whoever acts on it does, with setSelectedItem(). A submenu that has submenus
// of its own is a radio menu, too.
#pragma once

#include <QList>
#include <QMenu>
#include <QPointer>

class WsRadioMenu : public QMenu {
    Q_OBJECT
public:
    explicit WsRadioMenu(const QString& title = {}, QWidget* parent = nullptr);
    ~WsRadioMenu() override;

    // The menu's own items, without the two hidden ones that it begins with. New ones are added before one of these or
    // at the end.
    QList<QAction*> items() const { return actions().mid(2); }

    // The chosen item, or null when there is none or it was deleted.
    QAction* selectedItem() const { return m_selectedItem; }
    void setSelectedItem(QAction* item);
    // The item of this menu whose submenu leads to the chosen one, or null.
    QAction* selectedParentItem() const { return m_selectedParentItem; }

    // Whether a choice in a submenu also stands at the top.
    bool showsIndicatorItem() const { return m_showsIndicatorItem; }
    void setShowsIndicatorItem(bool shows);

private:
    // Takes the marks off all items that lead to the chosen one.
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
