// What the host decides for the engine before it makes one: product features and preferences. Thread-safe.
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
    kFeatureReducedEngine = 5,    // one processor, few tracks; instruments end by themselves when silent
    kFeatureDSPHost4 = 6
};

// Preferences. Whole numbers where nothing else is said; the index is 0 except for those that name one.
enum ESelector : Long {
    kPrefDecodeWhilePlaying = 0,
    kPrefResetModulation = 1,     // a controller reset also sets the modulation wheel,
    kPrefResetSustain = 2,        // the sustain pedal,
    kPrefResetPitchBend = 3,      // and pitch bend
    kPrefProcessBlock = 4,        // levels 0 to 6: 1 is 1024 frames, 2 2048, 3 4096, all others 512
    kPrefReWireLive = 5,
    kPrefLowLatency = 6,
    kPrefChainLookAhead = 7,      // instruments look ahead by their whole chain, not by the first plug-in
    kPrefLowLatencyLimit = 8,     // a float, milliseconds
    kPrefSurroundOutput = 9,      // index: the channel
    kPrefSurroundInput = 10,      // index: the channel
    kPrefDistributed = 11,        // streams may be processed on other machines, see CMDNodeInterface
    kPrefCompensateAll = 12,      // latency compensation for streams other than tracks and instruments
    kPrefRecompile = 13,          // a change recompiles the routing
    kPrefDeviceName = 14,         // a text; index 0 the output, 1 the input
    kPrefRecordOffset = 15,       // frames
    kPrefSilentFallback = 16,     // do not report that another device had to be taken
    kPrefDeviceBlock = 17,        // 512 frames shifted left by the value
    kPrefRecord = 18,             // an MDPref
    kPrefNumInstruments = 20,
    kPrefNumBuses = 21,
    kPrefNumAuxes = 22,
    kPrefNumSends = 23,           // of each stream
    kPrefMirrorPair = 24,         // above 0: this pair of outputs repeats outputs 0 and 1,
    kPrefMirrorOn = 26            // while this is set
};

// The host's preference record. It lives as long as the engine.
struct MDPref {
    uint8_t flags = 0;              // bit 2: chain file reads; bit 4: monitor tracks that are not armed
    uint8_t reserved1 = 0;
    uint8_t rampMilliseconds = 0;   // how long a volume takes to reach a new value; 0 clicks
    uint8_t reserved3 = 0;
    uint8_t options = 0;            // bit 0: safety buffer, the live level on a thread of its own
};

class CMDConfiguration {
public:
    // Chooses a feature. The first choice is final, and all choices precede CDriver::Init.
    static void SelectFeature(EFeatureFlag feature, bool on);
    static bool IsFeatureEnabled(EFeatureFlag feature);

    HOST_CALL(SetGetIntPreferenceCB, GetIntPreference, int(ESelector, int), 0)
    HOST_CALL(SetGetFloatPreferenceCB, GetFloatPreference, float(ESelector, int), 0.0F)
    HOST_CALL(SetGetStringPreferenceCB, GetStringPreference, const char*(ESelector, int), nullptr)
    HOST_CALL(SetGetMDPreferenceCB, GetMDPreference, MDPref*(ESelector, int), nullptr)
    // The engine has had to take another device: kPrefDeviceName with that index is the given name from now on.
    HOST_CALL(SetStoreDeviceNameCB, StoreDeviceName, void(int, const std::string&))

    // Forgets all choices and callbacks, as in a new process. For tests.
    static void reset();

private:
    enum Choice : uint32_t { NotChosen, Off, On };
    static std::array<uint32_t, 8> s_au32Feature;
};
