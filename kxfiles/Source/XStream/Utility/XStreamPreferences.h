// The user's settings for streams. One that is missing, or is no number, is stored with its default when it is read.
// Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>

namespace xstream::preferences {

enum Switches : uint32_t { kReadsMP3 = 4 };

uint32_t switches();
uint32_t readAhead();

// How many frames a file's data source reads at a time.
uint32_t feederRange();
// Ignores 0xFFFFFFFF.
void setFeederRange(uint32_t frames);

// Reads all settings, and applies the one for tracing.
void load();
// Whether each read of a file prints a line, as of the last load().
bool tracesReads();

}  // namespace xstream::preferences
