// Draws controls that have a texture of their own (WsRPBufferItem). Its pixels replace what lies behind them.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

class WsRenderPBuffer : public WsRenderNode {
public:
    using WsRenderNode::WsRenderNode;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void update(GLContext& gl) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;
};
