/*
 * Turns a left click with a modifier into a reset, and leaves other presses to QSlider.
 */
#include "corvina/Source/UI/Views/WsSlider.h"

#include <QMouseEvent>

WsSlider::WsSlider(Qt::Orientation orientation, QWidget* parent) : QSlider(orientation, parent) {}

void WsSlider::resetToDefault()
{
    setValue(m_defaultValue);
    // setValue() alone emits no actionTriggered(), which listeners to user actions expect.
    triggerAction(SliderMove);
}

void WsSlider::mousePressEvent(QMouseEvent* event)
{
    if (m_usesDefault && event->button() == Qt::LeftButton
        && event->modifiers() & (Qt::AltModifier | Qt::ShiftModifier))
        resetToDefault();
    else
        QSlider::mousePressEvent(event);
}
