/*
 * Grabs keys on the X window of a plug-in's view, so that the X server reports them there instead
 * of to the plug-in's windows inside it. takeProgramKeys() first drops the earlier grabs, then
 * adds shortcuts, pedal keys and needed keys. Shortcuts and pedal keys are looked up in the
 * current keyboard layout, which a Grabber fetches once when it is made.
 */
#include "pelionpro/ui/ProgramKeys.h"

#include <QWidget>
#include <algorithm>
#include <span>

#include "pelionpro/core/PnRuntime.h"
#include "platform/ui/XDisplay.h"

namespace {

// Keysyms of Latin 1 characters equal their character codes.
xcb_keysym_t keysymOf(Qt::Key key)
{
    switch (key) {
    case Qt::Key_Home: return 0xFF50;
    case Qt::Key_Left: return 0xFF51;
    case Qt::Key_Up: return 0xFF52;
    case Qt::Key_Right: return 0xFF53;
    case Qt::Key_Down: return 0xFF54;
    case Qt::Key_PageUp: return 0xFF55;
    case Qt::Key_PageDown: return 0xFF56;
    case Qt::Key_End: return 0xFF57;
    // Letters are looked up in lower case, as in the unshifted column of the layout: Qt::Key_P
    // (0x50) becomes 'p' (0x70). Keys without a rule here, such as F1, give 0 and are not grabbed.
    default: return key >= Qt::Key_A && key <= Qt::Key_Z ? key - Qt::Key_A + 'a' : key < 0x100 ? key : 0;
    }
}

bool isForClipboard(const QKeySequence& keys)
{
    const auto standard = {QKeySequence::Cut, QKeySequence::Copy, QKeySequence::Paste, QKeySequence::SelectAll};
    return std::ranges::any_of(standard, [&](auto key) { return QKeySequence(key) == keys; });
}

class Grabber {
public:
    explicit Grabber(xcb_connection_t* connection, xcb_window_t window)
        : m_connection(connection), m_window(window), m_firstKey(xcb_get_setup(connection)->min_keycode)
    {
        // Both ends count: keycodes 8 to 255 are 248 keys.
        const int numKeys = xcb_get_setup(connection)->max_keycode - m_firstKey + 1;
        m_layout.reset(xcb_get_keyboard_mapping_reply(
            connection, xcb_get_keyboard_mapping(connection, m_firstKey, uint8_t(numKeys)), nullptr));
        // Removes what an earlier call grabbed, so that shortcuts which no longer apply go back to
        // the plug-in.
        xcb_ungrab_key(connection, XCB_GRAB_ANY, window, XCB_MOD_MASK_ANY);
    }
    // xcb buffers requests; this sends the grabs without waiting for other traffic.
    ~Grabber() { xcb_flush(m_connection); }
    Grabber(const Grabber&) = delete;
    Grabber& operator=(const Grabber&) = delete;

    // False if the connection to the X server was lost.
    bool isValid() const { return m_layout != nullptr; }

    // Does nothing if the keyboard has no such key.
    void grab(QKeyCombination keys) const
    {
        const auto keysym = keysymOf(keys.key());
        const std::span keysyms(xcb_get_keyboard_mapping_keysyms(m_layout.get()),
            size_t(xcb_get_keyboard_mapping_keysyms_length(m_layout.get())));
        // The layout is one flat list with keysyms_per_keycode entries for each key. With 7
        // entries per key and a first keycode of 8, place 211 is row 30, column 1: keycode 38 with
        // Shift.
        const auto place = std::ranges::find(keysyms, keysym) - keysyms.begin();
        if (!keysym || place == std::ssize(keysyms))
            return;
        const int column = int(place % m_layout->keysyms_per_keycode);
        const auto held = keys.keyboardModifiers();
        const bool hasShift = held & Qt::ShiftModifier || column % 2 == 1;  // for instance for "." on a French keyboard
        const int modifiers = (held & Qt::ControlModifier ? XCB_MOD_MASK_CONTROL : 0)
            | (hasShift ? XCB_MOD_MASK_SHIFT : 0) | (held & Qt::AltModifier ? XCB_MOD_MASK_1 : 0)
            | (held & Qt::MetaModifier ? XCB_MOD_MASK_4 : 0);
        grab(xcb_keycode_t(m_firstKey + place / m_layout->keysyms_per_keycode), modifiers);
    }
    // A grab matches one exact set of modifiers, so each key needs four: without locks, with
    // either one and with both.
    void grab(xcb_keycode_t key, int modifiers) const
    {
        // Ignore the state of Caps Lock and Num Lock.
        for (const int locks : {0, int(XCB_MOD_MASK_LOCK), int(XCB_MOD_MASK_2), XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2})
            xcb_grab_key(m_connection, false, m_window, uint16_t(modifiers | locks), key, XCB_GRAB_MODE_ASYNC,
                XCB_GRAB_MODE_ASYNC);
    }

private:
    xcb_connection_t* const m_connection;
    const xcb_window_t m_window;
    const int m_firstKey;
    XReply<xcb_get_keyboard_mapping_reply_t> m_layout;
};

}  // namespace

// A multiset, so that a key needed by two objects stays until both are gone.
std::multiset<KeyCode> NeededKeys::s_all;

void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions)
{
    auto* display = xDisplay();
    // internalWinId() is 0 if there is no native window, whereas winId() would create one.
    if (!display || !view.internalWinId())
        return;
    const Grabber grabber(display, xcb_window_t(view.internalWinId()));
    if (!grabber.isValid())
        return;
    constexpr auto commandKeys = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    for (const auto* action : actions) {
        for (const auto& keys : action->shortcuts()) {
            // Shift alone does not count as a command key, so typing capitals still reaches the
            // plug-in. Sequences of several keys are left out, as a grab covers a single key
            // press.
            if (keys.count() == 1 && keys[0].keyboardModifiers() & commandKeys && !isForClipboard(keys))
                grabber.grab(keys[0]);
        }
    }
    if (PnRuntime::shared().isLive)
        std::ranges::for_each(pedalKeys, [&](auto key) { grabber.grab(key); });
    // These are physical keys, so they need an offset but no lookup in the layout.
    for (const auto key : NeededKeys::all())
        grabber.grab(xcb_keycode_t(unsigned(key) + scanCodeOffset), 0);
}
