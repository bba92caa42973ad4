// Draws sustain pedals and foot switches (WsRTSPushButton). A lamp that is lit glows, and is not dimmed with its body.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsRenderSPushButton : public WsRenderItem {
protected:
    WsRenderSPushButton(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

    void drawGlowItems(GLContext& gl, WsGLRenderer& renderer) override;
    // `color` selects one of the items' colours. The PureColor program must be in use.
    void drawLitLamps(GLContext& gl, WsGLRenderer& renderer, glColor WsRTMixerItem::*color) const;
};

class WsRenderSSustainPedal : public WsRenderSPushButton {
public:
    WsRenderSSustainPedal(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};

class WsRenderSStompBox : public WsRenderSPushButton {
public:
    WsRenderSStompBox(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
