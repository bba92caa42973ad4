// The transients of an audio file: its own markers, or those that a program has stored with it. Thread-safe, but not
// real-time safe.
#pragma once

#include <cstdint>
#include <vector>

// The record that callers of other libraries keep. Its size and the places of its fields are fixed.
#pragma pack(push, 4)
struct TransientRecord {
    int64_t position = 0;  // in frames
    float value = 1;       // 1 for the file's own markers, otherwise as stored
    int32_t unused = 0;
    float one = 1;
    int32_t unusedToo[4] = {};
};
#pragma pack(pop)
static_assert(sizeof(TransientRecord) == 36);

using CTransients = std::vector<TransientRecord>;

// Replaces the list by the transients of the file at the POSIX path. True when there are any.
bool LoadTransientsFromFilePath(CTransients* transients, const char* path);
