/*
 * Answers questions about speaker formats from one constant table whose rows are indexed by the
 * enum value. Format lookups go through find(), which sends out-of-range values to the empty row
 * 0, so the callers of these functions may pass a format value read from a file. Two functions
 * work backwards, from a channel mask or a channel count to a format.
 */
#include "frameworks/KxCore/core/AudioBusFormat.h"

namespace {

struct BusFormat {
    int channels;
    std::array<int32_t, 8> order;
    std::array<float, 8> angles;
};

constexpr float kNone = kNoAngle;

// Rows must stay in the order of the enum. Order and angles run in parallel: in row 4 the IDs 0,
// 1, 7, 6 stand at -30, 30, 0 and 180 degrees.
constexpr std::array<BusFormat, kNumBusFormats> kFormats { {
    { 0, {}, { kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone } },
    { 1, { 0 }, { 0, kNone, kNone, kNone, kNone, kNone, kNone, kNone } },
    { 2, { 0, 1 }, { -30, 30, kNone, kNone, kNone, kNone, kNone, kNone } },
    { 4, { 0, 1, 4, 5 }, { -45, 45, -135, 135, kNone, kNone, kNone, kNone } },
    { 4, { 0, 1, 7, 6 }, { -30, 30, 0, 180, kNone, kNone, kNone, kNone } },
    { 6, { 0, 1, 4, 5, 7, 8 }, { -30, 30, -110, 110, 0, kNone, kNone, kNone } },
    { 7, { 0, 1, 4, 5, 7, 6, 8 }, { -30, 30, -110, 110, 0, 180, kNone, kNone } },
    { 8, { 0, 1, 4, 5, 2, 3, 7, 8 }, { -30, 30, -150, 150, -90, 90, 0, kNone } },
    { 8, { 0, 1, 4, 5, 9, 10, 7, 8 }, { -30, 30, -110, 110, -15, 15, 0, kNone } },
} };

const BusFormat& find(TAudioBusFormat format)
{
    return kFormats[format > 0 && format < kNumBusFormats ? format : 0];
}

}  // namespace

uint32_t GetChannelIDBitMask(TAudioBusFormat format)
{
    const auto& found = find(format);
    uint32_t mask = 0;
    // Stops at the channel count because padding entries are 0, which is also the ID of the left
    // channel. For 5.1 the IDs 0, 1, 4, 5, 7 and 8 give 0x1B3.
    for (int i = 0; i < found.channels; ++i)
        mask |= 1U << found.order[i];
    return mask;
}

TAudioBusFormat busFormatForMask(uint32_t channelIDBitMask, TAudioBusFormat first)
{
    for (int format = first; format < kNumBusFormats; ++format) {
        if (GetChannelIDBitMask(static_cast<TAudioBusFormat>(format)) == channelIDBitMask)
            return static_cast<TAudioBusFormat>(format);
    }
    return kBusUnknown;
}

int channelCount(TAudioBusFormat format) { return find(format).channels; }

TAudioBusFormat defaultBusFormat(int numChannels)
{
    // Four and eight channels each fit two formats, so the count alone cannot tell them apart: 4
    // yields quad rather than LCRS, and 8 the variant with speakers left and right of centre.
    switch (numChannels) {
    case 1: return kBusMono;
    case 2: return kBusStereo;
    case 4: return kBusQuad;
    case 6: return kBus5_1;
    case 7: return kBus6_1;
    case 8: return kBus7_1Front;
    default: return kBusUnknown;
    }
}

const std::array<int32_t, 8>& channelOrder(TAudioBusFormat format) { return find(format).order; }

const float* AngleForChannelTab(TAudioBusFormat format) { return find(format).angles.data(); }

float AngleForChannel(TAudioBusFormat format, int32_t index)
{
    // The limit is the table width, not the channel count; unused entries within it hold kNoAngle
    // as well.
    return index >= 0 && index < 8 ? find(format).angles[index] : kNoAngle;
}

const char* GetChannelLabel(int32_t channelID)
{
    constexpr const char* kLabels[kNumChannelIDs]
        = { "L", "R", "Lss", "Rss", "Ls", "Rs", "Cs", "C", "LFE", "Lc", "Rc" };
    return channelID >= 0 && channelID < kNumChannelIDs ? kLabels[channelID] : "";
}
