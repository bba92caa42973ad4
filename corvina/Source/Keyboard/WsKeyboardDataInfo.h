// The measures and pictures of the piano in one of its three sizes. The widths of the keys come from their pictures.
// Heights count upwards from the bottom edge of the piano, or of its window. Main thread only.
#pragma once

#include <QPoint>
#include <QSize>
#include <array>

#include "corvina/Source/UI/Cells/WsImageSets.h"

enum class WsKeyboardSize { Small, Medium, Large };

struct WsKeyboardDataInfo {
    static const WsKeyboardDataInfo& ofSize(WsKeyboardSize size);

    // The pictures of a set: a tile of whole octaves, the shorter last tile, and a key that is pressed. Of the bevels'
    // set: the left one, the right one, and the line between two tiles.
    static constexpr auto tile = JxState::Off, lastTile = JxState::OffPressed, pressedKey = JxState::OnPressed;
    static constexpr auto leftBevel = JxState::Off, rightBevel = JxState::OffPressed, divider = JxState::OffDisabled;
    WsImageSet ivoryID;
    WsImageSet ebonyID;
    WsImageSet bevelsID;
    bool hasOctaveDivider;
    int octaveImagesCount;

    // The black keys: their gap to the top edge, and for the group of two and that of three, where in the octave it
    // begins and the gap between its keys.
    int ebonyKeyVerticalInset;
    int ebonyLoKeyHorizontalInset;
    int ebonyLoKeyHorizontalDistance;
    int ebonyHiKeyHorizontalInset;
    int ebonyHiKeyHorizontalDistance;

    int ivoryKeyBottomVerticalInset;
    int ivoryPressedKeyDrawInset;
    int ivoryKeyGap;            // how much wider a white key is than its pressed picture
    int keyVelocityStartInset;  // the depth below the top edge from which a click has full velocity
    QPoint labelInset;

    // The piano in its window.
    int viewYPos;
    int viewBevelYPos;
    int buttonY;
    int scrollViewHeight;
    int windowHeight;
    int windowMargin;  // how much wider the window is than the keys that it shows
    int leastOctaves;

    // Computed from the above.
    int ivoryKeyWidth = 0;
    int ivoryKeyHeight = 0;
    int ebonyKeyWidth = 0;
    int ebonyKeyHeight = 0;
    int octaveWidth = 0;
    std::array<int, 12> keyPositionInOctave {};
    QSize viewSize {};
};
