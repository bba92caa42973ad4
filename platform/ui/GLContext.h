// An OpenGL 2.1 context with its functions. Code that draws is handed one and makes every call through it:
//
//     void drawItems(GLContext& gl) { gl.glEnable(GL_BLEND); ... }
//
// One thread at a time has the context current and may use it; doneCurrent() lets another take it. It is created and
// destroyed on the main thread.
#pragma once

#include <QOpenGLFunctions_2_1>
#include <memory>

class QOffscreenSurface;
class QOpenGLContext;
class QSurfaceFormat;
class QWindow;

// A base class, as the context has to outlive the functions: it would lose their tables of addresses.
struct OwnGLContext {
    std::unique_ptr<QOffscreenSurface> m_offscreen;
    std::unique_ptr<QOpenGLContext> m_context;
};

class GLContext : private OwnGLContext, public QOpenGLFunctions_2_1 {
public:
    // A new context, current on the calling thread. Null when the machine has no OpenGL 2.1 for that format.
    static std::unique_ptr<GLContext> create(const QSurfaceFormat& format);
    ~GLContext() override;

    // What the context really has, which may be less than was asked for.
    QSurfaceFormat format() const;

    // Takes the context to the calling thread. No other thread may have it current.
    bool makeCurrent();
    void doneCurrent();

    // Draws into this window from now on; with null, into framebuffer objects only. The context must be current, and
    // must be taken off the window before the window's surface is destroyed.
    void setWindow(QWindow* window);
    QWindow* window() const { return m_window; }
    // Shows in the window what was drawn.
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
