/*
 * Connects the widget's native window to the stage that the document currently has. Showing the
 * widget picks a pixel format and creates the window. A reshape then makes the context if the
 * stage has none, hands over the window and passes on the size. The stage is looked up through the
 * document at each use, and only a weak reference remembers which one draws into the window. Once
 * OpenGL has been found missing, a flag ends further attempts and the widget paints a sentence
 * instead.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"

#include <QPainter>
#include <QWindow>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLPixelFormat.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/GLContext.h"

namespace {

// Empty when the graphics level is 0 or no windowed format is found. The swap interval is fixed
// here, so a window that exists already keeps the one it was made with.
WsGLPixelFormat::Format stageFormat()
{
    auto format = WsGraphicsLevel() > 0 ? WsGLPixelFormat::shared().windowedOglPixelFormat() : std::nullopt;
    if (format)
        format->setSwapInterval(UserSettings::standard().boolForKey("VBLSync") ? 1 : 0);
    return format;
}

QString noOpenGLText()
{
    return WsStageView::tr("The screen controls cannot be shown, because OpenGL 2.1 is not available on this computer. "
                           "The concert plays as usual.");
}

}  // namespace

WsStageView::WsStageView(WsDocument* document, QWidget* parent) : GLView(parent), m_document(document)
{
    setAccessibleName(tr("Stage"));
    m_layoutObservation = NotificationCenter::defaultCenter().addObserver(
        WsStandardWorkspace::didBecomeCurrentNotification, document, [this] {
            // Deferred until the document has finished reading the layout.
            QMetaObject::invokeMethod(this, &WsStageView::reshape, Qt::QueuedConnection);
        });
}

// When the base class's destructor runs, this override can no longer be reached, so the window is
// let go here.
WsStageView::~WsStageView() { WsStageView::releaseWindow(); }

std::shared_ptr<WsStandardWorkspace> WsStageView::standardWorkspace() const
{
    const auto manager = m_document ? m_document->workspaceManager() : nullptr;
    return manager ? manager->standardWorkspace() : nullptr;
}

bool WsStageView::prepareOpenGL()
{
    const auto workspace = standardWorkspace();
    if (!workspace || m_hasNoOpenGL)
        return false;
    if (workspace->openGLContext())
        return true;
    // The context takes over the format of an existing window, because the two must match for it
    // to draw there. Without a window, as for the snapshot of an unseen stage, the format is
    // worked out anew.
    const auto format = glWindow() ? glWindow()->requestedFormat() : stageFormat();
    auto context = format ? GLContext::create(*format) : nullptr;
    if (!context) {
        sayThereIsNoOpenGL();
        return false;
    }
    // The order matters: initGL refuses to run until the stage has its context.
    workspace->setOpenGLContext(std::move(context));
    workspace->initGL();
    workspace->startDrawing();
    return true;
}

void WsStageView::reshape()
{
    // prepareOpenGL is asked last, so that no context is made for a window that is not exposed.
    if (!glWindow() || !glWindow()->isExposed() || !prepareOpenGL())
        return;
    const auto workspace = standardWorkspace();
    m_shown = workspace;
    workspace->setWindow(glWindow());
    workspace->calculateAndReshapeWithSize(pixelSize());
    // A frame that is drawn while the window system is still changing the window may not appear, for example when the
    // window leaves full screen.
    m_redraws.cancelAll();
    for (const double later : {0.15, 1.5}) {
        m_redraws.perform("redraw", later, [this] {
            if (const auto shown = m_shown.lock())
                shown->enqueueRenderCommand(RIS_REDRAW);
        });
    }
}

QImage WsStageView::snapshot()
{
    const auto workspace = standardWorkspace();
    // A stage that is not in the window may lack both a context and a size, so it gets them here.
    // The one in the window keeps the size from its last reshape.
    if (workspace && m_shown.lock() != workspace && prepareOpenGL())
        workspace->calculateAndReshapeWithSize(pixelSize());
    return workspace ? workspace->snapshot() : QImage();
}

void WsStageView::releaseWindow()
{
    // m_shown is emptied first, so a second call does nothing. It names the stage that was given
    // the window, even if the document has moved on to another.
    if (const auto workspace = std::exchange(m_shown, {}).lock())
        workspace->setWindow(nullptr);
}

void WsStageView::showEvent(QShowEvent*)
{
    if (glWindow() || m_hasNoOpenGL)
        return;
    if (const auto format = stageFormat())
        createGLWindow(*format);
    else
        sayThereIsNoOpenGL();
}

void WsStageView::sayThereIsNoOpenGL()
{
    // The static flag limits the log to one entry per run, however many views there are.
    if (static bool wasLogged = false; !std::exchange(wasLogged, true))
        logText(noOpenGLText().toStdString());
    m_hasNoOpenGL = true;
    setAccessibleDescription(noOpenGLText());
    // The native window would cover the sentence that paintEvent draws.
    if (glWindow())
        glWindow()->hide();
    update();
}

void WsStageView::paintEvent(QPaintEvent*)
{
    if (m_hasNoOpenGL)
        QPainter(this).drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap, noOpenGLText());
}
