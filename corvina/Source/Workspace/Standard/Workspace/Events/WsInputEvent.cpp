/*
 * Translates Qt's mouse, tablet and wheel events into plain values. The type is settled first,
 * because it decides whether the delta is the caller's movement or the wheel's steps.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsInputEvent.h"

#include <QPointingDevice>
#include <QWheelEvent>

namespace {

WsEventType typeOf(const QSinglePointEvent& event)
{
    using enum WsEventType;
    // Left wins over right, so a drag with both buttons held is a left drag.
    const auto byButton = [](Qt::MouseButtons buttons, WsEventType left, WsEventType right, WsEventType other) {
        return buttons & Qt::LeftButton ? left : buttons & Qt::RightButton ? right : other;
    };
    switch (event.type()) {
    case QEvent::Wheel: return ScrollWheel;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::TabletPress: return byButton(event.button(), LeftMouseDown, RightMouseDown, OtherMouseDown);
    case QEvent::MouseButtonRelease:
    case QEvent::TabletRelease: return byButton(event.button(), LeftMouseUp, RightMouseUp, OtherMouseUp);
    default:
        return event.buttons() ? byButton(event.buttons(), LeftMouseDragged, RightMouseDragged, OtherMouseDragged)
                               : MouseMoved;
    }
}

}  // namespace

WsInputEvent WsInputEvent::from(const QSinglePointEvent& event, const QPointF& movement)
{
    WsInputEvent input {typeOf(event), event.modifiers(), movement};
    // An angle of 120 is one step, so 60 gives 0.5. The cast holds because only QEvent::Wheel
    // becomes ScrollWheel.
    if (input.type == WsEventType::ScrollWheel)
        input.delta = QPointF(static_cast<const QWheelEvent&>(event).angleDelta()) / QWheelEvent::DefaultDeltasPerStep;
    // Qt sends this in place of the second press, so the type is still a mouse down and only the
    // count differs.
    if (event.type() == QEvent::MouseButtonDblClick)
        input.clickCount = 2;
    if (event.deviceType() == QInputDevice::DeviceType::Stylus)
        input.tabletPressure = float(event.points().first().pressure());
    return input;
}

QString WsInputEvent::description() const
{
    return QString("type=%1 flags=0x%2").arg(int(type)).arg(modifiers.toInt(), 0, 16);
}
