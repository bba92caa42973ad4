// Comparing, naming and printing stream descriptions.
#pragma once

#include <cstdio>
#include <string>

#include "platform/base/AudioStreamBasicDescription.h"

// The four characters of a code.
std::string CAFourCharacters(uint32_t code);

namespace CAStreamFormat {

// Whether the two can mean the same format: a field that is 0 in either matches anything, so an empty description
// matches all. Flags of linear PCM that make no difference are ignored.
bool Matches(const AudioStreamBasicDescription& a, const AudioStreamBasicDescription& b);

void Print(const AudioStreamBasicDescription& format, FILE* file, const char* indent, const char* label);

// ---- Offered: Corvina does not call these ----

// "Mixable 2 Channel 16 Bit Signed Integer", or abbreviated "Mixable 2 Ch SInt16".
std::string Describe(const AudioStreamBasicDescription& format, bool abbreviated);

}  // namespace CAStreamFormat
