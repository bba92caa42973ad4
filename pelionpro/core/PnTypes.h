// What names a concert's project and its strips in every call of the engine framework.
#pragma once

#include <cstdint>

// A project: strips and a song. From PnDocumentCreate to PnDocumentDelete. Calls with a null handle do nothing, and
// answer 0, false or nothing.
class PnProject;
using PNDOCUMENT = PnProject*;

// The kinds of strips.
enum PnStripType : int32_t {
    kPnAudioStrip = 0,       // plays what comes in from the device, a bus or an instrument's extra output
    kPnTunerStrip = 1,       // hears for the tuner
    kPnInstStrip = 2,        // an instrument in slot 0, then effects
    kPnInputStrip = 3,       // an input of the device: its meters and its plug-ins
    kPnOtherInputStrip = 4,  // the same
    kPnBusStrip = 5,
    kPnOutputStrip = 6,      // a stereo pair of the device's outputs
    kPnMasterStrip = 7,
    kPnAuxStrip = 8,         // as audio strips
    kPnExtInstStrip = 9      // as audio strips, with MIDI to an outside instrument
};
constexpr int32_t kPnNumStripTypes = 10;

// A strip's instance number says what it is, and is the same whenever the project is opened.
constexpr int32_t PnInstance(int32_t type, int32_t index) { return type << 16 | index; }
constexpr int32_t PnTypeOfInstance(int32_t instance) { return instance >> 16; }
constexpr int32_t PnIndexOfInstance(int32_t instance) { return instance & 0xFFFF; }
