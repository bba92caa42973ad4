/*
 * Lets a control draw into a texture and passes that texture to the stage. drawIntoPixelBuffer()
 * fills a buffer on the draw thread, stores it in m_pixelBuffer and asks for a matrix update. The
 * calculation step then puts the buffer into m_pbufferItem and queues it for WsRenderPBuffer.
 * Buffers are shared, so a replaced one lives on while a queued item still refers to it.
 */
#include "corvina/Offered/Workspace/WsPluginOGLContext.h"

#include "corvina/Offered/Workspace/WsRenderPBuffer.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/ui/GLContext.h"

// A rectangle texture with a framebuffer that draws into it. Whichever thread lets go last, the draw thread deletes
// them.
class WsPluginOGLContext::PixelBuffer : public WsGLResource {
public:
    PixelBuffer(GLContext& gl, QSize size, std::shared_ptr<WsGLDeallocHelper> helper)
        : size(size), m_helper(std::move(helper))
    {
        gl.glGenTextures(1, &texture);
        gl.glBindTexture(GL_TEXTURE_RECTANGLE, texture);
        gl.glTexParameteri(GL_TEXTURE_RECTANGLE, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        gl.glTexParameteri(GL_TEXTURE_RECTANGLE, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        // Only reserves storage. The pixels are undefined until something is drawn, so the first
        // drawing has to clear or cover the whole area.
        gl.glTexImage2D(
            GL_TEXTURE_RECTANGLE, 0, GL_RGBA, size.width(), size.height(), 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        gl.glBindTexture(GL_TEXTURE_RECTANGLE, 0);
        gl.glGenFramebuffers(1, &m_framebuffer);
    }
    // Makes no OpenGL calls, as the current thread may not have the context; it only hands the
    // names to the helper, which the buffer keeps alive until then.
    ~PixelBuffer() override
    {
        m_helper->addFramebuffer(m_framebuffer);
        m_helper->addTexture(texture);
    }

    void draw(GLContext& gl, const std::function<void(GLContext&)>& draw) const
    {
        GLint former = 0;
        // Saved separately because glPushAttrib() does not include the framebuffer binding.
        gl.glGetIntegerv(GL_FRAMEBUFFER_BINDING, &former);
        gl.glPushAttrib(GL_ALL_ATTRIB_BITS);
        gl.glBindFramebuffer(GL_FRAMEBUFFER, m_framebuffer);
        gl.glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_RECTANGLE, texture, 0);
        gl.glViewport(0, 0, size.width(), size.height());
        draw(gl);
        // Comes before glPopAttrib(), since the saved draw buffer setting belongs to the former
        // framebuffer, which must be bound again to receive it.
        gl.glBindFramebuffer(GL_FRAMEBUFFER, GLuint(former));
        gl.glPopAttrib();
    }

    const QSize size;
    GLuint texture = 0;

private:
    GLuint m_framebuffer = 0;
    std::shared_ptr<WsGLDeallocHelper> m_helper;
};

std::unique_ptr<WsRenderNode> WsPluginOGLContext::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderPBuffer>(workspace);
}

void WsPluginOGLContext::drawIntoPixelBuffer(const std::function<void(GLContext&)>& draw)
{
    auto& workspace = *standardWorkspace();
    // The function captures local variables by reference, which works only because the call waits
    // for it to finish.
    workspace.runOnDrawThread([&] {
        auto buffer = m_pixelBuffer.get();
        // The buffer is reused while the size stays the same; going from 300 x 200 to 320 x 200
        // creates a new one.
        if (!buffer || buffer->size != renderSize())
            buffer = std::make_shared<PixelBuffer>(workspace.cgl_ctx(), renderSize(), workspace.glDeallocHelper());
        buffer->draw(workspace.cgl_ctx(), draw);
        // Stored after drawing, so that a new buffer is not visible to others while its pixels are
        // still undefined.
        m_pixelBuffer = buffer;
    });
    setNeedsUpdateMatrix();
}

void WsPluginOGLContext::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix&, bool regenerate)
{
    const auto buffer = m_pixelBuffer.get();
    if (!buffer)
        return;
    if (regenerate) {
        const auto width = float(buffer->size.width()), height = float(buffer->size.height());
        // Rectangle textures are addressed in pixels, so positions and texture coordinates are
        // equal: a buffer of 300 x 200 has its far corner at (300, 200) in both.
        m_pbufferItem.vertArray = {
            {{width, 0, width, 0}, {width, height, width, height}, {0, height, 0, height}, {0, 0, 0, 0}}};
        m_pbufferItem.updateVBO = true;
        m_pbufferItem.displayMatrix = renderMatrix();
    }
    // Set on every call, as the selection can change without the matrix.
    m_pbufferItem.pbuffer = buffer;
    m_pbufferItem.textureName = buffer->texture;
    m_pbufferItem.isSelected = isSelectedPlugin();
    queueRenderItem(m_pbufferItem, WsRenderClass::of<WsPluginOGLContext>());
}

void WsPluginOGLContext::teardown()
{
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_pbufferItem);
    // Both references must go, or the buffer would never reach its destructor and its texture
    // would not be released. Clones that are still queued delay this until they are gone.
    m_pbufferItem.pbuffer.reset();
    m_pixelBuffer = std::shared_ptr<PixelBuffer>();
    WsPluginOpenGL::teardown();
}
