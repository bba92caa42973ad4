/*
 * Translates the three forms of a channel layout (a tag, a bitmap or a list of descriptions) into
 * speaker numbers in channel order, and such lists back into bitmaps. speakersOf chooses the form
 * by the layout's tag. An empty list is the sign of failure throughout, and bitmapForLayoutTag
 * turns it into nullopt. A bitmap holds no order, so a list that passes through one comes back in
 * ascending order.
 */
#include "platform/audio/codecs/Speakers.h"

#include <bit>

namespace audioformat {

namespace {

// Left, right, centre, low frequencies, surround, beside the centre, centre surround, and the second surround pair.
enum Speaker : uint8_t { L, R, C, LFE, Ls, Rs, Lc, Rc, Cs, Ls2, Rs2 };
// More than the enumerators above: bitmaps and descriptions may use any of the 18 numbers, named
// here or not.
constexpr uint8_t kNumSpeakers = 18;

Speakers speakersOfTag(uint32_t tag)
{
    // Only the upper half of the tag selects the list; the lower 16 bits are ignored.
    switch (tag >> 16) {
    case 100: return {C};
    case 101:
    case 102:
    case 103:
    case 105:
    case 106: return {L, R};
    case 108:
    case 132: return {L, R, Ls, Rs};
    case 109:
    case 118: return {L, R, Ls, Rs, C};
    case 110:
    case 139: return {L, R, Ls, Rs, C, Cs};
    case 111: return {L, R, Ls, Rs, C, Cs, Ls2, Rs2};
    case 113: return {L, R, C};
    // Differs from 113 only in the channel order, so both have the bitmap 1 | 2 | 4 = 7.
    case 114: return {C, L, R};
    case 115: return {L, R, C, Cs};
    case 116: return {C, L, R, Cs};
    case 117: return {L, R, C, Ls, Rs};
    case 119: return {L, C, R, Ls, Rs};
    case 120: return {C, L, R, Ls, Rs};
    case 121: return {L, R, C, LFE, Ls, Rs};
    case 122: return {L, R, Ls, Rs, C, LFE};
    case 123: return {L, C, R, Ls, Rs, LFE};
    case 124: return {C, L, R, Ls, Rs, LFE};
    case 125: return {L, R, C, LFE, Ls, Rs, Cs};
    case 126: return {L, R, C, LFE, Ls, Rs, Lc, Rc};
    case 127: return {C, Lc, Rc, L, R, Ls, Rs, LFE};
    case 128: return {L, R, C, LFE, Ls, Rs, Ls2, Rs2};
    case 129: return {L, R, Ls, Rs, C, LFE, Lc, Rc};
    case 131: return {L, R, Cs};
    case 133: return {L, R, LFE};
    case 134: return {L, R, LFE, Cs};
    case 135: return {L, R, LFE, Ls, Rs};
    case 136: return {L, R, C, LFE};
    case 137: return {L, R, C, LFE, Cs};
    case 138: return {L, R, Ls, Rs, LFE};
    case 140: return {L, R, Ls, Rs, C, Ls2, Rs2};
    case 141: return {C, L, R, Ls, Rs, Cs};
    case 142: return {C, L, R, Ls, Rs, Cs, LFE};
    case 143: return {C, L, R, Ls, Rs, Ls2, Rs2};
    case 144: return {C, L, R, Ls, Rs, Ls2, Rs2, Cs};
    default: return {};
    }
}

Speakers speakersOfDescriptions(std::span<const AudioChannelDescription> descriptions)
{
    Speakers speakers;
    for (const auto& description : descriptions) {
        // Labels count from 1 and bits from 0. One unknown label voids the whole list, because
        // leaving it out would move the later channels.
        if (description.label < 1 || description.label > kNumSpeakers)
            return {};
        speakers.push_back(uint8_t(description.label - 1));
    }
    // Repeated speakers share a bit: labels 1 and 1 give one bit for two entries, and the list is
    // refused.
    const bool areDistinct = size_t(std::popcount(bitmapOf(speakers))) == speakers.size();
    return areDistinct ? speakers : Speakers();
}

}  // namespace

Speakers speakersOf(const AudioChannelLayout& layout)
{
    if (layout.tag == kLayoutUsesDescriptions)
        return speakersOfDescriptions(layout.descriptions());
    return layout.tag == kLayoutUsesBitmap ? speakersOfBitmap(layout.bitmap) : speakersOfTag(layout.tag);
}

Speakers speakersOfBitmap(uint64_t bitmap)
{
    // Refused as a whole, since dropping the high bits would leave fewer speakers than channels.
    if (bitmap >> kNumSpeakers != 0)
        return {};
    Speakers speakers;
    for (uint8_t bit = 0; bit < kNumSpeakers; ++bit)
        if (bitmap >> bit & 1)
            speakers.push_back(bit);
    return speakers;
}

uint32_t bitmapOf(const Speakers& speakers)
{
    uint32_t bitmap = 0;
    // Each number must be below 32 for the shift, which the functions above ensure by staying
    // below kNumSpeakers.
    for (const uint8_t speaker : speakers)
        bitmap |= 1U << speaker;
    return bitmap;
}

std::optional<uint32_t> bitmapForLayoutTag(uint32_t tag)
{
    const auto speakers = speakersOfTag(tag);
    return speakers.empty() ? std::nullopt : std::optional(bitmapOf(speakers));
}

}  // namespace audioformat
