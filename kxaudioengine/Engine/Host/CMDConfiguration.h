// Product features and preferences that the host sets before it creates an engine. Thread-safe.
#pragma once

#include <array>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Host/HostCall.h"

enum EFeatureFlag : Long {
    kFeatureSurround = 0,
    kFeatureSeparateInputDevice = 1,
    kFeatureStreamSleep = 2,      // aux and instrument streams can be put to sleep and woken
    kFeatureLowLatencyMode = 3,
    kFeatureDSPHost32 = 4,
    kFeatureReducedEngine = 5,    // one CPU core, few tracks; silent instruments are put to sleep automatically
    kFeatureDSPHost4 = 6
};

// Preferences. Integers, unless noted; the index is 0, unless noted.
enum ESelector : Long {
    kPrefDecodeWhilePlaying = 0,
    kPrefResetModulation = 1,  // a controller reset also resets the modulation wheel
    kPrefResetSustain = 2,     // a controller reset also resets the sustain pedal
    kPrefResetPitchBend = 3,   // a controller reset also resets pitch bend
    kPrefProcessBlock = 4,     // block size of levels 0 to 6: 1: 1024 frames, 2: 2048, 3: 4096, others: 512
    kPrefReWireLive = 5,
    kPrefLowLatency = 6,
    // instruments run ahead by the latency of their whole chain, not only of the first plug-in
    kPrefChainLookAhead = 7,
    kPrefLowLatencyLimit = 8,  // float, in milliseconds
    kPrefSurroundOutput = 9,   // index: the channel
    kPrefSurroundInput = 10,   // index: the channel
    kPrefDistributed = 11,     // streams may be processed on other machines, see CMDNodeInterface
    kPrefCompensateAll = 12,   // latency compensation for streams other than tracks and instruments
    kPrefRecompile = 13,       // a change recompiles the routing
    kPrefDeviceName = 14,      // string; index 0: output, 1: input
    kPrefRecordOffset = 15,    // frames
    kPrefSilentFallback = 16,  // do not alert if a missing device was replaced
    kPrefDeviceBlock = 17,     // block size = 512 frames << value
    kPrefRecord = 18,          // an MDPref
    kPrefNumInstruments = 20,
    kPrefNumBuses = 21,
    kPrefNumAuxes = 22,
    kPrefNumSends = 23,    // of each stream
    kPrefMirrorPair = 24,  // above 0: this output pair mirrors outputs 0 and 1
    kPrefMirrorOn = 26,    // enables kPrefMirrorPair
    kPrefIsPlaying = 1000  // while not 0, do not move to other devices only because the system prefers them
};

// The host's preference record. Must outlive the engine.
struct MDPref {
    uint8_t flags = 0;              // bit 2: chain file reads; bit 4: monitor tracks that are not armed
    uint8_t reserved1 = 0;
    uint8_t rampMilliseconds = 0;   // duration of volume ramps; 0 causes clicks
    uint8_t reserved3 = 0;
    uint8_t options = 0;            // bit 0: safety buffer: the live level runs on its own thread
};

class CMDConfiguration {
public:
    // Enables or disables a feature. Only the first call for each feature counts, and it must precede CDriver::Init.
    static void SelectFeature(EFeatureFlag feature, bool on);
    static bool IsFeatureEnabled(EFeatureFlag feature);

    HOST_CALL(SetGetIntPreferenceCB, GetIntPreference, int(ESelector, int), 0)
    HOST_CALL(SetGetFloatPreferenceCB, GetFloatPreference, float(ESelector, int), 0.0F)
    HOST_CALL(SetGetStringPreferenceCB, GetStringPreference, const char*(ESelector, int), nullptr)
    HOST_CALL(SetGetMDPreferenceCB, GetMDPreference, MDPref*(ESelector, int), nullptr)
    // Called when the engine has switched to another device: the host must store the name as kPrefDeviceName with that
    // index.
    HOST_CALL(SetStoreDeviceNameCB, StoreDeviceName, void(int, const std::string&))

    // For tests: resets all features and callbacks.
    static void reset();

private:
    enum Choice : uint32_t { NotChosen, Off, On };
    static std::array<uint32_t, 8> s_au32Feature;
};
