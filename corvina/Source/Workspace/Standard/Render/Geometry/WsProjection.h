// Converts between points of an object and of the window, and tests what a ray through a window point hits. Window
// coordinates are pixels from the lower left corner, with a depth from 0 (near) to 1 (far).
#pragma once

#include <optional>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

struct WsViewport {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    friend bool operator==(const WsViewport&, const WsViewport&) = default;
};

// The line of sight through a point of the window, in an object's coordinates.
struct baryIntersectRay {
    glPoint3f origin;     // on the near plane
    glPoint3f direction;  // of length 1
    glPoint3f segment;    // from the origin to the far plane
};

// Returns nullopt for a point in the plane of the eye.
std::optional<glPoint3f> WsGLProjectPoint(
    const glPoint4f& object, const WsMatrix& modelView, const WsMatrix& projection, const WsViewport& viewport);
// The coordinates are not finite when the matrices have no inverse.
glPoint3f WsGLUnProjectPoint(
    const glPoint3f& window, const WsMatrix& modelView, const WsMatrix& projection, const WsViewport& viewport);

// Whether the segment `midpoint` ± `half` touches the box ± `halfExtents` around the origin.
bool WsGLSegmentIntersectsBox(const glPoint3f& midpoint, const glPoint3f& half, const glPoint3f& halfExtents);
// The distance along the ray to the triangle, which can be hit from either side. Negative if the triangle is behind the
// ray's origin; nullopt if the ray misses it.
std::optional<float> WsGLRayIntersectsTriangle(
    const glPoint3f& vertex, const glPoint3f& edge1, const glPoint3f& edge2, const baryIntersectRay& ray);
