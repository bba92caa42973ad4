#include "pelionpro/ui/PlugInOwnView.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <memory>

namespace {

xcb_connection_t* display()
{
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

template <typename Reply>
using ReplyPointer = std::unique_ptr<Reply, decltype([](Reply* reply) { std::free(reply); })>;

}  // namespace

bool PlugInOwnView::isPossibleFor(const PlugInPlace& place)
{
    return QGuiApplication::platformName() == "xcb" && display() && place.call(PnPlugInHasOwnWindow);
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
    xcb_flush(display());  // the plug-in has a connection of its own, and must find the window there
    if (!PnPlugInOpenOwnWindow(m_place.document, m_place.instance, m_place.slot, window, resize))
        return false;
    xcb_map_subwindows(display(), window);
    xcb_flush(display());
    if (!m_hasAskedForSize)
        takeSize(sizeOfContents());
    return true;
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
    auto* connection = display();
    const ReplyPointer<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection, xcb_query_tree(connection, xcb_window_t(winId())), nullptr));
    if (!tree || xcb_query_tree_children_length(tree.get()) == 0)
        return {};
    const ReplyPointer<xcb_get_geometry_reply_t> geometry(xcb_get_geometry_reply(
        connection, xcb_get_geometry(connection, xcb_query_tree_children(tree.get())[0]), nullptr));
    return geometry ? QSize(geometry->width, geometry->height) : QSize();
}
