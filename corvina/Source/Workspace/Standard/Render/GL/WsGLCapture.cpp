/*
 * Binds a framebuffer of its own for as long as the capture lives, and reads the picture through a
 * second one with a single sample per pixel. OpenGL delivers the bottom row first, so the rows are
 * flipped before the image is returned.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLCapture.h"

#include <QOpenGLFramebufferObject>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "platform/ui/GLContext.h"

WsGLCapture::WsGLCapture(GLContext& gl, const QSize& size, int samples) : m_gl(gl)
{
    QOpenGLFramebufferObjectFormat format;
    format.setAttachment(QOpenGLFramebufferObject::CombinedDepthStencil);
    format.setSamples(std::max(samples, 0));
    m_framebuffer = std::make_unique<QOpenGLFramebufferObject>(size, format);
    m_framebuffer->bind();
    gl.glViewport(0, 0, size.width(), size.height());
    gl.glScissor(0, 0, size.width(), size.height());
}

// The framebuffer is deleted after this, with the member, so the context must still be current.
WsGLCapture::~WsGLCapture() { QOpenGLFramebufferObject::bindDefault(); }

bool WsGLCapture::isValid() const { return m_framebuffer->isValid(); }

QImage WsGLCapture::image()
{
    // Several samples a pixel cannot be read; copying resolves them.
    QOpenGLFramebufferObject resolved(m_framebuffer->size());
    QOpenGLFramebufferObject::blitFramebuffer(&resolved, m_framebuffer.get());
    resolved.bind();
    QImage image(resolved.size(), QImage::Format_RGBA8888);
    WsGLReadPixels(m_gl, image, GL_COLOR_ATTACHMENT0);
    WsFlipBitmapRowsOpaque(image);
    // Drawing can go on into the capture after a picture was taken.
    m_framebuffer->bind();
    return image;
}

void WsGLReadPixels(GLContext& gl, QImage& image, unsigned buffer)
{
    if (image.isNull())
        return;
    gl.glReadBuffer(buffer);
    // Rows of 4-byte pixels always end on a multiple of 4, as QImage expects: 5 pixels take 20
    // bytes.
    gl.glPixelStorei(GL_PACK_ALIGNMENT, 4);
    gl.glPixelStorei(GL_PACK_ROW_LENGTH, 0);
    gl.glPixelStorei(GL_PACK_SKIP_ROWS, 0);
    gl.glPixelStorei(GL_PACK_SKIP_PIXELS, 0);
    gl.glFinish();
    gl.glReadPixels(0, 0, image.width(), image.height(), GL_RGBA, GL_UNSIGNED_BYTE, image.bits());
}
