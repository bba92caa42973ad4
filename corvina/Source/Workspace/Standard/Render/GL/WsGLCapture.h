// Redirects drawing to a picture. Reading the window's pixels instead would fail where the window is covered: they are
// undefined there. While a capture lives, the context draws into the picture, and viewport and scissor box cover all of
// it.
#pragma once

#include <QImage>
#include <memory>

class GLContext;
class QOpenGLFramebufferObject;

class WsGLCapture {
public:
    WsGLCapture(GLContext& gl, const QSize& size, int samples);
    ~WsGLCapture();

    // False when the context cannot make a picture of that size.
    bool isValid() const;
    // The captured picture: opaque, top row first.
    QImage image();

private:
    GLContext& m_gl;
    std::unique_ptr<QOpenGLFramebufferObject> m_framebuffer;
};

// Fills an image of format RGBA8888 from the lower left corner of a buffer such as GL_BACK, the bottom row first.
void WsGLReadPixels(GLContext& gl, QImage& image, unsigned buffer);
