// Draws the Image and Text controls (WsRTSimpleItem): the theme's text frame, then what is in it.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsRenderSimple : public WsMeshRenderer {
public:
    WsRenderSimple(WsRenderHost& workspace, WsStageLayer layer);

    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
    virtual void drawContents(GLContext&, WsGLRenderer&) {}
};

// Draws WsRTImageItems. In layout mode a cross replaces a missing picture.
class WsRenderImage : public WsRenderSimple {
public:
    static constexpr auto layer = WsStageLayer::Pictures;
    explicit WsRenderImage(WsRenderHost& workspace) : WsRenderSimple(workspace, layer) {}

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void update(GLContext& gl) override;

protected:
    void drawContents(GLContext& gl, WsGLRenderer& renderer) override;
};

// Draws WsRTTextItems.
class WsRenderText : public WsRenderSimple {
public:
    static constexpr auto layer = WsStageLayer::Texts;
    explicit WsRenderText(WsRenderHost& workspace) : WsRenderSimple(workspace, layer) {}

    void update(GLContext& gl) override;

protected:
    void drawContents(GLContext& gl, WsGLRenderer& renderer) override;
};
