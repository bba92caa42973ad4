/*
 * Keeps the children of one tree element sorted and walks them for each stage of a frame, children
 * first and then the element's own virtual hook. Drawing, glow and outlines recurse down the whole
 * subtree, while the update stops one level below. The drawing walk also records whether an item
 * is selected before it calls the first pass, so that this pass and later ones see the value of
 * the present frame.
 */
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderTree.h"

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

WsRenderTree::WsRenderTree(WsRenderHost& workspace) : m_deallocHelper(workspace.glDeallocHelper()) {}

WsRenderTree::~WsRenderTree() = default;

WsRenderNode* WsRenderTree::childForKey(const WsRenderClass& key) const
{
    for (const auto& [childKey, child] : m_children)
        if (childKey == key)
            return child.get();
    return nullptr;
}

void WsRenderTree::addChild(const WsRenderClass& key, std::unique_ptr<WsRenderNode> child)
{
    if (childForKey(key))
        return;
    // Inserting before the first child that sorts later, by layer and then by key, keeps the list
    // ordered however the children arrive.
    const auto next = std::ranges::find_if(m_children, [&](const auto& other) {
        return std::pair(child->m_layer, key) < std::pair(other.second->m_layer, other.first);
    });
    m_children.emplace(next, key, std::move(child));
}

void WsRenderTree::updateAll(GLContext& gl)
{
    for (const auto& [key, child] : m_children)
        child->update(gl);
    update(gl);
}

void WsRenderTree::drawAll(GLContext& gl, WsGLRenderer& renderer)
{
    for (const auto& [key, child] : m_children)
        child->drawAll(gl, renderer);
    m_hasSelectedItem = false;
    if (renderer.renderMode == WsWindowMode::Edit)
        for (const auto& item : m_glItems.rtItems<WsRTItem>())
            m_hasSelectedItem |= item.isSelected;
    drawPass1(gl, renderer);
}

void WsRenderTree::drawGlowAll(GLContext& gl, WsGLRenderer& renderer)
{
    for (const auto& [key, child] : m_children)
        child->drawGlowAll(gl, renderer);
    drawPass2(gl, renderer);
}

void WsRenderTree::drawOutlinesForLayer(GLContext& gl, WsGLRenderer& renderer, int layer)
{
    for (const auto& [key, child] : m_children)
        child->drawOutlinesForLayer(gl, renderer, layer);
    if (m_outlineLayer == layer)
        drawPass3(gl, renderer);
}
