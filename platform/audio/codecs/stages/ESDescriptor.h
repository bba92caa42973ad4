// The magic cookie of AAC: an ES descriptor of ISO/IEC 14496-1 around the decoder's AudioSpecificConfig.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace codecs {

// Returns an empty span if the bytes are not an ES descriptor with a configuration.
std::span<const uint8_t> audioSpecificConfigIn(std::span<const uint8_t> descriptor);

std::vector<uint8_t> makeESDescriptor(std::span<const uint8_t> config, uint32_t bitRate, uint32_t bufferSize);

}  // namespace codecs
