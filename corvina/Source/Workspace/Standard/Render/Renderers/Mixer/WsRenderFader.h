// Draws faders (WsRTFader): a cap on a track that stretches, with a column of lights. Lit lights glow.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

struct WsRTFader;

class WsRenderFader : public WsRenderItem {
public:
    WsRenderFader(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawGlowItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    // Leaves the track program in use, so a caller that goes on drawing has to select its own.
    void drawDimmedItems(GLContext& gl, WsGLRenderer& renderer) const;
    // Expects LNormTexSpec in use with its brightness set.
    void drawCapAndEnds(GLContext& gl, const WsRTFader& fader) const;
    // Expects a preceding useTrackProgram().
    void drawTrack(GLContext& gl, WsGLRenderer& renderer, const WsRTFader& fader, float brightness) const;
    // The colour is objectColor for the normal pass and lightColor for the glow.
    void drawLitParts(GLContext& gl, WsGLRenderer& renderer, const WsRTFader& fader, const glColor& color) const;
    // Accepts numbers beyond the light count and draws nothing for them.
    void drawLight(GLContext& gl, int light, const WsRTFader& fader) const;
};
