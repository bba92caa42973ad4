/*
 * Keeps the items of one control class and wraps each pass over them in binding and unbinding the
 * mesh. Items given to a child also climb to its ancestors, so a parent's list covers the nodes
 * below it. A pass with nothing to draw returns before binding, and a node without a mesh still
 * runs its passes.
 */
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

WsRenderNode::WsRenderNode(WsRenderHost& workspace) : WsRenderTree(workspace) {}

WsRenderNode::WsRenderNode(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderTree(workspace), m_mesh(WsGLMeshLoad::meshWithKey(mesh, workspace.contextKey()))
{
}

WsRenderNode::~WsRenderNode() { deallocHelper().addAndReleaseObject(std::move(m_mesh)); }

std::span<const std::string> WsRenderNode::lightNames()
{
    // Built on first use and not destroyed, so the returned span stays valid until the program
    // ends. Light 7 gives "Light07", light 12 "Light12".
    static const auto* const names = [] {
        auto* list = new std::vector<std::string>;
        for (int light = 0; light <= 32; ++light)
            list->push_back((light < 10 ? "Light0" : "Light") + std::to_string(light));
        return list;
    }();
    return *names;
}

void WsRenderNode::addChild(const WsRenderClass& key, std::unique_ptr<WsRenderNode> child)
{
    // Without this link the child's items would not reach this node's list.
    child->m_parent = this;
    WsRenderTree::addChild(key, std::move(child));
}

void WsRenderNode::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    if (m_parent)
        m_parent->addGLItem(item);
    m_glItems.add(item);
}

void WsRenderNode::removeGLItem(WsCreator creator)
{
    if (m_parent)
        m_parent->removeGLItem(creator);
    m_glItems.take(creator);
}

void WsRenderNode::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    if (m_glItems.empty())
        return;
    bind(gl);
    drawItems(gl, renderer);
    unbind(gl);
}

void WsRenderNode::drawPass2(GLContext& gl, WsGLRenderer& renderer)
{
    // The flag is false by default, so overriding drawGlowItems() has no effect until the renderer
    // sets it.
    if (!m_drawsGlow || m_glItems.empty())
        return;
    bind(gl);
    drawGlowItems(gl, renderer);
    unbind(gl);
}

void WsRenderNode::drawPass3(GLContext& gl, WsGLRenderer& renderer)
{
    if (!hasSelectedItem())
        return;
    bind(gl);
    drawOutlineItems(gl, renderer);
    unbind(gl);
}

void WsRenderNode::bind(GLContext& gl)
{
    if (!m_mesh)
        return;
    m_mesh->bindMeshInContext(gl);
    m_mesh->bindTexturesInCGLContextObj(gl);
}

void WsRenderNode::unbind(GLContext& gl)
{
    if (m_mesh)
        m_mesh->unbindMeshInContext(gl);
}

void WsRenderNode::drawObjects(GLContext& gl, std::span<const std::string_view> names) const
{
    if (m_mesh)
        m_mesh->fastDrawObjectsInCGLContextObj(names, gl);
}
