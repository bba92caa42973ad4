// Records that the engine and its host exchange.
#pragma once

#include <span>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/midi/Midi.h"

class CPlugIn;
class MDFile;
struct ElasticTimeMap;

// A region: a part of an audio file on the timeline. The host passes the first element of a linked list.
struct AREGION {
    AREGION* next = nullptr;
    Long start = 0;  // position on the timeline
    Long length = 0;
    MDFile* file = nullptr;  // from CDriver::NewFile
    Long fileOffset = 0;   // frame in the file at which the region starts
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
    Long length = 0;  // above 0: the note ends automatically at time + length - 1
    uint8_t status = 0;
    uint8_t data1 = 0;
    uint8_t data2 = 0;
    uint8_t data3 = 0;
    Long frame = 0;  // for events that are played immediately: offset in the device's period
    // For a note that starts after its key was already released, and for its scheduled note-off: if the key is pressed
    // again, the note ends early, and its note-off does not affect the new note.
    bool isLate = false;

    midi::Kind kind() const { return midi::kindOf(status); }
    // A note-on without velocity is a note-off.
    bool isNoteOn() const { return kind() == midi::NoteOn && data2 != 0; }
    bool isNoteOff() const { return kind() == midi::NoteOff || (kind() == midi::NoteOn && data2 == 0); }
    bool isController(uint8_t number) const { return kind() == midi::ControlChange && data1 == number; }
};

// The source of a stream's input.
struct StreamInputDescriptor {
    Long kind = 0;
    Long index = 0;             // with a plug-in: channel in its output bus
    CPlugIn* plugIn = nullptr;  // instrument whose extra output feeds an aux; null: the source is a stream
    Long bus = 0;               // the instrument's output bus
};

// Information about a file that the host provides because the file does not contain it.
struct UserFileInfo {
    float numEighths = 0;
    bool keepInMemory = false;
    int16_t rootKey = 0;
    std::span<const Long> markers;
};
