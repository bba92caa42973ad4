// Blends a picture of the screen over the frames for half a second: it fades out on the way into full screen, and in on
// the way back. On the thread that has the context, unless noted otherwise.
#pragma once

#include <QSizeF>
#include <atomic>
#include <chrono>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

class WsGLRenderer;

class WsFullScreenFade : public WsGLResource {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds duration {500};

    // The parameters of a fade.
    struct Screen {
        QSizeF fullScreenSize;  // of the picture, in pixels; nothing is drawn for an empty one
        bool animEnterFullScreen = false;
        QSizeF glViewSize;
        WsMatrix projection;  // of the stage without the scaling for full screen
    };

    // Requests a fade for the next frame, which replaces one that is running. Any thread.
    void setDrawOverlayScreenMode(bool begins) { m_beginDrawOverlayScreenMode = begins; }
    // Any thread.
    bool inDrawOverlayScreenMode() const { return m_inDrawOverlayScreenMode; }
    bool isDue() const { return m_beginDrawOverlayScreenMode || m_inDrawOverlayScreenMode; }

    // Sets the renderer's needsDraw while more frames must follow.
    void drawFade(GLContext& gl, WsGLRenderer& renderer, const Screen& screen, Clock::time_point now = Clock::now());

    void freeInContextObj(GLContext& gl) override;

    // ---- Offered: Corvina does not call these ----

    // The rectangle texture for the picture, which must be filled before a fade begins.
    unsigned fullScreenTex(GLContext& gl);

private:
    void begin(GLContext& gl, WsGLRenderer& renderer, const Screen& screen, Clock::time_point now);

    std::atomic<bool> m_beginDrawOverlayScreenMode = false;
    std::atomic<bool> m_inDrawOverlayScreenMode = false;
    Clock::time_point m_transitionStart;
    Screen m_screen;
    unsigned m_fullScreenTex = 0;
    unsigned m_quadBuffer = 0;
};
