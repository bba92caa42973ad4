// Plug-ins: the catalogue of those that there are, and the ones in the slots of strips. Main thread. Their parameters
// are set and read with PnStripSetParam and PnStripGetParam.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"

class KxDSPDataSource;
enum class KxDSPDataSourceType : int;

// ---- Notifications, whose sender is the project

struct PnPlugInChange {
    int32_t instID = -1;
    int slot = 0;
};
// A plug-in has loaded a setting; a sampler has got another instrument.
inline constexpr NotificationName<PnPlugInChange> plugInSettingLoadedNotification {
    "com.korvan.pelion.pluginsetting_loaded"};
inline constexpr NotificationName<PnPlugInChange> OVTInstrumentChangedNotification {"PNOVTInstrumentChanged"};

// ---- The catalogue

// The ids of plug-ins that the program knows.
constexpr int32_t kPnChannelEQ = 270;
constexpr int32_t kPnLoopback = 275;
constexpr int32_t kPnPlayback = 276;

struct PnPlugInRecord {
    int32_t id = 0;         // of the kind of plug-in, see kPnPlayback
    int32_t productID = 0;
    uint32_t typeCode = 0;  // these two find a stored plug-in again
    uint32_t makerCode = 0;
    std::string menuName;
    std::string shortName;
    std::string category;   // a path of menus, split by ":"
    bool isInstrument = false;
    bool isOwn = true;      // not from outside
    bool isForCategory = false;  // a sampler for one kind of instruments, after which it is named
    struct Configuration {
        int32_t inputs = 0;  // channels of the main input,
        int32_t outputs = 0;  // and of the main output
        int32_t outputBuses = 1;
    };
    std::vector<Configuration> configurations;
};
int32_t PnPlugInCount();
// Null outside the catalogue. The record stays.
const PnPlugInRecord* PnPlugInRecordAt(int32_t index);
// Whether the user is to find it in menus: a sampler for a kind of instruments only when there are such instruments.
bool PnPlugInIsOffered(int32_t index);

// ---- Slots

struct PnInsert {
    int32_t plugIn = -1;    // in the catalogue; -1: unknown here. Its settings are kept
    std::string name;
    bool isLoaded = false;
    int32_t configuration = -1;  // as it was given to PnInsertSet
};
// None for an empty slot.
std::optional<PnInsert> PnInsertGet(PNDOCUMENT document, int32_t instance, int32_t slot);
// Puts a new plug-in of the catalogue into the slot, in place of what was there; -1 empties it. Without a configuration
// it gets the first one that fits the channels that reach the slot; so does an effect whose own does not fit them.
bool PnInsertSet(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t plugIn, int32_t configuration = -1);

// How many channels reach the slot: the strip's, or more behind an effect from mono to stereo.
int32_t PnInsertInputChannels(PNDOCUMENT document, int32_t instance, int32_t slot);

// What a slot holds, with its settings, as bytes; none for an empty slot. Putting them back is heard as before.
std::vector<uint8_t> PnInsertGetData(PNDOCUMENT document, int32_t instance, int32_t slot);
bool PnInsertSetData(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data);

struct PnSlot {
    int32_t instance = 0;
    int32_t slot = 0;
    friend bool operator==(const PnSlot&, const PnSlot&) = default;
};
struct PnSlotMove {
    PnSlot from;
    PnSlot to;
};
// What has to move for the plug-in at `from` to come to `to`, where others move on up to the next free slot below
// `slotCount`. It is the first of the list. Without `from`, for a new plug-in, only the others. None when there is no
// room.
std::optional<std::vector<PnSlotMove>> PnInsertPlanMove(
    PNDOCUMENT document, std::optional<PnSlot> from, PnSlot to, int32_t slotCount);
// Carries out such a list, or the same with each move turned round. No plug-in is made anew unless it meets another
// number of channels, and those that only move on are not heard to.
void PnInsertRearrange(PNDOCUMENT document, std::span<const PnSlotMove> moves);
// With its settings. What stands at the target is replaced, or moves on with all that follow.
bool PnInsertMove(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces);
bool PnInsertCopy(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces);

// ---- Parameters

struct PnParamRecord {
    std::string name;
    std::string path;       // groups split by ":"
    std::string unit;
    int32_t limit = 0;      // values run from 0 to it; 0 or less: cannot be driven
    int32_t defaultValue = 0;
    int32_t flags = 0;      // PnParamFlag
};
enum PnParamFlag : int32_t {
    kPnParamHidden = 0x4,
    kPnParamReadOnly = 0x10,
    kPnParamNotAutomatable = 0x40,  // does more than take a value, and so may follow events a little later
    kPnParamFastUpdate = 0x80,
    kPnParamMomentary = 0x100,
    kPnParamCentred = 0x4000
};
// With number 0, which is the bypass.
int32_t PnPlugInParamCount(PNDOCUMENT document, int32_t instance, int32_t slot);
std::optional<PnParamRecord> PnPlugInParamRecord(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
// From any thread but those that play, except for a parameter that is not automatable.
std::string PnPlugInParamText(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value);
// None for a text that the parameter does not understand.
std::optional<int32_t> PnPlugInParamFromText(
    PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& text);

// ---- Settings

// 0, or an error that leaves the plug-in as it was.
int32_t PnPlugInLoadFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path);
int32_t PnPlugInSaveFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path);
// Gives the plug-in the settings that PnInsertGetData returned for it earlier.
bool PnPlugInRestoreSetting(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data);
// The file of the current setting or, when that was chosen last, of a sampler's instrument; or "".
std::string PnPlugInSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot);
// All files with settings for the plug-in, in the order of their names.
std::vector<std::string> PnPlugInSettingPaths(PNDOCUMENT document, int32_t instance, int32_t slot);

int32_t PnPlugInFactoryCount(PNDOCUMENT document, int32_t instance, int32_t slot);
std::string PnPlugInFactoryName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
// The setting is then named after it, as a file without a folder.
bool PnPlugInFactorySelect(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);

// The files that the plug-in plays.
std::vector<std::string> PnPlugInUsedFiles(PNDOCUMENT document, int32_t instance, int32_t slot);

// ---- Displays and further outputs

struct PnPoint {
    float x = 0;
    float y = 0;
};
// The curve that the plug-in shows, such as an equaliser's; empty without one.
std::vector<PnPoint> PnPlugInCurve(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t kind);

// A new source of the plug-in's waveform or markers; null when it has none of that type.
std::unique_ptr<KxDSPDataSource> PnPlugInDataSource(
    PNDOCUMENT document, int32_t instance, int32_t slot, KxDSPDataSourceType type);

// Output buses; 0 is the main output.
int32_t PnPlugInOutputBusCount(PNDOCUMENT document, int32_t instance, int32_t slot);
int32_t PnPlugInOutputBusChannels(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus);
std::string PnPlugInOutputBusName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus, bool isShort);
