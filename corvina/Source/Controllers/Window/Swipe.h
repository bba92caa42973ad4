// Recognises swipes on a touchpad. Pinch gestures also move the fingers, and are ignored.
#pragma once

#include <QNativeGestureEvent>
#include <QPointF>
#include <optional>

class Swipe {
public:
    // Returns 1 at the end of a swipe to the left or up (next), -1 for the opposite direction (previous), otherwise 0.
    int stepAfter(const QNativeGestureEvent& event);

private:
    std::optional<QPointF> m_way;  // the distance that the fingers have moved
};
