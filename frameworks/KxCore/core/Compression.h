// Compresses and decompresses data in the zlib format. Thread-safe, but not real-time safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/base/LargestSizes.h"

std::vector<uint8_t> compressedData(std::span<const uint8_t> data);

// Returns the original bytes. Returns nullopt if the data are damaged, truncated or followed by other data, or would
// expand to more than `longest` bytes, so that untrusted data cannot fill the memory.
std::optional<std::vector<uint8_t>> decompressedData(std::span<const uint8_t> data, size_t longest = largest::archive);

// The number of original bytes, up to damaged data, or a number above `longest` if there are more than that.
size_t decompressedSize(std::span<const uint8_t> data, size_t longest);
