// Integer samples of sound files (1 to 4 or 8 bytes) as left-aligned native integers: three bytes become 0x12345600.
// Simple enough for the compiler to vectorise.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/base/Bytes.h"

namespace packed {

template <size_t Bytes>
using Word = std::conditional_t<Bytes == 1, uint8_t,
    std::conditional_t<Bytes == 2, uint16_t, std::conditional_t<Bytes == 8, uint64_t, uint32_t>>>;

template <ByteOrder Order, typename T>
constexpr T inOrder(T word)
{
    if constexpr (sizeof(T) == 1 || (Order == ByteOrder::Big) == (std::endian::native == std::endian::big))
        return word;
    else if constexpr (sizeof(T) == 2)
        return std::rotl(word, 8);
    else if constexpr (sizeof(T) == 4)
        return __builtin_bswap32(word);
    else
        return __builtin_bswap64(word);
}

// Three-byte samples are read and written as four bytes: the byte after them must be accessible, and is overwritten by
// a store.
template <size_t Bytes, ByteOrder Order>
Word<Bytes> load(const uint8_t* from)
{
    Word<Bytes> word;
    std::memcpy(&word, from, sizeof word);
    word = inOrder<Order>(word);
    if constexpr (Bytes == 3)
        word = Order == ByteOrder::Big ? word & ~0xFFU : word << 8;
    return word;
}

template <size_t Bytes, ByteOrder Order>
void store(uint8_t* to, Word<Bytes> word)
{
    if constexpr (Bytes == 3 && Order == ByteOrder::Little)
        word >>= 8;
    word = inOrder<Order>(word);
    std::memcpy(to, &word, sizeof word);
}

}  // namespace packed
