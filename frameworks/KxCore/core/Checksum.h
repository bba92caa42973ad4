#pragma once

#include <cstdint>
#include <span>

// Updates a CRC-32 (as in zlib and PNG) with `length` bytes; `previous` is 0 for the first call.
uint32_t JxCRC32(uint32_t previous, const void* data, int32_t length);

inline uint32_t checksumOf(std::span<const uint8_t> data) { return JxCRC32(0, data.data(), int32_t(data.size())); }
