// The actions of the program that a screen control can trigger. ActionTable.cpp tells what they are called, show and
// do.
#pragma once

#include <cstdint>

// Concerts store these numbers.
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
    NumberOfActions,  // not an action: stays last
};

// These are real-time safe.

// Actions that are on or off, and so can be undone when a button is released.
bool isSwitch(WsAction action);
// Actions that each press runs, and whose button then stays lit until another one is pressed, such as Play and Stop.
bool isRadioButton(WsAction action);
// Actions that a musician needs at once, even while a menu is open or the mouse holds something.
bool isUrgent(WsAction action);
