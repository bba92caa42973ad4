// A render tree without a workspace or a window, which draws into a QImage through the camera of the default stage. For
// tests of renderers; it needs a display with OpenGL.
//
//     OffscreenStage stage;
//     knob.baseMatrix = stage.matrixAt({70, 44});
//     stage.add(knob, WsRenderClass::of<WsPMCHKnob>(), WsRenderClass::of<WsPMixerItem>());
//     EXPECT_EQ(stage.draw().pixelColor(stage.pixelAt({70, 44})), ...);
//
// It fails the test when a frame leaves an OpenGL error or a changed state, and when a name is left in the context at
// its end.
#pragma once

#include <gtest/gtest.h>

#include <QSurfaceFormat>
#include <functional>

#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLCapture.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsCamera.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"
#include "corvina/tests/Workspace/Render/RestingState.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

// The names that exist in the context, such as "texture 3", looking at the first few thousand of each kind.
inline std::vector<std::string> namesInContext(GLContext& gl)
{
    std::vector<std::string> names;
    for (GLuint name = 1; name < 4096; ++name) {
        const std::pair<const char*, GLboolean> kinds[] = {{"texture ", gl.glIsTexture(name)},
            {"buffer ", gl.glIsBuffer(name)}, {"program ", gl.glIsProgram(name)}, {"shader ", gl.glIsShader(name)},
            {"list ", gl.glIsList(name)}, {"framebuffer ", gl.glIsFramebuffer(name)}};
        for (const auto& [kind, exists] : kinds)
            if (exists)
                names.push_back(kind + std::to_string(name));
    }
    return names;
}

inline namespace corvina_tests {

class OffscreenStage : public WsRenderHost {
public:
    static constexpr float unitsPerBlock = 16;
    static constexpr QSizeF blocks {140, 87.5};

    explicit OffscreenStage(const QSize& pixels = {1120, 700}, int samples = 0)
        : m_gl(GLContext::create(QSurfaceFormat())), m_pixels(pixels), m_samples(samples)
    {
        if (!m_gl)
            stopProgram("This test needs OpenGL 2.1.");
        WsGLSetRestingState(*m_gl);
        m_renderer = std::make_unique<WsGLRenderer>(*this);
        m_renderer->processRenderCommand({RIS_VIEWPORT, WsViewport {0, 0, pixels.width(), pixels.height()}});
        m_renderer->processRenderCommand({RIS_MODELVIEWMATRIX, camera.displayMatrix()});
        m_renderer->processRenderCommand({RIS_PROJECTIONFULLMATRIX, camera.projection()});
        show({{0, 0}, blocks});
    }
    virtual ~OffscreenStage()
    {
        m_gl->makeCurrent();
        m_renderer.reset();
        m_helper->addObjectsFromSet(WsGLAllocHelper::allObjectsForKey(m_key));
        WsGLAllocHelper::removeContextWithKey(m_key);
        m_helper->freeAllInContextObj(*m_gl);
        EXPECT_EQ(namesInContext(*m_gl), std::vector<std::string>()) << "left in the context";
    }

    // Fills the picture with a part of the stage, in blocks from its lower left corner.
    void show(const QRectF& part)
    {
        m_shown = part;
        const QRectF fractions(part.x() / blocks.width(), part.y() / blocks.height(), part.width() / blocks.width(),
            part.height() / blocks.height());
        m_renderer->processRenderCommand({RIS_PROJECTIONMATRIX, camera.projection(fractions)});
    }
    // The model-view matrix that puts the origin of a mesh at a place in blocks, at the size of a control on the panel.
    WsMatrix matrixAt(const QPointF& place, float scale = 1) const
    {
        return camera.displayMatrix()
            * WsMatrix::translation(float(place.x()) * unitsPerBlock, float(place.y()) * unitsPerBlock)
            * WsMatrix::scale(scale * unitsPerBlock / 0.005F);
    }
    // Where a place in blocks is in the picture.
    QPoint pixelAt(const QPointF& place) const
    {
        return {int((place.x() - m_shown.x()) / m_shown.width() * m_pixels.width()),
            int((1 - (place.y() - m_shown.y()) / m_shown.height()) * m_pixels.height())};
    }

    void add(WsRTItem& item, const WsRenderClass& nodeClass, const WsRenderClass& parentClass = {})
    {
        m_renderer->processRenderCommand({RIS_ADDDRAWITEM, item.clone(), nodeClass, parentClass});
        item.clearChangeFlags();
    }
    void remove(const WsRTItem& item) { m_renderer->processRenderCommand({RIS_REMOVECREATOR, item.creatorPtr}); }
    void delete_(const WsRTItem& item) { m_renderer->processRenderCommand({RIS_DELETECREATOR, item.creatorPtr}); }

    // A frame of the tree, its shapes that glow, the shapes of its selection, or whatever `contents` draws.
    QImage draw()
    {
        return capture([&] { m_renderer->draw(*m_gl); });
    }
    QImage drawGlow()
    {
        return capture([&] { m_renderer->drawGlowPass(*m_gl); });
    }
    QImage drawOutlines()
    {
        draw();
        return capture([&] { m_renderer->drawSelectionOutlines(*m_gl); });
    }
    QImage capture(const std::function<void()>& contents)
    {
        auto& gl = *m_gl;
        gl.makeCurrent();
        WsGLCapture picture(gl, m_pixels, m_samples);
        gl.glClearColor(background.r, background.g, background.b, background.a);
        gl.glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        gl.glEnable(GL_DEPTH_TEST);
        contents();
        gl.glDisable(GL_DEPTH_TEST);
        m_helper->freeInContextObj(gl);
        EXPECT_EQ(gl.glGetError(), GLenum(GL_NO_ERROR));
        EXPECT_EQ(changesToRestingState(gl), "");
        return picture.image();
    }

    WsGLRenderer& renderer() { return *m_renderer; }

    GLContext& cgl_ctx() const override { return *m_gl; }
    WsGLContextKey contextKey() const override { return m_key; }
    const std::shared_ptr<WsGLDeallocHelper>& glDeallocHelper() const override { return m_helper; }
    QString meshPathInCurrentThemeForKey(const QString& key) const override
    {
        return WsPluginThemeEngine().meshPathInCurrentThemeForKey(key);
    }
    bool showOutlineSelection() const override { return m_renderer->renderMode == WsWindowMode::Layout; }
    void setGLViewSize(const QSizeF&) override {}

    const WsCamera camera {{1120, 700}, 8400};
    glColor background {0, 0, 0, 1};

private:
    std::unique_ptr<GLContext> m_gl;
    QSize m_pixels;
    int m_samples;
    QRectF m_shown;
    WsGLContextKey m_key = WsGLNewContextKey();
    std::shared_ptr<WsGLDeallocHelper> m_helper = std::make_shared<WsGLDeallocHelper>();
    std::unique_ptr<WsGLRenderer> m_renderer;
};

}  // namespace corvina_tests
