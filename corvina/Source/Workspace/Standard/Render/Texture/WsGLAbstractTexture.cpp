/*
 * Manages the OpenGL name of a texture: made on first binding, deleted once nobody uses it. The
 * name 0 stands for not loaded.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"

#include <QImage>

#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

WsGLAbstractTexture::~WsGLAbstractTexture()
{
    if (isLoaded())
        logText("WsGLTexture not properly destroyed before dealloc.");
}

void WsGLAbstractTexture::bindTextureInContextObj(GLContext& gl) const
{
    if (textureTarget() == 0 || texID() == 0)
        logMessage("Error binding (%d, %d).", int(textureTarget()), int(texID()));
    gl.glBindTexture(textureTarget(), texID());
}

void WsGLAbstractTexture::freeInContextObj(GLContext& gl)
{
    if (m_userCount > 0)
        return;
    // The exchange lets only one caller get the name, so it is not deleted twice.
    if (const GLuint name = m_texID.exchange(0))
        gl.glDeleteTextures(1, &name);
}

void WsGLAbstractTexture::removeUser()
{
    // The count is unsigned: below 0 it would wrap around, and the texture would not be freed.
    if (satisfied(m_userCount > 0, "userCount > 0"))
        --m_userCount;
}

void WsGLAbstractTexture::createAndBind(GLContext& gl, unsigned target)
{
    if (!isLoaded()) {
        GLuint name = 0;
        gl.glGenTextures(1, &name);
        // Set before the name, so that a thread that sees the texture as loaded also sees its
        // target.
        m_textureTarget = target;
        m_texID = name;
    }
    bindTextureInContextObj(gl);
}

void WsGLAbstractTexture::uploadLevel(GLContext& gl, int level, const QImage& pixels) const
{
    gl.glPixelStorei(GL_UNPACK_ROW_LENGTH, GLint(pixels.bytesPerLine() / 4));
    gl.glTexImage2D(textureTarget(), level, GL_RGBA, pixels.width(), pixels.height(), 0, GL_BGRA,
        GL_UNSIGNED_INT_8_8_8_8_REV, pixels.constBits());
    // The row length is state of the context and would distort later uploads.
    gl.glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
}
