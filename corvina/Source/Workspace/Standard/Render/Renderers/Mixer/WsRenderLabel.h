// The parent of the nodes of all mixer controls. When they have been drawn, it draws their labels, and in edit mode a
// badge on each control that has no mapping.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

class WsGLTextureMipmap;

class WsRenderLabel : public WsRenderNode {
public:
    explicit WsRenderLabel(WsRenderHost& workspace);
    ~WsRenderLabel() override;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void update(GLContext& gl) override;
    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void drawBadges(GLContext& gl, const WsGLTextureMipmap& badge, bool ofSelected);
    void drawLabels(GLContext& gl, WsGLRenderer& renderer);

    std::shared_ptr<WsGLTextureMipmap> m_unmappedBadge;
    std::shared_ptr<WsGLTextureMipmap> m_unmappedSelectedBadge;
    std::shared_ptr<WsGLTextureMipmap> m_mappingBadge;  // while the mapping is being learned
};
