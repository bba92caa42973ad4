/*
 * Offers a plug-in a native X window for its own one and keeps size and keys in step with it.
 * open() hands over the window and takes the size that the plug-in asks for, or else that of its
 * contents. refresh() then gives the plug-in its regular turn and notices changed sizes and keys.
 * All views share a count, from which the runtime learns whether a plug-in may be waiting for a
 * dialog or menu. Use end() to remove a view whose plug-in may hang.
 */
#include "pelionpro/ui/PlugInOwnView.h"

#include <QApplication>
#include <QCursor>
#include <QKeyEvent>

#include "pelionpro/core/PnRuntime.h"

namespace {

int s_numViews = 0;

}  // namespace

bool PlugInOwnView::isPossibleFor(const PlugInPlace& place)
{
    return QGuiApplication::platformName() == "xcb" && xDisplay() && place.call(PnPlugInHasOwnWindow);
}

bool PlugInOwnView::isAnyWaiting()
{
    return s_numViews > 0 && (QApplication::activeModalWidget() || QApplication::activePopupWidget());
}

PlugInOwnView::PlugInOwnView(const PlugInPlace& place, QWidget* parent) : QWidget(parent), m_place(place)
{
    ++s_numViews;
    PnRuntime::shared().isPlugInWaiting = &isAnyWaiting;
    // Gives the view an X window of its own, without making its parent widgets native as well.
    setAttribute(Qt::WA_NativeWindow);
    setAttribute(Qt::WA_DontCreateNativeAncestors);
    setAccessibleName(tr("Plug-in"));
}

PlugInOwnView::~PlugInOwnView()
{
    // Must happen here, while the X window around the plug-in's one still exists: QWidget's
    // destructor destroys it afterwards.
    m_place.call(PnPlugInCloseOwnWindow);
    --s_numViews;
}

void PlugInOwnView::end(PlugInOwnView* view)
{
    if (!view || !view->m_place.call(PnPlugInIsStuck)) {
        delete view;
        return;
    }
    view->hide();
    // Without a parent, the view is not deleted along with the window that it was in.
    view->setParent(nullptr);
}

bool PlugInOwnView::open()
{
    // refresh() can open the window again, and the new one may not ask for a size.
    m_hasAskedForSize = false;
    const auto resize = [this](int width, int height) {
        // From now on the plug-in's wish decides, and refresh() no longer measures the contents.
        m_hasAskedForSize = true;
        takeSize({width, height});
    };
    const auto window = xcb_window_t(winId());
    xcb_flush(xDisplay());  // the plug-in uses another X connection, on which the window must already exist
    if (!PnPlugInOpenOwnWindow(m_place.document, m_place.instance, m_place.slot, window, resize))
        return false;
    xcb_map_subwindows(xDisplay(), window);
    xcb_flush(xDisplay());
    if (!m_hasAskedForSize)
        takeSize(sizeOfContents());
    m_isOfThisQt = !widgets().isEmpty();
    takeMainWindowKeys();
    return true;
}

void PlugInOwnView::takeMainWindowKeys()
{
    // Notes the state for which the keys are taken, so that refresh() can tell when they must be
    // taken again.
    m_wasLive = PnRuntime::shared().isLive;
    m_neededKeys = NeededKeys::all();
    if (const auto* mainWindow = window()->parentWidget())
        takeProgramKeys(*this, mainWindow->actions());
}

void PlugInOwnView::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::ActivationChange && isActiveWindow())
        takeMainWindowKeys();
    QWidget::changeEvent(event);
}

bool PlugInOwnView::handleKey(QKeyEvent& event) const
{
    if (!rect().contains(mapFromGlobal(QCursor::pos())))
        return false;
    for (const auto* widget : widgets()) {
        // The first embedded widget that has a focus widget gets the key, and its answer is final.
        if (widget->focusWidget()) {
            QCoreApplication::sendEvent(widget->focusWidget(), &event);
            return event.isAccepted();
        }
    }
    return false;
}

bool PlugInOwnView::refresh()
{
    if (!m_place.call(PnPlugInIdleOwnWindow, m_isOfThisQt))
        return open();
    if (!m_hasAskedForSize)
        takeSize(sizeOfContents());
    if (m_wasLive != PnRuntime::shared().isLive || m_neededKeys != NeededKeys::all())
        takeMainWindowKeys();
    return true;
}

void PlugInOwnView::takeSize(QSize pixels)
{
    // X counts device pixels, Qt's widgets do not: 600 x 400 pixels at a ratio of 2 make 300 x
    // 200.
    const QSize wanted = pixels / devicePixelRatioF();
    // Also stops the invalid size that sizeOfContents() returns on failure. setFixedSize() sets
    // the minimum size too, so comparing with that skips a size that is already in place.
    if (wanted.width() < 2 || wanted.height() < 2 || wanted == minimumSize())
        return;
    setFixedSize(wanted);
    window()->adjustSize();
}

XReply<xcb_query_tree_reply_t> PlugInOwnView::contents() const
{
    const auto request = xcb_query_tree(xDisplay(), xcb_window_t(winId()));
    return XReply<xcb_query_tree_reply_t>(xcb_query_tree_reply(xDisplay(), request, nullptr));
}

QWidgetList PlugInOwnView::widgets() const
{
    const auto tree = contents();
    const auto* windows = tree ? xcb_query_tree_children(tree.get()) : nullptr;
    QWidgetList widgets;
    // find() only knows the windows of the program's own Qt and returns null for others.
    for (int i = 0; tree && i < xcb_query_tree_children_length(tree.get()); ++i)
        if (auto* widget = QWidget::find(windows[i]))
            widgets.append(widget);
    return widgets;
}

// Many windows do not specify their size.
QSize PlugInOwnView::sizeOfContents() const
{
    auto* connection = xDisplay();
    const auto tree = contents();
    if (!tree || xcb_query_tree_children_length(tree.get()) == 0)
        return {};
    // Only the first child is measured. There is no reply if it has disappeared since the query,
    // and the result is then an invalid size.
    const XReply<xcb_get_geometry_reply_t> geometry(xcb_get_geometry_reply(
        connection, xcb_get_geometry(connection, xcb_query_tree_children(tree.get())[0]), nullptr));
    return geometry ? QSize(geometry->width, geometry->height) : QSize();
}
