// The actions of the program that a screen control can trigger. Their numbers are stored in concerts.
#pragma once

#include <cstdint>

enum class WsAction : int32_t {
    PreviousPatch = 0,
    CurrentPatch = 1,
    NextPatch = 2,
    PreviousSet = 3,
    CurrentSet = 4,
    NextSet = 5,
    Concert = 6,  // shows its name
    Tuner = 7,
    MasterMute = 8,
    TapTempo = 9,
    MIDIDisplay = 10,  // shows the last message that has come in
    Panic = 11,
    TenPatchesOn = 12,
    TenPatchesBack = 13,
    CPULoad = 14,
    CurrentPatchNumber = 15,
    PlayStop = 16,
    ResetCompare = 17,
    CurrentProgramNumber = 18,
    MIDIBeatClock = 19,
    Script = 20,
    MasterTune = 21,
    Play = 22,
    Stop = 23,
    Continue = 24,
    BeatCount = 25,
    Metronome = 26,
    Record = 27,
    CurrentTime = 28,
};

// Actions that are on or off, and so can be undone when a button is released.
constexpr bool isSwitch(WsAction action)
{
    using enum WsAction;
    return action == Tuner || action == MasterMute || action == PlayStop || action == ResetCompare
        || action == Metronome || action == Record;
}

// Actions that a musician needs at once, even while a menu is open or the mouse holds something. None of them runs a
// script or opens a window, unless a recording fails.
constexpr bool isUrgent(WsAction action)
{
    using enum WsAction;
    return action == Panic || action == MasterMute || action == PlayStop || action == Play || action == Stop
        || action == Continue || action == Metronome || action == Tuner || action == MasterTune || action == Record;
}
