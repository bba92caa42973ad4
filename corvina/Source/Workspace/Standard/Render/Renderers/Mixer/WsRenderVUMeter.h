// Draws VU meters (WsRTVUMeter): a face, and a needle that shows only over faces. VU meters are never dimmed.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsRenderVUMeter : public WsRenderItem {
public:
    WsRenderVUMeter(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
