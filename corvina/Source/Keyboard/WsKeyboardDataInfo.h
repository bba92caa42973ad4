// Dimensions and pictures of the piano in each of its three sizes. The widths of keys follow from their pictures.
// Heights are measured upwards from the bottom edge of the piano or of its window. Main thread only.
#pragma once

#include <QPoint>
#include <QSize>
#include <array>

#include "corvina/Source/UI/Cells/WsImageSets.h"

enum class WsKeyboardSize { Small, Medium, Large };

struct WsKeyboardDataInfo {
    static const WsKeyboardDataInfo& ofSize(WsKeyboardSize size);

    // The states under which the pictures are stored. Keys: a tile of whole octaves, the shorter last tile, and a
    // pressed key. Bevels: left, right, and the line between two tiles.
    static constexpr auto tile = JxState::Off, lastTile = JxState::OffPressed, pressedKey = JxState::OnPressed;
    static constexpr auto leftBevel = JxState::Off, rightBevel = JxState::OffPressed, divider = JxState::OffDisabled;
    WsImageSet ivoryID;
    WsImageSet ebonyID;
    WsImageSet bevelsID;
    bool hasOctaveDivider;
    int octaveImagesCount;

    // Black keys: the distance to the top edge; then for the groups of two and of three keys, the position in the
    // octave and the gap between keys.
    int ebonyKeyVerticalInset;
    int ebonyLoKeyHorizontalInset;
    int ebonyLoKeyHorizontalDistance;
    int ebonyHiKeyHorizontalInset;
    int ebonyHiKeyHorizontalDistance;

    int ivoryKeyBottomVerticalInset;
    int ivoryPressedKeyDrawInset;
    int ivoryKeyGap;            // difference in width between a white key and its pressed picture
    int keyVelocityStartInset;  // distance from the top edge at which a click has full velocity
    QPoint labelInset;

    // The position of the piano in its window.
    int viewYPos;
    int viewBevelYPos;
    int buttonY;
    int scrollViewHeight;
    int windowHeight;
    int windowMargin;  // difference in width between the window and its visible keys
    int leastOctaves;

    // Computed from the values above.
    int ivoryKeyWidth = 0;
    int ivoryKeyHeight = 0;
    int ebonyKeyWidth = 0;
    int ebonyKeyHeight = 0;
    int octaveWidth = 0;
    std::array<int, 12> keyPositionInOctave {};
    QSize viewSize {};
};
