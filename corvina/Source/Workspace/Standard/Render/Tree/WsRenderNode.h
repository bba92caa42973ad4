// Draws all instances of one class of screen control, with the class's mesh bound once for each pass. A renderer
// derives from it and overrides the draw...Items() that it needs. On the thread that has the context.
//
//     void WsRenderLamp::drawItems(GLContext& gl, WsGLRenderer& renderer)
//     {
//         const auto& shader = renderer.shaders.PureColor;
//         gl.glUseProgram(shader.program);
//         for (const auto& lamp : glItems().rtItems<WsRTLamp>()) {
//             gl.glUniform4fv(shader.color, 1, lamp.color.raw());
//             gl.glLoadMatrixf(lamp.matrix.data());
//             drawObject(gl, "Lamp");
//         }
//     }
//
// Each pass starts with the state of WsGLSetRestingState(), with the model-view matrix current and the depth test on,
// and must restore that state.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderTree.h"

class WsGLMesh;
class WsGLMeshLoad;

class WsRenderNode : public WsRenderTree {
public:
    explicit WsRenderNode(WsRenderHost& workspace);
    WsRenderNode(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh);
    ~WsRenderNode() override;

    // "Light00" to "Light32", the objects of a knob's ring.
    static std::span<const std::string> lightNames();

    void addChild(const WsRenderClass& key, std::unique_ptr<WsRenderNode> child) override;
    // Called for every clone that arrives. Ancestors are called first.
    virtual void addGLItem(const std::shared_ptr<WsGLItem>& item);
    virtual void removeGLItem(WsCreator creator);

    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;
    void drawPass2(GLContext& gl, WsGLRenderer& renderer) override;
    void drawPass3(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    virtual void bind(GLContext& gl);
    virtual void drawItems(GLContext&, WsGLRenderer&) {}
    virtual void drawGlowItems(GLContext&, WsGLRenderer&) {}
    virtual void drawOutlineItems(GLContext&, WsGLRenderer&) {}
    virtual void unbind(GLContext& gl);

    // Draw objects of the bound mesh, if the node has one.
    void drawObjects(GLContext& gl, std::span<const std::string_view> names) const;
    void drawObject(GLContext& gl, std::string_view name) const { drawObjects(gl, {&name, 1}); }

    std::shared_ptr<WsGLMeshLoad> m_mesh;  // may be null
    bool m_drawsGlow = false;

private:
    WsRenderNode* m_parent = nullptr;  // null directly below the root
};
