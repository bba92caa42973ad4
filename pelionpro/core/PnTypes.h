// Handles for projects and strips, used by all functions of the engine framework.
#pragma once

#include <cstdint>

// Handle of a project (strips and a song), valid from PnDocumentCreate to PnDocumentDelete. Calls with a null handle do
// nothing and return 0, false or an empty value.
class PnProject;
using PNDOCUMENT = PnProject*;

// The kinds of strips.
enum PnStripType : int32_t {
    kPnAudioStrip = 0,       // input from the device, a bus or an instrument's extra output
    kPnTunerStrip = 1,       // input of the tuner
    kPnInstStrip = 2,        // an instrument in slot 0, then effects
    kPnInputStrip = 3,       // a device input, with meters and plug-ins
    kPnOtherInputStrip = 4,  // same as kPnInputStrip
    kPnBusStrip = 5,
    kPnOutputStrip = 6,      // a stereo pair of the device's outputs
    kPnMasterStrip = 7,
    kPnAuxStrip = 8,         // like audio strips
    kPnExtInstStrip = 9      // like audio strips, plus MIDI to an external instrument
};
constexpr int32_t kPnNumStripTypes = 10;

// A strip's instance number: its type and its index within the type. It is saved with the project, so it stays the
// same.
constexpr int32_t PnInstance(int32_t type, int32_t index) { return type << 16 | index; }
constexpr int32_t PnTypeOfInstance(int32_t instance) { return instance >> 16; }
constexpr int32_t PnIndexOfInstance(int32_t instance) { return instance & 0xFFFF; }
