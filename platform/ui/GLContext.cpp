/*
 * Runs one OpenGL context that draws into a window or, without one, into an offscreen surface.
 * Threads hand it over through its thread affinity: doneCurrent() leaves the context without a
 * thread, and the next makeCurrent() moves it to the calling thread. Framebuffer calls go to the
 * context's general function table, since the 2.1 functions in the base class do not include them.
 */
#include "platform/ui/GLContext.h"

#include <QGuiApplication>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLFunctions>
#include <QThread>
#include <QWindow>

GLContext::GLContext()
    : OwnGLContext {std::make_unique<QOffscreenSurface>(), std::make_unique<QOpenGLContext>()}
{
}

std::unique_ptr<GLContext> GLContext::create(const QSurfaceFormat& format)
{
    // Contexts and surfaces need the platform integration that only a QGuiApplication loads.
    if (!qobject_cast<QGuiApplication*>(QCoreApplication::instance()))
        return nullptr;
    std::unique_ptr<GLContext> gl(new GLContext);
    gl->m_context->setFormat(format);
    if (!gl->m_context->create() || gl->m_context->isOpenGLES())
        return nullptr;
    gl->m_offscreen->setFormat(format);
    gl->m_offscreen->create();
    if (!gl->makeCurrent() || !gl->initializeOpenGLFunctions())
        return nullptr;
    return gl;
}

GLContext::~GLContext()
{
    // After doneCurrent() the context belongs to no thread. The destroying thread adopts it first,
    // as makeCurrent() does.
    if (!m_context->thread())
        m_context->moveToThread(QThread::currentThread());
}

QSurfaceFormat GLContext::format() const { return m_context->format(); }

bool GLContext::makeCurrent()
{
    // Qt makes a context current only on the context's own thread. Without one, the context can be moved to this
    // thread.
    if (!m_context->thread())
        m_context->moveToThread(QThread::currentThread());
    // If the window fails, it is forgotten and the offscreen surface takes over. flushBuffer()
    // then does nothing until setWindow() sets a window again.
    if (m_window && m_context->makeCurrent(m_window))
        return true;
    m_window = nullptr;
    return m_context->makeCurrent(m_offscreen.get());
}

void GLContext::doneCurrent()
{
    if (QOpenGLContext::currentContext() == m_context.get())
        m_context->doneCurrent();
    // Qt lets only the owning thread give an object away, so this must run there before another
    // thread calls makeCurrent().
    if (m_context->thread())
        m_context->moveToThread(nullptr);
}

void GLContext::setWindow(QWindow* window)
{
    m_window = window;
    makeCurrent();
}

void GLContext::flushBuffer()
{
    if (m_window)
        m_context->swapBuffers(m_window);
}

void GLContext::glGenFramebuffers(GLsizei count, GLuint* names)
{
    m_context->functions()->glGenFramebuffers(count, names);
}

void GLContext::glDeleteFramebuffers(GLsizei count, const GLuint* names)
{
    m_context->functions()->glDeleteFramebuffers(count, names);
}

void GLContext::glBindFramebuffer(GLenum target, GLuint name)
{
    m_context->functions()->glBindFramebuffer(target, name);
}

void GLContext::glFramebufferTexture2D(
    GLenum target, GLenum attachment, GLenum textureTarget, GLuint texture, GLint level)
{
    m_context->functions()->glFramebufferTexture2D(target, attachment, textureTarget, texture, level);
}

GLenum GLContext::glCheckFramebufferStatus(GLenum target)
{
    return m_context->functions()->glCheckFramebufferStatus(target);
}

GLboolean GLContext::glIsFramebuffer(GLuint name) { return m_context->functions()->glIsFramebuffer(name); }
