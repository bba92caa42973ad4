// Numbers and names that the whole engine shares.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

// Positions, lengths, levels, settings and selectors are 32-bit numbers on every machine: their wrap and their markers
// depend on it. Positions and lengths count frames.
using Long = int32_t;

// As an event's time: play it at once.
constexpr Long kAtOnce = INT32_MIN;

// A signal has up to eleven channels, each in the slot of its speaker. GetChannelIDBitMask tells the slots of a format.
constexpr int kNumChannelSlots = 11;

inline namespace kxaudioengine {

enum StreamKind : Long {
    kAudioStream = 0,   // a track: plays and records files
    kInputStream = 1,   // one input channel of the device
    kAuxStream = 2,     // processes what another stream, or an extra output of an instrument, gives it
    kInstStream = 3,    // an instrument
    kOutputStream = 4,  // one output channel of the device
    kBusStream = 5,
    kMasterStream = 6
};

}  // namespace kxaudioengine
constexpr int kNumStreamKinds = 7;

// The stages of a block. Levels 0 to 6 run ahead of the device, each on a thread of its own; level 7 runs in the
// device's own call, without delay.
enum eProcessLevel : Long {};
constexpr int kNumLevels = 8;
constexpr eProcessLevel kDeviceLevel { 7 };

enum TChannelMode : Long {
    kModeMono = 0,
    kModeStereo = 1,
    kModeLeft = 2,   // the left channel alone
    kModeRight = 3,  // the right channel alone
    kModeSurround = 4
};

inline namespace kxaudioengine {

enum ActivityState : Long {
    kAwake = 0,
    kAsleep = 1,        // skipped, or running out its tail while the tail countdown lasts
    kFallingAsleep = 2  // asleep from its next block on
};

enum FreezeState : Long {
    kLive = 0,
    kFrozen = 1,            // plays its freeze file, all plug-ins bypassed
    kFrozenInstrument = 2   // the same, but the plug-ins after the instrument work on
};

}  // namespace kxaudioengine

// Levels: 0x5A000000 is unity gain, and the gain grows with the square.
constexpr Long kUnityLevel = 0x5A000000;

// Results. 0 is success; what an operation does not support returns -1.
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
