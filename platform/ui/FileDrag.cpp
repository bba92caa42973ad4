/*
 * Runs drags of files to other programs and turns dropped URLs into paths. A filter for the whole
 * application sees native events before Qt does, picks out the mistimed requests and answers them
 * over the X connection; other events go on to Qt. The first drag that has an X display creates
 * this filter, which then stays installed until the program exits.
 */
#include "platform/ui/FileDrag.h"

#include <QAbstractNativeEventFilter>
#include <QDir>
#include <QDrag>
#include <QMimeData>
#include <QPointer>
#include <QUrl>
#include <ctime>
#include <string_view>

#include "platform/model/files/DiskWork.h"
#include "platform/ui/XDisplay.h"

namespace {

// Answers requests for dragged data whose time is in seconds since 1970, instead of the X server's time.
class MistimedRequests : public QAbstractNativeEventFilter {
public:
    explicit MistimedRequests(xcb_connection_t* display) : m_display(display)
    {
        qApp->installNativeEventFilter(this);
    }

    // Null after the drag. Requests are then still answered, but without data.
    QPointer<const QMimeData> dragged;

private:
    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const auto& request = *static_cast<const xcb_selection_request_event_t*>(message);
        constexpr int isSent = 0x80;
        constexpr uint32_t maxDelay = 60;
        // The unsigned difference also rules out times ahead of the clock: 10 seconds ago gives 10
        // and passes, but one second ahead wraps to 4294967295.
        const bool isMistimed = (request.response_type & ~isSent) == XCB_SELECTION_REQUEST
            && uint32_t(std::time(nullptr)) - request.time <= maxDelay && request.selection == m_selection;
        if (isMistimed)
            answer(request);
        return isMistimed;
    }

    void answer(const xcb_selection_request_event_t& request) const
    {
        // xcb_send_event() reads 32 bytes, more than the notification has.
        union {
            xcb_selection_notify_event_t notify;
            char bytes[32];  // of any event
        } event {};
        // The property stays 0, which tells the requestor that it gets no data, unless the file
        // list is stored below. That has to happen before the event is sent, as the requestor then
        // reads the property.
        event.notify = {.response_type = XCB_SELECTION_NOTIFY,
            .time = request.time,
            .requestor = request.requestor,
            .selection = request.selection,
            .target = request.target};
        if (dragged && request.target == m_fileList) {
            const auto files = dragged->data("text/uri-list");
            xcb_change_property(m_display, XCB_PROP_MODE_REPLACE, request.requestor, request.property, request.target, 8,
                uint32_t(files.size()), files.constData());
            event.notify.property = request.property;
        }
        xcb_send_event(m_display, false, request.requestor, XCB_EVENT_MASK_NO_EVENT, event.bytes);
        xcb_flush(m_display);
    }

    xcb_atom_t atom(std::string_view name) const
    {
        const auto cookie = xcb_intern_atom(m_display, false, uint16_t(name.size()), name.data());
        const XReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(m_display, cookie, nullptr));
        return reply ? reply->atom : XCB_ATOM_NONE;
    }

    xcb_connection_t* const m_display;
    const xcb_atom_t m_selection = atom("XdndSelection");
    const xcb_atom_t m_fileList = atom("text/uri-list");
};

}  // namespace

Qt::DropAction dragFiles(QDrag& drag, Qt::DropActions supported)
{
    auto* const display = xDisplay();
    if (!display)
        return drag.exec(supported, Qt::CopyAction);
    static MistimedRequests requests(display);
    // drag.exec() runs an event loop in which the requests arrive, so the data has to be set
    // before.
    requests.dragged = drag.mimeData();
    const auto action = drag.exec(supported, Qt::CopyAction);
    requests.dragged = nullptr;
    return action;
}

QStringList droppedPaths(const QMimeData& data)
{
    QStringList paths;
    for (const auto& url : data.urls())
        paths.append(QDir::cleanPath(url.toLocalFile()));
    return foldersThatAnswer(paths);
}
