// What the mouse has grabbed on a selected screen control. On a tilted shelf the control's top is its nearer edge.
#pragma once

enum class WsSelectionHandle : int {
    None = 0,
    JustCreated = 1,  // the body of a control that is being dragged onto the stage
    TopLeft = 3,
    TopRight = 4,
    BottomLeft = 5,
    BottomRight = 6,
    Top = 7,
    Bottom = 8,
    MidLeft = 9,
    MidRight = 10,
    MidPoint = 11,  // the edge of a label
};

// WsPGLSelectionBox, and the two in WsPMixerSelectionBox.h.
enum class WsSelectionBoxClass { Plain, Mixer2DGrid, Mixer3DShelf };
