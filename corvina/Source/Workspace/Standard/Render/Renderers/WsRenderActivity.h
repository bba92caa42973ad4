// Draws the lamps of MIDI activity (WsRTActivityItem): squares with the pictures that the theme's mesh names.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsGLTextureMipmap;

class WsRenderActivity : public WsMeshRenderer {
public:
    WsRenderActivity(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);
    ~WsRenderActivity() override;

protected:
    void bind(GLContext& gl) override;
    void unbind(GLContext& gl) override;
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    std::shared_ptr<WsGLTextureMipmap> m_specialTexture;  // the lamp's cover; may be null
    unsigned m_quadBuffer = 0;
};
