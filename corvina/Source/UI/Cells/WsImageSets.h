// The pictures of the program's small buttons and of its keyboards, in sets of one picture for each state of a button.
// The piano uses the states as slots of its own. Main thread only.
#pragma once

#include "frameworks/KxCore/ui/JxResourceProvider.h"

enum class WsImageSet {
    None = kImage_None,
    SmallIvory,
    SmallEbony,
    OctaveDown,
    OctaveUp,
    SmallBevels,
    LargeIvory,
    LargeEbony,
    LargeBevels,
    MediumIvory,
    MediumEbony,
    MediumBevels,
    ComputerKeyboard,
    EbonyKeycaps,
    KeycapLabels,
    PressedEbonyKeycap,
    PressedIvoryKeycap,
    PurpleKeycap,
    BlueKeycap,
    GreenKeycap,
    YellowKeycap,
    OrangeKeycap,
    PianoSegment,
    ComputerKeyboardSegment,
    SegmentDivider,
};

// Empty if the set has no picture for the state.
Picture imageInSet(WsImageSet set, JxState state = JxState::Off);
