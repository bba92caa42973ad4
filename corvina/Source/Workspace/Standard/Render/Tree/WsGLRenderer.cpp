/*
 * Applies queued commands to the tree of nodes and turns that tree into frames. A command resolves
 * its node, changes items, matrices or flags, and enlarges the dirty area; draw() later prepares
 * new items, lets the nodes update, and draws. An item sits in one of two maps: m_glItems while it
 * is shown, with m_nodeOfCreator naming its node, or m_parkedGLItems after removal, so that it can
 * return with the names it already has. Deletion and the destructor free it.
 */
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"

#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderShelf.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

WsGLRenderer::WsGLRenderer(WsRenderHost& workspace)
    : WsRenderTree(workspace),
      shaders(workspace.cgl_ctx(), workspace.contextKey()),
      m_workspace(workspace),
      m_shelfNode(std::make_unique<WsRenderShelf>(workspace)),
      m_selectionBoxNode(std::make_unique<WsRenderSelectionBox>(workspace))
{
}

WsGLRenderer::~WsGLRenderer()
{
    for (const auto* items : {&m_glItems, &m_parkedGLItems})
        for (auto& item : *items)
            freeItem(item);
}

void WsGLRenderer::processRenderCommand(const renderItemStore& command)
{
    // Resolved before the switch for all operations, so RIS_ADDNODE creates its node here and
    // needs no code of its own below.
    auto* target = targetOf(command);
    const auto& payload = command.payload;
    switch (command.operation) {
    case RIS_ADDDRAWITEM:
        // targetOf() gives null for a command without a node class, and there is then no node to
        // dereference.
        if (satisfied(target, "nodeClass != nil"))
            addDrawItem(std::get<std::shared_ptr<WsRTItem>>(payload), *target);
        break;
    case RIS_REMOVECREATOR: removeCreator(std::get<WsCreator>(payload)); break;
    case RIS_DELETECREATOR: deleteCreator(std::get<WsCreator>(payload)); break;
    case RIS_CONTENTSCHANGED: sceneChanged = true; break;
    case RIS_GLOWCHANGED: glowChanged = true; break;
    case RIS_MODELVIEWMATRIX:
        modelViewMatrix = std::get<WsMatrix>(payload);
        glowChanged = sceneChanged = true;
        break;
    case RIS_PROJECTIONMATRIX:
        projectionMatrix = std::get<WsMatrix>(payload);
        resetProjectionMatrix(m_workspace.cgl_ctx());
        break;
    case RIS_PROJECTIONFULLMATRIX: fullProjectionMatrix = std::get<WsMatrix>(payload); break;
    case RIS_ORTHOMATRIX: orthoMatrix = std::get<WsMatrix>(payload); break;
    case RIS_VIEWPORT:
        viewport = std::get<WsViewport>(payload);
        resetViewport(m_workspace.cgl_ctx());
        break;
    case RIS_GLVIEWSIZE: m_workspace.setGLViewSize(std::get<QSizeF>(payload)); break;
    case RIS_GROUP:
        for (const auto& member : std::get<renderItemStore::Group>(payload))
            processRenderCommand(member);
        // The members have already added their own bounds and requested a frame, so the group's
        // bounds are not used and an empty group draws nothing.
        return;
    case RIS_ADDNODE:
    case RIS_REDRAW: break;
    }
    // Rounds outwards to include partly covered pixels: an extent from 10.2 to 20.5 becomes 10 to
    // 21.
    dirtyRect |= command.bounds.toAlignedRect();
    needsDraw = true;
}

WsRenderNode* WsGLRenderer::targetOf(const renderItemStore& command)
{
    if (!command.nodeClass)
        return nullptr;
    // A class without a factory is one of the root's two fixed nodes, so a parent named with it is
    // ignored.
    if (!command.parentClass || !command.nodeClass.newRenderNodeInWorkspace())
        return &childOf(*this, command.nodeClass);
    return &childOf(childOf(*this, command.parentClass), command.nodeClass);
}

WsRenderNode& WsGLRenderer::childOf(WsRenderTree& parent, const WsRenderClass& nodeClass)
{
    if (nodeClass == WsRenderClass::shelf())
        return *m_shelfNode;
    if (nodeClass == WsRenderClass::selectionBox())
        return *m_selectionBoxNode;
    // The factory runs once for each pair of parent and class; the same class under another parent
    // gets a second node.
    if (!parent.childForKey(nodeClass))
        parent.addChild(nodeClass, nodeClass.newRenderNodeInWorkspace()(m_workspace));
    return *parent.childForKey(nodeClass);
}

void WsGLRenderer::addDrawItem(const std::shared_ptr<WsRTItem>& clone, WsRenderNode& target)
{
    const auto creator = clone->creatorPtr;
    // A creator belongs to one node at a time. If the clone names another, the item is parked
    // first, and the lookup below takes it back out with its names intact.
    if (const auto known = m_nodeOfCreator.find(creator); known != m_nodeOfCreator.end() && known->second != &target)
        removeCreator(creator);

    auto item = m_glItems.find(creator);
    if (!item) {
        item = m_parkedGLItems.take(creator);
        if (!item)
            item = clone->createGLItem();
        m_glItems.add(item);
        m_nodeOfCreator[creator] = &target;
        // A parked item may have been removed before any frame prepared it, so the flag depends on
        // the item and not on whether it was just created.
        m_newItems |= !item->isPrepared();
    }
    item->setRTItem(clone);
    updateSelection(*clone);
    // Must follow setRTItem(), because the node sorts by the new clone's order. For an item it
    // already holds, this moves it to its new place.
    target.addGLItem(item);
}

void WsGLRenderer::updateSelection(const WsRTItem& clone)
{
    // The insertion stands left of the ||, so the creator is recorded even when a redraw is
    // forced. A clone that merely stays selected leaves the flag as it was.
    if (clone.isSelected)
        sceneChanged |= m_selectedCreators.insert(clone.creatorPtr).second || clone.forceRerenderSelection;
    else
        sceneChanged |= m_selectedCreators.erase(clone.creatorPtr) > 0;
}

void WsGLRenderer::removeCreator(WsCreator creator)
{
    if (const auto item = m_glItems.take(creator)) {
        // addDrawItem() fills both maps together, so the entry exists here; mapped() on an empty
        // handle would be undefined.
        m_nodeOfCreator.extract(creator).mapped()->removeGLItem(creator);
        m_parkedGLItems.add(item);
        glowChanged = true;
    }
    sceneChanged |= m_selectedCreators.erase(creator) > 0;
}

void WsGLRenderer::deleteCreator(WsCreator creator)
{
    // Parks a displayed item, so that the next step finds displayed and already parked items in
    // the same map. An unknown creator frees nothing.
    removeCreator(creator);
    if (const auto item = m_parkedGLItems.take(creator))
        freeItem(*item);
}

void WsGLRenderer::freeItem(WsGLItem& item)
{
    // Comes before freeGL(), which checks the mark to decide whether the RT item's resources go
    // too.
    item.markDeleted();
    item.freeGL(deallocHelper());
}

void WsGLRenderer::draw(GLContext& gl)
{
    const bool showsOutlines = m_workspace.showOutlineSelection();
    // As the blend constant of WsDimmedBlending this gives 0.3 of the source plus 0.7 of the
    // background: 1.0 over 0.5 becomes 0.65.
    frameColor = {0.3F, 0.3F, 0.3F, 0.3F};
    prepareNewItems(gl);

    m_shelfNode->updateAll(gl);
    updateAll(gl);
    if (showsOutlines)
        m_selectionBoxNode->updateAll(gl);

    m_shelfNode->drawAll(gl, *this);
    drawAll(gl, *this);
    if (renderMode == WsWindowMode::Edit)
        markSelectionInStencil(gl);
    if (showsOutlines) {
        useOutlineColor(gl);
        m_selectionBoxNode->drawAll(gl, *this);
    }
}

void WsGLRenderer::prepareNewItems(GLContext& gl)
{
    if (!std::exchange(m_newItems, false))
        return;
    for (auto& item : m_glItems)
        if (!item.isPrepared())
            item.prepareGL(gl);
}

void WsGLRenderer::markSelectionInStencil(GLContext& gl)
{
    gl.glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    gl.glEnable(GL_STENCIL_TEST);
    gl.glStencilMask(stencil::selected);
    gl.glStencilOp(GL_REPLACE, GL_REPLACE, GL_REPLACE);
    // GL_NEVER fails every fragment that gets this far, so GL_REPLACE writes the bit while depth
    // stays untouched. The alpha test runs earlier, so fragments with alpha of 0.5 or less leave
    // no mark.
    gl.glStencilFunc(GL_NEVER, stencil::selected, stencil::selected);
    gl.glEnable(GL_ALPHA_TEST);
    gl.glAlphaFunc(GL_GREATER, 0.5F);

    drawSelectionOutlines(gl);

    gl.glDisable(GL_ALPHA_TEST);
    gl.glDisable(GL_STENCIL_TEST);
    // glClear() obeys both masks as well, so leaving them narrowed would spoil later clears.
    gl.glStencilMask(stencil::allBits);
    gl.glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

void WsGLRenderer::drawSelectionOutlines(GLContext& gl)
{
    useOutlineColor(gl);
    // Layer 0 of shelves and controls is finished before layer 1 of either begins.
    for (const int layer : {0, 1}) {
        m_shelfNode->drawOutlinesForLayer(gl, *this, layer);
        drawOutlinesForLayer(gl, *this, layer);
    }
}

void WsGLRenderer::drawGlowPass(GLContext& gl)
{
    gl.glUseProgram(shaders.PureColor.program);
    drawGlowAll(gl, *this);
}

glColor WsGLRenderer::outlineColor() const
{
    return learnModeOutline ? glColor {1, 0.25F, 0.4F, 1} : glColor {0, 0.5F, 1, 1};
}

void WsGLRenderer::useOutlineColor(GLContext& gl) const
{
    gl.glUseProgram(shaders.PureColor.program);
    // Uniforms go to the current program, so glUseProgram() has to come first.
    gl.glUniform4fv(shaders.PureColor.color, 1, outlineColor().raw());
}

void WsGLRenderer::resetViewport(GLContext& gl) const
{
    gl.glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
}

void WsGLRenderer::loadProjection(GLContext& gl, const WsMatrix& projection)
{
    gl.glMatrixMode(GL_PROJECTION);
    gl.glLoadMatrixf(projection.data());
    // Renderers load their matrices without choosing a mode; left in projection mode, they would
    // overwrite the projection.
    gl.glMatrixMode(GL_MODELVIEW);
}
