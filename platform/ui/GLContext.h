// An OpenGL 2.1 context with its functions. Drawing code receives one and makes all OpenGL calls through it:
//
//     void drawItems(GLContext& gl) { gl.glEnable(GL_BLEND); ... }
//
// Only the thread that has made the context current may use it; doneCurrent() releases it for another thread. Create
// and destroy it on the main thread.
#pragma once

#include <QOpenGLFunctions_2_1>
#include <memory>

class QOffscreenSurface;
class QOpenGLContext;
class QSurfaceFormat;
class QWindow;

// In a base class, so that the context is destroyed after the function tables that belong to it.
struct OwnGLContext {
    std::unique_ptr<QOffscreenSurface> m_offscreen;
    std::unique_ptr<QOpenGLContext> m_context;
};

class GLContext : private OwnGLContext, public QOpenGLFunctions_2_1 {
public:
    // Creates a context and makes it current on the calling thread. Returns null if OpenGL 2.1 is not available for
    // that format.
    static std::unique_ptr<GLContext> create(const QSurfaceFormat& format);
    ~GLContext() override;

    // The actual format, which may offer less than was requested.
    QSurfaceFormat format() const;

    // Makes the context current on the calling thread. It must not be current on another thread.
    bool makeCurrent();
    void doneCurrent();

    // Sets the window to draw into; null: only framebuffer objects. The context must be current. Call
    // setWindow(nullptr) before the window's surface is destroyed.
    void setWindow(QWindow* window);
    QWindow* window() const { return m_window; }
    // Swaps buffers, so that the window shows what was drawn.
    void flushBuffer();

    // Framebuffer objects, an extension to this version of OpenGL.
    void glGenFramebuffers(GLsizei count, GLuint* names);
    void glDeleteFramebuffers(GLsizei count, const GLuint* names);
    void glBindFramebuffer(GLenum target, GLuint name);
    void glFramebufferTexture2D(GLenum target, GLenum attachment, GLenum textureTarget, GLuint texture, GLint level);
    GLenum glCheckFramebufferStatus(GLenum target);
    GLboolean glIsFramebuffer(GLuint name);

private:
    GLContext();

    QWindow* m_window = nullptr;
};
