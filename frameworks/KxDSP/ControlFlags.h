// Flags of a plug-in's controls, for all layers from the plug-in to the stage.
#pragma once

#include <cstdint>

namespace ControlFlag {

enum : int32_t {
    Stepped = 0x1,  // a switch or a menu
    Hidden = 0x4,
    ReadOnly = 0x10,
    Unavailable = 0x20,     // in this variant of the plug-in
    NotAutomatable = 0x40,  // has side effects, or a value that means something else next time: set on the main thread
    FastUpdate = 0x80,      // changes by itself, and should be displayed at once
    Momentary = 0x100,
    Centred = 0x4000,    // drawn from the middle of its range
    NotSaved = 0x40000,  // controls what is played, such as a song, and leaves the concert unchanged
    OfSong = 0x80000,    // such as the singer's key: a new sound leaves it as it is where a screen control sets it
};

}  // namespace ControlFlag
