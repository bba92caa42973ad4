#include "corvina/Source/UI/Menus/WsPopUpButton.h"

#include <QEvent>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QToolTip>

#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/ui/accessibleValue.h"

WsPopUpButton::WsPopUpButton(QWidget* parent) : QPushButton(parent)
{
    setAccessibleValue(*this, {});
    connect(this, &QPushButton::pressed, this, &WsPopUpButton::openMenu);
}

void WsPopUpButton::setMenu(std::unique_ptr<QMenu> menu)
{
    if (m_menu && m_menu->isVisible()) {
        // If it vanished, the user's next click would go to what lies below. Now that click only closes it.
        m_menu->disconnect(this);
        m_menu->setEnabled(false);
        connect(m_menu, &QMenu::aboutToHide, m_menu, &QObject::deleteLater);
        setDown(false);
    } else if (m_menu) {
        m_menu->deleteLater();
    }
    m_menu = menu.release();
    m_menu->setParent(this, m_menu->windowFlags());
    connect(m_menu, &QMenu::triggered, this, &WsPopUpButton::selectItem);
    connect(m_menu, &QMenu::aboutToHide, this, [this] { setDown(false); });

    const auto* radioMenu = qobject_cast<WsRadioMenu*>(m_menu);
    selectItem(radioMenu ? radioMenu->selectedItem() : m_menu->actions().value(0));
}

// QPushButton::showMenu() would wait for the user's choice in a nested event loop.
void WsPopUpButton::openMenu()
{
    if (!m_menu)
        return;
    m_menu->setMinimumWidth(width());
    m_menu->popup(mapToGlobal(rect().bottomLeft()));
}

void WsPopUpButton::selectItem(QAction* item)
{
    if (auto* radioMenu = qobject_cast<WsRadioMenu*>(m_menu)) {
        if (item && item == radioMenu->actions().first())
            return;  // this item only repeats the one that is selected in a submenu
        radioMenu->setSelectedItem(item);
    } else {
        if (m_selectedItem)
            setMenuItemMarked(m_selectedItem, false);
        if (item)
            setMenuItemMarked(item, true);
    }
    m_selectedItem = item;
    setText(item ? item->text() : QString());
    setAccessibleValue(*this, text().replace("&&", "&"));
}

void WsPopUpButton::initStyleOption(QStyleOptionButton* option) const
{
    QPushButton::initStyleOption(option);
    option->features |= QStyleOptionButton::HasMenu;
}

// Drawn like the combo boxes next to it in forms.
void WsPopUpButton::paintEvent(QPaintEvent*)
{
    QStyleOptionComboBox option;
    option.initFrom(this);
    option.state.setFlag(QStyle::State_Sunken, isDown());
    option.currentText = text().replace("&&", "&");
    QStylePainter painter(this);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}

bool WsPopUpButton::event(QEvent* event)
{
    if (event->type() != QEvent::ToolTip || toolTip().isEmpty())
        return QPushButton::event(event);
    QToolTip::showText(mapToGlobal(rect().bottomLeft()), toolTip(), this);
    return true;
}
