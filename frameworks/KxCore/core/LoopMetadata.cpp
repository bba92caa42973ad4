/*
 * Converts the numbers of loop file records in place between big-endian and native order, leaving
 * text and reserved bytes alone. Each pair of public functions passes its conversion to one shared
 * field list, so both directions cover the same fields. The transients record holds the count of
 * its own entries, which is usable only in native order; its two directions therefore run their
 * steps in opposite order.
 */
#include "frameworks/KxCore/core/LoopMetadata.h"

#include <algorithm>

#include "platform/base/Bytes.h"

namespace tagging {

namespace {

template <Number T>
T toBig(T value)
{
    // Holds big-endian bytes in a native type, so it is only fit for storing: on a little-endian
    // machine a 16-bit 1 reads as 256.
    T big;
    bytes::storeBig(&big, value);
    return big;
}

template <Number T>
T toHost(T big)
{
    return bytes::loadBig<T>(&big);
}

// `convert` must accept each integer type, as the fields differ in width and their type selects
// the number of bytes to swap.
template <typename Convert>
void convertFields(CategoryChunk* chunk, Convert convert)
{
    chunk->version = convert(chunk->version);
    chunk->numDescriptors = convert(chunk->numDescriptors);
}

template <typename Convert>
void convertFields(BasicTaggingChunk* chunk, Convert convert)
{
    chunk->version = convert(chunk->version);
    chunk->numberOfBeats = convert(chunk->numberOfBeats);
    chunk->rootNote = convert(chunk->rootNote);
    chunk->keyType = convert(chunk->keyType);
    chunk->signatureNumerator = convert(chunk->signatureNumerator);
    chunk->signatureDenominator = convert(chunk->signatureDenominator);
    chunk->loopType = convert(chunk->loopType);
}

template <typename Convert>
void convertFixedPart(TransientsChunk* chunk, Convert convert)
{
    chunk->version = convert(chunk->version);
    chunk->sensitivity = convert(chunk->sensitivity);
    chunk->division = convert(chunk->division);
    chunk->seconds = convert(chunk->seconds);
    chunk->nanoseconds = convert(chunk->nanoseconds);
    chunk->numEntries = convert(chunk->numEntries);
}

// `count` is the record's count in native byte order.
template <typename Convert>
void convertEntries(TransientsChunk* chunk, int32_t count, size_t size, Convert convert)
{
    // Needs a size of at least the 76-byte record, or the subtraction wraps around. For 200 bytes
    // there is room for 5 entries of 24 bytes, so a count of 8 is cut to 5.
    const size_t room = (size - sizeof(TransientsChunk)) / sizeof(TransientEntry);
    auto* entry = reinterpret_cast<TransientEntry*>(chunk + 1);
    // A negative count becomes 0 before the cast, which would otherwise make it huge.
    for (auto left = std::min(size_t(std::max(0, count)), room); left > 0; --left, ++entry) {
        entry->kind = convert(entry->kind);
        entry->position = convert(entry->position);
    }
}

}  // namespace

void SwapCategoryChunkToBig(CategoryChunk* chunk)
{
    convertFields(chunk, [](auto value) { return toBig(value); });
}

void SwapCategoryChunkToHost(CategoryChunk* chunk)
{
    convertFields(chunk, [](auto value) { return toHost(value); });
}

void SwapBasicTaggingChunkToBig(BasicTaggingChunk* chunk)
{
    convertFields(chunk, [](auto value) { return toBig(value); });
}

void SwapBasicTaggingChunkToHost(BasicTaggingChunk* chunk)
{
    convertFields(chunk, [](auto value) { return toHost(value); });
}

void SwapBasicTransientsChunkToBig(TransientsChunk* chunk, size_t size)
{
    // A record that is too short stays entirely unconverted, and the caller is not told.
    if (size < sizeof(TransientsChunk))
        return;
    const auto convert = [](auto value) { return toBig(value); };
    // Entries go first, while numEntries is still native. Once swapped on a little-endian machine,
    // a count of 1 would read as 16777216.
    convertEntries(chunk, chunk->numEntries, size, convert);
    convertFixedPart(chunk, convert);
}

void SwapBasicTransientsChunkToHost(TransientsChunk* chunk, size_t size)
{
    if (size < sizeof(TransientsChunk))
        return;
    const auto convert = [](auto value) { return toHost(value); };
    // The fixed part goes first here, because it makes numEntries readable for the next step.
    convertFixedPart(chunk, convert);
    convertEntries(chunk, chunk->numEntries, size, convert);
}

}  // namespace tagging
