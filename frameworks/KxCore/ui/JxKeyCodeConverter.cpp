/*
 * Translates key positions to characters with libxkbcommon. The constructor takes the keymap from
 * the X server or, failing that, from the environment, and keeps a state without modifiers that
 * the member functions read; without a state they return empty text. isHeld() does not use that
 * state but asks the X server at each call.
 */
#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"

#include <QKeyEvent>
#include <xkbcommon/xkbcommon-x11.h>

#include "platform/ui/XDisplay.h"

namespace {

using Keymap = std::unique_ptr<xkb_keymap, decltype(&xkb_keymap_unref)>;

xkb_state* stateOfXServer(xkb_context* context)
{
    auto* const display = xDisplay();
    const int device = display ? xkb_x11_get_core_keyboard_device_id(display) : -1;
    if (device < 0)
        return nullptr;
    // The new state holds its own reference to the keymap, so this one can be released on return.
    const Keymap keymap(
        xkb_x11_keymap_new_from_device(context, display, device, XKB_KEYMAP_COMPILE_NO_FLAGS), xkb_keymap_unref);
    return keymap ? xkb_x11_state_new_from_device(keymap.get(), display, device) : nullptr;
}

// Qt does not provide the Wayland compositor's keymap, so use the default of the environment.
xkb_state* stateOfEnvironment(xkb_context* context)
{
    const Keymap keymap(xkb_keymap_new_from_names(context, nullptr, XKB_KEYMAP_COMPILE_NO_FLAGS), xkb_keymap_unref);
    return keymap ? xkb_state_new(keymap.get()) : nullptr;
}

xkb_layout_index_t layoutOf(xkb_state* state) { return xkb_state_serialize_layout(state, XKB_STATE_LAYOUT_EFFECTIVE); }

}  // namespace

KeyCode keyCodeOf(const QKeyEvent& event)
{
    // For example, scan code 38 becomes 30, which is A. Codes up to the offset, including 0, would
    // wrap around in the subtraction.
    return event.nativeScanCode() > scanCodeOffset ? KeyCode(event.nativeScanCode() - scanCodeOffset) : KeyCode::None;
}

bool isHeld(KeyCode key)
{
    auto* const display = xDisplay();
    const XReply<xcb_query_keymap_reply_t> keyboard(
        display ? xcb_query_keymap_reply(display, xcb_query_keymap(display), nullptr) : nullptr);
    const unsigned scanCode = unsigned(key) + scanCodeOffset;
    // The reply has one bit for each scan code: A is 30 + 8 = 38, which is bit 6 of byte 4. None
    // lies far beyond the array and is stopped by the size check.
    return keyboard && scanCode / 8 < std::size(keyboard->keys) && keyboard->keys[scanCode / 8] >> scanCode % 8 & 1;
}

JxKeyCodeConverter::JxKeyCodeConverter()
{
    const std::shared_ptr<xkb_context> context(xkb_context_new(XKB_CONTEXT_NO_FLAGS), xkb_context_unref);
    if (!context)
        return;
    auto* state = stateOfXServer(context.get());
    m_state.reset(state ? state : stateOfEnvironment(context.get()), xkb_state_unref);
    // Passing the effective layout as the locked one keeps the user's layout while Shift or Caps
    // Lock is dropped.
    if (m_state)
        xkb_state_update_mask(m_state.get(), 0, 0, 0, 0, 0, layoutOf(m_state.get()));  // without modifiers
}

QString JxKeyCodeConverter::layoutName() const
{
    return m_state ? xkb_keymap_layout_get_name(xkb_state_get_keymap(m_state.get()), layoutOf(m_state.get())) : "";
}

QString JxKeyCodeConverter::translateKeyCode(KeyCode key) const
{
    const char32_t character = m_state ? xkb_state_key_get_utf32(m_state.get(), unsigned(key) + scanCodeOffset) : 0;
    return character ? QString::fromUcs4(&character, 1) : QString();
}
