// The speakers that a channel layout names.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/base/AudioChannelLayout.h"

namespace audioformat {

// For each channel the number of its speaker's bit in a channel bitmap. Empty when the speakers are not known.
using Speakers = std::vector<uint8_t>;

Speakers speakersOf(const AudioChannelLayout& layout);
Speakers speakersOfBitmap(uint64_t bitmap);
uint32_t bitmapOf(const Speakers& speakers);

// Nothing for a tag that is unknown or names speakers that a bitmap does not have.
std::optional<uint32_t> bitmapForLayoutTag(uint32_t tag);

}  // namespace audioformat
