// PipeWire's library unmaps the buffers of a connection as soon as the connection has ended, on a thread of its own.
// Its real-time thread may be reading them just then, which would end the program: a microphone that comes loose is
// enough. Nothing in the order of a client's calls prevents that, so the memory has to stay mapped a little longer.
#pragma once

#include <cstdint>

constexpr uint64_t unmappingDelay = 3'000'000;  // in microseconds; longer than any cycle

// From now on, the library with this file name delays all that it unmaps. Returns false if no such library is loaded or
// it unmaps nothing by itself. Call it once for each library.
bool delayUnmapping(const char* library);
