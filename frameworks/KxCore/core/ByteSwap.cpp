/*
 * Reverses the bytes of numbers in raw memory, guided by a layout list, a fixed size or a sample
 * width. TabIntelSwap() measures its layout and runs SwapData() in place. These swaps ignore the
 * byte order of the machine, so a second pass restores the data; only SwapTransientCallback()
 * converts to or from an explicit big-endian order, through the two templates.
 */
#include "frameworks/KxCore/core/ByteSwap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/base/Bytes.h"

namespace {

template <Number T>
void toHostOrder(uint8_t* field)
{
    const T value = bytes::loadBig<T>(field);
    // Copies bytewise because a field may be unaligned: the second transient record starts at byte
    // 1060, which is not a multiple of 8.
    std::memcpy(field, &value, sizeof(T));
}

template <Number T>
void toBigEndian(uint8_t* field)
{
    T value;
    std::memcpy(&value, field, sizeof(T));
    bytes::storeBig(field, value);
}

}  // namespace

void SwapData(void* destination, const void* source, const int8_t* layout, int32_t length)
{
    if (length <= 0)
        return;
    // Everything is copied first, so bytes that the layout does not cover arrive unchanged.
    // memmove also allows both buffers to be the same.
    std::memmove(destination, source, size_t(length));
    auto* field = static_cast<uint8_t*>(destination);
    for (auto left = length; *layout != 0; ++layout) {
        const int32_t size = std::abs(int32_t(*layout));
        // A field that does not fit ends the work. With length 6 and layout 4, 4, the first four
        // bytes are reversed and the last two stay as copied.
        if (size > left)
            return;
        if (*layout > 0)
            std::reverse(field, field + size);
        field += size;
        left -= size;
    }
}

void TabIntelSwap(void* record, const int8_t* layout)
{
    int32_t length = 0;
    for (const auto* entry = layout; *entry != 0; ++entry)
        length += std::abs(int32_t(*entry));
    SwapData(record, record, layout, length);
}

void SwapLong(void* value)
{
    auto* first = static_cast<uint8_t*>(value);
    std::reverse(first, first + 4);
}

void PSwapLongLong(void* values, int32_t count)
{
    auto* first = static_cast<uint8_t*>(values);
    for (int32_t i = 0; i < count; ++i, first += 8)
        std::reverse(first, first + 8);
}

void ProcessSwapIntel(void* samples, int32_t count, int32_t, int32_t bitsPerSample)
{
    auto* sample = static_cast<uint8_t*>(samples);
    // Rounds up to whole bytes, so 12 bits count as 2 bytes and 20 bits as 3. Other widths than 1
    // to 4 bytes leave the samples alone.
    switch ((bitsPerSample + 7) / 8) {
    case 1:
        for (int32_t i = 0; i < count; ++i)
            sample[i] ^= 0x80;
        break;
    case 2:
        for (int32_t i = 0; i < count; ++i, sample += 2)
            std::swap(sample[0], sample[1]);
        break;
    case 3:
        for (int32_t i = 0; i < count; ++i, sample += 3)
            std::swap(sample[0], sample[2]);
        break;
    case 4:
        for (int32_t i = 0; i < count; ++i, sample += 4)
            std::reverse(sample, sample + 4);
        break;
    default: break;
    }
}

void SwapTransientCallback(void* data, int32_t size, int8_t toHost)
{
    constexpr int32_t kHead = 1024, kRecord = 36;
    // Takes only whole records: for a size of 1100 it converts those at 1024 and 1060 and leaves
    // the last 4 bytes. Below 1060 bytes nothing happens.
    for (int32_t at = kHead; at <= size - kRecord; at += kRecord) {
        auto* position = static_cast<uint8_t*>(data) + at;
        auto* value = position + sizeof(int64_t);
        if (toHost) {
            toHostOrder<int64_t>(position);
            toHostOrder<float>(value);
        } else {
            toBigEndian<int64_t>(position);
            toBigEndian<float>(value);
        }
    }
}
