/*
 * Checks that hit testing and drawing agree about where a mesh is. A tilted pad is drawn in plain
 * white, then a ray is sent through the middle of each pixel, and the pixel's colour is compared
 * with the ray's result. Both use the same matrix and the stage's camera.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsProjection.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/tests/Workspace/Render/OffscreenStage.h"

namespace {

class Silhouette : public WsRenderNode {
public:
    Silhouette(WsRenderHost& stage, const std::shared_ptr<WsGLMesh>& mesh) : WsRenderNode(stage, mesh)
    {
        // The rays later ask the mesh for this same object, so it is prepared for hit testing
        // before any of them is sent.
        m_mesh->createObjectUseForHitTesting("Button", true);
    }
    void draw(GLContext& gl, WsGLRenderer& renderer, const WsMatrix& matrix)
    {
        drawing::useProgram(gl, renderer.shaders.PureColor);
        drawing::setPureColor(gl, renderer, drawing::grey(1));
        gl.glLoadMatrixf(matrix.data());
        bind(gl);
        drawObject(gl, "Button");
        unbind(gl);
    }
};

}  // namespace

TEST(HitsAndPixels, aTiltedMeshIsHitAtThePixelsThatShowIt)
{
    OffscreenStage stage({280, 175});
    const auto mesh = WsGLMesh::meshForPath(stage.meshPathInCurrentThemeForKey("Drum Pad"));
    const auto matrix = stage.matrixAt({50, 40}, 12) * WsMatrix::rotationX(-0.9F) * WsMatrix::rotationZ(0.5F);
    Silhouette pad(stage, mesh);
    const auto picture = stage.capture([&] { pad.draw(stage.cgl_ctx(), stage.renderer(), matrix); });

    int shown = 0, differing = 0;
    for (int y = 0; y < picture.height(); ++y) {
        for (int x = 0; x < picture.width(); ++x) {
            const auto pointAt = [&](float depth) {
                // Image rows count downwards but window coordinates upwards, so row 0 of a picture
                // 175 high has its middle at 174.5.
                return WsGLUnProjectPoint({float(x) + 0.5F, float(picture.height() - y) - 0.5F, depth}, matrix,
                    stage.camera.projection(), {0, 0, picture.width(), picture.height()});
            };
            const auto origin = pointAt(0), segment = pointAt(1) - origin;
            const baryIntersectRay ray {origin, segment * (1 / segment.length()), segment};
            const bool isHit = mesh->tDepthOfHitForBaryIntersectRayInObjectWithKey(ray, "Button") != WsGLMesh::noHit;
            const bool isShown = qBlue(picture.pixel(x, y)) > 128;
            shown += isShown;
            differing += isShown != isHit;
        }
    }
    // With more than 2000 pixels shown, the limit below is at least 20, enough for disagreements
    // along the edge but not for a shifted shape.
    EXPECT_GT(shown, 2000);
    EXPECT_LT(differing, shown / 100);
}
