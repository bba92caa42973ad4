// A project's strips: names, values, routing and meters. Main thread only, unless noted. Strips are identified by
// instance numbers, see PnTypes.h; calls for strips that do not exist return false or an empty value.
//
//     const int32_t piano = PnStripCreate(document, kPnInstStrip, 0);
//     PnInsertSet(document, piano, 0, sampler);
//     PnStripSetOutput(document, piano, { PnStripOutput::Outputs, 0 });
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

// The maximum number of strips of a type. Audio, tuner, aux and external-instrument strips share one limit.
int32_t PnStripLimit(int32_t type);
// Creates an active strip at 0 dB that is routed to the first outputs. Returns its instance number, or -1 if the index
// is taken or the limit is reached.
int32_t PnStripCreate(PNDOCUMENT document, int32_t type, int32_t index);
bool PnStripDelete(PNDOCUMENT document, int32_t instance);
bool PnStripExists(PNDOCUMENT document, int32_t instance);
std::vector<int32_t> PnStripInstances(PNDOCUMENT document);  // all strips, sorted

bool PnStripSetName(PNDOCUMENT document, int32_t instance, const std::string& name);
bool PnStripSetIcon(PNDOCUMENT document, int32_t instance, int32_t icon);
// From 1 to 5 channels; audio, tuner, aux and external-instrument strips are mono or stereo.
int32_t PnStripGetNumChannels(PNDOCUMENT document, int32_t instance);
bool PnStripSetNumChannels(PNDOCUMENT document, int32_t instance, int32_t count);

// ---- Values

constexpr int32_t kPnNumSends = 8;
constexpr int32_t kPnNumSlots = 16;  // an instrument and 15 effects; other strips use 15

// Values of the strip itself, for slot -1. Other slots: the parameters of the plug-in in that slot.
enum PnStripParam : int32_t {
    kPnSolo = 3,
    kPnVolume = 7,         // 0 to 0x7F000000, see PnEvent.h
    kPnMute = 9,
    kPnPan = 10,           // 0 to 127, 64 is the centre
    kPnExpression = 11,    // 0 to 127
    kPnSendVolume = 28,    // + index of the send; like kPnVolume
    kPnBypass = 56,        // + index of the slot
    kPnSendMute = 72       // + index of the send
};
// Concerts store these numbers, so more sends or slots need numbers of their own.
static_assert(kPnSendVolume + kPnNumSends <= kPnBypass && kPnBypass + kPnNumSlots <= kPnSendMute);

// The getter is thread-safe. A new value takes effect at once, without clicks. Returns false if there is no such value.
int32_t PnStripGetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
bool PnStripSetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value);

// ---- Routing

struct PnStripInput {
    enum Kind : int32_t {
        None,
        DeviceInputs,  // for a strip with n channels, index i means the device inputs starting at i * n
        Bus,
        Instrument     // an extra output of an instrument strip; index is its instance number
    };
    Kind kind = None;
    int32_t index = 0;
    int32_t outputBus = 0;  // for Instrument: from 1 on; 0 is the main output
    friend bool operator==(const PnStripInput&, const PnStripInput&) = default;
};
PnStripInput PnStripGetInput(PNDOCUMENT document, int32_t instance);
bool PnStripSetInput(PNDOCUMENT document, int32_t instance, const PnStripInput& input);
// Silence the strip's input: the first by the user (saved), the second temporarily by the program (not saved).
bool PnStripSetInputBypassed(PNDOCUMENT document, int32_t instance, bool isBypassed);
bool PnStripSetInputCut(PNDOCUMENT document, int32_t instance, bool isCut);

struct PnStripOutput {
    enum Kind : int32_t {
        None,
        Outputs,  // a stereo pair of the device
        Bus
    };
    Kind kind = None;
    int32_t index = 0;
    friend bool operator==(const PnStripOutput&, const PnStripOutput&) = default;
};
PnStripOutput PnStripGetOutput(PNDOCUMENT document, int32_t instance);
bool PnStripSetOutput(PNDOCUMENT document, int32_t instance, const PnStripOutput& output);

struct PnSend {
    enum Mode : int32_t { PreFader, PostFader, PostPan };
    int32_t bus = -1;  // -1: none
    Mode mode = PostFader;
    friend bool operator==(const PnSend&, const PnSend&) = default;
};
PnSend PnSendGet(PNDOCUMENT document, int32_t instance, int32_t send);
bool PnSendSet(PNDOCUMENT document, int32_t instance, int32_t send, const PnSend& value);

// ---- Patches

// Active strips accept events at once. A deactivated strip keeps sounding for `milliseconds`; then it is put to sleep
// (instruments only if CPU time is short).
bool PnStripSetActive(PNDOCUMENT document, int32_t instance, bool isActive, int32_t milliseconds = 0);
// Whether inactive strips still hold notes on external instruments, which do not pass through a strip: their time only
// begins when these are released. Real-time safe.
void PnStripsHoldOutside(PNDOCUMENT document, bool isHolding);
// Ends the songs of an inactive strip, and silences it whatever its mute and solo say, until it becomes active again.
bool PnStripSilence(PNDOCUMENT document, int32_t instance, bool endsSongs = true);
// Whether solo of other strips silences it.
bool PnStripIsSilencedBySolo(PNDOCUMENT document, int32_t instance);
// Wakes strips that are about to become active, without waiting for the main thread. If that is currently changing the
// engine, it will wake them itself. Thread-safe, but not real-time safe.
void PnStripsWake(PNDOCUMENT document, std::span<const int32_t> instances);
// Whether the echoes of these strips keep their distance when the tempo changes. Those of auxes do not, as other
// patches may use them. Thread-safe.
void PnStripsKeepTempo(PNDOCUMENT document, std::span<const int32_t> instances, bool keep);

// ---- Meters

struct PnLevels {
    int32_t count = 0;  // number of channels; 0 while the strip is not playing
    std::array<float, 8> level {};  // 1 is full scale
    std::array<float, 8> peak {};   // maximum of the last two seconds
};
enum class PnMeterPoint { Input, Output };
// Thread-safe.
PnLevels PnStripGetLevels(PNDOCUMENT document, int32_t instance, PnMeterPoint point);
// Resets the peaks.
void PnStripClearLevels(PNDOCUMENT document, int32_t instance);
// The total delay of its plug-ins, in frames.
int32_t PnStripGetDelay(PNDOCUMENT document, int32_t instance);

// ---- Strip settings, as files hold them

std::vector<uint8_t> PnStripGetData(PNDOCUMENT document, int32_t instance, const std::string& category = {});
// The settings that are heard, also while the strip is compared.
std::vector<uint8_t> PnStripGetHeardData(PNDOCUMENT document, int32_t instance, const std::string& category = {});
// Replaces all settings except the name. Returns false, and changes nothing, if the data are invalid. Without
// `withRouting` the strip keeps its input and output and, if it has an input, its number of channels. Plug-ins that are
// in both the old and the new sound keep playing, with new settings.
bool PnStripSetData(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data, bool withRouting = false);
// Like PnStripSetData, with the settings of a new strip.
bool PnStripReset(PNDOCUMENT document, int32_t instance);
struct PnStripDataInfo {
    int32_t type = 0;
    int32_t numChannels = 0;
    bool isInputBypassed = false;
    std::vector<int32_t> sendBuses;
    std::string category;
};
// Returns nullopt if the data are not a strip setting.
std::optional<PnStripDataInfo> PnGetStripDataInfo(std::span<const uint8_t> data);
// The type of the strip, from the first kilobytes of a setting; nullopt if they are not those of one.
std::optional<int32_t> PnGetStripDataType(std::span<const uint8_t> start);

// Temporarily plays the strip with the settings in `data` (like PnStripSetData without routing), until the comparison
// ends. Meanwhile the saved project and PnStripGetData contain the strip's own settings. Values that events or
// plug-ins' windows change then are changed in both. Call PnPlugInReportEdits() before either function.
bool PnStripBeginCompare(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data);
bool PnStripEndCompare(PNDOCUMENT document, int32_t instance);
// Whether a plug-in is in that slot only while the strip is compared.
bool PnInsertIsOnlyCompared(PNDOCUMENT document, int32_t instance, int32_t slot);
// Takes such a plug-in over into the strip's own settings. Returns what these had in the slot, as PnInsertGetData does,
// and whether that was bypassed.
std::pair<std::vector<uint8_t>, bool> PnInsertTakeCompared(PNDOCUMENT document, int32_t instance, int32_t slot);
// Keeps the sampler instruments of a strip setting loaded until the returned token is destroyed, so that it can be
// played at once.
std::shared_ptr<void> PnKeepInstruments(std::span<const uint8_t> data);

// ---- Offered: Corvina does not call these ----

std::string PnStripGetName(PNDOCUMENT document, int32_t instance);
