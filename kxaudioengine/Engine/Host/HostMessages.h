// Messages from the engine to the user. The host provides the texts and shows the alerts. Results 1 and 2 are the
// buttons. The comments list a message's arguments and the meaning of its result.
#pragma once

#include <string>
#include <variant>

#include "kxaudioengine/Engine/EngineTypes.h"

enum EMsgID : Long {
    kMsgNewDevice = 0,   // its name; 1: use it
    kMsgDeviceLost = 1,  // its name; 2: take the first built-in one
    kMsgDeviceLostStopped = 2,
    kMsgFewerTracks = 4,  // the device's name, the number of tracks wanted
    kMsgDeviceReplaced = 5,
    kMsgPlugInHangs = 6,  // its name
    kMsgReWireDeviceOpen = 7,
    kMsgReWireDeviceOld = 8,
    kMsgReWireMixerOpen = 9,
    kMsgReWireDeviceFails = 10,   // its name
    kMsgFewerCacheBuffers = 11,   // the number wanted
    kMsgSampleMissing = 12,       // the file's name
    kMsgSampleNameTaken = 13,     // the file's name
    kMsgNoMemoryForZones = 14,    // the instrument file's name
    kMsgNoMemoryForSamples = 15,  // the instrument file's name
    kMsgInstrumentTooNew = 16,    // the file's name
    kMsgSampleFails = 17,         // the instrument's name, the files' names; 1: try again
    kMsgStoreDefaults = 18,       // 2: yes
    kMsgDeleteDefaults = 19,      // 2: yes
    kMsgInstrumentMissing = 20,   // its name
    kMsgNodeFirst = 22,           // 22 to 34: events on remote machines; some with details
    kMsgSoundFileFails = 35,      // the name and the folder of a plug-in's file
    kMsgLoopNotSaved = 36,
    kMsgFileFails = 40,  // the name of a file that cannot be read during playback
    kMsgDiskSlow = 41    // streaming from disk has dropouts
};

enum EAlmMsgID : Long {
    kAlmNames = 0,
    kAlmVolumes = 1,
    kAlmInputs = 2,
    kAlmDevices = 3,
    kAlmDeviceLost = 4,
    kAlmOverload = 5,
    kAlmNodes = 6,
    kAlmLatencyChanged = 7
};

enum EStartupMsgID : Long { kStartupDone = 0, kStartupNodes = 1 };

// An argument of a message: empty, a number or a string.
using MessageArgument = std::variant<std::monostate, Long, std::string>;
