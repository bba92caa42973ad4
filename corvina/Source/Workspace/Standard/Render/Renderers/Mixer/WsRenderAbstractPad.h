// Draws buttons and drum pads (WsRTAbstractPad): a face in a well, which lights up. A press that is over before the
// next frame is still shown in that frame, and another frame follows.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

class WsGLAbstractPad;

class WsRenderAbstractPad : public WsRenderItem {
public:
    WsRenderAbstractPad(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;

protected:
    // Draws the wells of all pads, and dimmed pads completely.
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
    // The program for lit faces must be in use.
    void drawLitFace(GLContext& gl, WsGLRenderer& renderer, WsGLAbstractPad& pad) const;
};

class WsRenderButton : public WsRenderAbstractPad {
public:
    using WsRenderAbstractPad::WsRenderAbstractPad;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
};

// Always draws the faces of drum pads as lit; their colour says how brightly.
class WsRenderDrumPad : public WsRenderAbstractPad {
public:
    using WsRenderAbstractPad::WsRenderAbstractPad;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
};
