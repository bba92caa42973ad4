/*
 * Holds the chosen dimensions of the three piano sizes and completes each set from the sizes of
 * its pictures. ofSize() sends the sets through measured() on its first call and afterwards
 * returns references to the finished entries, which stay valid until the program ends. The
 * pictures must therefore be available by the first call.
 */
#include "corvina/Source/Keyboard/WsKeyboardDataInfo.h"

#include "frameworks/KxCore/ui/DfOctavePickerView.h"

namespace {

WsKeyboardDataInfo measured(WsKeyboardDataInfo info)
{
    const auto ivory = imageInSet(info.ivoryID, WsKeyboardDataInfo::pressedKey).size();
    const auto ebony = imageInSet(info.ebonyID, WsKeyboardDataInfo::pressedKey).size();
    // The gap may be negative: with -1, the pressed pictures of neighbouring keys overlap by a
    // pixel. The limit of 1 keeps the width positive even for a picture of no width, where the sum
    // would be -1.
    const int white = info.ivoryKeyWidth = std::max(ivory.width() + info.ivoryKeyGap, 1);
    info.ivoryKeyHeight = ivory.height();
    info.ebonyKeyWidth = ebony.width();
    info.ebonyKeyHeight = ebony.height();
    info.octaveWidth = WhiteKeyRange::keysInOctave * white;

    // A step is one black key plus the gap after it. In the medium size, the first pair is at 16
    // and at 16 + key width + 17, and the group of three starts at 97.
    const int lo = info.ebonyLoKeyHorizontalInset, loStep = ebony.width() + info.ebonyLoKeyHorizontalDistance;
    const int hi = info.ebonyHiKeyHorizontalInset, hiStep = ebony.width() + info.ebonyHiKeyHorizontalDistance;
    // Indexed by the semitone above C. White keys lie at multiples of their width; E and F, at 4
    // and 5, follow each other without a black key.
    info.keyPositionInOctave = {0, lo, white, lo + loStep, 2 * white, 3 * white, hi, 4 * white, hi + hiStep, 5 * white,
        hi + 2 * hiStep, 6 * white};
    // There is no divider after the last key.
    info.viewSize = {WhiteKeyRange::keysOfPiano * white - (info.hasOctaveDivider ? 1 : 0), info.scrollViewHeight};
    return info;
}

}  // namespace

// The entries must stay in the order of WsKeyboardSize, whose value is the index. For a value
// outside the enumeration, at() throws.
const WsKeyboardDataInfo& WsKeyboardDataInfo::ofSize(WsKeyboardSize size)
{
    using enum WsImageSet;
    // clang-format off
    static const std::array infos {
        measured({
            .ivoryID = SmallIvory, .ebonyID = SmallEbony, .bevelsID = SmallBevels,
            .hasOctaveDivider = true, .octaveImagesCount = 3, .ebonyKeyVerticalInset = 2,
            .ebonyLoKeyHorizontalInset = 8, .ebonyLoKeyHorizontalDistance = 7,
            .ebonyHiKeyHorizontalInset = 46, .ebonyHiKeyHorizontalDistance = 7,
            .ivoryKeyBottomVerticalInset = 0, .ivoryPressedKeyDrawInset = -1, .ivoryKeyGap = -1,
            .keyVelocityStartInset = 25, .labelInset = {2, 0},
            .viewYPos = 1, .viewBevelYPos = 1, .buttonY = 15, .scrollViewHeight = 55,
            .windowHeight = 111, .windowMargin = 31, .leastOctaves = 5}),
        measured({
            .ivoryID = MediumIvory, .ebonyID = MediumEbony, .bevelsID = MediumBevels,
            .hasOctaveDivider = false, .octaveImagesCount = 11, .ebonyKeyVerticalInset = 3,
            .ebonyLoKeyHorizontalInset = 16, .ebonyLoKeyHorizontalDistance = 17,
            .ebonyHiKeyHorizontalInset = 97, .ebonyHiKeyHorizontalDistance = 14,
            .ivoryKeyBottomVerticalInset = 3, .ivoryPressedKeyDrawInset = 1, .ivoryKeyGap = 1,
            .keyVelocityStartInset = 55, .labelInset = {3, 4},
            .viewYPos = 1, .viewBevelYPos = 0, .buttonY = 55, .scrollViewHeight = 136,
            .windowHeight = 188, .windowMargin = 32, .leastOctaves = 3}),
        measured({
            .ivoryID = LargeIvory, .ebonyID = LargeEbony, .bevelsID = LargeBevels,
            .hasOctaveDivider = false, .octaveImagesCount = 11, .ebonyKeyVerticalInset = 3,
            .ebonyLoKeyHorizontalInset = 32, .ebonyLoKeyHorizontalDistance = 34,
            .ebonyHiKeyHorizontalInset = 194, .ebonyHiKeyHorizontalDistance = 28,
            .ivoryKeyBottomVerticalInset = 10, .ivoryPressedKeyDrawInset = 1, .ivoryKeyGap = 2,
            .keyVelocityStartInset = 110, .labelInset = {5, 12},
            .viewYPos = 1, .viewBevelYPos = 0, .buttonY = 120, .scrollViewHeight = 272,
            .windowHeight = 324, .windowMargin = 32, .leastOctaves = 2}),
    };
    // clang-format on
    return infos.at(size_t(size));
}
