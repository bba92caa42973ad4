// The sets of channels that the mixer and audio files know. Files and settings store the numbers.
// Everything here is a constant table: every thread may ask.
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
    kBus6_1 = 6,       // 5.1 and a centre surround
    kBus7_1 = 7,       // 5.1 and two side speakers
    kBus7_1Front = 8   // 5.1 and two speakers beside the centre
};
constexpr int kNumBusFormats = 9;

// A channel ID names a speaker. It is also the channel slot of a signal in the mixer.
enum ChannelID : int32_t {
    kChannelLeft = 0,  // and the one channel of mono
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

// The channel IDs of a format as bits: bit n stands for ID n. 0 for kBusUnknown and numbers that are no format.
uint32_t GetChannelIDBitMask(TAudioBusFormat format);

// The first format, from `first` on, that has exactly these channels; kBusUnknown when none has.
TAudioBusFormat busFormatForMask(uint32_t channelIDBitMask, TAudioBusFormat first = kBusMono);

// 0 for kBusUnknown and numbers that are no format.
int channelCount(TAudioBusFormat format);

// The format that a number of channels means when nothing says more; kBusUnknown for 3, 5 and more than 8.
TAudioBusFormat defaultBusFormat(int numChannels);

// The channel IDs of a format in the order in which plug-ins and the down-mixer get them, then 0 up to eight.
const std::array<int32_t, 8>& channelOrder(TAudioBusFormat format);

// Where the speakers stand, in the order of channelOrder(): degrees from the front, to the right positive. kNoAngle for
// the low-frequency channel and entries past the last channel. Never null.
constexpr float kNoAngle = 1000.0F;
const float* AngleForChannelTab(TAudioBusFormat format);
float AngleForChannel(TAudioBusFormat format, int32_t index);

// A short label for a channel ID, such as "Ls"; empty for any other number.
const char* GetChannelLabel(int32_t channelID);
