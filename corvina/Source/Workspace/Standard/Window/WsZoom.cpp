/*
 * Keeps the zoom as the fraction of the layout in view along each axis, and the scroll position as
 * a share of what is left over. ratio() decides which axis governs, and the other is derived from
 * it, so the proportions hold. Every new zoom goes through apply(), which limits it and then sets
 * both positions again, because an axis that fits is centred.
 */
#include "corvina/Source/Workspace/Standard/Window/WsZoom.h"

#include <algorithm>

double WsZoom::ratio() const
{
    // A layout of 2:1 in a square view gives 2: with all of its width in view, the view has room
    // for twice its height.
    return isValid() ? (m_layout.width() / m_layout.height()) / (m_view.width() / m_view.height()) : 1;
}

QSizeF WsZoom::smallest() const
{
    return isValid() ? QSizeF(m_view.width() / m_display.width(), m_view.height() / m_display.height()) : QSizeF(1, 1);
}

void WsZoom::setSizes(const QSizeF& layout, const QSizeF& view, const QSizeF& display)
{
    if (layout.isEmpty() || view.isEmpty() || display.isEmpty())
        return;
    const auto old = std::exchange(m_view, view);
    m_layout = layout;
    m_display = display;
    if (isMaxedOut())
        return maxOut();
    // A larger view shows more.
    apply(isWide() ? withVertical(m_zoom.height() + (view.height() - old.height()) / view.height())
                   : withHorizontal(m_zoom.width() + (view.width() - old.width()) / view.width()));
}

void WsZoom::apply(QSizeF zoom)
{
    // A zoom below the smallest is let through if it already shows all of the other axis.
    if (isWide() && zoom.height() < smallest().height() && zoom.width() < 1)
        zoom = withVertical(smallest().height());
    else if (!isWide() && zoom.width() < smallest().width() && zoom.height() < 1)
        zoom = withHorizontal(smallest().width());
    // Rounding must not leave a sliver to scroll.
    constexpr double all = 1 - 1e-6;
    if (zoom.width() >= all && zoom.height() >= all)
        zoom = isWide() ? withHorizontal(1) : withVertical(1);
    m_zoom = zoom;
    setPosition(Qt::Horizontal, m_scroll.x());
    setPosition(Qt::Vertical, m_scroll.y());
}

void WsZoom::setPosition(Qt::Orientation axis, double position)
{
    (axis == Qt::Horizontal ? m_scroll.rx() : m_scroll.ry()) =
        proportion(axis) < 1 ? std::clamp(position, 0.0, 1.0) : 0.5;
}

void WsZoom::scrollBy(double stepsX, double stepsY)
{
    setPosition(Qt::Horizontal, m_scroll.x() - stepsX * m_zoom.width() / 5);
    setPosition(Qt::Vertical, m_scroll.y() - stepsY * m_zoom.height() / 5);
}

QRectF WsZoom::percentRect() const
{
    // Positions count from the top, the rectangle from the bottom: at position 0 a zoom of 0.5
    // starts at 0.5. A zoom of 2, centred, starts at -0.5.
    return {QPointF(m_scroll.x() * (1 - m_zoom.width()), (1 - m_scroll.y()) * (1 - m_zoom.height())), m_zoom};
}

void WsZoom::setSliderValue(double value)
{
    const auto between = [z = std::clamp(value, 0.0, 1.0)](
                             double closest, double all) { return closest + z * (all - closest); };
    apply(isWide() ? withVertical(between(smallest().height(), ratio()))
                   : withHorizontal(between(smallest().width(), 1 / ratio())));
}

std::optional<double> WsZoom::sliderValue() const
{
    const double zoom = isWide() ? m_zoom.width() : m_zoom.height();
    const double closest = isWide() ? smallest().width() : smallest().height();
    // There is no range to divide by.
    if (closest == 1)
        return std::nullopt;
    return std::clamp((zoom - closest) / (1 - closest), 0.0, 1.0);
}
