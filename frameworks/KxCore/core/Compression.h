// Compressed data, in zlib's own format, which other tools read too. Thread-safe, but not real-time safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

std::vector<uint8_t> compressedData(std::span<const uint8_t> data);

// The bytes that compressedData() was given. Nothing when the data is damaged, cut off or followed by something else,
// or when it would expand to more than `longest` bytes: a few kilobytes from elsewhere could otherwise fill the memory.
std::optional<std::vector<uint8_t>> decompressedData(std::span<const uint8_t> data, size_t longest = 256 << 20);
