// What the root and the nodes of the render tree have in common: children, GL items, and the walks that draw them.
// Children are drawn before their parent, in the order in which they were added. On the thread that has the context.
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
    // Nothing changes when the key has a child already.
    virtual void addChild(const WsRenderClass& key, std::unique_ptr<WsRenderNode> child);

    // The instances of this node's class and of all classes below it.
    const WsGLItemMap& glItems() const { return m_glItems; }
    // As of the last frame, and in edit mode only.
    bool hasSelectedItem() const { return m_hasSelectedItem; }

    // Reaches the direct children and this tree, no deeper.
    void updateAll(GLContext& gl);
    void drawAll(GLContext& gl, WsGLRenderer& renderer);
    void drawGlowAll(GLContext& gl, WsGLRenderer& renderer);
    void drawOutlinesForLayer(GLContext& gl, WsGLRenderer& renderer, int layer);

    // Once a frame, before anything is drawn.
    virtual void update(GLContext&) {}
    // The picture itself, the shapes that glow, and the shapes of what is selected.
    virtual void drawPass1(GLContext&, WsGLRenderer&) {}
    virtual void drawPass2(GLContext&, WsGLRenderer&) {}
    virtual void drawPass3(GLContext&, WsGLRenderer&) {}

protected:
    WsGLDeallocHelper& deallocHelper() const { return *m_deallocHelper; }

    WsGLItemMap m_glItems;
    // Outlines of layer 1 are drawn over those of layer 0.
    int m_outlineLayer = 0;

private:
    std::shared_ptr<WsGLDeallocHelper> m_deallocHelper;
    std::vector<std::pair<WsRenderClass, std::unique_ptr<WsRenderNode>>> m_children;
    bool m_hasSelectedItem = false;
};
