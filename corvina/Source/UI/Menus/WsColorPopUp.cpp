/*
 * Holds one colour and turns a choice in the menu or the colour panel into a new one. Both ways
 * end in take(), which shows the colour before it emits taken(); only "Default" can go to the
 * owner's takeDefault instead. showColor() emits nothing, so an owner can set the value without
 * hearing it back. A change of colour builds a new menu, because the colour may need an item of
 * its own.
 */
#include "corvina/Source/UI/Menus/WsColorPopUp.h"

#include <QScopedValueRollback>
#include <QStyleOptionButton>
#include <QStylePainter>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "corvina/Source/UI/Menus/ColorMenus.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "platform/ui/ColorPanel.h"
#include "platform/ui/Form.h"
#include "platform/ui/accessibleValue.h"

WsColorPopUp::WsColorPopUp(int colorType, QWidget* parent) : WsPopUpButton(parent), m_colorType(colorType)
{
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setAccessibleName(tr("Colors"));
    rebuildMenu();
}

FormRow& WsColorPopUp::addTo(Form& form, const QString& label, const QString& key, int colorType)
{
    auto* popUp = new WsColorPopUp(colorType);
    popUp->setAccessibleName(label);
    // The form is the context of the connection, which therefore ends before the captured
    // reference could dangle. Values that the form shows go through showColor(), so they are not
    // written back.
    connect(popUp, &WsColorPopUp::taken, &form, [&form, key](const QColor& color) { form.write(key, color); });
    return form.field(label, key, popUp, [popUp](const QVariant& value) { popUp->showColor(value.value<QColor>()); });
}

void WsColorPopUp::showColor(const QColor& color)
{
    if (color == m_color)
        return;
    m_color = color;
    rebuildMenu();
    if (!m_isTakingFromPanel)
        ColorPanel::showColor(this, color);
    update();
}

void WsColorPopUp::rebuildMenu()
{
    setMenu(colorMenuWithCustomColorForType(m_color, m_colorType));
    // Must follow setMenu(), which connects selectItem() to the same signal: the clicked item is
    // selected first, and choose() then corrects that. Every new menu needs this connection again.
    connect(menu(), &QMenu::triggered, this, &WsColorPopUp::choose);
    selectItemOfColor();
}

void WsColorPopUp::selectItemOfColor()
{
    selectItem(menuItemWithTag(*menu(), WsColorSource::tagForColorWithType(m_color, m_colorType)));
    // After selectItem(), which would overwrite this value with the item's text.
    if (!m_color.isValid())
        setAccessibleValue(*this, tr("Multiple Selected"));
}

void WsColorPopUp::choose(const QAction* item)
{
    selectItemOfColor();  // "Default" and "Customize..." never stay selected
    switch (item->data().toInt()) {
    case WsColorSource::customizeTag: return openPanel();
    case WsColorSource::defaultTag:
        return takeDefault ? takeDefault() : take(WsColorSource::defaultColorForType(m_colorType));
    default: return take(colorOfItem(*item));
    }
}

void WsColorPopUp::openPanel()
{
    ColorPanel::open(this, m_color, [this](const QColor& color) { takeMixed(color); });
}

void WsColorPopUp::takeMixed(const QColor& color)
{
    // Stays set while directly connected slots of taken() run, so a showColor() called from one of
    // them is not sent back to the panel either.
    const QScopedValueRollback isTaking(m_isTakingFromPanel, true);
    take(colorFromPanel ? colorFromPanel(color) : color);
}

void WsColorPopUp::showEvent(QShowEvent* event)
{
    WsPopUpButton::showEvent(event);
    ColorPanel::goOn(
        this, [this] { return m_color; }, [this](const QColor& color) { takeMixed(color); });
}

void WsColorPopUp::take(const QColor& color)
{
    showColor(color);
    emit taken(color);
}

void WsColorPopUp::paintEvent(QPaintEvent*)
{
    QStylePainter painter(this);
    QStyleOptionButton option;
    initStyleOption(&option);
    option.text = m_color.isValid() ? QString() : QStringLiteral("–");
    painter.drawControl(QStyle::CE_PushButton, option);
    if (!m_color.isValid())
        return;
    const int arrowWidth = style()->pixelMetric(QStyle::PM_MenuButtonIndicator, &option, this);
    const auto chip = colorChipWithColorForType(m_color, m_colorType);
    // For a button of 76 by 22, an arrow 16 wide and a chip 12 high, this is 48 wide at (6, 5),
    // which leaves 6 free on both sides.
    const QRect area(6, (height() - chip.size().height()) / 2, width() - arrowWidth - 12, chip.size().height());
    drawThreeSegmentsInRect(painter, chip, area, {2, 2}, {}, isEnabled() ? 1 : 0.4);
}
