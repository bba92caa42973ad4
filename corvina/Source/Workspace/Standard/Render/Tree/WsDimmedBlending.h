// Scope guard: everything is drawn translucent, like controls without a mapping in perform mode.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "platform/ui/GLContext.h"

class WsDimmedBlending {
public:
    WsDimmedBlending(GLContext& gl, const WsGLRenderer& renderer) : m_gl(gl)
    {
        const auto& color = renderer.frameColor;
        gl.glBlendColor(color.r, color.g, color.b, color.a);
        gl.glBlendFunc(GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_ALPHA);
    }
    ~WsDimmedBlending() { m_gl.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA); }
    WsDimmedBlending(const WsDimmedBlending&) = delete;
    WsDimmedBlending& operator=(const WsDimmedBlending&) = delete;

private:
    GLContext& m_gl;
};
