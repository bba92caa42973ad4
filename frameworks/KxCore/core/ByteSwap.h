// Swaps the byte order of whole records and sample buffers. For single numbers use platform/base/Bytes.h, which
// specifies the byte order explicitly. Thread-safe.
#pragma once

#include <cstdint>

// Copies `length` bytes and reverses the fields in `layout`: n reverses the next n bytes as one number, -n copies n
// bytes unchanged, 0 ends the list; the rest is copied unchanged. `destination` and `source` may be the same.
void SwapData(void* destination, const void* source, const int8_t* layout, int32_t length);

// ---- Offered: Corvina does not call these ----

// Swaps all fields of the layout in place.
void TabIntelSwap(void* record, const int8_t* layout);

void SwapLong(void* value);                        // one 32-bit number
void PSwapLongLong(void* values, int32_t count);   // 64-bit numbers

// Swaps the byte order of packed samples (8, 16, 24 or 32 bits) in place. 8-bit samples are converted between signed
// and unsigned, as WAVE files store them unsigned. `unused` is 0.
void ProcessSwapIntel(void* samples, int32_t count, int32_t unused, int32_t bitsPerSample);

// Converts transient data in place from file to native byte order (`toHost` 1) or back (0). The data are a header of
// 1024 bytes, then records of 36 bytes that start with a 64-bit position and a float.
void SwapTransientCallback(void* data, int32_t size, int8_t toHost);
