// What the window system said of one action of the mouse or the pen, as a value that outlives Qt's event.
#pragma once

#include <QPointF>
#include <QString>
#include <optional>

class QSinglePointEvent;

enum class WsEventType {
    LeftMouseDown = 1,
    LeftMouseUp = 2,
    RightMouseDown = 3,
    RightMouseUp = 4,
    MouseMoved = 5,
    LeftMouseDragged = 6,
    RightMouseDragged = 7,
    ScrollWheel = 22,
    OtherMouseDown = 25,
    OtherMouseUp = 26,
    OtherMouseDragged = 27,
};

struct WsInputEvent {
    // Of a mouse, tablet or wheel event. `movement` is the way since the event before it, which Qt does not tell.
    static WsInputEvent from(const QSinglePointEvent& event, const QPointF& movement = {});

    WsEventType type = WsEventType::MouseMoved;
    Qt::KeyboardModifiers modifiers {};
    // The movement, with y growing downwards; for the wheel its steps, with y above 0 when it is turned upwards.
    QPointF delta {};
    int clickCount = 1;
    std::optional<float> tabletPressure {};

    QString description() const;
};
