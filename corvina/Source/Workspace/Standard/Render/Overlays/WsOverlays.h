// The glow around what is lit, and the halo around what is selected. Both are drawn into small textures, blurred, and
// added to every frame; they are redrawn only when they have changed. On the thread that has the context.
#pragma once

#include <QSize>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"

class WsGLRenderer;

class WsOverlays : public WsGLResource {
public:
    // How the passes choose the texture that they draw into.
    enum class Setup {
        None,         // not supported by the graphics: there are no overlays
        DrawBuffers,  // all three are attached to the framebuffer
        MultiFBO,     // each is attached when its turn comes
    };
    // What the overlays need to know of the current frame.
    struct Frame {
        bool sceneChanged = false;
        bool isEditView = false;  // in edit mode, and not fading
        bool isPaused = false;
    };

    // In pixels, for a view of these proportions.
    static QSize glowSize(const QSizeF& viewSize);

    // Uses the best setup that works, up to `best`. Must be freed in the context.
    WsOverlays(GLContext& gl, WsGLContextKey key, const QSizeF& viewSize, Setup best = Setup::DrawBuffers);
    Setup setup() const { return m_setup; }
    bool isEnabled() const { return m_setup != Setup::None; }

    // Call this after the proportions of the view have changed. If it fails, there are no overlays from then on.
    void reloadBlurImages(GLContext& gl, const QSizeF& viewSize);
    // Must be called before anything is drawn.
    void setGLViewSize(GLContext& gl, const QSizeF& size);
    // Draws over the frame in the bound framebuffer, whose stencil bits say what to leave out. The depth test must be
    // off.
    void drawOverlays(GLContext& gl, WsGLRenderer& renderer, const Frame& frame);

    void freeInContextObj(GLContext& gl) override;

private:
    struct Layer {
        unsigned attachment;  // with Setup::DrawBuffers
        unsigned texture = 0;
    };

    bool setupBlurImage(GLContext& gl, Setup setup);
    void freeBlurImages(GLContext& gl);
    void renderLayers(GLContext& gl, WsGLRenderer& renderer, bool glow, bool selection);
    void drawInto(GLContext& gl, const Layer& layer) const;
    void pingPongBlurTexture(GLContext& gl, const Layer& layer) const;
    void drawLayer(GLContext& gl, const Layer& layer) const;

    Setup m_setup = Setup::None;
    QSize m_glowSize;
    QSizeF m_glViewSize;
    unsigned m_fboBlur = 0;
    Layer m_blurPong, m_glow, m_selection;
    unsigned m_stencilTexture = 0;
    unsigned m_viewGlowVBO = 0;
    unsigned m_horizGlowProgram = 0;
    unsigned m_vertGlowProgram = 0;
    bool m_glowIsStale = true;
    bool m_selectionIsStale = true;
};
