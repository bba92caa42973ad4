// Channel layouts in audio files: they specify speakers by a layout tag, a bitmap (as in the channel mask of WAVE
// files) or one label per channel.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

constexpr uint32_t kLayoutUseDescriptions = 0;
constexpr uint32_t kLayoutUseBitmap = 1 << 16;

// The tag and bitmap to write for a format.
uint32_t channelLayoutTag(TAudioBusFormat format);
uint32_t channelBitmap(TAudioBusFormat format);

// Returns the format of a layout tag, or kBusUnknown, and the IDs of its channels in file order; unused entries are
// kChannelNone.
TAudioBusFormat FindFormatForAudioChannelLayoutTag(uint32_t tag, int32_t channelIDs[8]);

// Converts one speaker, given as bit number (0 to 31) of the bitmap or as channel label. Returns kChannelNone if it has
// no ID.
int32_t channelIDForBitmapBit(int bit);
int32_t channelIDForLabel(uint32_t label);
