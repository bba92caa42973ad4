// Channel formats of the mixer and of audio files. Files and settings store the enum values. All functions read
// constant tables, so they are real-time safe.
#pragma once

#include <array>
#include <cstdint>

enum TAudioBusFormat : int32_t {
    kBusUnknown = 0,
    kBusMono = 1,
    kBusStereo = 2,
    kBusQuad = 3,      // left, right, left surround, right surround
    kBusLCRS = 4,      // left, right, centre, centre surround
    kBus5_1 = 5,
    kBus6_1 = 6,       // 5.1 plus centre surround
    kBus7_1 = 7,       // 5.1 plus two side speakers
    kBus7_1Front = 8   // 5.1 plus left and right of centre
};
constexpr int kNumBusFormats = 9;

// A channel ID names a speaker. It is also the channel slot of a signal in the mixer.
enum ChannelID : int32_t {
    kChannelLeft = 0,  // also used for mono
    kChannelRight = 1,
    kChannelLeftSide = 2,
    kChannelRightSide = 3,
    kChannelLeftSurround = 4,
    kChannelRightSurround = 5,
    kChannelCentreSurround = 6,
    kChannelCentre = 7,
    kChannelLowFrequency = 8,
    kChannelLeftCentre = 9,
    kChannelRightCentre = 10,
    kChannelNone = 11
};
constexpr int kNumChannelIDs = 11;

// Bit mask of a format's channel IDs: bit n is ID n. 0 for kBusUnknown and invalid values.
uint32_t GetChannelIDBitMask(TAudioBusFormat format);

// Returns the first format, starting with `first`, that has exactly these channels; otherwise kBusUnknown.
TAudioBusFormat busFormatForMask(uint32_t channelIDBitMask, TAudioBusFormat first = kBusMono);

// 0 for kBusUnknown and invalid values.
int channelCount(TAudioBusFormat format);

// The default format for a number of channels; kBusUnknown for 3, 5 and more than 8.
TAudioBusFormat defaultBusFormat(int numChannels);

// The channel IDs of a format in the order used by plug-ins and the down-mixer, padded with 0 to eight entries.
const std::array<int32_t, 8>& channelOrder(TAudioBusFormat format);

// Angles of the speakers in the order of channelOrder(): degrees from the front, positive to the right. kNoAngle for
// the low-frequency channel and unused entries. Never null.
constexpr float kNoAngle = 1000.0F;
const float* AngleForChannelTab(TAudioBusFormat format);

// A short label for a channel ID, such as "Ls"; empty for any other number.
const char* GetChannelLabel(int32_t channelID);

// ---- Offered: Corvina does not call these ----

float AngleForChannel(TAudioBusFormat format, int32_t index);
