// Draws wheels and foot pedals (WsRTSLightWheel): a moving part beside a bar of lights, of which the lit ones glow.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

struct WsRTSLightWheel;

class WsRenderSLightWheel : public WsRenderItem {
protected:
    WsRenderSLightWheel(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

    void drawGlowItems(GLContext& gl, WsGLRenderer& renderer) override;
    // Uses the current matrix and program.
    void drawUnlitLights(GLContext& gl, const WsRTSLightWheel& item) const;
    void drawLitLights(GLContext& gl, const WsRTSLightWheel& item) const;
};

class WsRenderSModWheel : public WsRenderSLightWheel {
public:
    WsRenderSModWheel(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawWheel(GLContext& gl, WsGLRenderer& renderer, const WsRTSLightWheel& wheel) const;
};

class WsRenderSExpressionPedal : public WsRenderSLightWheel {
public:
    WsRenderSExpressionPedal(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawDimmedItems(GLContext& gl, WsGLRenderer& renderer) const;
};
