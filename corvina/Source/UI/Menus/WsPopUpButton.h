// A button that shows the selected item of its menu and opens the menu when it is pressed.
#pragma once

#include <QMenu>
#include <QPointer>
#include <QPushButton>
#include <memory>

class WsPopUpButton : public QPushButton {
    Q_OBJECT
public:
    explicit WsPopUpButton(QWidget* parent = nullptr);

    QMenu* menu() const { return m_menu; }
    // Selects the menu's first item, or the chosen one of a radio menu. What the user chooses becomes the selected item
    // before its action runs.
    void setMenu(std::unique_ptr<QMenu> menu);

    // Null when there is none.
    QAction* selectedItem() const { return m_selectedItem; }
    void selectItem(QAction* item);

protected:
    void initStyleOption(QStyleOptionButton* option) const override;
    void paintEvent(QPaintEvent* event) override;
    // Shows tool tips below the button, so that they cover neither the button nor the mouse pointer.
    bool event(QEvent* event) override;

private:
    void openMenu();

    QPointer<QMenu> m_menu;
    QPointer<QAction> m_selectedItem;
};
