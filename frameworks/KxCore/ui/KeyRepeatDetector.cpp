#include "frameworks/KxCore/ui/KeyRepeatDetector.h"

#include <QGuiApplication>
#include <QKeyEvent>

// This C header has a member that is called "explicit".
#pragma clang diagnostic ignored "-Wkeyword-macro"
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

namespace {

int detectorCount = 0;

void setServerOmitsReleases(bool omits)
{
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11)
        return;
    constexpr uint32_t flag = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
    const auto request =
        xcb_xkb_per_client_flags(x11->connection(), XCB_XKB_ID_USE_CORE_KBD, flag, omits ? flag : 0, 0, 0, 0);
    xcb_discard_reply(x11->connection(), request.sequence);
}

}  // namespace

KeyRepeatDetector::KeyRepeatDetector()
{
    if (detectorCount++ == 0)
        setServerOmitsReleases(true);
}

KeyRepeatDetector::~KeyRepeatDetector()
{
    if (--detectorCount == 0)
        setServerOmitsReleases(false);
}

bool KeyRepeatDetector::isRepeat(const QKeyEvent& event)
{
    const auto key = keyCodeOf(event);
    if (event.isAutoRepeat() || (event.type() == QEvent::KeyPress && m_heldKeys.contains(key)))
        return true;
    if (event.type() == QEvent::KeyPress)
        m_heldKeys.insert(key);
    else
        m_heldKeys.remove(key);
    return false;
}
