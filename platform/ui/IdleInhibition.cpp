/*
 * Asks the desktop over the D-Bus session bus to stay awake, and withdraws that request when the
 * guard is destroyed. The reply with the cookie can arrive after the destruction, so the guard and
 * the reply handler share the request, and whichever comes second releases it.
 */
#include "platform/ui/IdleInhibition.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <optional>

#include "platform/ui/XDisplay.h"

namespace {

void callScreenSaver(const QString& method, const QVariantList& arguments, QDBusPendingCallWatcher** watcher = nullptr)
{
    auto message = QDBusMessage::createMethodCall(
        "org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver", method);
    message.setArguments(arguments);
    const auto call = QDBusConnection::sessionBus().asyncCall(message);
    // Owned by the application, so that the watcher can outlive the guard and still receive the
    // cookie.
    if (watcher)
        *watcher = new QDBusPendingCallWatcher(call, qApp);
}

}  // namespace

struct IdleInhibition::Request {
    std::optional<uint> cookie;  // identifies the request; set when the desktop has replied
    bool isOver = false;

    void release() const { callScreenSaver("UnInhibit", {*cookie}); }
};

IdleInhibition::IdleInhibition(const QString& reason) : m_request(std::make_shared<Request>())
{
    QDBusPendingCallWatcher* watcher = nullptr;
    callScreenSaver("Inhibit", {QCoreApplication::applicationName(), reason}, &watcher);
    // Captures the shared request instead of `this`, which may be gone by then. After an error
    // there is no cookie, and so nothing to release.
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, [request = m_request, watcher] {
        const QDBusPendingReply<uint> reply = *watcher;
        watcher->deleteLater();
        if (!reply.isValid())
            return;
        request->cookie = reply.value();
        if (request->isOver)
            request->release();
    });
}

IdleInhibition::~IdleInhibition()
{
    m_request->isOver = true;
    if (m_request->cookie)
        m_request->release();
}

void IdleInhibition::reportActivity() const
{
    auto* const display = xDisplay();
    if (!display)
        return;
    xcb_force_screen_saver(display, XCB_SCREEN_SAVER_RESET);
    // xcb queues requests; without the flush, the reset could stay in the buffer.
    xcb_flush(display);
}
