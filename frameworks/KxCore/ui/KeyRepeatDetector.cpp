#include "frameworks/KxCore/ui/KeyRepeatDetector.h"

#include <QGuiApplication>
#include <algorithm>
#include <cstdlib>

// This C header has a member that is called "explicit".
#pragma clang diagnostic ignored "-Wkeyword-macro"
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

namespace {

struct Repeat : QKeyEvent {
    explicit Repeat(const QKeyEvent& press) : QKeyEvent(press) { m_autoRepeat = true; }
};

xcb_connection_t* xServer()
{
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

bool isHeld(quint32 scanCode, const xcb_query_keymap_reply_t& keyboard)
{
    return scanCode / 8 < std::size(keyboard.keys) && keyboard.keys[scanCode / 8] >> scanCode % 8 & 1;
}

}  // namespace

KeyRepeatDetector::KeyRepeatDetector()
{
    auto* server = xServer();
    if (!server)
        return;
    constexpr uint32_t flag = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
    const auto request = xcb_xkb_per_client_flags(server, XCB_XKB_ID_USE_CORE_KBD, flag, flag, 0, 0, 0);
    xcb_discard_reply(server, request.sequence);
    const std::unique_ptr<xcb_xkb_get_controls_reply_t, decltype(&std::free)> controls(
        xcb_xkb_get_controls_reply(server, xcb_xkb_get_controls(server, XCB_XKB_ID_USE_CORE_KBD), nullptr), &std::free);
    if (controls)
        m_longestPause = std::max<quint64>(m_longestPause, controls->repeatDelay + 500);
}

std::unique_ptr<QKeyEvent> KeyRepeatDetector::correctionOf(const QEvent& event)
{
    // Releases are missed while another program has the keyboard, and while a dialog opens.
    if (event.type() == QEvent::FocusIn)
        forgetReleasedKeys();
    const bool isOffer = event.type() == QEvent::ShortcutOverride;
    if (!isOffer && event.type() != QEvent::KeyPress && event.type() != QEvent::KeyRelease)
        return nullptr;
    const auto& key = static_cast<const QKeyEvent&>(event);
    const bool isRelease = event.type() == QEvent::KeyRelease;
    if (key.nativeScanCode() == 0 || (isRelease && key.isAutoRepeat()))
        return nullptr;
    if (isRelease) {
        m_heldKeys.remove(key.nativeScanCode());
        m_offeredKeys.remove(key.nativeScanCode());
        return nullptr;
    }
    auto& held = isOffer ? m_offeredKeys : m_heldKeys;
    const auto last = held.constFind(key.nativeScanCode());
    const bool isRepeat = last != held.constEnd() && key.timestamp() <= *last + m_longestPause;
    held.insert(key.nativeScanCode(), key.timestamp());
    return isRepeat && !key.isAutoRepeat() ? std::make_unique<Repeat>(key) : nullptr;
}

void KeyRepeatDetector::forgetReleasedKeys()
{
    auto* server = m_heldKeys.isEmpty() && m_offeredKeys.isEmpty() ? nullptr : xServer();
    const std::unique_ptr<xcb_query_keymap_reply_t, decltype(&std::free)> keyboard(
        server ? xcb_query_keymap_reply(server, xcb_query_keymap(server), nullptr) : nullptr, &std::free);
    for (auto* keys : {&m_heldKeys, &m_offeredKeys})
        keys->removeIf([&](HeldKeys::iterator key) { return !keyboard || !isHeld(key.key(), *keyboard); });
}
