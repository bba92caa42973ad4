// A mesh in one context: its buffers and its textures. Bind it once, then draw any number of its objects. On the thread
// that has the context.
//
//     mesh->bindMeshInContext(gl);
//     mesh->bindTexturesInCGLContextObj(gl);
//     mesh->fastDrawObjectInCGLContextObj("Knob", gl);
//     mesh->unbindMeshInContext(gl);
#pragma once

#include <QSizeF>
#include <span>
#include <string_view>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class WsGLMesh;
class WsGLTextureMipmap;

class WsGLMeshLoad : public WsGLAllocHelper {
public:
    // Returns the same object for the same file and key. Returns null, and logs that, if there is no path or no mesh.
    static std::shared_ptr<WsGLMeshLoad> meshForNameWithKey(const QString& name, WsGLContextKey key);
    static std::shared_ptr<WsGLMeshLoad> meshWithKey(const std::shared_ptr<WsGLMesh>& mesh, WsGLContextKey key);
    WsGLMeshLoad(std::shared_ptr<WsGLMesh> mesh, WsGLContextKey key);

    const std::shared_ptr<WsGLMesh>& mesh() const { return m_mesh; }
    // Drawing needs no preparation; hit testing does.
    void createObject(std::string_view name) { createObjectUseForHitTesting(name, false); }
    void createObjectUseForHitTesting(std::string_view name, bool useForHitTesting);

    // Loads the textures "Color", "Normal" and "Light", unless the mesh does not name them or they are already loaded.
    void createTextureSetForSizeInContext(const QSizeF& size, GLContext& gl);
    // The texture of any role; null when the mesh names none.
    std::shared_ptr<WsGLTextureMipmap> textureForKeyAndSizeInContext(
        const QString& role, const QSizeF& size, GLContext& gl) const;

    // If the mesh has UVs, texture unit 1 stays the client-active one until the mesh is unbound. Binding again restores
    // the arrays.
    void bindMeshInContext(GLContext& gl);
    void unbindMeshInContext(GLContext& gl);
    // Colour on unit 0, which is active afterwards; normal on 1, light on 2.
    void bindTexturesInCGLContextObj(GLContext& gl);
    // Unknown names draw nothing. Objects that are adjacent in the mesh are drawn with a single OpenGL call, because a
    // call costs more than a small object.
    void fastDrawObjectsInCGLContextObj(std::span<const std::string_view> names, GLContext& gl) const;
    void fastDrawObjectInCGLContextObj(std::string_view name, GLContext& gl) const
    {
        fastDrawObjectsInCGLContextObj({&name, 1}, gl);
    }

    QString description() const;

    void freeInContextObj(GLContext& gl) override;

    // ---- Offered: Corvina does not call these ----

    bool hasNormalTex() const { return m_normalTex != nullptr; }
    bool hasLightTex() const { return m_lightTex != nullptr; }
    // 0 before the first binding.
    unsigned vboID() const { return m_vboID; }
    unsigned eboID() const { return m_eboID; }
    size_t vertexDataLength() const;
    static std::shared_ptr<WsGLMeshLoad> meshForPathWithKey(const QString& path, WsGLContextKey key);

private:
    QString textureFolder() const;
    void createBuffers(GLContext& gl);

    std::shared_ptr<WsGLMesh> m_mesh;
    WsGLContextKey m_standardWorkspaceKey;
    unsigned m_vboID = 0;
    unsigned m_eboID = 0;
    std::shared_ptr<WsGLTextureMipmap> m_colorTex;
    std::shared_ptr<WsGLTextureMipmap> m_normalTex;
    std::shared_ptr<WsGLTextureMipmap> m_lightTex;
};
