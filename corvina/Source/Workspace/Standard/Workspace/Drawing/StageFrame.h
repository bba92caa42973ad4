// Draws the frames of a stage: the background, the render tree, and what lies over it. On the thread that has the
// context.
#pragma once

#include <QImage>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"

class WsGLTexture;
class WsOverlays;
class WsStandardWorkspace;

class StageFrame {
public:
    explicit StageFrame(WsStandardWorkspace& workspace);
    // Hands all its names to the workspace's WsGLDeallocHelper.
    ~StageFrame();

    WsGLRenderer& glRenderer() { return m_glRenderer; }
    void setGLViewSize(const QSizeF& size);
    void reloadBlurImages();

    void processRenderCommands();
    // Draws only while the context has a window.
    void drawFromResize(bool isForced);
    // Null when the context cannot make a picture of that size.
    QImage snapshot(const QSize& size, bool showsHUD);

private:
    void clear();
    void drawDisableHelperVisuals(bool noHelpers, bool showsHUD);
    void regenerateAfterResize();
    void drawBackground(bool isFlat);
    void drawDragSelection();
    void drawCloseBox();
    void drawFPSMeter();
    void drawOverlays(bool sceneChanged);
    void drawFade();
    void useTextureRect();

    WsStandardWorkspace& m_workspace;
    GLContext& m_gl;
    WsGLRenderer m_glRenderer;
    std::shared_ptr<WsOverlays> m_overlays;
    // Null when the program's picture is missing.
    std::shared_ptr<WsGLTexture> m_bgTex;
    std::shared_ptr<WsGLTexture> m_closeTex;
    unsigned m_bgVBO = 0;
    unsigned m_closeVBO = 0;
    unsigned m_drawShowVBO = 0;
    QSizeF m_glViewSize;
    bool m_regenerateAfterResize = true;
};
