// Which part of the layout a view shows. The stage keeps its proportions, so the zoom of one axis decides the other's.
#pragma once

#include <QRectF>
#include <optional>

class WsZoom {
public:
    // Sets the sizes of the layout, of the view, and of the screen, whose pixels limit the zoom. Does nothing while one
    // of them is empty. If all of the layout was in view, it stays in view.
    void setSizes(const QSizeF& layout, const QSizeF& view, const QSizeF& display);

    // In fractions of the layout, from its lower left corner. It reaches beyond the layout where the view has room
    // left.
    QRectF percentRect() const;
    // How much of the layout is in view along an axis; 1 or more is all.
    double proportion(Qt::Orientation axis) const { return axis == Qt::Horizontal ? m_zoom.width() : m_zoom.height(); }
    // From 0, at the left or the top, to 1.
    double position(Qt::Orientation axis) const { return axis == Qt::Horizontal ? m_scroll.x() : m_scroll.y(); }
    void setPosition(Qt::Orientation axis, double position);
    // One step is a fifth of what is in view; positive ones lead to the left and upwards.
    void scrollBy(double stepsX, double stepsY);

    // The slider runs from 0, closest, to 1, all of the layout. The value that it then shows can differ from the one
    // that was set; it is nullopt if there is nothing to zoom.
    void setSliderValue(double value);
    std::optional<double> sliderValue() const;

    bool isMaxedOut() const { return m_zoom.width() >= 1 && m_zoom.height() >= 1; }
    void maxOut() { apply({1, 1}); }
    void maxIn() { apply(isWide() ? withVertical(smallest().height()) : withHorizontal(smallest().width())); }

private:
    bool isValid() const { return !m_layout.isEmpty() && !m_view.isEmpty() && !m_display.isEmpty(); }
    // The layout's proportions over the view's. When the layout is wider, the vertical axis governs.
    double ratio() const;
    bool isWide() const { return ratio() > 1; }
    QSizeF smallest() const;
    QSizeF withHorizontal(double zoom) const { return {zoom, zoom * ratio()}; }
    QSizeF withVertical(double zoom) const { return {zoom / ratio(), zoom}; }
    void apply(QSizeF zoom);

    QSizeF m_layout, m_view, m_display;
    QSizeF m_zoom {1, 1};
    QPointF m_scroll {0.5, 0.5};
};
