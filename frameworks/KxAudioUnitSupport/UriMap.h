// The global table of URIDs: numbers that stand for URIs in plug-ins, their windows and this program. Thread-safe.
#pragma once

#include <cstdint>

namespace uris {

// Returns the URID of a URI; 0 if the table is full. Real-time safe for URIs that are already in the table.
uint32_t map(const char* uri);
// Returns null if the number is unknown.
const char* unmap(uint32_t number);

}  // namespace uris
