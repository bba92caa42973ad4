// Draws what lies behind all controls: plates (WsRTBackgroundItem) and the lines of shelves (WsRTShelfItem). The root
// of the render tree has one.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTBackgroundItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsRenderShelf : public WsMeshRenderer {
public:
    explicit WsRenderShelf(WsRenderHost& workspace);

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void removeGLItem(WsCreator creator) override;
    void update(GLContext& gl) override;
    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;
    void drawPass3(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    // Draw what is on the background shelf, or else what is on all other shelves.
    void drawImages(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf) const;
    void drawPanels(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf);
    void drawLines(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf) const;
    void drawPanel(GLContext& gl, WsGLRenderer& renderer, const WsRTBackgroundItem::Panel& panel) const;

    WsGLItemMap m_plates;  // the glItems(): plates and shelves
    WsGLItemMap m_shelves;
};
