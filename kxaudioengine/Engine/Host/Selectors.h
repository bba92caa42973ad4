// What the host asks and sets by number, where CDriver has no operation of its own. Selectors that are not listed
// answer 0, or refuse to be set.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

// CDriver::DrvGetInfo and DrvSetInfo.
enum DriverSelector : short {
    kDrvNumTracks = 1,
    kDrvNumInputs = 2,
    kDrvNumOutputs = 3,
    kDrvNumBuses = 4,
    kDrvNumAuxes = 5,
    kDrvNumSends = 8,
    kDrvMonoStreams = 10,  // the opposite of kDrvStereoStreams
    kDrvNumPlugIns = 12,   // prototypes, see CDriver::GetProtoPlug
    kDrvFlag = 18,
    kDrvStereoStreams = 27,  // set: one stream carries a stereo signal. To be set before streams are built
    kDrvNumInstruments = 28,
    kDrvLookAhead = 32,      // frames
    kDrvOutputLatency = 33,  // frames, with the device's block
    kDrvInputLatency = 34,
    kDrvDeviceBlock = 35,
    kDrvBlockWanted = 36,
    kDrvDeviceRate = 37,
    kDrvOfflineBounce = 39,
    kDrvWatchRecordLevel = 40,  // set
    kDrvRecordLevel = 41,       // not 0: what was written last is no silence
    kDrvPlugInDelay = 42,       // frames from a live stream to the device, because of plug-ins
    kDrvNumNodes = 43,
    kDrvInputIsMicrophone = 44,
    kDrvSurroundFormat = 45,  // set: formats 3 to 8
    kDrvInputIsMono = 46,
    kDrvPosition = 47,            // where the engine is, see wrapped(); it stands still when nothing plays
    kDrvNumStarts = 48,           // how often it has begun anew, and forgotten all notes and controllers
    kDrvOutputDevice = 1001,      // AudioDeviceId of the device that plays,
    kDrvInputDevice = 1002,       // and of the one that hears; 0 for none
    kDrvResetControllers = 12345  // set: soon resets the controllers of all playing instruments
};

// The selectors to which DrvGetInfo always gives the same result. The engine itself attaches no meaning to them.
constexpr short kDrvAlwaysTrue[] = { 6, 7, 9, 11, 16, 17, 19, 21, 25, 26, 30, 31, 38 };
constexpr short kDrvAlways15 = 13;
constexpr short kDrvAlways12 = 14;

// CDriver::StreamGetInfo and StreamSetInfo.
enum StreamSelector : short {
    kStreamIsReWireDevice = 257,
    kStreamInstrumentId = 258,
    kStreamIsReWirePair = 259,
    kStreamNodeDelay = 260,
    kStreamHasNodePlugIns = 261,
    kStreamHostValue = 262,     // set; for outputs: the master's fader does not count
    kStreamFreeze = 263,        // set: FreezeState
    kStreamMonitor = 264,       // set; tracks
    kStreamNodeStatus = 265,    // set: 0 or 1
    kStreamInputGain = 266,     // set: from 0 to 10000; inputs whose device has a gain of its own:
    kStreamHasInputGain = 267,
    kStreamTimeOffset = 268,    // set; tracks and instruments: frames by which they play earlier
    kStreamLive = 269,          // set: 1 keeps an instrument playing live, 0 lets it end when it is silent
    kStreamReset = 270,         // set: forgets all sound
    kStreamSleep = 271,         // set: -1 wakes; else a tail in milliseconds. See Activity
    kStreamInputGainRange = 272,  // in half decibels
    kStreamLowLatencyOffset = 273,
    kStreamTakesTuning = 274,   // set
    kStreamElasticMode = 275,   // set; tracks: how regions with a time map play, see ElasticMode
    kStreamRunningPosition = 277  // of an output that is bounced: the frames written so far
};

// The pitch stays in all of them but the last; they differ in what they keep clear, see eElasticAudioType.
enum ElasticMode : Long {
    kElasticSlices = 0,  // only files that know their beats
    kElasticChords = 2,
    kElasticRhythm = 4,
    kElasticTunedVoice = 5,
    kElasticVoice = 6,
    kElasticDrums = 8,
    kElasticSolo = 9,
    kElasticOwn = 11,  // in the engine's own way, see ElasticPlayer
    kElasticNone = 12  // as they lie in their files. Streams begin with it, and nobody can set it
};
