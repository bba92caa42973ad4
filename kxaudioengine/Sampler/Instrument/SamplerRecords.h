// The records that a sampler instrument consists of. Their memory layout is that of instrument files, except that
// numbers in files are big-endian; the swap tables below convert them. The program does not use members named `kept`,
// but preserves them.
#pragma once

#include <array>
#include <cstdint>

#include "platform/base/Bytes.h"

inline namespace kxaudioengine {

// Type of an object. Used as index of its list and in files.
enum SamplerType : int32_t {
    kSamplerInst = 0,
    kSamplerZone = 1,
    kSamplerGroup = 2,
    kSamplerFile = 3,
    kSamplerDefaults = 4,
    kSamplerVSLData = 5
};

}  // namespace kxaudioengine
constexpr int kNumSamplerLists = 5;  // for types 1 to 5
constexpr int32_t kAllSamplerTypes = -1;

inline namespace kxaudioengine {

enum SamplerFlags : uint32_t {
    kObjectPlugInMark = 0x1,        // for plug-ins
    kObjectModified = 0x4,          // for instruments: has unsaved changes
    kObjectDeleted = 0x8,           // hidden, until CSamplerInst::CheckDeletedObjects destroys it
    kFileMoved = 0x20,              // a sample that was found at another place since the instrument was saved
    kInstFilesSorted = 0x40,
    kFilePathIsPOSIX = 0x20000,     // otherwise path components are separated by ":"
    kObjectEmbeddedAudio = 0x01000000,  // the samples are embedded in the instrument file; never written
    kInstSoftExpression = 0x02000000,
    kObjectMark = 0x80000000
};

// Header of every object.
struct SamplerObject {
    uint8_t kept0 = 0;
    int8_t version = 1;
    uint8_t kept2 = 0;
    uint8_t type = 0;       // SamplerType
    int32_t size = 0;       // size of the record that follows
    int32_t id = 0;         // zones and groups: sequence number
    uint32_t flags = 0;     // SamplerFlags
    uint32_t signature = bytes::fourCC("SOBT");
    std::array<char, 64> name {};  // UTF-8 or Mac Roman, see SamplerText.h
};

struct SamplerInst {
    int32_t kept0 = 0;
    std::array<int32_t, kNumSamplerLists> counts {};  // number of objects of each type, from type 1 on
    std::array<int32_t, 4> kept24 {};
};

enum ZoneFlags : uint8_t {
    kZoneOneShot = 1,        // plays to its end, even if the key is released
    kZonePitchOff = 2,       // all keys play the root pitch
    kZoneReverse = 4,
    kZoneVelocityOn = 8,     // the velocity range is used
    kZoneOwnOutput = 0x40    // uses the zone's output instead of the group's
};

enum LoopFlags : uint8_t {
    kLoopOn = 1,
    kLoopEqualPower = 2,
    kLoopTuneFlag = 4,       // preserved, but not used for playback
    kLoopFromFile = 0x80     // use the sample file's own loop when it is next loaded
};

// A range of keys and velocities that plays a part of one sample. Positions are frames.
struct SamplerZone {
    uint8_t flags = 0;             // ZoneFlags
    int8_t rootKey = 60;
    int8_t fineTune = 0;           // cents
    int8_t pan = 0;                // -100 to 100
    int8_t volume = 0;             // dB
    int8_t volumeKeyScale = 0;     // dB at the lowest key, falling to 0 at the highest
    int8_t keyLow = 0;
    int8_t keyHigh = 127;
    uint8_t kept8 = 0;
    int8_t velocityLow = 0;
    int8_t velocityHigh = 127;
    uint8_t kept11 = 0;
    int32_t sampleStart = 0;
    int32_t sampleEnd = 0;
    int32_t loopStart = 0;
    int32_t loopEnd = 0;
    int32_t loopCrossfade = 0;     // ms
    int8_t loopTune = 0;           // cents
    uint8_t loopFlags = 0;         // LoopFlags
    std::array<uint8_t, 2> kept34 {};
    std::array<int32_t, 3> kept36 {};
    std::array<uint8_t, 4> kept48 {};
    std::array<int32_t, 5> kept52 {};
    std::array<uint8_t, 8> kept72 {};
    int8_t coarseTune = 0;         // semitones
    uint8_t kept81 = 0;
    uint8_t output = 0;            // see samplerOutputName
    uint8_t kept83 = 0;
    int32_t kept84 = 1200000;
    int32_t groupIndex = -1;       // in files: list indices, -1: none. In memory CSamplerZone has pointers
    int32_t fileIndex = -1;
    int32_t kept96 = 0;
    std::array<uint8_t, 4> kept100 {};
    int32_t endFade = 0;           // fade-out at the end of zones without a loop, in frames
};

enum GroupFlags : uint8_t { kGroupNew = 1, kGroupReleaseDecay = 0x40 };

enum GroupTrigger : uint8_t { kTriggerKeyDown = 0, kTriggerKeyRelease = 1, kTriggerNever = 2 };

// Condition under which a group's zones play.
enum SelectBy : uint8_t {
    kSelectNothing = 0,
    kSelectByValue = 1,       // the last key switch
    kSelectByChain = 2,       // round robin of the linked groups
    kSelectByController = 3,
    kSelectByRange = 4,       // the pitch bend
    kSelectByChannel = 5
};

// Settings shared by several zones. Envelope 1 controls the filter, envelope 2 the amplitude; their values are offsets
// to the sampler's own envelopes, times in ms and sustain levels in percent.
struct SamplerGroup {
    int8_t volume = 0;             // dB
    int8_t pan = 0;
    int8_t voices = 0;             // maximum number of voices; 0: the sampler's
    uint8_t flags = kGroupNew;     // GroupFlags
    uint8_t kept4 = 0;
    int8_t velocityLow = 0;
    int8_t velocityHigh = 127;
    uint8_t kept7 = 0;
    int8_t kept8 = -1;
    std::array<uint8_t, 3> kept9 {};
    int32_t kept12 = 0;
    int32_t releaseDecayTime = 0;  // ms
    std::array<int32_t, 3> kept20 {};
    std::array<uint8_t, 9> kept32 {};
    int8_t cutoff = 0;
    uint8_t kept42 = 0;
    int8_t resonance = 0;
    std::array<int32_t, 3> kept44 {};
    int32_t attack2 = 0;
    int32_t decay2 = 0;
    int32_t sustain2 = 0;
    int32_t release2 = 0;
    uint8_t kept72 = 0;
    uint8_t trigger = kTriggerKeyDown;  // GroupTrigger
    uint8_t output = 0;            // see samplerOutputName
    int8_t selectValue = 0;
    int32_t kept76 = 0;
    int32_t linkedIndex = -1;      // in files: index of the next group of a chain
    uint8_t selectBy1 = 0;         // SelectBy; 0 ends the list of conditions
    int8_t selectController = 0;
    int8_t selectControllerLow = 0;
    int8_t selectControllerHigh = 0;
    int8_t keyLow = 0;
    int8_t keyHigh = 127;
    uint8_t selectChannel = 0;     // 0 to 15
    uint8_t kept91 = 0;
    uint8_t selectBy2 = 0;
    uint8_t selectBy3 = 0;
    int8_t selectRangeLow = 0;
    int8_t selectRangeHigh = 0;
    int32_t hold2 = 0;
    int32_t attack1 = 0;
    int32_t decay1 = 0;
    int32_t sustain1 = 0;
    int32_t release1 = 0;
    int32_t hold1 = 0;
};

// A sample file and its sample format.
struct SamplerFile {
    int32_t dataStart = 0;         // offset of the samples in bytes
    int32_t length = 0;            // in frames
    int32_t sampleRate = 44123;    // placeholder until the file has been read
    int32_t bits = 0;
    int32_t channels = 1;          // channels in use
    int32_t fileChannels = 0;
    int32_t needsSwap = 0;         // see AudioFileDataNeedsSwap
    uint32_t fileType = 0;         // four characters
    int32_t fileEnd = 0;           // the file's size, at most INT32_MAX
    int32_t isDecoded = 0;         // compressed: needs a decoder
    uint32_t dataFormat = 0;       // AudioFileInfo::dataFormat
    uint32_t speakers = 0;         // for each of the first eight channels the low 4 bits of its ChannelID
    std::array<uint8_t, 24> kept48 {};
    int32_t kept72 = 0;            // volume and folder ids, only valid on the machine that has written them
    int32_t kept76 = 0;
    std::array<char, 256> path {};  // path of the folder; see CSamplerFile
};

// Control values that are stored in the instrument.
struct SamplerDefaults {
    static constexpr int kNumSlots = 100;
    int32_t numSlots = kNumSlots;
    std::array<uint8_t, kNumSlots> ids {};  // 0: an empty slot
    std::array<int16_t, kNumSlots> values {};
};

}  // namespace kxaudioengine

static_assert(sizeof(SamplerObject) == 84 && sizeof(SamplerInst) == 40 && sizeof(SamplerZone) == 108);
static_assert(sizeof(SamplerGroup) == 120 && sizeof(SamplerFile) == 336 && sizeof(SamplerDefaults) == 304);

// Positions and sizes of the numbers in each record, for SwapData.
inline constexpr int8_t swapSamplerObject[] = { -4, 4, 4, 4, 4, 0 };
inline constexpr int8_t swapSamplerInst[] = { 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 0 };
inline constexpr int8_t swapSamplerZone[]
    = { -4, -4, -4, 4, 4, 4, 4, 4, -4, 4, 4, 4, -4, 4, 4, 4, 4, 4, -4, -4, -4, 4, 4, 4, 4, -4, 4, 0 };
inline constexpr int8_t swapSamplerGroup[]
    = { -4, -4, -4, 4, 4, 4, 4, 4, -4, -4, -4, 4, 4, 4, 4, 4, 4, 4, -4, 4, 4, -4, -4, -4, 4, 4, 4, 4, 4, 4, 0 };
inline constexpr int8_t swapSamplerFile[] = { 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 24, 4, 4, 0 };
inline constexpr auto swapSamplerDefaults = [] {
    std::array<int8_t, 3 + SamplerDefaults::kNumSlots> layout {};
    layout.fill(2);
    layout.front() = 4;
    layout[1] = -SamplerDefaults::kNumSlots;
    layout.back() = 0;
    return layout;
}();
