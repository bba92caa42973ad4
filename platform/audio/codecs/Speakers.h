// The speakers that a channel layout names.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/base/AudioChannelLayout.h"

namespace audioformat {

// For each channel, the bit number of its speaker in a channel bitmap. Empty if the speakers are unknown.
using Speakers = std::vector<uint8_t>;

Speakers speakersOf(const AudioChannelLayout& layout);
Speakers speakersOfBitmap(uint64_t bitmap);
uint32_t bitmapOf(const Speakers& speakers);

// Returns nullopt if the tag is unknown or names speakers that a bitmap cannot express.
std::optional<uint32_t> bitmapForLayoutTag(uint32_t tag);

}  // namespace audioformat
