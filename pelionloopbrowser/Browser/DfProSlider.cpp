/*
 * Keeps a volume from 0 to 1 as an integer from 0 to 1000 and turns mouse drags into relative
 * changes of it. A press records the mouse position and the value, moves compute the new value
 * from both, and the release ends the drag.
 */
#include "pelionloopbrowser/Browser/DfProSlider.h"

#include <QMouseEvent>
#include <QSignalBlocker>
#include <algorithm>
#include <cmath>

DfProSlider::DfProSlider(QWidget* parent) : QSlider(Qt::Horizontal, parent)
{
    setRange(0, 1000);
    setSingleStep(50);
    setPageStep(100);
    connect(this, &QSlider::valueChanged, this, [this] { emit moved(doubleValue()); });
}

void DfProSlider::setDoubleValue(double value)
{
    // Otherwise valueChanged would emit moved(), which stands for changes by the user.
    const QSignalBlocker isNotTheUser(this);
    setValue(int(std::lround(std::clamp(value, 0.0, 1.0) * maximum())));
    update();
}

void DfProSlider::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return event->ignore();
    m_pressX = event->position().x();
    m_pressedValue = doubleValue();
    setSliderDown(true);
    mouseMoveEvent(event);
}

void DfProSlider::mouseMoveEvent(QMouseEvent* event)
{
    if (!isSliderDown() || width() <= 0)
        return;
    // At a width of 200, dragging from x = 50 to 70 adds 0.1: 0.5 becomes 0.6, stored as 600.
    // setValue() limits the result to the range.
    setValue(int(std::lround((m_pressedValue + (event->position().x() - m_pressX) / width()) * maximum())));
    if (updateTooltip)
        updateTooltip(event, doubleValue());
}

void DfProSlider::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton || !isSliderDown())
        return event->ignore();
    setSliderDown(false);
    if (updateTooltip)
        updateTooltip(nullptr, 0);
}
