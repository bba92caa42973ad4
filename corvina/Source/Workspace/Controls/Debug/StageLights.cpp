/*
 * Keeps edited light directions for any thread and hands them to OpenGL on the draw thread as unit
 * vectors.
 */
#include "corvina/Source/Workspace/Controls/Debug/StageLights.h"

#include <cmath>

#include "platform/ui/GLContext.h"

StageLights::Direction StageLights::direction(int light) const
{
    return light >= 0 && light < count ? m_directions.get()[size_t(light)] : Direction();
}

void StageLights::setDirection(int light, const Direction& direction)
{
    if (light < 0 || light >= count)
        return;
    m_directions.update([&](auto& directions) { directions[size_t(light)] = direction; });
    // Set after the directions, so that a thread that sees the flag also finds the change.
    m_isEdited = true;
}

void StageLights::apply(GLContext& gl) const
{
    if (!m_isEdited)
        return;
    // OpenGL transforms a light's position by the model-view matrix that is current at the call.
    gl.glLoadIdentity();  // directions are those seen from the eye
    const auto directions = m_directions.get();
    for (size_t light = 0; light < directions.size(); ++light) {
        const auto [x, y, z] = directions[light];
        const float length = std::hypot(x, y, z);
        // The last component, 0, makes the light directional. (0, 3, 4) has length 5 and becomes
        // (0, 0.6, 0.8). Quotients from a zero or non-finite length are dropped by the check
        // below.
        const float position[] {x / length, y / length, z / length, 0};
        if (length > 0 && std::isfinite(length))
            gl.glLightfv(GL_LIGHT0 + GLenum(light), GL_POSITION, position);
    }
}
