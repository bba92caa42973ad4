/*
 * Embeds a native window in a widget and turns its platform events into two calls to the subclass:
 * reshape() when there is a visible surface to draw into, releaseWindow() when it goes. The window
 * keeps a pointer back to the widget, which the destructor clears. The container only follows the
 * widget's size.
 */
#include "platform/ui/GLView.h"

#include <QPlatformSurfaceEvent>
#include <QTimer>
#include <QWindow>

class GLView::Window : public QWindow {
public:
    Window(GLView& owner, const QSurfaceFormat& format) : view(&owner)
    {
        setSurfaceType(OpenGLSurface);
        setFormat(format);
        setFlag(Qt::WindowTransparentForInput);
        m_settling.setSingleShot(true);
        // Runs 50 ms after the last resize event, as each one restarts the timer. If an expose
        // event has already handled this size, nothing is left to do.
        m_settling.callOnTimeout([this] {
            if (view && isExposed() && size() != m_shapedSize)
                reshape();
        });
    }

    GLView* view;

protected:
    bool event(QEvent* event) override
    {
        const bool isGoing = event->type() == QEvent::PlatformSurface
            && static_cast<QPlatformSurfaceEvent*>(event)->surfaceEventType()
                == QPlatformSurfaceEvent::SurfaceAboutToBeDestroyed;
        // The subclass lets go before QWindow handles the event, while the surface still exists.
        if (view && (isGoing || event->type() == QEvent::Hide))
            view->releaseWindow();
        else if (view && event->type() == QEvent::Expose)
            isExposed() ? reshape() : view->releaseWindow();
        else if (event->type() == QEvent::Resize)
            m_settling.start(std::chrono::milliseconds(50));
        return QWindow::event(event);
    }

private:
    void reshape()
    {
        m_shapedSize = size();
        view->reshape();
    }

    // Qt sends an expose event after each change of size, except if the window shrinks just after its creation.
    QTimer m_settling;
    QSize m_shapedSize;
};

GLView::GLView(QWidget* parent) : QWidget(parent) {}

GLView::~GLView()
{
    // The window is deleted later, with the child widgets in ~QWidget(). By then the subclass is
    // gone, and its events must not call the pure virtual methods.
    if (m_window)
        m_window->view = nullptr;
}

QSize GLView::pixelSize() const { return (m_window ? m_window->size() : size()) * devicePixelRatio(); }

QPointF GLView::pixelAt(const QPointF& point) const
{
    // Qt counts y from the top. In a widget 100 high with a ratio of 2, the point (10, 30) becomes
    // (20, 140).
    return QPointF(point.x(), height() - point.y()) * devicePixelRatio();
}

void GLView::createGLWindow(const QSurfaceFormat& format)
{
    m_window = new Window(*this, format);
    m_container = createWindowContainer(m_window, this);
    m_container->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_container->setFocusPolicy(Qt::NoFocus);
    m_container->setAcceptDrops(false);
    m_container->setGeometry(rect());
    m_container->show();
}

QWindow* GLView::glWindow() const { return m_window; }

void GLView::resizeEvent(QResizeEvent*)
{
    if (m_container)
        m_container->setGeometry(rect());
}
