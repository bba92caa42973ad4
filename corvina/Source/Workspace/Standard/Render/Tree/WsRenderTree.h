// Base class of the root and the nodes of the render tree: children, GL items, and the drawing passes through the tree.
// Children are drawn before their parent: by layer, and within a layer in an order that is the same in every run. On
// the thread that has the context.
#pragma once

#include <memory>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLItemMap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderClass.h"

class WsGLRenderer;

class WsRenderTree {
public:
    explicit WsRenderTree(WsRenderHost& workspace);
    WsRenderTree(const WsRenderTree&) = delete;
    WsRenderTree& operator=(const WsRenderTree&) = delete;
    virtual ~WsRenderTree();

    // Null when there is none.
    WsRenderNode* childForKey(const WsRenderClass& key) const;
    // Does nothing if the key already has a child.
    virtual void addChild(const WsRenderClass& key, std::unique_ptr<WsRenderNode> child);

    // The instances of this node's class and of all classes below it.
    const WsGLItemMap& glItems() const { return m_glItems; }
    // True if an item was selected in the last frame; only in edit mode.
    bool hasSelectedItem() const { return m_hasSelectedItem; }

    // Updates this tree and its direct children, but nothing below these.
    void updateAll(GLContext& gl);
    void drawAll(GLContext& gl, WsGLRenderer& renderer);
    void drawGlowAll(GLContext& gl, WsGLRenderer& renderer);
    void drawOutlinesForLayer(GLContext& gl, WsGLRenderer& renderer, int layer);

    // Called once a frame, before anything is drawn.
    virtual void update(GLContext&) {}
    // The three passes: the picture itself, the shapes that glow, and the shapes of what is selected.
    virtual void drawPass1(GLContext&, WsGLRenderer&) {}
    virtual void drawPass2(GLContext&, WsGLRenderer&) {}
    virtual void drawPass3(GLContext&, WsGLRenderer&) {}

protected:
    WsGLDeallocHelper& deallocHelper() const { return *m_deallocHelper; }

    WsGLItemMap m_glItems;
    WsStageLayer m_layer = WsStageLayer::Controls;
    // Outlines of layer 1 are drawn over those of layer 0.
    int m_outlineLayer = 0;

private:
    std::shared_ptr<WsGLDeallocHelper> m_deallocHelper;
    std::vector<std::pair<WsRenderClass, std::unique_ptr<WsRenderNode>>> m_children;
    bool m_hasSelectedItem = false;
};
