// Draws knobs (WsRTCHKnob): a cap with a pointer that turns in a ring of lights. Pointer and lit lights glow.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsGLTextureMipmap;
struct WsRTCHKnob;

// Directional knobs.
class WsRenderCHKnob : public WsRenderItem {
public:
    WsRenderCHKnob(
        WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh, const QSizeF& textureSize = {1024, 512});

    static int lightCount() { return int(lightNames().size()); }

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawGlowItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawDimmedItems(GLContext& gl, WsGLRenderer& renderer);
    void drawLitParts(GLContext& gl, WsGLRenderer& renderer, const WsRTCHKnob& knob, const glColor& color);
};

// Round knobs, which have a gloss.
class WsRenderRegularKnob : public WsRenderCHKnob {
public:
    WsRenderRegularKnob(
        WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh, const QSizeF& textureSize = {1024, 1024});

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    std::shared_ptr<WsGLTextureMipmap> m_specialTexture;  // may be null
};
