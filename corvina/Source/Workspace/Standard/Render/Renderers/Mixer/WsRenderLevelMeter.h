// Draws level meters (WsRTMeter): segments that each have a backing, and a light for each column.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

struct WsRTMeter;

class WsRenderLevelMeter : public WsRenderItem {
public:
    WsRenderLevelMeter(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawBacking(GLContext& gl, const WsRTMeter& meter) const;
    // Draws the lights in their own colours. Only the program for lit lights uses these.
    void drawColumns(GLContext& gl, const WsRTMeter& meter, const WsLightSet& left, const WsLightSet& right) const;
};
