/*
 * Adds up the movements of a pan gesture and turns the sum into one step when it ends.
 */
#include "corvina/Source/Controllers/Window/Swipe.h"

#include <cmath>
#include <utility>

int Swipe::stepAfter(const QNativeGestureEvent& event)
{
    constexpr double shortest = 60;
    switch (event.gestureType()) {
    case Qt::BeginNativeGesture:
        m_way.emplace();
        return 0;
    case Qt::PanNativeGesture:
        if (m_way)
            *m_way += event.delta();
        return 0;
    case Qt::EndNativeGesture: {
        const auto way = std::exchange(m_way, std::nullopt).value_or(QPointF());
        // The longer axis decides: (-80, 30) gives -80 and thus 1, while (40, 50) gives 50, which
        // is too short.
        const double distance = std::abs(way.x()) > std::abs(way.y()) ? way.x() : way.y();
        return std::abs(distance) < shortest ? 0 : distance < 0 ? 1 : -1;
    }
    default:
        m_way.reset();
        return 0;
    }
}
