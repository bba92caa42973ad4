// Records and samples turned between big- and little-endian form as a whole. Single numbers are read and written with
// platform/base/Bytes.h, which names the order instead. Every thread may call these.
#pragma once

#include <cstdint>

// Copies `length` bytes and reverses the fields that `layout` lists: n reverses the next n bytes as one number, -n passes n
// bytes unchanged, 0 ends the list, and the rest stays as it is. The two places may be the same.
void SwapData(void* destination, const void* source, const int8_t* layout, int32_t length);

// The same in place, over all fields of the layout.
void TabIntelSwap(void* record, const int8_t* layout);

void SwapLong(void* value);                        // one 32-bit number
void PSwapLongLong(void* values, int32_t count);   // 64-bit numbers

// Turns packed samples in place from big-endian into little-endian form, or back: 8, 16, 24 or 32 bits wide. Single bytes
// change between signed and unsigned, as WAVE files have them. `unused` is 0.
void ProcessSwapIntel(void* samples, int32_t count, int32_t unused, int32_t bitsPerSample);

// Turns stored transient data in place from the file's order to the machine's (`toHost` 1) or back (0): after a head of
// 1024 bytes, records of 36 bytes that begin with a 64-bit position and a float.
void SwapTransientCallback(void* data, int32_t size, int8_t toHost);
