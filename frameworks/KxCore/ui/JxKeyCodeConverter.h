// Converts key codes of the computer keyboard to characters in the user's keyboard layout, as selected when the
// converter is created. Main thread only.
#pragma once

#include <QString>
#include <cstdint>
#include <memory>

class QKeyEvent;
struct xkb_state;

// The physical position of a key, independent of the layout. The numbers are Linux key codes; the names are those of a
// US keyboard.
enum class KeyCode : uint16_t {
    // clang-format off
    Escape = 1, Digit1, Digit2, Digit3, Digit4, Digit5, Digit6, Digit7, Digit8,
    Backspace = 14, Tab, Q, W, E, R, T, Y, U, I, O, P,
    Return = 28,
    A = 30, S, D, F, G, H, J, K, L, Semicolon, Apostrophe,
    Z = 44, X, C, V,
    Space = 57, F6 = 64,
    Up = 103, PageUp, Left, Right, Down = 108, PageDown, Delete = 111,
    None = 0xFFFF,
    // clang-format on
};

// X11 and Wayland add this offset to the kernel's key codes.
constexpr unsigned scanCodeOffset = 8;

// Returns None if the event does not come from a key.
KeyCode keyCodeOf(const QKeyEvent& event);

// Whether the key is down now, even if another window gets its events. False without an X server.
bool isHeld(KeyCode key);

class JxKeyCodeConverter {
public:
    JxKeyCodeConverter();

    // For example "German"; empty if the layout cannot be read.
    QString layoutName() const;
    // The key's character without modifiers; empty if there is none.
    QString translateKeyCode(KeyCode key) const;

private:
    std::shared_ptr<xkb_state> m_state;
};
