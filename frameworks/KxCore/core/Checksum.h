#pragma once

#include <cstdint>
#include <span>

// The CRC-32 (that of zlib and PNG) continued over `length` more bytes; `previous` is 0 to start.
uint32_t JxCRC32(uint32_t previous, const void* data, int32_t length);

inline uint32_t checksumOf(std::span<const uint8_t> data) { return JxCRC32(0, data.data(), int32_t(data.size())); }
