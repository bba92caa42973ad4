// The modes of a concert's main window. Menu items and tool bar segments use the numbers as tags.
#pragma once

enum class WsWindowMode : int {
    None = -1,      // there is no window yet
    Layout = 1,     // the screen controls are arranged
    Edit = 2,       // patches and mappings are edited
    Perform = 3,
    FullScreen = 4, // performing, with nothing but the stage on the screen
};

constexpr bool isPerforming(WsWindowMode mode)
{
    return mode == WsWindowMode::Perform || mode == WsWindowMode::FullScreen;
}
