// A project's strips: their names, values, routing and meters. Main thread, except where another one is named. Strips
// go by their instance numbers, see PnTypes.h; for those that do not exist, calls answer false or nothing.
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

// How many strips of a type a project can have. Audio, tuner, aux and external-instrument strips share one number.
int32_t PnStripLimit(int32_t type);
// A strip at 0 dB that leads to the first outputs and is active. Answers its instance number, or -1 when the index is
// taken or no further strip is possible.
int32_t PnStripCreate(PNDOCUMENT document, int32_t type, int32_t index);
bool PnStripDelete(PNDOCUMENT document, int32_t instance);
bool PnStripExists(PNDOCUMENT document, int32_t instance);
std::vector<int32_t> PnStripInstances(PNDOCUMENT document);  // all, in order

std::string PnStripGetName(PNDOCUMENT document, int32_t instance);
bool PnStripSetName(PNDOCUMENT document, int32_t instance, const std::string& name);
bool PnStripSetIcon(PNDOCUMENT document, int32_t instance, int32_t icon);
// From 1 to 5; audio, tuner, aux and external-instrument strips are mono or stereo.
int32_t PnStripGetNumChannels(PNDOCUMENT document, int32_t instance);
bool PnStripSetNumChannels(PNDOCUMENT document, int32_t instance, int32_t count);

// ---- Values

// The values of slot -1. Those of other slots are the parameters of the plug-in there.
enum PnStripParam : int32_t {
    kPnSolo = 3,
    kPnVolume = 7,         // 0 to 0x7F000000, see PnEvent.h
    kPnMute = 9,
    kPnPan = 10,           // 0 to 127, 64 is the centre
    kPnExpression = 11,    // 0 to 127
    kPnSendVolume = 28,    // + send; as kPnVolume
    kPnBypass = 56,        // + slot
    kPnSendMute = 72       // + send
};
constexpr int32_t kPnNumSends = 8;
constexpr int32_t kPnNumSlots = 16;  // an instrument and 15 effects; other strips use 15

// Any thread. Setting is heard at once, without a click; it answers false for values that do not exist.
int32_t PnStripGetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
bool PnStripSetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value);

// ---- Routing

struct PnStripInput {
    enum Kind : int32_t {
        None,
        DeviceInputs,  // index i of a strip with n channels: the device's inputs from i * n on
        Bus,
        Instrument     // an extra output of the instrument strip with that instance number
    };
    Kind kind = None;
    int32_t index = 0;
    int32_t outputBus = 0;  // Instrument: from 1 on, as 0 is its main output
    friend bool operator==(const PnStripInput&, const PnStripInput&) = default;
};
PnStripInput PnStripGetInput(PNDOCUMENT document, int32_t instance);
bool PnStripSetInput(PNDOCUMENT document, int32_t instance, const PnStripInput& input);
// Keeps the input from being heard: the user, which is stored, and the program for the time being.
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

// An active strip takes events at once. One that is no longer active sounds on for that many milliseconds; then it is
// put to sleep, instruments only when the processors are short of time.
bool PnStripSetActive(PNDOCUMENT document, int32_t instance, bool isActive, int32_t milliseconds = 0);
// Silences a strip that is not active, whatever its mute says, until it is active again. Its solo does not count
// either.
bool PnStripSilence(PNDOCUMENT document, int32_t instance);
// Has strips play that are about to become active, without waiting for the main thread. Those that sleep are left to it
// only while it works on the engine itself. From any thread but those that play.
void PnStripsWake(PNDOCUMENT document, std::span<const int32_t> instances);

// ---- Meters

struct PnLevels {
    int32_t count = 0;  // of channels; 0 while the strip does not sound
    std::array<float, 8> level {};  // 1 is full scale
    std::array<float, 8> peak {};   // the highest of the last two seconds
};
enum class PnMeterPoint { Input, Output };
// Any thread.
PnLevels PnStripGetLevels(PNDOCUMENT document, int32_t instance, PnMeterPoint point);
// Lets the peaks begin anew.
void PnStripClearLevels(PNDOCUMENT document, int32_t instance);
// The frames by which its plug-ins delay the sound.
int32_t PnStripGetDelay(PNDOCUMENT document, int32_t instance);

// ---- Strip settings, as files hold them

std::vector<uint8_t> PnStripGetData(PNDOCUMENT document, int32_t instance, const std::string& category = {});
// Replaces all settings but the name, or changes nothing and answers false. Without `withRouting` the strip also keeps
// its input and output, and with an input its number of channels. Plug-ins that both sounds have play on, with other
// settings.
bool PnStripSetData(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data, bool withRouting = false);
// The same with the settings of a new strip.
bool PnStripReset(PNDOCUMENT document, int32_t instance);
struct PnStripDataInfo {
    int32_t type = 0;
    int32_t numChannels = 0;
    bool isInputBypassed = false;
    std::vector<int32_t> sendBuses;
    std::string category;
};
// None for bytes that are no strip setting.
std::optional<PnStripDataInfo> PnGetStripDataInfo(std::span<const uint8_t> data);

// Has the strip sound as in the data, as by PnStripSetData without routing, and then again as before. Meanwhile projects
// and PnStripGetData hold the strip's own sound, and what changes is forgotten in the end.
bool PnStripBeginCompare(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data);
bool PnStripEndCompare(PNDOCUMENT document, int32_t instance);
// The sampler instruments of a strip setting are not closed as long as the result lives, so that it can sound at once.
std::shared_ptr<void> PnKeepInstruments(std::span<const uint8_t> data);
