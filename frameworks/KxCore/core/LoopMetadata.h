// Metadata records of loop files: loop information ('basc'), search tags ('cate') and transients ('trns'). Big-endian
// in files, native byte order in memory. Thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tagging {

struct BasicTaggingChunk {
    uint32_t version = 0;  // 1 in a file
    uint32_t numberOfBeats = 0;
    int16_t rootNote = 0;  // MIDI note; 0: no key
    int16_t keyType = 3;   // 0 none, 1 minor, 2 major, 3 neither, 4 both
    int16_t signatureNumerator = 0;
    int16_t signatureDenominator = 0;
    int16_t loopType = 1;  // 1 loop, 2 one-shot
    uint8_t reserved[66] = {};
};
static_assert(sizeof(BasicTaggingChunk) == 84);

#pragma pack(push, 2)
struct CategoryChunk {
    uint32_t version = 0;
    char category[50] = {};
    char subcategory[50] = {};
    char genre[50] = {};
    uint8_t reserved[66] = {};
    uint16_t numDescriptors = 0;  // number of strings of 50 bytes each that follow the record
};
#pragma pack(pop)
static_assert(sizeof(CategoryChunk) == 222);

struct TransientEntry {
    uint16_t kind = 0;  // 1: a transient
    uint16_t reserved = 0;
    uint32_t position = 0;  // in frames
    uint8_t unused[16] = {};
};
static_assert(sizeof(TransientEntry) == 24);

struct TransientsChunk {
    uint16_t version = 0;
    int16_t sensitivity = 0;
    int16_t division = 0;
    uint16_t reserved = 0;
    uint32_t seconds = 0;  // modification time of the file when the transients were detected
    uint32_t nanoseconds = 0;
    uint8_t unused[56] = {};
    int32_t numEntries = 0;  // number of entries that follow the record
};
static_assert(sizeof(TransientsChunk) == 76 && offsetof(TransientsChunk, numEntries) == 72);

// Convert from file to native byte order.
void SwapCategoryChunkToHost(CategoryChunk* chunk);
void SwapBasicTaggingChunkToHost(BasicTaggingChunk* chunk);

// Converts the record and the entries after it, as far as they are within `size` bytes.
void SwapBasicTransientsChunkToHost(TransientsChunk* chunk, size_t size);

// ---- Offered: Corvina does not call these ----

// Convert from native to file byte order.
void SwapCategoryChunkToBig(CategoryChunk* chunk);
void SwapBasicTaggingChunkToBig(BasicTaggingChunk* chunk);
void SwapBasicTransientsChunkToBig(TransientsChunk* chunk, size_t size);

}  // namespace tagging
