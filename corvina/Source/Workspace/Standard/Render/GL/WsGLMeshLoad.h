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
    // The same object for the same file and key. Null, and logged, without a path or a mesh.
    static std::shared_ptr<WsGLMeshLoad> meshForNameWithKey(const QString& name, WsGLContextKey key);
    static std::shared_ptr<WsGLMeshLoad> meshForPathWithKey(const QString& path, WsGLContextKey key);
    static std::shared_ptr<WsGLMeshLoad> meshWithKey(const std::shared_ptr<WsGLMesh>& mesh, WsGLContextKey key);
    WsGLMeshLoad(std::shared_ptr<WsGLMesh> mesh, WsGLContextKey key);

    const std::shared_ptr<WsGLMesh>& mesh() const { return m_mesh; }
    // Drawing needs no preparation; hit testing does.
    void createObject(std::string_view name) { createObjectUseForHitTesting(name, false); }
    void createObjectUseForHitTesting(std::string_view name, bool useForHitTesting);

    // Loads those of the textures "Color", "Normal" and "Light" that the mesh names and that are not loaded yet.
    void createTextureSetForSizeInContext(const QSizeF& size, GLContext& gl);
    // The texture of any role; null when the mesh names none.
    std::shared_ptr<WsGLTextureMipmap> textureForKeyAndSizeInContext(
        const QString& role, const QSizeF& size, GLContext& gl) const;
    bool hasNormalTex() const { return m_normalTex != nullptr; }
    bool hasLightTex() const { return m_lightTex != nullptr; }

    // With UVs, texture unit 1 is the client-active one until the mesh is unbound. Binding again restores the arrays.
    void bindMeshInContext(GLContext& gl);
    void unbindMeshInContext(GLContext& gl);
    // Colour on unit 0, which is active afterwards; normal on 1, light on 2.
    void bindTexturesInCGLContextObj(GLContext& gl);
    // An unknown name draws nothing. Objects that follow one another in the mesh, too, take one call of OpenGL, which
    // costs more than a small object.
    void fastDrawObjectsInCGLContextObj(std::span<const std::string_view> names, GLContext& gl) const;
    void fastDrawObjectInCGLContextObj(std::string_view name, GLContext& gl) const
    {
        fastDrawObjectsInCGLContextObj({&name, 1}, gl);
    }

    // 0 before the first binding.
    unsigned vboID() const { return m_vboID; }
    unsigned eboID() const { return m_eboID; }
    size_t vertexDataLength() const;
    QString description() const;

    void freeInContextObj(GLContext& gl) override;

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
