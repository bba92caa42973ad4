/*
 * Lays out icons row by row in a scrolling pop-up and turns mouse and key input into a pick.
 * reloadData() sets the count against which indices are checked; popUp() calls it first, then
 * works out the scroll range and the window's frame from it. Mouse and arrow keys move a highlight
 * that is separate from the selection, until pick() makes an icon the selected one and closes the
 * pop-up.
 */
#include "frameworks/KxCore/ui/JxIconPickerPopUp.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScreen>
#include <QScrollBar>
#include <algorithm>

namespace {

// If the frame is too large, its right and lower edges are outside.
QRect movedInside(QRect frame, const QRect& bounds)
{
    frame.moveRight(std::min(frame.right(), bounds.right()));
    frame.moveBottom(std::min(frame.bottom(), bounds.bottom()));
    // Comes last, so that the left and upper edges win if the frame does not fit. With bounds from
    // 0 to 99 and a width of 120, the steps above give a left edge of -20, and this one moves it
    // to 0.
    frame.moveTo(std::max(frame.left(), bounds.left()), std::max(frame.top(), bounds.top()));
    return frame;
}

}  // namespace

void drawScaledInRect(QPainter& painter, const Picture& image, const QRectF& area)
{
    QRectF frame(QPointF(), QSizeF(image.size()).scaled(area.size(), Qt::KeepAspectRatio));
    frame.moveCenter(area.center());
    image.draw(painter, frame);
}

JxIconPickerPopUp::JxIconPickerPopUp(QWidget* picker) : QAbstractScrollArea(picker)
{
    setWindowFlags(Qt::Popup);
    setAttribute(Qt::WA_NoMouseReplay);  // a click on the picker closes the pop-up, and must not reopen it
    setFrameShape(QFrame::NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setMouseTracking(true);
}

// ---- The icons -----------------------------------------------------------------------------------------------------

void JxIconPickerPopUp::reloadData()
{
    // If either function is missing the count is 0. The other methods only ask for icons below the
    // count, so they then never call an empty iconAtIndex.
    m_count = dataSource.numberOfIcons && dataSource.iconAtIndex ? std::max(dataSource.numberOfIcons(), 0) : 0;
    // Without a selectedIndex function the old selection is kept, but checked against the new
    // count: index 7 becomes -1 if only five icons are left.
    selectIconAtIndex(dataSource.selectedIndex ? dataSource.selectedIndex() : m_selectedIndex);
}

void JxIconPickerPopUp::selectIconAtIndex(int index)
{
    m_selectedIndex = index >= 0 && index < m_count ? index : -1;
    viewport()->update();
}

Picture JxIconPickerPopUp::selectedIconImage() const
{
    return m_selectedIndex < 0 ? Picture() : dataSource.iconAtIndex(m_selectedIndex);
}

// At least 1 even without icons, as the layout divides by it.
int JxIconPickerPopUp::columns() const { return std::max(std::min(numberOfVisibleColumns, m_count), 1); }

QRect JxIconPickerPopUp::frameOfIcon(int index) const
{
    // With the default sizes and five columns, index 7 is in column 2 of row 1, so its corner is
    // at (64, 32) before scrolling.
    const QPoint corner(cellSpacing.width() + index % columns() * pitch().width(),
        cellSpacing.height() + index / columns() * pitch().height() - verticalScrollBar()->value());
    return {corner, cellSize};
}

int JxIconPickerPopUp::iconAt(QPoint point) const
{
    // During a drag the mouse can be outside the viewport, where it would otherwise hit cells that
    // are scrolled out of sight.
    for (int index = 0; index < m_count && viewport()->rect().contains(point); ++index) {
        if (frameOfIcon(index).contains(point))
            return index;
    }
    return -1;
}

// ---- Opening and closing -------------------------------------------------------------------------------------------

void JxIconPickerPopUp::popUp()
{
    reloadData();
    if (m_count == 0)
        return;
    const auto screen = parentWidget()->screen()->availableGeometry();
    // Rounded up, so that a partly filled last row counts: 12 icons in 5 columns need (12 + 4) / 5
    // = 3 rows.
    const int rows = (m_count + columns() - 1) / columns();
    // One spacing is taken off first because there is a gap before the first row as well as after
    // each row.
    const int rowsOnScreen = (screen.height() - cellSpacing.height()) / pitch().height();
    const int visibleRows = std::max(std::min({rows, numberOfVisibleRows, rowsOnScreen}), 1);
    // The bar counts pixels, not rows: 7 rows of 32 pixels with 5 visible give a range from 0 to
    // 64.
    verticalScrollBar()->setRange(0, (rows - visibleRows) * pitch().height());
    verticalScrollBar()->setSingleStep(pitch().height() / 3);
    verticalScrollBar()->setPageStep(visibleRows * pitch().height());

    // The window is widened by the bar, which would otherwise take its room from the last column.
    const int barWidth = rows > visibleRows ? verticalScrollBar()->sizeHint().width() : 0;
    // The offset counts upwards, screen coordinates downwards, hence the minus sign.
    const QRect original(parentWidget()->mapToGlobal(QPoint(popUpOffset.x(), -popUpOffset.y())),
        QSize(columns() * pitch().width() + barWidth, visibleRows * pitch().height()) + cellSpacing);
    auto frame = movedInside(original, screen);
    if (dataSource.willPopUpWithFrame)
        frame = movedInside(dataSource.willPopUpWithFrame(frame, original, screen), screen);
    setGeometry(frame);
    m_highlightedIndex = -1;
    show();
    scrollToIcon(std::max(m_selectedIndex, 0));
}

void JxIconPickerPopUp::pick(int index)
{
    if (index < 0)
        return;
    selectIconAtIndex(index);
    // Hiding comes before the signal, so closed() is emitted before picked(), and receivers of
    // picked() find the pop-up gone.
    hide();
    emit picked(index);
}

void JxIconPickerPopUp::hideEvent(QHideEvent*) { emit closed(); }

// ---- Mouse and keys ------------------------------------------------------------------------------------------------

void JxIconPickerPopUp::mousePressEvent(QMouseEvent* event)
{
    // An open pop-up also receives presses outside its window.
    if (!geometry().contains(event->globalPosition().toPoint()))
        return hide();
    highlight(iconAt(event->pos()));
}

void JxIconPickerPopUp::mouseMoveEvent(QMouseEvent* event) { highlight(iconAt(event->pos())); }

// After the click that opened the pop-up, the release only picks an icon if the mouse was dragged to it.
void JxIconPickerPopUp::mouseReleaseEvent(QMouseEvent* event)
{
    // popUp() resets the highlight to -1, so a release over an icon that merely opened beneath a
    // resting mouse does not match. If both are -1, pick() ignores the call.
    if (iconAt(event->pos()) == m_highlightedIndex)
        pick(m_highlightedIndex);
}

void JxIconPickerPopUp::keyPressEvent(QKeyEvent* event)
{
    const int current = m_highlightedIndex >= 0 ? m_highlightedIndex : std::max(m_selectedIndex, 0);
    const auto step = [&](int way) {
        // A step that would leave the grid stays where it is: with 12 icons in 5 columns, Down
        // from index 8 would give 13, so 8 remains highlighted.
        highlight(current + way >= 0 && current + way < m_count ? current + way : current);
        scrollToIcon(m_highlightedIndex);
    };
    switch (event->key()) {
    case Qt::Key_Left: return step(-1);
    case Qt::Key_Right: return step(1);
    case Qt::Key_Up: return step(-columns());
    case Qt::Key_Down: return step(columns());
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space: return pick(current);
    case Qt::Key_Escape: return hide();
    default: return;
    }
}

void JxIconPickerPopUp::highlight(int index)
{
    if (std::exchange(m_highlightedIndex, index) != index)
        viewport()->update();
}

void JxIconPickerPopUp::scrollToIcon(int index)
{
    const int top = index / columns() * pitch().height();
    auto* bar = verticalScrollBar();
    // Scrolls no further than needed to show the whole row. With rows of 32 pixels and a page of
    // 160, row 6 starts at 192 and allows values from 64 to 192, so a bar at 0 moves to 64. The
    // limits are in order because popUp() makes the page at least one row high.
    bar->setValue(std::clamp(bar->value(), top + pitch().height() - bar->pageStep(), top));
}

void JxIconPickerPopUp::paintEvent(QPaintEvent* event)
{
    QPainter painter(viewport());
    painter.fillRect(event->rect(), backgroundColor);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    for (int index = 0; index < m_count; ++index) {
        const auto frame = frameOfIcon(index);
        if (!frame.intersects(event->rect()))
            continue;
        const auto& unselectedColor = index == m_highlightedIndex ? highlightedColor : cellBackgroundColor;
        painter.fillRect(frame, index == m_selectedIndex ? selectedColor : unselectedColor);
        const QMargins inset(iconInset.width(), iconInset.height(), iconInset.width(), iconInset.height());
        drawScaledInRect(painter, dataSource.iconAtIndex(index), frame - inset);
    }
}
