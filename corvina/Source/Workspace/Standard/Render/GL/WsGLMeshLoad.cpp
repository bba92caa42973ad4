/*
 * Draws a mesh from buffers that belong to one OpenGL context, and binds its textures. The
 * registry of the base class hands out one object per context and mesh path. Buffers are created
 * at the first bind, because the constructor has no context to work in. To draw, call
 * bindMeshInContext(), then fastDrawObjectsInCGLContextObj(), then unbindMeshInContext(), which
 * puts the client arrays back.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"

#include <QFileInfo>
#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

namespace {

// The place of a number in the bound buffer, as OpenGL takes it.
template <typename Number>
const void* offsetOf(size_t index)
{
    // OpenGL counts in bytes here: float 6 is at byte 24.
    return reinterpret_cast<const void*>(index * sizeof(Number));
}

}  // namespace

std::shared_ptr<WsGLMeshLoad> WsGLMeshLoad::meshForNameWithKey(const QString& name, WsGLContextKey key)
{
    return meshWithKey(WsGLMesh::meshForName(name), key);
}

std::shared_ptr<WsGLMeshLoad> WsGLMeshLoad::meshForPathWithKey(const QString& path, WsGLContextKey key)
{
    if (const auto mesh = WsGLMesh::meshForPath(path))
        return meshWithKey(mesh, key);
    logText("Could not instantiate mesh: (null)");
    return nullptr;
}

std::shared_ptr<WsGLMeshLoad> WsGLMeshLoad::meshWithKey(const std::shared_ptr<WsGLMesh>& mesh, WsGLContextKey key)
{
    if (!mesh) {
        logText("Could not load mesh: (null)");
        return nullptr;
    }
    // The path is the name in the registry, so a mesh asked for by name and by path is the same
    // object.
    return glObjectWithContextKey<WsGLMeshLoad>(
        key, mesh->meshPath(), [&] { return std::make_shared<WsGLMeshLoad>(mesh, key); });
}

WsGLMeshLoad::WsGLMeshLoad(std::shared_ptr<WsGLMesh> mesh, WsGLContextKey key)
    : m_mesh(std::move(mesh)), m_standardWorkspaceKey(key)
{
}

void WsGLMeshLoad::createObjectUseForHitTesting(std::string_view name, bool useForHitTesting)
{
    m_mesh->createObjectNamedUseForHitTesting(name, useForHitTesting);
}

QString WsGLMeshLoad::textureFolder() const { return QFileInfo(m_mesh->meshPath()).path() + "/Textures"; }

void WsGLMeshLoad::createTextureSetForSizeInContext(const QSizeF& size, GLContext& gl)
{
    const auto create = [&](std::shared_ptr<WsGLTextureMipmap>& texture, const QString& role, const char* failure) {
        // A texture that exists is kept, whatever the new size. One that could not be created is
        // tried again at the next call.
        if (texture || m_mesh->meshTexturesForKey(role).isEmpty())
            return;
        texture = textureForKeyAndSizeInContext(role, size, gl);
        if (!texture && failure && WsIsProgramResource(m_mesh->meshPath()))
            logText(QString(failure).arg(textureFolder()).toStdString());
    };
    create(m_colorTex, "Color", "Could not create a color texture (%1)!");
    create(m_normalTex, "Normal", "Could not create a normal texture (%1)!");
    // Without a message, a missing light texture is not logged.
    create(m_lightTex, "Light", nullptr);
}

std::shared_ptr<WsGLTextureMipmap> WsGLMeshLoad::textureForKeyAndSizeInContext(
    const QString& role, const QSizeF& size, GLContext& gl) const
{
    const auto file = m_mesh->meshTexturesForKey(role);
    if (file.isEmpty())
        return nullptr;
    return WsGLTextureMipmap::textureMipMapChainPath(
        textureFolder() + '/' + file, size, WsGLAlpha::Straight, &gl, m_standardWorkspaceKey);
}

void WsGLMeshLoad::createBuffers(GLContext& gl)
{
    const auto create = [&](GLenum target, GLuint& name, auto data) {
        gl.glGenBuffers(1, &name);
        gl.glBindBuffer(target, name);
        // OpenGL takes a copy; the mesh keeps its arrays, which hit testing still needs.
        gl.glBufferData(target, GLsizeiptr(data.size_bytes()), data.data(), GL_STATIC_DRAW);
    };
    create(GL_ARRAY_BUFFER, m_vboID, m_mesh->vertexData());
    create(GL_ELEMENT_ARRAY_BUFFER, m_eboID, m_mesh->elementData());
}

void WsGLMeshLoad::bindMeshInContext(GLContext& gl)
{
    // Also true after freeInContextObj(), so a freed mesh gets new buffers when it is bound again.
    if (m_vboID == 0)
        createBuffers(gl);
    gl.glBindBuffer(GL_ARRAY_BUFFER, m_vboID);
    gl.glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, m_eboID);

    // 48 bytes with UVs, 24 without.
    const auto stride = GLsizei(m_mesh->sizeOfBlock() * int(sizeof(float)));
    gl.glEnableClientState(GL_NORMAL_ARRAY);
    gl.glClientActiveTexture(GL_TEXTURE0);
    // The block holds the position in floats 0 to 2, the normal in 3 to 5, u and v in 6 and 7 for
    // unit 0, and four more in 8 to 11 for unit 1. Unit 1 stays the active client unit until the
    // mesh is unbound.
    if (m_mesh->containsUVs()) {
        gl.glTexCoordPointer(2, GL_FLOAT, stride, offsetOf<float>(6));
        gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        gl.glClientActiveTexture(GL_TEXTURE1);
        gl.glTexCoordPointer(4, GL_FLOAT, stride, offsetOf<float>(8));
        gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    } else {
        // Otherwise OpenGL would read coordinates through a pointer that was set for something
        // else.
        gl.glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    }
    // GL_VERTEX_ARRAY is not enabled here, so it must be on already.
    gl.glVertexPointer(3, GL_FLOAT, stride, nullptr);
    gl.glNormalPointer(GL_FLOAT, stride, offsetOf<float>(3));
}

// Leaves the coordinate array of unit 0 on and the normal array off, for meshes of either kind.
// The buffers stay bound, so code that passes pointers to its own memory must bind buffer 0 first.
void WsGLMeshLoad::unbindMeshInContext(GLContext& gl)
{
    if (m_mesh->containsUVs()) {
        gl.glClientActiveTexture(GL_TEXTURE1);
        gl.glDisableClientState(GL_TEXTURE_COORD_ARRAY);
        gl.glClientActiveTexture(GL_TEXTURE0);
    } else {
        gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    }
    gl.glDisableClientState(GL_NORMAL_ARRAY);
}

void WsGLMeshLoad::bindTexturesInCGLContextObj(GLContext& gl)
{
    // Without a color texture the other two are not bound either.
    if (!m_colorTex)
        return;
    const auto bind = [&](GLenum unit, const std::shared_ptr<WsGLTextureMipmap>& texture) {
        if (!texture)
            return;
        gl.glActiveTexture(unit);
        texture->bindTextureInContextObj(gl);
    };
    bind(GL_TEXTURE1, m_normalTex);
    bind(GL_TEXTURE2, m_lightTex);
    // Last, so that unit 0 is the active one afterwards.
    bind(GL_TEXTURE0, m_colorTex);
}

// Joins objects that follow each other in the index buffer into one draw call. Objects at 0 with
// 30 indices and at 30 with 12 become one call of 42; if they use vertices 0 to 9 and 8 to 15, its
// range is 0 to 15. The order of the names matters, since each is compared only with the run
// before it.
void WsGLMeshLoad::fastDrawObjectsInCGLContextObj(std::span<const std::string_view> names, GLContext& gl) const
{
    WsGLMesh::Group run;
    const auto drawRun = [&] {
        if (run.vertexCount > 0)
            gl.glDrawRangeElements(GL_TRIANGLES, run.indexStart, run.indexEnd, GLsizei(run.vertexCount),
                GL_UNSIGNED_SHORT, offsetOf<uint16_t>(run.vertexStart));
    };
    for (const auto name : names) {
        const auto* next = m_mesh->dictionaryForName(name);
        if (!next || next->vertexCount == 0)
            continue;
        // A run that ends within a triangle is not extended, because its spare indices would form
        // a triangle with the first ones of the next object.
        const bool endsATriangle = run.vertexCount > 0 && run.vertexCount % 3 == 0;
        if (endsATriangle && next->vertexStart == run.vertexStart + run.vertexCount) {
            run.vertexCount += next->vertexCount;
            run.indexStart = std::min(run.indexStart, next->indexStart);
            run.indexEnd = std::max(run.indexEnd, next->indexEnd);
        } else {
            drawRun();
            run = *next;
        }
    }
    // The last run is still waiting when the names are used up.
    drawRun();
}

size_t WsGLMeshLoad::vertexDataLength() const { return m_vboID != 0 ? m_mesh->vertexData().size_bytes() : 0; }

QString WsGLMeshLoad::description() const { return "Loaded: " + m_mesh->description(); }

void WsGLMeshLoad::freeInContextObj(GLContext& gl)
{
    // Both names are created together, so testing the first is enough. They are zeroed first,
    // which makes a second call do nothing.
    const GLuint names[] = {std::exchange(m_vboID, 0), std::exchange(m_eboID, 0)};
    if (names[0] != 0)
        gl.glDeleteBuffers(2, names);
}
