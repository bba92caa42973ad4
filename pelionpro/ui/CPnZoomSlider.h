// A zoom slider from 0 to 1. A click beside the knob does not move it, but reports the side, so that the receiver can
// zoom by its own step.
#pragma once

#include <QSlider>

class CPnZoomSlider : public QSlider {
    Q_OBJECT
public:
    enum HitPart { Below = 1, Knob = 2, Above = 3 };

    explicit CPnZoomSlider(Qt::Orientation orientation = Qt::Vertical, QWidget* parent = nullptr);

    double doubleValue() const { return double(value()) / maximum(); }
    void setDoubleValue(double value);
    // The part that was clicked, valid during used(). For horizontal sliders, left is "below".
    HitPart hitPart() const { return m_hitPart; }

signals:
    // Emitted when the user clicks beside the knob or moves it: with the mouse, its wheel, a key or a screen reader.
    void used();

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    HitPart m_hitPart = Knob;
    bool m_isSetByProgram = false;
};
