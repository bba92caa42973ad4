// Draws the curve that a plug-in shows, such as an equaliser's response from 20 Hz to 20 kHz and from -24 to +24 dB.
#pragma once

#include <QPolygonF>
#include <QWidget>
#include <span>

#include "pelionpro/core/PlugIns/PnPlugIn.h"

class PlugInCurveView : public QWidget {
    Q_OBJECT
public:
    explicit PlugInCurveView(QWidget* parent = nullptr);

    // Coordinates range from 0 to 1, with y upwards. Repaints only if the points have changed.
    void setPoints(std::span<const PnPoint> points);
    const QPolygonF& points() const { return m_points; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QPolygonF m_points;
};
