#include "pelionpro/ui/PlugInOwnView.h"

#include <QEvent>

#include "pelionpro/ui/ProgramKeys.h"
#include "pelionpro/ui/XDisplay.h"

bool PlugInOwnView::isPossibleFor(const PlugInPlace& place)
{
    return QGuiApplication::platformName() == "xcb" && xDisplay() && place.call(PnPlugInHasOwnWindow);
}

PlugInOwnView::PlugInOwnView(const PlugInPlace& place, QWidget* parent) : QWidget(parent), m_place(place)
{
    setAttribute(Qt::WA_NativeWindow);
    setAttribute(Qt::WA_DontCreateNativeAncestors);
    setAccessibleName(tr("Plug-in"));
}

PlugInOwnView::~PlugInOwnView() { m_place.call(PnPlugInCloseOwnWindow); }

void PlugInOwnView::end(PlugInOwnView* view)
{
    if (!view || !view->m_place.call(PnPlugInIsStuck)) {
        delete view;
        return;
    }
    view->hide();
    view->setParent(nullptr);
}

bool PlugInOwnView::open()
{
    m_hasAskedForSize = false;
    const auto resize = [this](int width, int height) {
        m_hasAskedForSize = true;
        takeSize({width, height});
    };
    const auto window = xcb_window_t(winId());
    xcb_flush(xDisplay());  // the plug-in has a connection of its own, and must find the window there
    if (!PnPlugInOpenOwnWindow(m_place.document, m_place.instance, m_place.slot, window, resize))
        return false;
    xcb_map_subwindows(xDisplay(), window);
    xcb_flush(xDisplay());
    if (!m_hasAskedForSize)
        takeSize(sizeOfContents());
    takeMainWindowKeys();
    return true;
}

void PlugInOwnView::takeMainWindowKeys() const
{
    if (const auto* mainWindow = window()->parentWidget())
        takeProgramKeys(*this, mainWindow->actions());
}

void PlugInOwnView::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::ActivationChange && isActiveWindow())
        takeMainWindowKeys();
    QWidget::changeEvent(event);
}

bool PlugInOwnView::refresh()
{
    if (!m_place.call(PnPlugInIdleOwnWindow))
        return open();
    if (!m_hasAskedForSize)
        takeSize(sizeOfContents());
    return true;
}

void PlugInOwnView::takeSize(QSize pixels)
{
    const QSize wanted = pixels / devicePixelRatioF();
    if (wanted.width() < 2 || wanted.height() < 2 || wanted == minimumSize())
        return;
    setFixedSize(wanted);
    window()->adjustSize();
}

// Many windows never say how large they are.
QSize PlugInOwnView::sizeOfContents() const
{
    auto* connection = xDisplay();
    const XReply<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection, xcb_query_tree(connection, xcb_window_t(winId())), nullptr));
    if (!tree || xcb_query_tree_children_length(tree.get()) == 0)
        return {};
    const XReply<xcb_get_geometry_reply_t> geometry(xcb_get_geometry_reply(
        connection, xcb_get_geometry(connection, xcb_query_tree_children(tree.get())[0]), nullptr));
    return geometry ? QSize(geometry->width, geometry->height) : QSize();
}
