// Follows the fingers on a touchpad, and tells when they have swiped. Those of a pinch drift, too, and mean nothing.
#pragma once

#include <QNativeGestureEvent>
#include <QPointF>
#include <optional>

class Swipe {
public:
    // At the end of a swipe: 1 to the left or up, which is a step on, and -1 for one back. Otherwise 0.
    int stepAfter(const QNativeGestureEvent& event);

private:
    std::optional<QPointF> m_way;  // how far the fingers have come
};
