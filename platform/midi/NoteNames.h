// Note names without octaves, starting with C.
#pragma once

#include <array>

namespace midi {

inline constexpr std::array<const char*, 12> noteNames {
    "C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};

}  // namespace midi
