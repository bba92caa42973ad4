// Draws the frames of parameter texts (WsRTText). The text itself is their label.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsRenderTextParam : public WsRenderItem {
public:
    WsRenderTextParam(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
