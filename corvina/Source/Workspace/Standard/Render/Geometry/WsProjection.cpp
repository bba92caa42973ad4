/*
 * Maps points to window coordinates and back, and tests a segment against a box and a ray against
 * a triangle. Projecting applies model-view, then projection, divides by w and scales to the
 * viewport; unprojecting solves the same product of matrices for the point. The hit tests take no
 * matrices, so their arguments must share one coordinate system.
 */
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsProjection.h"

namespace {

// In double precision: the depth of the stage is thousands of times the size of what stands on it.
double determinant(const WsMatrix& m)
{
    const auto upper = [&](size_t a, size_t b) {
        return double(m[4 * a]) * m[4 * b + 1] - double(m[4 * b]) * m[4 * a + 1];
    };
    const auto lower = [&](size_t a, size_t b) {
        return double(m[4 * a + 2]) * m[4 * b + 3] - double(m[4 * b + 2]) * m[4 * a + 3];
    };
    // Multiplies each pair of columns in the upper two rows by the other pair in the lower two.
    return upper(0, 1) * lower(2, 3) - upper(0, 2) * lower(1, 3) + upper(0, 3) * lower(1, 2) + upper(1, 2) * lower(0, 3)
        - upper(1, 3) * lower(0, 2) + upper(2, 3) * lower(0, 1);
}

glPoint3f absolute(const glPoint3f& point) { return {std::abs(point.x), std::abs(point.y), std::abs(point.z)}; }

}  // namespace

std::optional<glPoint3f> WsGLProjectPoint(
    const glPoint4f& object, const WsMatrix& modelView, const WsMatrix& projection, const WsViewport& viewport)
{
    const auto clip = projection * (modelView * object);
    if (clip.w == 0)
        return std::nullopt;
    // Takes -1 to 1 onto 0 to 1: a quotient of 0.5 gives 0.75, which is pixel 160 in a viewport at
    // 10 with width 200.
    const auto share = [&](float coordinate) { return (double(coordinate / clip.w) + 1) * 0.5; };
    return glPoint3f {float(viewport.x + share(clip.x) * viewport.width),
        float(viewport.y + share(clip.y) * viewport.height), float(share(clip.z))};
}

glPoint3f WsGLUnProjectPoint(
    const glPoint3f& window, const WsMatrix& modelView, const WsMatrix& projection, const WsViewport& viewport)
{
    const auto matrix = projection * modelView;
    const std::array<float, 4> clip {(window.x - float(viewport.x)) / float(viewport.width) * 2 - 1,
        (window.y - float(viewport.y)) / float(viewport.height) * 2 - 1, window.z * 2 - 1, 1};
    // Cramer's rule.
    const double whole = determinant(matrix);
    const auto solution = [&](size_t column) {
        auto replaced = matrix;
        for (size_t row = 0; row < 4; ++row)
            replaced[4 * column + row] = clip[row];
        return determinant(replaced) / whole;
    };
    // Clip w was taken as 1, so the solution is off by a common factor, which this division
    // removes.
    const double w = solution(3);
    return {float(solution(0) / w), float(solution(1) / w), float(solution(2) / w)};
}

bool WsGLSegmentIntersectsBox(const glPoint3f& midpoint, const glPoint3f& half, const glPoint3f& halfExtents)
{
    const auto& e = halfExtents;
    const auto m = absolute(midpoint);
    const auto d = absolute(half);
    if (m.x > e.x + d.x || m.y > e.y + d.y || m.z > e.z + d.z)
        return false;
    // Overlap on all three axes is not enough: with extents of 1, midpoint (1.5, 1.5, 0) and half
    // (1, -1, 0) get this far, but c.z = 3 exceeds 2, so the segment passes the corner.
    const auto c = absolute(cross(midpoint, half));
    return !(c.x > e.y * d.z + e.z * d.y || c.y > e.x * d.z + e.z * d.x || c.z > e.x * d.y + e.y * d.x);
}

std::optional<float> WsGLRayIntersectsTriangle(
    const glPoint3f& vertex, const glPoint3f& edge1, const glPoint3f& edge2, const baryIntersectRay& ray)
{
    // In proportion to the triangle: those of a bevel have sides of less than a thousandth of a unit.
    const float parallel = 1e-6F * edge1.length() * edge2.length();
    const auto p = cross(ray.direction, edge2);
    const float det = dot(edge1, p);
    // With a side of length 0 both values are 0, so equality must return before the division.
    if (std::abs(det) <= parallel)
        return std::nullopt;
    const float inverse = 1 / det;
    const auto s = ray.origin - vertex;
    const float u = inverse * dot(s, p);
    const auto q = cross(s, edge1);
    const float v = inverse * dot(ray.direction, q);
    // u and v are the hit's shares of edge1 and edge2. The negated form also rejects NaN.
    if (!(u >= 0 && u <= 1 && v >= 0 && u + v <= 1))
        return std::nullopt;
    return inverse * dot(edge2, q);
}
