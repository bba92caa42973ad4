/*
 * Translates between the mixer's speaker IDs and the tags, bitmaps and labels of audio files. For
 * reading, a tag is looked up in kLayouts, whose channel list is returned and also reduced to a
 * mask, from which busFormatForMask() finds the format. For writing, kTags supplies the tag, or
 * kLayoutUseBitmap, in which case channelBitmap() describes the speakers. Bitmap bits and labels
 * share one table, so they cannot drift apart.
 */
#include "frameworks/KxCore/core/ChannelLayout.h"

#include <algorithm>

namespace {

constexpr int32_t L = kChannelLeft, R = kChannelRight, C = kChannelCentre, LFE = kChannelLowFrequency;
constexpr int32_t Ls = kChannelLeftSurround, Rs = kChannelRightSurround, Cs = kChannelCentreSurround;
constexpr int32_t Lss = kChannelLeftSide, Rss = kChannelRightSide, Lc = kChannelLeftCentre, Rc = kChannelRightCentre;

// The upper half of a tag is its number, the lower half the number of channels.
struct Layout {
    // Number and channel count together form the tag: 121 with 6 channels is 121 << 16 | 6, or
    // 0x790006.
    uint32_t number;
    uint32_t channels;
    // Only the first `channels` entries are valid. The rest are 0, which would read as the left
    // channel.
    int32_t channelIDs[8];
};

// Several rows hold the same speakers in a different order, so the format alone does not tell how
// a file is interleaved. Some sets match no format: tag number 113 has left, right and centre, and
// yields kBusUnknown although its channel IDs are filled in.
constexpr Layout kLayouts[] = {
    { 100, 1, { L } },
    { 101, 2, { L, R } },                           // stereo
    { 102, 2, { L, R } },                           // for headphones
    { 103, 2, { L, R } },                           // matrix stereo
    { 106, 2, { L, R } },                           // binaural
    { 108, 4, { L, R, Ls, Rs } },                   // quadraphonic
    { 109, 5, { L, R, Ls, Rs, C } },
    { 110, 6, { L, R, Ls, Rs, C, Cs } },
    { 113, 3, { L, R, C } },                        // MPEG 3.0 A and B
    { 114, 3, { C, L, R } },
    { 115, 4, { L, R, C, Cs } },                    // MPEG 4.0 A and B
    { 116, 4, { C, L, R, Cs } },
    { 117, 5, { L, R, C, Ls, Rs } },                // MPEG 5.0 A to D
    { 118, 5, { L, R, Ls, Rs, C } },
    { 119, 5, { L, C, R, Ls, Rs } },
    { 120, 5, { C, L, R, Ls, Rs } },
    { 121, 6, { L, R, C, LFE, Ls, Rs } },           // MPEG 5.1 A to D
    { 122, 6, { L, R, Ls, Rs, C, LFE } },
    { 123, 6, { L, C, R, Ls, Rs, LFE } },
    { 124, 6, { C, L, R, Ls, Rs, LFE } },
    { 125, 7, { L, R, C, LFE, Ls, Rs, Cs } },       // MPEG 6.1 A
    { 126, 8, { L, R, C, LFE, Ls, Rs, Lc, Rc } },   // MPEG 7.1 A to C; C has side speakers, then rear ones
    { 127, 8, { C, Lc, Rc, L, R, Ls, Rs, LFE } },
    { 128, 8, { L, R, C, LFE, Lss, Rss, Ls, Rs } },
    { 129, 8, { L, R, Ls, Rs, C, LFE, Lc, Rc } },
    { 131, 3, { L, R, Cs } },                       // ITU 2.1 and 2.2
    { 132, 4, { L, R, Ls, Rs } },
    { 133, 3, { L, R, LFE } },                      // DVD 4 to 6, 10, 11 and 18
    { 134, 4, { L, R, LFE, Cs } },
    { 135, 5, { L, R, LFE, Ls, Rs } },
    { 136, 4, { L, R, C, LFE } },
    { 137, 5, { L, R, C, LFE, Cs } },
    { 138, 5, { L, R, Ls, Rs, LFE } },
    { 139, 6, { L, R, Ls, Rs, C, Cs } },            // 6.0 and 7.0
    { 140, 7, { L, R, Lss, Rss, C, Ls, Rs } },
    { 141, 6, { C, L, R, Ls, Rs, Cs } },            // AAC 6.0, 6.1 and 7.0
    { 142, 7, { C, L, R, Ls, Rs, Cs, LFE } },
    { 143, 7, { C, L, R, Lss, Rss, Ls, Rs } },
};

// Indexed by the enum value; a missing entry would become 0, which is kLayoutUseDescriptions. A
// tag also fixes the channel order in the file: number 121 for 5.1 puts centre and low frequency
// before the surrounds, unlike channelOrder().
constexpr uint32_t kTags[kNumBusFormats] = {
    kLayoutUseBitmap, 100 << 16 | 1, 101 << 16 | 2, 108 << 16 | 4, 115 << 16 | 4, 121 << 16 | 6, 125 << 16 | 7,
    kLayoutUseBitmap, 126 << 16 | 8
};

// Speakers by bit of the bitmap. Labels are the bit's number + 1.
constexpr int32_t kBitmapIDs[] = { L, R, C, LFE, Ls, Rs, Lc, Rc, Cs, Lss, Rss };

}  // namespace

uint32_t channelLayoutTag(TAudioBusFormat format)
{
    return format >= 0 && format < kNumBusFormats ? kTags[format] : kLayoutUseBitmap;
}

uint32_t channelBitmap(TAudioBusFormat format)
{
    const uint32_t mask = GetChannelIDBitMask(format);
    uint32_t bitmap = 0;
    // Moves each speaker from its ID position to its bitmap position. For 5.1 the mask 0x1B3
    // becomes 0x3F, as its six speakers occupy the lowest six bits.
    for (size_t bit = 0; bit < std::size(kBitmapIDs); ++bit) {
        if (mask >> kBitmapIDs[bit] & 1)
            bitmap |= 1U << bit;
    }
    return bitmap;
}

TAudioBusFormat FindFormatForAudioChannelLayoutTag(uint32_t tag, int32_t channelIDs[8])
{
    // Cleared before the search, so that an unknown tag leaves no stale IDs with the caller.
    std::fill_n(channelIDs, 8, kChannelNone);
    // Compares the whole tag, so a known number with a wrong channel count is not found.
    const auto* found = std::find_if(std::begin(kLayouts), std::end(kLayouts),
                                     [tag](const Layout& layout) { return (layout.number << 16 | layout.channels) == tag; });
    if (found == std::end(kLayouts))
        return kBusUnknown;
    std::copy_n(found->channelIDs, found->channels, channelIDs);
    uint32_t mask = 0;
    for (uint32_t i = 0; i < found->channels; ++i)
        mask |= 1U << found->channelIDs[i];
    return busFormatForMask(mask);
}

int32_t channelIDForBitmapBit(int bit)
{
    return bit >= 0 && bit < static_cast<int>(std::size(kBitmapIDs)) ? kBitmapIDs[bit] : int32_t(kChannelNone);
}

int32_t channelIDForLabel(uint32_t label)
{
    // Labels start at 1, so label 3 is the centre, at index 2. Excluding 0 first matters, as the
    // unsigned subtraction would wrap around.
    return label >= 1 && label <= std::size(kBitmapIDs) ? kBitmapIDs[label - 1] : int32_t(kChannelNone);
}
