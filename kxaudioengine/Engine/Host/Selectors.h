// Numbers of values that have no function of their own in CDriver. "set" marks values that can also be set. Unlisted
// selectors read as 0 and cannot be set.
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
    kDrvNumPlugIns = 12,   // number of prototypes, see CDriver::GetProtoPlug
    kDrvFlag = 18,
    kDrvStereoStreams = 27,  // set: streams can be stereo. Set it before creating streams
    kDrvNumInstruments = 28,
    kDrvLookAhead = 32,      // frames
    kDrvOutputLatency = 33,  // in frames, including the device's block
    kDrvInputLatency = 34,
    kDrvDeviceBlock = 35,
    kDrvBlockWanted = 36,
    kDrvDeviceRate = 37,
    kDrvOfflineBounce = 39,
    kDrvWatchRecordLevel = 40,  // set
    kDrvRecordLevel = 41,       // not 0: the signal that was last recorded is not silent
    kDrvPlugInDelay = 42,       // delay of live streams by plug-ins, in frames
    kDrvNumNodes = 43,
    kDrvInputIsMicrophone = 44,
    kDrvSurroundFormat = 45,  // set: formats 3 to 8
    kDrvInputIsMono = 46,
    kDrvPosition = 47,            // the engine's position, see wrapped(); only advances while playing
    kDrvNumStarts = 48,           // how often the engine has restarted and lost all notes and controllers
    kDrvInterruptLoops = 49,      // set: ends what goes round in feedback loops, also through the device
    kDrvOutputDevice = 1001,      // AudioDeviceId of the output device; 0: none
    kDrvInputDevice = 1002,       // AudioDeviceId of the input device; 0: none
    kDrvDeviceOutputs = 1003,     // channels of the output device. kDrvNumOutputs are those that the engine has
    kDrvDeviceInputs = 1004,      // the same for inputs; a mono device counts as 2
    kDrvResetControllers = 12345  // set: schedules a controller reset for all playing instruments
};

// Selectors for which DrvGetInfo always returns 1. The engine does not use them.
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
    kStreamHostValue = 262,   // set; for outputs, not 0: the master fader is ignored
    kStreamFreeze = 263,      // set: FreezeState
    kStreamMonitor = 264,     // set; tracks
    kStreamNodeStatus = 265,  // set: 0 or 1
    kStreamInputGain = 266,   // set: 0 to 10000; for device inputs with hardware gain, see:
    kStreamHasInputGain = 267,
    kStreamTimeOffset = 268,      // set; tracks and instruments: how many frames earlier they play
    kStreamLive = 269,            // set: 1: keep an instrument active for live playing; 0: stop it when it is silent
    kStreamReset = 270,           // set: clears all buffered sound
    kStreamSleep = 271,           // set: -1 wakes; otherwise falls asleep after a tail in milliseconds. See Activity
    kStreamInputGainRange = 272,  // in units of 0.5 dB
    kStreamLowLatencyOffset = 273,
    kStreamTakesTuning = 274,      // set
    kStreamElasticMode = 275,      // set; tracks: how regions with a time map play, see ElasticMode
    kStreamRunningPosition = 277,  // for an output that is being bounced: frames written so far
    kStreamIsLimited = 278         // whether it is in a feedback loop that was too loud in the last tenth of a second
};

// Time-stretching modes. All preserve the pitch, except kElasticNone. They are optimised for different material, see
// eElasticAudioType.
enum ElasticMode : Long {
    kElasticSlices = 0,  // only for files with beat markers
    kElasticChords = 2,
    kElasticRhythm = 4,
    kElasticTunedVoice = 5,
    kElasticVoice = 6,
    kElasticDrums = 8,
    kElasticSolo = 9,
    kElasticOwn = 11,  // the engine's own algorithm, see ElasticPlayer
    kElasticNone = 12  // no stretching; the initial mode, which cannot be set
};
