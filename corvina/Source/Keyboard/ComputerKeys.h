// The musical functions of the keys on the computer's keyboard. The note keys are two rows, arranged like a piano's
// keys.
#pragma once

#include <QHash>
#include <QString>
#include <algorithm>
#include <array>
#include <optional>

#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"

namespace computerKeys {

using enum KeyCode;

// The index of a note key is its semitone above the octave's C.
constexpr std::array notes {A, W, S, E, D, F, T, G, Y, H, U, J, K, O, L, P, Semicolon, Apostrophe};
constexpr size_t slotCount = notes.size();
// The same keys from left to right, by row. The row of black keys has two gaps.
constexpr std::array ivory {A, S, D, F, G, H, J, K, L, Semicolon, Apostrophe};
constexpr std::array ebony {W, E, None, T, Y, U, None, O, P};

// Down and up.
constexpr std::array octave {Z, X};
constexpr std::array velocity {C, V};
constexpr std::array pitchBend {Digit1, Digit2};

constexpr std::array modulation {Digit3, Digit4, Digit5, Digit6, Digit7, Digit8};
constexpr std::array modulationValues {0, 32, 54, 76, 98, 127};
constexpr auto sustain = Tab;

// These keep their normal function in the program. Pedals send the page keys, and F6 leads to the next pane.
constexpr std::array passThrough {
    Space, Left, Right, Down, Up, PageUp, PageDown, Return, Backspace, Delete, Escape, F6};

template <typename T, size_t count>
constexpr std::optional<size_t> indexIn(const std::array<T, count>& list, T key)
{
    const auto found = std::ranges::find(list, key);
    return found != list.end() ? std::optional(size_t(found - list.begin())) : std::nullopt;
}

// The character that each key types in the user's keyboard layout.
using Strings = QHash<KeyCode, QString>;

}  // namespace computerKeys
