// A slider for zooming, from 0 to 1. A press beside its knob leaves the knob where it is and tells the side, so that the
// receiver takes a step of its own size.
#pragma once

#include <QSlider>

class CPnZoomSlider : public QSlider {
    Q_OBJECT
public:
    enum HitPart { Below = 1, Knob = 2, Above = 3 };

    explicit CPnZoomSlider(Qt::Orientation orientation = Qt::Vertical, QWidget* parent = nullptr);

    double doubleValue() const { return double(value()) / maximum(); }
    void setDoubleValue(double value);
    // Of what used() tells; of a horizontal slider the left side is below.
    HitPart hitPart() const { return m_hitPart; }

signals:
    // The user has pressed beside the knob, or moved it: with the mouse, its wheel, a key or a screen reader.
    void used();

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    HitPart m_hitPart = Knob;
    bool m_isSetByProgram = false;
};
