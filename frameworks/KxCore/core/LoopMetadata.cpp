#include "frameworks/KxCore/core/LoopMetadata.h"

#include <algorithm>

#include "platform/base/Bytes.h"

namespace tagging {

namespace {

template <Number T>
T toBig(T value)
{
    T big;
    bytes::storeBig(&big, value);
    return big;
}

template <Number T>
T toHost(T big)
{
    return bytes::loadBig<T>(&big);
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

// `count` is the record's count in the machine's order.
template <typename Convert>
void convertEntries(TransientsChunk* chunk, int32_t count, size_t size, Convert convert)
{
    const size_t room = (size - sizeof(TransientsChunk)) / sizeof(TransientEntry);
    auto* entry = reinterpret_cast<TransientEntry*>(chunk + 1);
    for (auto left = std::min(size_t(std::max(0, count)), room); left > 0; --left, ++entry) {
        entry->kind = convert(entry->kind);
        entry->position = convert(entry->position);
    }
}

}  // namespace

void SwapCategoryChunkToBig(CategoryChunk* chunk)
{
    chunk->version = toBig(chunk->version);
    chunk->numDescriptors = toBig(chunk->numDescriptors);
}

void SwapBasicTaggingChunkToBig(BasicTaggingChunk* chunk)
{
    chunk->version = toBig(chunk->version);
    chunk->numberOfBeats = toBig(chunk->numberOfBeats);
    chunk->rootNote = toBig(chunk->rootNote);
    chunk->keyType = toBig(chunk->keyType);
    chunk->signatureNumerator = toBig(chunk->signatureNumerator);
    chunk->signatureDenominator = toBig(chunk->signatureDenominator);
    chunk->loopType = toBig(chunk->loopType);
}

void SwapBasicTransientsChunkToBig(TransientsChunk* chunk, size_t size)
{
    if (size < sizeof(TransientsChunk))
        return;
    const auto convert = [](auto value) { return toBig(value); };
    convertEntries(chunk, chunk->numEntries, size, convert);
    convertFixedPart(chunk, convert);
}

void SwapBasicTransientsChunkToHost(TransientsChunk* chunk, size_t size)
{
    if (size < sizeof(TransientsChunk))
        return;
    const auto convert = [](auto value) { return toHost(value); };
    convertFixedPart(chunk, convert);
    convertEntries(chunk, chunk->numEntries, size, convert);
}

}  // namespace tagging
