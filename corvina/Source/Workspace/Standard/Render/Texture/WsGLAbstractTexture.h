// A picture that can be loaded into an OpenGL context. It can be created on any thread. Functions that take a context
// need it to be current.
//
// A GL item that draws with a shared texture calls addUser(), and in the end passes the texture to
// WsGLDeallocHelper::addReleaseAndRemoveUser(). The texture is freed in the context when it has no more users, and can
// be loaded again.
#pragma once

#include <QSizeF>
#include <atomic>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class QImage;

class WsGLAbstractTexture : public WsGLAllocHelper {
public:
    ~WsGLAbstractTexture() override;

    // Does nothing if it is already loaded.
    virtual void loadTextureInContextObjTextureTarget(GLContext& gl, unsigned target) = 0;
    void bindTextureInContextObj(GLContext& gl) const;
    // Does nothing while it has users.
    void freeInContextObj(GLContext& gl) override;

    void addUser() { ++m_userCount; }
    void removeUser();

    bool isLoaded() const { return m_texID != 0; }
    unsigned texID() const { return m_texID; }
    // GL_TEXTURE_2D or GL_TEXTURE_RECTANGLE.
    unsigned textureTarget() const { return m_textureTarget; }
    // In pixels; 1 × 1 for a mip-map chain.
    QSizeF size() const { return m_size; }

protected:
    WsGLAbstractTexture(unsigned target, const QSizeF& size) : m_textureTarget(target), m_size(size) {}

    // Gives the texture a name if it has none, and binds it.
    void createAndBind(GLContext& gl, unsigned target);
    // The image has one of the two ARGB32 formats.
    void uploadLevel(GLContext& gl, int level, const QImage& pixels) const;

private:
    std::atomic<unsigned> m_texID = 0;
    std::atomic<unsigned> m_textureTarget;
    std::atomic<unsigned> m_userCount = 0;
    QSizeF m_size;
};
