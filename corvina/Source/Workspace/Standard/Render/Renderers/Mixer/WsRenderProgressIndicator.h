// Draws progress indicators (WsRTProgressIndicator): a hand in a ring that fills clockwise. Progress indicators are
// never dimmed.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsRenderProgressIndicator : public WsRenderItem {
public:
    WsRenderProgressIndicator(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
