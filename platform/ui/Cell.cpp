/*
 * State changes lead to a repaint request to the view, and hiding or disabling a cell also reaches
 * CellView::cellChanged(), which ends a running click.
 */
#include "platform/ui/Cell.h"

#include <utility>

#include "platform/ui/CellView.h"

void Cell::setFrame(const QRectF& frame)
{
    if (frame == m_frame)
        return;
    // The first call repaints the area that the cell leaves, the second the one that it moves to.
    setNeedsDisplay();
    m_frame = frame;
    setNeedsDisplay();
}

void Cell::setHidden(bool isHidden)
{
    if (isHidden == m_isHidden)
        return;
    // Hidden cells request nothing, so the first call counts when hiding and the second when
    // showing.
    setNeedsDisplay();
    m_isHidden = isHidden;
    setNeedsDisplay();
    if (m_view)
        m_view->cellChanged(*this);
}

void Cell::setEnabled(bool isEnabled)
{
    if (std::exchange(m_isEnabled, isEnabled) == isEnabled)
        return;
    setNeedsDisplay();
    if (m_view)
        m_view->cellChanged(*this);
}

void Cell::setPressed(bool isPressed)
{
    if (std::exchange(m_isPressed, isPressed) != isPressed)
        setNeedsDisplay();
}

void Cell::setNeedsDisplay()
{
    if (m_view && !m_isHidden)
        m_view->update(m_frame.toAlignedRect());
}

void Cell::click(Click click)
{
    if (const auto act = action)  // which may replace itself
        act(click);
}

bool Cell::startTracking(QPointF /*point*/, Click click)
{
    m_click = click;
    setPressed(isClickable());
    return isClickable();
}

void Cell::continueTracking(QPointF point)
{
    setPressed(m_frame.contains(point));
}

void Cell::stopTracking(bool mouseIsUp)
{
    // Read before setPressed(false) clears it. The click comes last, as its action may remove the
    // cell.
    const bool isClicked = mouseIsUp && isPressed();
    setPressed(false);
    if (isClicked)
        click(m_click);
}
