// Draws patch selectors (WsRTPatchSelectorItem) with their highlights, and over them their names (WsPSNameItem).
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsGLTextureMipmap;

class WsRenderSelector : public WsMeshRenderer {
public:
    // The constructor copies this to m_layer, so code that knows the type can read the layer
    // without an object.
    static constexpr auto layer = WsStageLayer::PatchLists;
    explicit WsRenderSelector(WsRenderHost& workspace);
    ~WsRenderSelector() override;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void removeGLItem(WsCreator creator) override;
    void update(GLContext& gl) override;
    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    // Sets specular light but no program, so it has to follow the useProgram() call in
    // drawItems().
    void drawDividers(GLContext& gl) const;
    void drawHighlights(GLContext& gl, WsGLRenderer& renderer) const;

    WsGLItemMap m_names;  // glItems() are the selectors
    // Bound by drawHighlights(); the destructor moves it to the deallocation helper.
    std::shared_ptr<WsGLTextureMipmap> m_patchTexture;
};
