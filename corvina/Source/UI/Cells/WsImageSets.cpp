/*
 * Finds a picture in two steps: a table gives the resource name for a set and a state, and
 * PelionImageFromName turns that name into a Picture. The set picks the row and the state the
 * column, so the table has to follow the order of both enums. Rows with fewer than six names are
 * filled up with null pointers, which stand for states without a picture.
 */
#include "corvina/Source/UI/Cells/WsImageSets.h"

#include <iterator>

#include "resources/KxResources/KxResources.h"

namespace {

// In the order of WsImageSet, and in each row in that of JxState.
constexpr const char* imageSets[][6] {
    {"Ivory_keys", "Ivory_keys_sm-half", nullptr, nullptr, "Ivory_pressed"},
    {"Ebony_keys", "Ebony_keys_sm-half", nullptr, nullptr, "Ebony_pressed"},
    {"Keyboard_LeftN", nullptr, nullptr, nullptr, "Keyboard_LeftH"},
    {"Keyboard_RightN", nullptr, nullptr, nullptr, "Keyboard_RightH"},
    {"Left_bevel", "Right_bevel", "Ivory_repeat"},
    {"keybd-lg-ivory", "keybd-lg-ivory-half", nullptr, nullptr, "keybd-lg-ivory-pressed"},
    {"keybd-lg-ebony", "keybd-lg-ebony-half", nullptr, nullptr, "keybd-lg-ebony-pressed"},
    {"keybd-lg-leftbevel", "keybd-lg-rightbevel"},
    {"keybd-md-ivory", "keybd-md-ivory-half", nullptr, nullptr, "keybd-md-ivory-pressed"},
    {"keybd-md-ebony", "keybd-md-ebony-half", nullptr, nullptr, "keybd-md-ebony-pressed"},
    {"keybd-md-leftbevel", "keybd-md-rightbevel"},
    {"sampler_keyboard", nullptr, "sampler_keyboard_disabled"},
    {"keycap-ebony-N", nullptr, nullptr, "keycap-ebony-N"},
    {"keycaps-labels", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-ebony-P", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-ivory-pressed", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-purple-P", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-blue-P", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-green-P", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-yellow-P", nullptr, nullptr, "keycap-ebony-N"},
    {"keycap-orange-P", nullptr, nullptr, "keycap-ebony-N"},
    {"KeyboardSwitch_Piano_0N", "KeyboardSwitch_Piano_0H", "KeyboardSwitch_Piano_0N", "KeyboardSwitch_Piano_1N",
        "KeyboardSwitch_Piano_1H", "KeyboardSwitch_Piano_1N"},
    {"KeyboardSwitch_KS_0N", "KeyboardSwitch_KS_0H", "KeyboardSwitch_KS_0N", "KeyboardSwitch_KS_1N",
        "KeyboardSwitch_KS_1H", "KeyboardSwitch_KS_1N"},
    {"KeyboardSwitch_Divider_0N", "KeyboardSwitch_Divider_0H", "KeyboardSwitch_Divider_0N", "KeyboardSwitch_Divider_1N",
        "KeyboardSwitch_Divider_1H", "KeyboardSwitch_Divider_1N"},
};
// There are 24 rows, so this holds only if SegmentDivider is 23, which makes SmallIvory 0 and None
// -1. A set that is added without its row stops the build, but two swapped rows go unnoticed.
static_assert(std::size(imageSets) == size_t(WsImageSet::SegmentDivider) + 1);

}  // namespace

Picture imageInSet(WsImageSet set, JxState state)
{
    // As a size_t, None becomes the largest number, so one comparison rejects it as well as sets
    // past the end. The state is not checked and must be from 0 to 5.
    const char* name = size_t(set) < std::size(imageSets) ? imageSets[size_t(set)][size_t(state)] : nullptr;
    return name ? PelionImageFromName(name) : Picture();
}
