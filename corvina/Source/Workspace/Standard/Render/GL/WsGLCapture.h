// Draws into a picture instead of the window, whose pixels are undefined where it is covered. While a capture lives,
// the context draws into it, and viewport and scissor box are the whole picture.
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
    // What was drawn: opaque, the top row first.
    QImage image();

private:
    GLContext& m_gl;
    std::unique_ptr<QOpenGLFramebufferObject> m_framebuffer;
};

// Fills an image of format RGBA8888 from the lower left corner of a buffer such as GL_BACK, the bottom row first.
void WsGLReadPixels(GLContext& gl, QImage& image, unsigned buffer);
