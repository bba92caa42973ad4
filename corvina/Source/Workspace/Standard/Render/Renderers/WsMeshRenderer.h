// A node that draws named objects of a mesh.
#pragma once

#include <QSizeF>
#include <array>
#include <initializer_list>

#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

class WsMeshRenderer : public WsRenderNode {
public:
    using WsRenderNode::WsRenderNode;

protected:
    using Names = std::initializer_list<std::string_view>;
    // The names of a frame's pieces, in the order in which they are drawn.
    using FrameNames = std::array<std::string_view, 9>;
    static constexpr FrameNames frameNames {"Left", "Right", "Top", "Bottom", "TL", "TR", "BL", "BR", "Main"};
    static constexpr std::array frameMatrices {&WsNinePieces::lMainMatrix, &WsNinePieces::rMainMatrix,
        &WsNinePieces::tMainMatrix, &WsNinePieces::bMainMatrix, &WsNinePieces::tlCornerMatrix,
        &WsNinePieces::trCornerMatrix, &WsNinePieces::blCornerMatrix, &WsNinePieces::brCornerMatrix,
        &WsNinePieces::mainMatrix};

    // The mesh that the workspace's theme has for a key such as "Glass Plate".
    static std::shared_ptr<WsGLMesh> themeMesh(const WsRenderHost& workspace, const QString& key);

    // For constructors: the objects that the node will draw. One that the mesh lacks is logged, and draws nothing.
    static void createObject(WsGLMeshLoad* mesh, std::string_view name);
    template <typename List = Names>
    void createObjects(const List& names) const
    {
        for (const auto& name : names)
            createObject(m_mesh.get(), name);
    }
    void createTextureSet(const WsRenderHost& workspace, const QSizeF& size) const;

    // Loads the model-view matrix and draws the objects. Does not restore the previous matrix.
    void draw(GLContext& gl, const WsMatrix& matrix, Names names) const;
    void drawFrame(GLContext& gl, const WsNinePieces& pieces, const FrameNames& names = frameNames) const;
};
