// The pitch that a sample's name tells, such as "Piano C#3.aif" or "Bass_60.wav".
#pragma once

#include <optional>
#include <string_view>

// The MIDI key. The number at character `position`, counted from 1, is asked alone; 0 asks all numbers, of which the
// last note's octave wins over key numbers, and those over later ones.
std::optional<int> rootKeyOfName(std::string_view name, int position);
