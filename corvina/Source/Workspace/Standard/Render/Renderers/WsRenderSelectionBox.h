// Draws the outlines and handles of all selected controls (WsSelectionBoxItem) over everything else, in the colour that
// is in use. The root of the render tree has one.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

class WsRenderSelectionBox : public WsRenderNode {
public:
    using WsRenderNode::WsRenderNode;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void update(GLContext& gl) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawOutlines(GLContext& gl, bool constrainedResize) const;

    bool m_uploadsPending = false;
};
