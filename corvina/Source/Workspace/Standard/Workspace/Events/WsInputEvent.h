// The data of one mouse or pen event from the window system, as a value that outlives Qt's event.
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
    // From a mouse, tablet or wheel event. `movement` is the distance from the previous event, which Qt does not
    // report.
    static WsInputEvent from(const QSinglePointEvent& event, const QPointF& movement = {});

    WsEventType type = WsEventType::MouseMoved;
    Qt::KeyboardModifiers modifiers {};
    // The movement, with y growing downwards; for the wheel its steps, with y above 0 when it is turned upwards.
    QPointF delta {};
    int clickCount = 1;
    std::optional<float> tabletPressure {};
    std::optional<int> finger {};  // on a touch screen

    QString description() const;
};
