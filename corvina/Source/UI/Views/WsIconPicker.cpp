/*
 * Sets up the pop-up grid once, then draws the picker itself and keeps the grid's offset in step
 * with the picker's width. The constructor and resizeEvent() share m_offsetBeside, the last offset
 * that was computed here.
 */
#include "corvina/Source/UI/Views/WsIconPicker.h"

#include <QPainter>
#include <QResizeEvent>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"

WsIconPicker::WsIconPicker(QWidget* parent) : JxIconPicker(parent)
{
    auto& grid = popUp();
    grid.cellSize = {58, 58};
    grid.cellSpacing = {1, 1};
    grid.iconInset = {8, 8};
    grid.numberOfVisibleRows = 10;
    grid.numberOfVisibleColumns = 10;
    // Must equal m_offsetBeside from the start, or the first resize would take the offset for one
    // set by the owner.
    grid.popUpOffset = m_offsetBeside;
    grid.backgroundColor = theme::color("paneHeaderLineColor");
    grid.cellBackgroundColor = theme::color("paneHeaderColor");
    grid.selectedColor = theme::color("solidSelectionColor");
    grid.highlightedColor = theme::color("secondarySelectedControlColor");
    setArrowImage(Picture::named("IconPickerTriangle"));
}

// The grid stays beside the picker, unless its owner has put it elsewhere.
void WsIconPicker::resizeEvent(QResizeEvent*)
{
    // Compares the previous computed offset with the one in use. From width 40 to 60, {42, 2}
    // becomes {62, 2} only if the grid still has {42, 2}; m_offsetBeside changes in both cases.
    if (std::exchange(m_offsetBeside, offsetForWidth(width())) == popUp().popUpOffset)
        popUp().popUpOffset = m_offsetBeside;
}

void WsIconPicker::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    const auto well = rect().adjusted(2, 2, -2, -2);
    if (isDown() || isPoppedUp() || hasFocus())
        painter.fillPath(roundedRectPath(well, 5), QColor::fromRgbF(0, 0, 0, 0.2F));
    drawScaledInRect(painter, selectedIconImage(), well.adjusted(10, 10, -10, -10));
    drawAtPoint(painter, arrowImage(), QPoint(width() - arrowImage().size().width() - 5, 3));
}
