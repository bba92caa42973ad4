/*
 * Converts between packed samples and 32-bit floats. The two lookup functions at the end turn a
 * sample size and byte order into a pointer to one instantiation of toFloat or fromFloat. Those
 * split the count with forEachBlock, copy each block into a local buffer, let unpack or pack
 * convert it there, and copy the result out. Sizes without an instantiation get a fallback with
 * the same signature.
 */
#include "frameworks/KxCore/core/SampleConverters.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/base/PackedSamples.h"
#include "platform/base/UsableSample.h"

// Samples are converted in blocks of constant length through small buffers, so that the compiler can vectorise the
// loops. Each block is read completely before it is written, so conversion also works in place: from the end if samples
// become larger, from the start if they become smaller.
namespace {

constexpr int kBlock = 128;
constexpr int kSlack = 4;  // 3-byte samples are read and written as overlapping groups of 4

using Raw = uint8_t[kBlock * 4 + kSlack];
using Floats = float[kBlock];

constexpr ByteOrder orderOf(bool littleEndian) { return littleEndian ? ByteOrder::Little : ByteOrder::Big; }

// Single bytes are unsigned if LittleEndian.
template <int Bytes, bool LittleEndian>
constexpr uint32_t kSignBit = Bytes == 1 && LittleEndian ? 1U << 31 : 0;

// Bytes is 1 to 4, or -4 for floats.
template <int Bytes, bool LittleEndian>
void unpack(const Raw& raw, Floats& floats)
{
    constexpr float kScale = 1.0F / 2147483648.0F;
    constexpr size_t kWidth = Bytes < 0 ? -Bytes : Bytes;
    constexpr int kShift = 32 - 8 * int(sizeof(packed::Word<kWidth>));
    int32_t wide[kBlock];  // each sample in the upper bits
    for (int i = 0; i < kBlock; ++i) {
        const uint32_t word = packed::load<kWidth, orderOf(LittleEndian)>(raw + size_t(i) * kWidth);
        // The shift brings the sign to bit 31, so one scale of 2^-31 fits all integer sizes:
        // 16-bit 0x4000 becomes 0x40000000 and then 0.5. Flipping the top bit of unsigned bytes
        // moves their midpoint to zero: 0x80 gives 0 and 0x00 gives -1.
        wide[i] = static_cast<int32_t>(word << kShift ^ kSignBit<Bytes, LittleEndian>);
    }
    for (int i = 0; i < kBlock; ++i)
        floats[i] = Bytes == -4 ? usableSample(std::bit_cast<float>(wide[i])) : static_cast<float>(wide[i]) * kScale;
}

template <int Bytes, bool LittleEndian>
void pack(const Floats& floats, Raw& raw)
{
    constexpr float kScale = Bytes == 1 ? 128.0F : Bytes == 2 ? 32768.0F : Bytes == 3 ? 8388608.0F : 2147483648.0F;
    // 1.0 has no integer of its own: with 16 bits it scales to 32768 and is clamped to 32767,
    // while -1.0 keeps -32768. With 4 bytes, kScale - 1 would round back to 2^31 as a float and
    // overflow int32_t.
    constexpr float kHighest = Bytes == 4 ? 2147483520.0F : kScale - 1;  // largest float below 2^31
    constexpr float kHalf = Bytes == 4 ? 0.0F : 0.5F;                    // no rounding: floats are less precise
    uint32_t whole[kBlock];
    for (int i = 0; i < kBlock; ++i) {
        // Must come before the clamping: a NaN would pass through both min and max, and its
        // conversion to an integer is undefined.
        const float value = usableSample(floats[i]);
        if constexpr (Bytes == -4) {
            whole[i] = std::bit_cast<uint32_t>(value);
        } else {
            const float scaled = std::min(std::max(value * kScale, -kScale), kHighest);
            // The cast truncates towards zero, so half a step away from zero is added first: 100.6
            // becomes 101.1 and then 101. The clamped limits survive this, as 32767.5 is cut to
            // 32767.
            whole[i] = static_cast<uint32_t>(static_cast<int32_t>(scaled + std::copysign(kHalf, scaled)));
        }
    }
    constexpr size_t kWidth = Bytes < 0 ? -Bytes : Bytes;
    using Word = packed::Word<kWidth>;
    constexpr uint32_t kSign = kSignBit<Bytes, LittleEndian> >> 24;
    for (int i = 0; i < kBlock; ++i) {
        // A 3-byte sample moves to the upper bits, which drops the copies of its sign. For
        // unsigned bytes the flip adds the offset: 0.5 gives 64 and is stored as 192.
        const auto word = static_cast<Word>(Bytes == 3 ? whole[i] << 8 : whole[i] ^ kSign);
        packed::store<kWidth, orderOf(LittleEndian)>(raw + size_t(i) * kWidth, word);
    }
}

// Calls convert(first, length) for each block of `count` items.
template <typename Convert>
void forEachBlock(int64_t count, int64_t blockLength, bool fromBack, Convert convert)
{
    // Rounds up to include a shorter last block: 300 items in blocks of 128 give 427 / 128 = 3
    // blocks, of 128, 128 and 44. A zero or negative count gives none.
    const int64_t blocks = (count + blockLength - 1) / blockLength;
    for (int64_t i = 0; i < blocks; ++i) {
        const int64_t first = (fromBack ? blocks - 1 - i : i) * blockLength;
        convert(first, std::min(blockLength, count - first));
    }
}

template <int Bytes, bool LittleEndian>
void toFloat(float* to, const void* from, int64_t count, float* second)
{
    constexpr int64_t kWidth = Bytes < 0 ? -Bytes : Bytes;
    const auto* source = static_cast<const uint8_t*>(from);
    // unpack converts a whole block even if fewer samples were copied in, so the rest needs a
    // defined value. Its results are not copied out.
    Raw raw = {};
    Floats floats;
    if (!second) {
        // Narrow samples grow to 4 bytes each. Going forwards in place, the first 512 bytes of
        // floats would overwrite the second block of 2-byte samples before it was read.
        forEachBlock(count, kBlock, kWidth < 4, [&](int64_t first, int64_t length) {
            std::memcpy(raw, source + first * kWidth, length * kWidth);
            unpack<Bytes, LittleEndian>(raw, floats);
            std::memcpy(to + first, floats, length * sizeof(float));
        });
        return;
    }
    // A pair takes 2 * kWidth bytes in the source but 4 in `to`, so only single bytes grow here.
    // `second` must not overlap samples that are still unread.
    forEachBlock(count, kBlock / 2, kWidth < 2, [&](int64_t first, int64_t length) {
        std::memcpy(raw, source + first * 2 * kWidth, length * 2 * kWidth);
        unpack<Bytes, LittleEndian>(raw, floats);
        for (int64_t i = 0; i < length; ++i) {
            to[first + i] = floats[2 * i];
            second[first + i] = floats[2 * i + 1];
        }
    });
}

template <int Bytes, bool LittleEndian>
void fromFloat(void* to, const float* from, int64_t count, const float* second)
{
    constexpr int64_t kWidth = Bytes < 0 ? -Bytes : Bytes;
    auto* destination = static_cast<uint8_t*>(to);
    Raw raw;
    Floats floats = {};
    if (!second) {
        forEachBlock(count, kBlock, false, [&](int64_t first, int64_t length) {
            std::memcpy(floats, from + first, length * sizeof(float));
            pack<Bytes, LittleEndian>(floats, raw);
            std::memcpy(destination + first * kWidth, raw, length * kWidth);
        });
        return;
    }
    // The reverse case: 4 bytes of `from` become a pair of 2 * kWidth bytes, which is larger for
    // 3- and 4-byte samples only.
    forEachBlock(count, kBlock / 2, kWidth > 2, [&](int64_t first, int64_t length) {
        for (int64_t i = 0; i < length; ++i) {
            floats[2 * i] = from[first + i];
            floats[2 * i + 1] = second[first + i];
        }
        pack<Bytes, LittleEndian>(floats, raw);
        std::memcpy(destination + first * 2 * kWidth, raw, length * 2 * kWidth);
    });
}

void toSilence(float* to, const void*, int64_t count, float* second)
{
    std::fill_n(to, std::max<int64_t>(0, count), 0.0F);
    if (second)
        std::fill_n(second, std::max<int64_t>(0, count), 0.0F);
}

void toNothing(void*, const float*, int64_t, const float*) {}

}  // namespace

NToFloatConverter GetConvertNToFloat(int bytesPerSample, bool littleEndian)
{
    // The format is resolved here once, so the conversion loops need not test it for each sample.
    switch (bytesPerSample) {
    case 1: return littleEndian ? toFloat<1, true> : toFloat<1, false>;
    case 2: return littleEndian ? toFloat<2, true> : toFloat<2, false>;
    case 3: return littleEndian ? toFloat<3, true> : toFloat<3, false>;
    case 4: return littleEndian ? toFloat<4, true> : toFloat<4, false>;
    case -4: return littleEndian ? toFloat<-4, true> : toFloat<-4, false>;
    default: return toSilence;
    }
}

FloatToNConverter GetConvertFloatToN(int bytesPerSample, bool littleEndian)
{
    switch (bytesPerSample) {
    case 1: return littleEndian ? fromFloat<1, true> : fromFloat<1, false>;
    case 2: return littleEndian ? fromFloat<2, true> : fromFloat<2, false>;
    case 3: return littleEndian ? fromFloat<3, true> : fromFloat<3, false>;
    case 4: return littleEndian ? fromFloat<4, true> : fromFloat<4, false>;
    case -4: return littleEndian ? fromFloat<-4, true> : fromFloat<-4, false>;
    default: return toNothing;
    }
}
