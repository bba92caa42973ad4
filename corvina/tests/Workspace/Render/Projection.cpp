/*
 * Compares the project's own matrix and projection functions with OpenGL and GLU, which serve as
 * the reference, and checks the intersection tests and the treatment of read pixels against small
 * cases worked out by hand. Only the first test needs a context; GLU calculates from the matrices
 * it is given. Both sides always get the same input, so a difference points to the calculation
 * itself.
 */
#include <GL/glu.h>
#include <gtest/gtest.h>

#include <QImage>
#include <numbers>
#include <random>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsCamera.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsProjection.h"
#include "platform/ui/GLContext.h"

namespace {

// GLU wants doubles where WsMatrix holds floats. The order of the elements is kept.
std::array<double, 16> doublesOf(const WsMatrix& matrix)
{
    std::array<double, 16> doubles;
    std::ranges::copy(matrix.elements, doubles.begin());
    return doubles;
}

}  // namespace

TEST(Projection, matricesAreThoseOfOpenGL)
{
    const auto gl = GLContext::create(QSurfaceFormat());
    ASSERT_TRUE(gl);
    // Reads the model-view matrix, which is the current one in a new context, so even glFrustum
    // and glOrtho end up there. The reset at the end is needed because each OpenGL call multiplies
    // onto what is left.
    const auto expectCurrent = [&](const WsMatrix& ours) {
        WsMatrix theirs;
        gl->glGetFloatv(GL_MODELVIEW_MATRIX, theirs.elements.data());
        for (size_t i = 0; i < 16; ++i)
            EXPECT_NEAR(ours[i], theirs[i], 1e-5 * std::max(1.0F, std::abs(theirs[i]))) << i;
        gl->glLoadIdentity();
    };
    gl->glFrustum(-3, 5, -1, 2, 4, 90);
    expectCurrent(WsMatrix::frustum(-3, 5, -1, 2, 4, 90));
    gl->glOrtho(-3, 5, -1, 2, 4, 90);
    expectCurrent(WsMatrix::ortho(-3, 5, -1, 2, 4, 90));

    constexpr float degree = std::numbers::pi_v<float> / 180;
    gl->glTranslatef(1, 2, 3);
    gl->glRotatef(20, 1, 0, 0);
    gl->glRotatef(40, 0, 0, 1);
    gl->glScalef(2, 3, 4);
    // In OpenGL the transformation named last acts first, so the turn about z comes before the one
    // about x, which is the order in which then() is read. The angles are degrees there and
    // radians here.
    const auto turn = WsMatrix::rotationZ(40 * degree).then(WsMatrix::rotationX(20 * degree));
    expectCurrent(WsMultiplyMatrices({WsMatrix::translation(1, 2, 3), turn, WsMatrix::scale(2, 3, 4)}));
}

TEST(Projection, agreesWithGLUInBothDirections)
{
    const WsCamera camera {{1120, 700}, 8400};
    const auto projection = camera.projection({0.1, 0.2, 0.7, 0.6});
    const GLint viewport[] = {10, 20, 1280, 800};
    // The fixed seed repeats the same poses in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };

    for (int round = 0; round < 200; ++round) {
        const auto modelView = camera.displayMatrix() * WsMatrix::translation(between(0, 2240), between(0, 1400))
            * WsMatrix::rotationX(between(-1.5F, 0)) * WsMatrix::scale(3200);
        const glPoint4f point {between(-0.05F, 0.05F), between(-0.05F, 0.05F), between(-0.05F, 0.05F)};
        double x = 0, y = 0, z = 0;

        const auto window = WsGLProjectPoint(point, modelView, projection, {10, 20, 1280, 800}).value();
        // The temporary arrays live until the end of the whole call, so their pointers stay valid
        // for GLU.
        gluProject(
            point.x, point.y, point.z, doublesOf(modelView).data(), doublesOf(projection).data(), viewport, &x, &y, &z);
        EXPECT_LT((window - glPoint3f {float(x), float(y), float(z)}).length(), 0.01);
        // Depth runs from 0 to 1, where the hundredth of a pixel allowed above would hide large
        // errors.
        EXPECT_NEAR(window.z, z, 1e-6);

        const auto object = WsGLUnProjectPoint(window, modelView, projection, {10, 20, 1280, 800});
        gluUnProject(window.x, window.y, window.z, doublesOf(modelView).data(), doublesOf(projection).data(), viewport,
            &x, &y, &z);
        // Measured against GLU's answer for the same window point, not against the starting point,
        // so rounding on the way there does not count.
        EXPECT_LT((object - glPoint3f {float(x), float(y), float(z)}).length(), 1e-5);
    }
    // At z = 0 before the eye, the perspective divisor is 0, so there is no point to return.
    EXPECT_FALSE(WsGLProjectPoint({1, 1, 0}, WsMatrix::identity(), projection, {0, 0, 10, 10})) << "beside the eye";
}

TEST(Projection, segmentMeetsBox)
{
    // The box reaches from -1, -2, -3 to 1, 2, 3. The segment that cuts a corner lies on x + y =
    // 2.8, below the corner's 1 + 2 = 3; the one that passes lies on 3.4, although it overlaps the
    // box on each single axis.
    const struct {
        const char* name;
        glPoint3f midpoint, half;
        bool meets;
    } cases[] = {
        {"through it", {0, 0, 0}, {5, 5, 5}, true},
        {"ends on a face", {3, 0, 0}, {2, 0, 0}, true},
        {"ends before it", {0, 0, 6}, {0, 0, 2}, false},
        {"cuts a corner", {0.9F, 1.9F, 0}, {2, -2, 0}, true},
        {"passes a corner about z", {1.2F, 2.2F, 0}, {2, -2, 0}, false},
        {"passes a corner about x", {0, 2.2F, 3.2F}, {0, 2, -2}, false},
        {"passes a corner about y", {1.2F, 0, 3.2F}, {2, 0, -2}, false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(WsGLSegmentIntersectsBox(each.midpoint, each.half, {1, 2, 3}), each.meets) << each.name;
}

TEST(Projection, rayMeetsTriangle)
{
    // Both faces count, and a triangle behind the origin gives a negative distance instead of
    // nothing. An edge belongs to it: 0.5 + 0.5 = 1 still hits, 0.6 + 0.5 = 1.1 does not.
    const struct {
        const char* name;
        glPoint3f origin, direction;
        std::optional<float> distance;
    } cases[] = {
        {"from the front", {0.25F, 0.25F, 4}, {0, 0, -1}, 4},
        {"from behind", {0.25F, 0.25F, -2}, {0, 0, 1}, 2},
        {"pointing away", {0.25F, 0.25F, 4}, {0, 0, 1}, -4},
        {"through an edge", {0.5F, 0.5F, 1}, {0, 0, -1}, 1},
        {"beyond the edge", {0.6F, 0.5F, 1}, {0, 0, -1}, {}},
        {"beside it", {-0.1F, 0.5F, 1}, {0, 0, -1}, {}},
        {"parallel", {-1, 0.2F, 0}, {1, 0, 0}, {}},
    };
    for (const auto& each : cases)
        EXPECT_EQ(WsGLRayIntersectsTriangle({}, {1, 0, 0}, {0, 1, 0}, {each.origin, each.direction, {}}), each.distance)
            << each.name;
}

TEST(Projection, pixelsThatWereReadAreTurnedAndMadeOpaque)
{
    // With three rows the middle one keeps its place, but its alpha must still go from 7 to 255.
    QImage image(1, 3, QImage::Format_RGBA8888);
    for (int y = 0; y < 3; ++y)
        image.setPixelColor(0, y, QColor(y, 0, 0, 7));
    WsFlipBitmapRowsOpaque(image);
    for (int y = 0; y < 3; ++y)
        EXPECT_EQ(image.pixelColor(0, y), QColor(2 - y, 0, 0));
}
