// The root of the render tree: the draw thread's picture of the stage. It carries out render commands, owns the GL
// items and the nodes that draw them, and holds what all renderers share. On the thread that has the context.
#pragma once

#include <set>
#include <unordered_map>

#include "corvina/Source/Models/WsWindowMode.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderShaders.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderTree.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/renderItemStore.h"

class WsGLRenderer : public WsRenderTree {
public:
    // The workspace must outlive this object.
    explicit WsGLRenderer(WsRenderHost& workspace);
    // Hands the names of all items and nodes to the workspace's WsGLDeallocHelper.
    ~WsGLRenderer() override;

    void processRenderCommand(const renderItemStore& command);

    // Draws the shelves, the controls and the selection boxes of one frame.
    void draw(GLContext& gl);
    void drawGlowPass(GLContext& gl);
    void drawSelectionOutlines(GLContext& gl);

    // Set OpenGL's viewport and projection, to `viewport` and `projectionMatrix` or to another projection. The
    // model-view matrix is current afterwards.
    void resetViewport(GLContext& gl) const;
    void resetProjectionMatrix(GLContext& gl) const { loadProjection(gl, projectionMatrix); }
    static void loadProjection(GLContext& gl, const WsMatrix& projection);

    glColor outlineColor() const;
    bool hasSelection() const { return !m_selectedCreators.empty(); }

    const WsRenderShaders shaders;
    glColor frameColor;  // brightness and opacity of dimmed controls

    // Set by render commands.
    WsViewport viewport;
    WsMatrix modelViewMatrix;
    WsMatrix projectionMatrix;
    WsMatrix fullProjectionMatrix;  // the whole stage, however the view is zoomed
    WsMatrix orthoMatrix;           // pixels of the screen

    // Set by the frame.
    WsWindowMode renderMode = WsWindowMode::Edit;
    bool learnModeOutline = false;
    bool drawsHelperVisuals = true;  // false in a snapshot, which shows no lines of shelves
    WsMatrix transitionMatrix;

    // Set by render commands, and cleared after each frame. A renderer sets `needsDraw` to request another frame.
    bool needsDraw = true;
    bool sceneChanged = true;  // the halo of the selection must be redrawn
    bool glowChanged = false;
    QRect dirtyRect;

    // ---- Offered: Corvina does not call these ----

    WsRenderNode& shelfNode() const { return *m_shelfNode; }
    WsRenderNode& selectionBoxNode() const { return *m_selectionBoxNode; }

private:
    WsRenderNode* targetOf(const renderItemStore& command);
    WsRenderNode& childOf(WsRenderTree& parent, const WsRenderClass& nodeClass);
    void addDrawItem(const std::shared_ptr<WsRTItem>& clone, WsRenderNode& target);
    void updateSelection(const WsRTItem& clone);
    void removeCreator(WsCreator creator);
    void deleteCreator(WsCreator creator);
    void freeItem(WsGLItem& item);
    void prepareNewItems(GLContext& gl);
    void markSelectionInStencil(GLContext& gl);
    void useOutlineColor(GLContext& gl) const;

    WsRenderHost& m_workspace;
    std::unique_ptr<WsRenderNode> m_shelfNode;
    std::unique_ptr<WsRenderNode> m_selectionBoxNode;
    std::unordered_map<WsCreator, WsRenderNode*> m_nodeOfCreator;  // for those in glItems()
    WsGLItemMap m_parkedGLItems;                                   // removed, but not deleted
    std::set<WsCreator> m_selectedCreators;
    bool m_newItems = true;
};
