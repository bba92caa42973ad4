// Basic types and constants of the engine.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

// The engine's integer type for positions and lengths (in frames), levels, settings and selectors. Always 32 bits, as
// wrap-around and special values depend on it.
using Long = int32_t;

// Event time that means: play immediately.
constexpr Long kAtOnce = INT32_MIN;

// Signals have up to eleven channels, each in the slot of its speaker. GetChannelIDBitMask returns the slots of a
// format.
constexpr int kNumChannelSlots = 11;

inline namespace kxaudioengine {

enum StreamKind : Long {
    kAudioStream = 0,   // a track: plays and records files
    kInputStream = 1,   // one input channel of the device
    kAuxStream = 2,     // processes another stream or an extra output of an instrument
    kInstStream = 3,    // an instrument
    kOutputStream = 4,  // one output channel of the device
    kBusStream = 5,
    kMasterStream = 6
};

}  // namespace kxaudioengine
constexpr int kNumStreamKinds = 7;

// Processing levels. Levels 0 to 6 run ahead of the device, each on its own thread; level 7 runs in the device
// callback, without extra latency.
enum eProcessLevel : Long {};
constexpr int kNumLevels = 8;
constexpr eProcessLevel kDeviceLevel { 7 };

enum TChannelMode : Long {
    kModeMono = 0,
    kModeStereo = 1,
    kModeLeft = 2,   // left channel only
    kModeRight = 3,  // right channel only
    kModeSurround = 4
};

inline namespace kxaudioengine {

enum ActivityState : Long {
    kAwake = 0,
    kAsleep = 1,        // not processed, or finishing its tail while the tail countdown is running
    kFallingAsleep = 2  // falls asleep at its next block
};

enum FreezeState : Long {
    kLive = 0,
    kFrozen = 1,            // plays its freeze file, all plug-ins bypassed
    kFrozenInstrument = 2   // the same, but the effects after the instrument stay active
};

}  // namespace kxaudioengine

// Levels: 0x5A000000 is unity gain. The gain is proportional to the square of the level.
constexpr Long kUnityLevel = 0x5A000000;

// Result codes. 0: success; -1: not supported.
constexpr Long kNoErr = 0;
constexpr Long kUnsupported = -1;
constexpr Long kParamErr = -50;
constexpr Long kMemFullErr = -108;
constexpr Long kQueueFullErr = -41;
constexpr Long kCannotInsert = -12345;

// Errors that the engine's threads report through the ErrorRing.
namespace engineError {
constexpr Long kNoReadRecord = -10000;
constexpr Long kFilesNotReady = -10001;
constexpr Long kRecordBlockBusy = -10004;
constexpr Long kRecordPassBusy = -10005;
constexpr Long kBounceBlockBusy = -10006;
constexpr Long kBouncePassBusy = -10007;
constexpr Long kReadsUnfinished = -10008;
constexpr Long kReadPassBusy = -10009;
constexpr Long kBlockNotReady = -10010;
constexpr Long kPeriodLost = -10011;
constexpr Long kReentered = -10012;
constexpr Long kBadDeviceTime = -10015;
constexpr Long kNoOutputs = -10016;
constexpr Long kTrackWithoutInput = -10021;
constexpr Long kNoCacheBlock = -10022;
constexpr Long kElasticReadTooLong = -10025;
constexpr Long kPlugInOutOfMemory = -10108;
constexpr Long kDeviceReplaced = -10204;
constexpr Long kIgnoredA = -10900;
constexpr Long kIgnoredB = -10901;
}  // namespace engineError
