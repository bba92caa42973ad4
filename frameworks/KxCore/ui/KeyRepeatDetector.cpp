/*
 * Remembers by scan code when each key was last pressed, and turns a further press of a held key
 * into a copy flagged as a repeat. The constructor sets up the X server and adapts the time limit
 * to its repeat delay. After that, correctionOf() keeps two tables up to date, and a focus change
 * compares them with the keys that are really down.
 */
#include "frameworks/KxCore/ui/KeyRepeatDetector.h"

#include <algorithm>

#include "platform/ui/XDisplay.h"

// This C header has a member that is called "explicit".
#pragma clang diagnostic ignored "-Wkeyword-macro"
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

namespace {

// The flag is a protected member of QKeyEvent, so it takes a subclass to set it on a copy.
struct Repeat : QKeyEvent {
    explicit Repeat(const QKeyEvent& press) : QKeyEvent(press) { m_autoRepeat = true; }
};

bool isHeld(quint32 scanCode, const xcb_query_keymap_reply_t& keyboard)
{
    // The server reports one bit per key: scan code 38 is bit 6 of byte 4. Codes beyond the array
    // count as released.
    return scanCode / 8 < std::size(keyboard.keys) && keyboard.keys[scanCode / 8] >> scanCode % 8 & 1;
}

}  // namespace

KeyRepeatDetector::KeyRepeatDetector()
{
    auto* const display = xDisplay();
    if (!display)
        return;
    constexpr uint32_t flag = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
    const auto request = xcb_xkb_per_client_flags(display, XCB_XKB_ID_USE_CORE_KBD, flag, flag, 0, 0, 0);
    xcb_discard_reply(display, request.sequence);
    // The limit has to outlast the delay before the first repeat: a delay of 660 ms raises it to
    // 1160 ms, while one of 500 ms or less leaves it at 1000 ms.
    const XReply<xcb_xkb_get_controls_reply_t> controls(
        xcb_xkb_get_controls_reply(display, xcb_xkb_get_controls(display, XCB_XKB_ID_USE_CORE_KBD), nullptr));
    if (controls)
        m_longestPause = std::max<quint64>(m_longestPause, controls->repeatDelay + 500);
}

std::unique_ptr<QKeyEvent> KeyRepeatDetector::correctionOf(const QEvent& event)
{
    // Releases are missed while another program has the keyboard, and while a dialog opens.
    if (event.type() == QEvent::FocusIn)
        forgetReleasedKeys();
    // With a screen reader, Qt withholds each key until that has answered, and then posts a copy of it.
    if (!event.spontaneous())
        return nullptr;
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
    // With one shared table, a first press would look like a repeat of its own shortcut offer.
    auto& held = isOffer ? m_offeredKeys : m_heldKeys;
    const auto last = held.constFind(key.nativeScanCode());
    // With a limit of 1000 ms, a key last reported at 5000 repeats up to and including 6000. Each
    // report moves the limit on.
    const bool isRepeat = last != held.constEnd() && key.timestamp() <= *last + m_longestPause;
    held.insert(key.nativeScanCode(), key.timestamp());
    return isRepeat && !key.isAutoRepeat() ? std::make_unique<Repeat>(key) : nullptr;
}

void KeyRepeatDetector::forgetReleasedKeys()
{
    // If the server can't be asked, all keys are forgotten, so the next press counts as a new one.
    auto* const display = m_heldKeys.isEmpty() && m_offeredKeys.isEmpty() ? nullptr : xDisplay();
    const XReply<xcb_query_keymap_reply_t> keyboard(
        display ? xcb_query_keymap_reply(display, xcb_query_keymap(display), nullptr) : nullptr);
    for (auto* keys : {&m_heldKeys, &m_offeredKeys})
        keys->removeIf([&](HeldKeys::iterator key) { return !keyboard || !isHeld(key.key(), *keyboard); });
}
