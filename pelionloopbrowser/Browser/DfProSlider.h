// The volume slider for loop playback. A click does not move the knob; dragging moves it relative to the mouse. Main
// thread only.
#pragma once

#include <QSlider>
#include <functional>

class DfProSlider : public QSlider {
    Q_OBJECT
public:
    explicit DfProSlider(QWidget* parent = nullptr);

    double doubleValue() const { return value() / double(maximum()); }
    void setDoubleValue(double value);  // 0 to 1

    // Shows the value during a drag; called with null at the end.
    std::function<void(const QMouseEvent* event, double value)> updateTooltip;

signals:
    void moved(double value);  // by the user

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    double m_pressX = 0;
    double m_pressedValue = 0;
};
