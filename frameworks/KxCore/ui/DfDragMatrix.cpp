/*
 * Places buttons of one size in a grid and lets a dragged button trade places with the one under
 * the mouse. A cell decides at the press whether it is being dragged; if so, it passes each
 * movement and the release on to its matrix. The matrix changes only the order in m_buttons, and
 * layoutCells() turns that order into frames. A copy of the order taken at the start serves to
 * undo the drag and to find out whether anything changed. The keyboard focus is a weak reference
 * that keyCell() resolves for the arrow keys, Space, the context menu and painting.
 */
#include "frameworks/KxCore/ui/DfDragMatrix.h"

#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QPainter>
#include <algorithm>
#include <limits>
#include <utility>

DfDragMatrix* JxMovableButtonCell::matrix() const
{
    // Null if the cell is in no view or in one of another class; it then behaves like a plain
    // button.
    return qobject_cast<DfDragMatrix*>(view());
}

bool JxMovableButtonCell::startTracking(QPointF point, Click click)
{
    // Decided anew at each press. The two methods below rely on it to send the rest of the same
    // press to the same receiver.
    m_isDragged = click == Click::Drag && isMovable && matrix();
    if (!m_isDragged)
        return JxButtonCell::startTracking(point, click);
    setPressed(true);
    matrix()->startMoving(*this);
    return true;
}

void JxMovableButtonCell::continueTracking(QPointF point)
{
    if (m_isDragged)
        matrix()->moveTo(point);
    else
        JxButtonCell::continueTracking(point);
}

void JxMovableButtonCell::stopTracking(bool mouseIsUp)
{
    if (!m_isDragged)
        return JxButtonCell::stopTracking(mouseIsUp);
    setPressed(false);
    if (mouseIsUp)
        matrix()->stopMoving();
    else
        matrix()->abortMoveMode();
}

DfDragMatrix::DfDragMatrix(QWidget* parent) : CellView(parent)
{
    setFocusPolicy(Qt::TabFocus);
}

std::shared_ptr<JxMovableButtonCell> DfDragMatrix::addButton()
{
    m_buttons.push_back(add(std::make_shared<JxMovableButtonCell>()));
    updateGeometry();
    return m_buttons.back();
}

void DfDragMatrix::setColumns(int columns)
{
    // At least 1, because sizeHint() and layoutCells() divide by it.
    m_columns = std::max(columns, 1);
    setNeedsLayout();
    updateGeometry();
}

void DfDragMatrix::setCellSize(const QSizeF& size, const QSizeF& spacing)
{
    m_cellSize = size;
    m_spacing = spacing;
    setNeedsLayout();
    updateGeometry();
}

QSize DfDragMatrix::sizeHint() const
{
    // There is no spacing after the last cell: 3 cells of 80 with a spacing of 4 take 3 * 84 - 4 =
    // 248.
    const auto length = [](double cell, double spacing, int count) { return count * (cell + spacing) - spacing; };
    // Rounds up: 7 buttons in 3 columns need (7 + 2) / 3 = 3 rows. Without buttons the result is
    // 0, and the height of one row is used.
    const int rows = (int(m_buttons.size()) + m_columns - 1) / m_columns;
    return QSizeF(length(m_cellSize.width(), m_spacing.width(), m_columns),
        length(m_cellSize.height(), m_spacing.height(), std::max(rows, 1)))
        .toSize();
}

void DfDragMatrix::layoutCells()
{
    for (size_t i = 0; i < m_buttons.size(); ++i) {
        // In 3 columns, button 5 gets column 2 and row 1.
        const int column = int(i) % m_columns;
        const int row = int(i) / m_columns;
        m_buttons[i]->setFrame({QPointF(column * (m_cellSize.width() + m_spacing.width()),
                                    row * (m_cellSize.height() + m_spacing.height())),
            m_cellSize});
    }
}

void DfDragMatrix::startMoving(const JxMovableButtonCell& button)
{
    m_movedButton = &button;
    m_formerOrder = m_buttons;
}

void DfDragMatrix::moveTo(QPointF point)
{
    // Finds nothing if the point is between the cells or outside the grid; the order then stays as
    // it is.
    const auto place = std::ranges::find(m_buttons, cellAt(point));
    if (!inMoveMode() || place == m_buttons.end() || !(*place)->isMovable)
        return;
    // Exchanges just these two: dragging A straight onto C turns A B C D into C B A D. Over its
    // own place, the button is swapped with itself, which changes nothing.
    std::swap(*place, *std::ranges::find(m_buttons, m_movedButton, &std::shared_ptr<JxMovableButtonCell>::get));
    setNeedsLayout();
}

void DfDragMatrix::stopMoving()
{
    // Does nothing after an abort, as m_movedButton is then already null. A drag that ends in the
    // initial order is not reported.
    if (std::exchange(m_movedButton, nullptr) && m_buttons != m_formerOrder)
        emit reordered();
}

void DfDragMatrix::abortMoveMode()
{
    // Can be called at any time. If the mouse is still down, the later moveTo() and stopMoving()
    // calls have no effect.
    if (!std::exchange(m_movedButton, nullptr))
        return;
    m_buttons = m_formerOrder;
    setNeedsLayout();
}

void DfDragMatrix::contextMenuEvent(QContextMenuEvent* event)
{
    const bool isByKey = event->reason() == QContextMenuEvent::Keyboard;
    const auto button = std::dynamic_pointer_cast<JxButtonCell>(isByKey ? keyCell() : cellAt(event->pos()));
    // An ignored event is passed on to the parent widget, which can show its own menu.
    if (inMoveMode() || !button || !button->showContextMenu)
        event->ignore();
    else
        button->showContextMenu(
            isByKey ? mapToGlobal(button->frame().bottomLeft().toPoint()) : event->globalPos());
}

namespace {

bool takesKeys(const Cell& cell)
{
    return !cell.isHidden() && cell.isEnabled() && cell.isClickable();
}

}  // namespace

std::shared_ptr<Cell> DfDragMatrix::keyCell() const
{
    // The weak reference may point to a cell that was deleted, moved to another view or disabled.
    // The first usable cell then stands in, but m_keyCell is kept, so the focus returns once the
    // cell takes keys again.
    if (const auto cell = m_keyCell.lock(); cell && cell->view() == this && takesKeys(*cell))
        return cell;
    const auto first = std::ranges::find_if(cells(), [](const auto& cell) { return takesKeys(*cell); });
    return first == cells().end() ? nullptr : *first;
}

// Returns the nearest cell in that direction in the same row or column.
std::shared_ptr<Cell> DfDragMatrix::cellBeside(const Cell& from, QPoint direction) const
{
    std::shared_ptr<Cell> nearest;
    double least = std::numeric_limits<double>::max();
    for (const auto& cell : cells()) {
        const auto way = cell->frame().center() - from.frame().center();
        // The distance along the direction; it is negative for cells on the other side and 0 for
        // the cell itself, so both drop out.
        const double distance = way.x() * direction.x() + way.y() * direction.y();
        // The sideways offset in units of the cell's size. With cells 20 high and a spacing of 4,
        // the next row is 24 / 20 = 1.2 away and does not count as the same row.
        const double aside = direction.x() != 0 ? std::abs(way.y()) / from.frame().height()
                                                : std::abs(way.x()) / from.frame().width();
        if (takesKeys(*cell) && aside < 0.5 && distance > 0 && distance < least) {
            nearest = cell;
            least = distance;
        }
    }
    return nearest;
}

void DfDragMatrix::keyPressEvent(QKeyEvent* event)
{
    const auto current = keyCell();
    const auto go = [&](int x, int y) {
        const auto next = current ? cellBeside(*current, {x, y}) : nullptr;
        if (next)
            m_keyCell = next;
        update();
    };
    switch (event->key()) {
    case Qt::Key_Left: return go(-1, 0);
    case Qt::Key_Right: return go(1, 0);
    case Qt::Key_Up: return go(0, -1);
    case Qt::Key_Down: return go(0, 1);
    case Qt::Key_Space:
        // Holding Space clicks once; the repeated events are swallowed, or a toggle would keep
        // flipping.
        if (current && !event->isAutoRepeat()) {
            m_keyCell = current;  // the click may disable the button
            current->click();
        }
        return;
    default: return CellView::keyPressEvent(event);
    }
}

void DfDragMatrix::focusInEvent(QFocusEvent*)
{
    update();
}

void DfDragMatrix::focusOutEvent(QFocusEvent*)
{
    update();
}

void DfDragMatrix::paintEvent(QPaintEvent* event)
{
    CellView::paintEvent(event);
    const auto cell = hasFocus() ? keyCell() : nullptr;
    if (!cell)
        return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(palette().color(QPalette::Highlight), 2));
    // Half of the pen's width lies outside the line, so moving the line in by 1 keeps the ring
    // within the cell.
    painter.drawRoundedRect(cell->frame().adjusted(1, 1, -1, -1), 4, 4);
}

void DfDragMatrix::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::ActivationChange)
        update();  // some buttons look disabled in an inactive window
    CellView::changeEvent(event);
}
