// The records that the engine and its host hand each other.
#pragma once

#include <span>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/midi/Midi.h"

class CPlugIn;
class MDFile;
struct ElasticTimeMap;

// A piece of an audio file on the time line. The host hands over the first element of a list.
struct AREGION {
    AREGION* next = nullptr;
    Long start = 0;  // on the time line
    Long length = 0;
    MDFile* file = nullptr;  // from CDriver::NewFile
    Long fileOffset = 0;   // the frame of the file at which the region begins
    float gain = 0;        // used when above 0
    uint8_t flags = 0;     // RegionFlags
    int8_t transpose = 0;
    int16_t key = 0;
    Long tempo = 0;  // in units of 0.0001
    const ElasticTimeMap* timeMap = nullptr;
};
enum RegionFlags : uint8_t {
    kRegionNotSliced = 1,  // do not cut at transients
    kRegionCrossfade = 2   // crossfade with the region before
};

// A MIDI event for an instrument.
struct MidiRegion {
    Long time = kAtOnce;
    Long length = 0;  // above 0: the note ends by itself, at time + length - 1
    uint8_t status = 0;
    uint8_t data1 = 0;
    uint8_t data2 = 0;
    uint8_t data3 = 0;
    Long frame = 0;  // of an event that is played at once: where it came in the device's period
    // Of a note that begins after its key went up, and of its end at a later time: it ends before that when the key is
    // pressed again, and its end leaves the new note alone.
    bool isLate = false;

    midi::Kind kind() const { return midi::kindOf(status); }
    // A note-on without velocity is a note-off.
    bool isNoteOn() const { return kind() == midi::NoteOn && data2 != 0; }
    bool isNoteOff() const { return kind() == midi::NoteOff || (kind() == midi::NoteOn && data2 == 0); }
    bool isController(uint8_t number) const { return kind() == midi::ControlChange && data1 == number; }
};

// Where a stream's input comes from.
struct StreamInputDescriptor {
    Long kind = 0;
    Long index = 0;             // with a plug-in: the channel of its output bus
    CPlugIn* plugIn = nullptr;  // an instrument whose extra output feeds an aux; null for a stream
    Long bus = 0;               // the instrument's output bus
};

// What the host knows about a file that the file itself does not tell.
struct UserFileInfo {
    float numEighths = 0;
    bool keepInMemory = false;
    int16_t rootKey = 0;
    std::span<const Long> markers;
};
