// The slider for the volume at which loops are heard. A click leaves the knob where it is; a drag moves it by as much
// as the mouse. Main thread only.
#pragma once

#include <QSlider>
#include <functional>

class DfProSlider : public QSlider {
    Q_OBJECT
public:
    explicit DfProSlider(QWidget* parent = nullptr);

    double doubleValue() const { return value() / double(maximum()); }
    void setDoubleValue(double value);  // 0 to 1

    // Shows the value while the knob is dragged; in the end it is called without an event.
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
