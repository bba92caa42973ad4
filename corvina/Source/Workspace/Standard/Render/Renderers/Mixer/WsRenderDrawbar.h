// Draws organ drawbars (WsRTDrawbar): a grip on a bar that vanishes at the top as it is pushed in. Drawbars are never
// dimmed.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsRenderDrawbar : public WsRenderItem {
public:
    WsRenderDrawbar(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
