// How audio files name the speakers of their channels: as a layout tag, as a bitmap of speakers (which is also the channel
// mask of WAVE files), or as one label for each channel.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

constexpr uint32_t kLayoutUseDescriptions = 0;
constexpr uint32_t kLayoutUseBitmap = 1 << 16;

// The tag and the bitmap that the system writes for a format.
uint32_t channelLayoutTag(TAudioBusFormat format);
uint32_t channelBitmap(TAudioBusFormat format);

// The format that a layout tag means, kBusUnknown when none fits, and the ID of each of its channels in file order; the
// entries past its channels are kChannelNone.
TAudioBusFormat FindFormatForAudioChannelLayoutTag(uint32_t tag, int32_t channelIDs[8]);

// One speaker: a bit number (0 to 31) of the bitmap, or a channel label. kChannelNone for speakers that have no ID.
int32_t channelIDForBitmapBit(int bit);
int32_t channelIDForLabel(uint32_t label);
