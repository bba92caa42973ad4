// A zoom slider from 0 to 1. A click beside the knob moves it by a step.
#pragma once

#include <QSlider>

class CPnZoomSlider : public QSlider {
    Q_OBJECT
public:
    explicit CPnZoomSlider(Qt::Orientation orientation = Qt::Vertical, QWidget* parent = nullptr);

    double doubleValue() const { return double(value()) / maximum(); }
    void setDoubleValue(double value);

signals:
    // Emitted when the user moves the knob: with the mouse, its wheel, a key or a screen reader.
    void used();

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    bool m_isSetByProgram = false;
};
