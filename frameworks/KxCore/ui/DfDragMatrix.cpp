#include "frameworks/KxCore/ui/DfDragMatrix.h"

#include <QContextMenuEvent>
#include <algorithm>
#include <utility>

DfDragMatrix* JxMovableButtonCell::matrix() const
{
    return qobject_cast<DfDragMatrix*>(view());
}

bool JxMovableButtonCell::startTracking(QPointF point, Click click)
{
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

std::shared_ptr<JxMovableButtonCell> DfDragMatrix::addButton()
{
    m_buttons.push_back(add(std::make_shared<JxMovableButtonCell>()));
    updateGeometry();
    return m_buttons.back();
}

std::shared_ptr<JxMovableButtonCell> DfDragMatrix::replaceButton(
    size_t index, std::shared_ptr<JxMovableButtonCell> button)
{
    abortMoveMode();
    remove(m_buttons.at(index));
    return std::exchange(m_buttons[index], add(std::move(button)));
}

void DfDragMatrix::setColumns(int columns)
{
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
    const auto length = [](double cell, double spacing, int count) { return count * (cell + spacing) - spacing; };
    const int rows = (int(m_buttons.size()) + m_columns - 1) / m_columns;
    return QSizeF(length(m_cellSize.width(), m_spacing.width(), m_columns),
        length(m_cellSize.height(), m_spacing.height(), std::max(rows, 1)))
        .toSize();
}

void DfDragMatrix::layoutCells()
{
    for (size_t i = 0; i < m_buttons.size(); ++i) {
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
    const auto place = std::ranges::find(m_buttons, cellAt(point));
    if (!inMoveMode() || place == m_buttons.end() || !(*place)->isMovable)
        return;
    std::swap(*place, *std::ranges::find(m_buttons, m_movedButton, &std::shared_ptr<JxMovableButtonCell>::get));
    setNeedsLayout();
}

void DfDragMatrix::stopMoving()
{
    if (std::exchange(m_movedButton, nullptr) && m_buttons != m_formerOrder)
        emit reordered();
}

void DfDragMatrix::abortMoveMode()
{
    if (!std::exchange(m_movedButton, nullptr))
        return;
    m_buttons = m_formerOrder;
    setNeedsLayout();
}

void DfDragMatrix::contextMenuEvent(QContextMenuEvent* event)
{
    const auto button = std::ranges::find(m_buttons, cellAt(event->pos()));
    if (inMoveMode() || button == m_buttons.end() || !(*button)->showContextMenu)
        event->ignore();
    else
        (*button)->showContextMenu(event->globalPos());
}

void DfDragMatrix::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::ActivationChange)
        update();  // some buttons look disabled in an inactive window
    CellView::changeEvent(event);
}
