// A few hundred bytes of JPEG 2000 can promise millions of small parts, for each of which the decoder takes memory
// before it sees that they are empty. Thread-safe.
#pragma once

#include <cstdint>
#include <span>

// Whether a picture has no more parts than a large photo. Also false for what no usual program writes, such as tiles
// that are coded each in its own way.
bool isCheapJPEG2000(std::span<const uint8_t> file);
