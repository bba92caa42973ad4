// The numbers by which plug-ins, their windows and this program call URIs: one table for the whole program.
// Thread-safe.
#pragma once

#include <cstdint>

namespace uris {

// The number of a known URI is found without a lock, also on real-time threads. 0 when the table is full.
uint32_t map(const char* uri);
// Null for an unknown number.
const char* unmap(uint32_t number);

}  // namespace uris
