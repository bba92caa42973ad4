// Finds the root key in a sample's file name, such as "Piano C#3.aif" or "Bass_60.wav".
#pragma once

#include <optional>
#include <string_view>

// Returns the MIDI key. `position` (from 1) selects the number in the name to use; 0 searches all: the last note name
// with octave is preferred, otherwise the first key number. `lowestOctave` is the octave of key 0: -2 if middle C is
// called C3, -1 if it is C4.
std::optional<int> rootKeyOfName(std::string_view name, int position, int lowestOctave = -2);
