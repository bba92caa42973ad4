// The plug-in catalogue, and the plug-ins in the slots of strips. Main thread only, unless noted. Parameter values are
// accessed with PnStripSetParam and PnStripGetParam.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "frameworks/KxDSP/ControlFlags.h"
#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"

class KxDSPDataSource;
enum class KxDSPDataSourceType : int;

// ---- Notifications, whose sender is the project

struct PnPlugInChange {
    int32_t instID = -1;
    int slot = 0;
};
// Posted when a plug-in has loaded a setting, and when a sampler has loaded another instrument.
inline constexpr NotificationName<PnPlugInChange> plugInSettingLoadedNotification {
    "com.korvan.pelion.pluginsetting_loaded"};
inline constexpr NotificationName<PnPlugInChange> OVTInstrumentChangedNotification {"PNOVTInstrumentChanged"};
// Posted when settings that no parameter reflects have changed in a plug-in's own window. This is noticed late,
// sometimes only when the window closes: nobody has touched anything just then.
inline constexpr NotificationName<PnPlugInChange> plugInChangedInWindowNotification {
    "com.korvan.pelion.plugin_changedinwindow"};

// ---- The catalogue

// Ids of built-in plug-ins that the program refers to.
constexpr int32_t kPnChannelEQ = 270;
constexpr int32_t kPnLoopback = 275;
constexpr int32_t kPnPlayback = 276;

struct PnPlugInRecord {
    int32_t id = 0;         // type of plug-in, such as kPnPlayback
    int32_t productID = 0;
    uint32_t typeCode = 0;  // this and makerCode identify stored plug-ins
    uint32_t makerCode = 0;
    std::string menuName;
    std::string shortName;  // for slots and labels
    std::string maker;      // empty for the program's own plug-ins
    std::string category;   // menu path, separated by ":"
    bool isInstrument = false;
    bool isOwn = true;      // built in, not LV2
    bool isForCategory = false;  // a sampler for one kind of instrument, after which it is named
    struct Configuration {
        int32_t inputs = 0;  // channels of the main input
        int32_t outputs = 0;  // channels of the main output
        int32_t outputBuses = 1;
    };
    std::vector<Configuration> configurations;
};
int32_t PnPlugInCount();
// Null if the index is out of range. The record stays valid.
const PnPlugInRecord* PnPlugInRecordAt(int32_t index);
// Whether menus should list the plug-in. Samplers for one kind of instrument are listed only if such instruments exist.
bool PnPlugInIsOffered(int32_t index);

// ---- Slots

struct PnInsert {
    int32_t plugIn = -1;    // catalogue index; -1: not installed here, settings are kept
    std::string name;
    bool isLoaded = false;
    int32_t configuration = -1;  // as passed to PnInsertSet
};
// Returns nullopt for an empty slot.
std::optional<PnInsert> PnInsertGet(PNDOCUMENT document, int32_t instance, int32_t slot);
// Replaces the slot's content with a new plug-in from the catalogue; -1 empties the slot. By default, and for effects
// whose `configuration` does not fit the slot's input channels, the first fitting configuration is used.
bool PnInsertSet(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t plugIn, int32_t configuration = -1);
// Gives the slot's plug-in other inputs and outputs. It keeps its settings.
bool PnInsertSetConfiguration(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t configuration);

// The number of channels at the slot's input: the strip's, or more after a mono-to-stereo effect.
int32_t PnInsertInputChannels(PNDOCUMENT document, int32_t instance, int32_t slot);

// Serialises a slot's plug-in with its settings; empty for an empty slot. Restoring the data gives the same sound.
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
// Plans the moves that bring the plug-in at `from` to `to`: it is moved first; plug-ins in the way shift towards the
// next free slot below `slotCount`. Without `from` (for a new plug-in), only makes room. Returns nullopt if there is no
// room.
std::optional<std::vector<PnSlotMove>> PnInsertPlanMove(
    PNDOCUMENT document, std::optional<PnSlot> from, PnSlot to, int32_t slotCount);
// Carries out such a plan, or its inverse for undo. Plug-ins are only recreated if their number of input channels
// changes; those that merely shift keep playing without interruption.
void PnInsertRearrange(PNDOCUMENT document, std::span<const PnSlotMove> moves);

// ---- Parameters

struct PnParamRecord {
    std::string name;
    std::string path;       // group path, separated by ":"
    std::string unit;
    int32_t limit = 0;      // maximum value (the minimum is 0); 0 or less: cannot be controlled
    int32_t defaultValue = 0;
    int32_t flags = 0;      // ControlFlag
};
// Includes parameter 0, which is the bypass.
int32_t PnPlugInParamCount(PNDOCUMENT document, int32_t instance, int32_t slot);
std::optional<PnParamRecord> PnPlugInParamRecord(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
// Thread-safe but not real-time safe; main thread only for parameters that are not automatable.
std::string PnPlugInParamText(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value);
// Returns nullopt if the text is invalid for this parameter.
std::optional<int32_t> PnPlugInParamFromText(
    PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& text);

// ---- Settings

// Loads one of PnPlugInSettingPaths or another file. Returns 0, or an error code; then the plug-in is unchanged.
int32_t PnPlugInLoadFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path);
int32_t PnPlugInSaveFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path);
// Restores settings from PnInsertGetData.
bool PnPlugInRestoreSetting(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data);
// The path of the current setting or, if it was chosen later, of the sampler's instrument; otherwise "".
std::string PnPlugInSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot);
// All settings for the plug-in: files, sorted by name, and then a sampler's instruments, or the factory presets, whose
// paths have no folder.
std::vector<std::string> PnPlugInSettingPaths(PNDOCUMENT document, int32_t instance, int32_t slot);

int32_t PnPlugInFactoryCount(PNDOCUMENT document, int32_t instance, int32_t slot);
std::string PnPlugInFactoryName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);
// Selects a factory preset, whose path PnPlugInSettingPath then returns.
bool PnPlugInFactorySelect(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);

// The files that the plug-in uses.
std::vector<std::string> PnPlugInUsedFiles(PNDOCUMENT document, int32_t instance, int32_t slot);

// ---- Displays and further outputs

struct PnPoint {
    float x = 0;
    float y = 0;
};
// The curve for the plug-in's display, such as an equaliser's response; empty if it has none.
std::vector<PnPoint> PnPlugInCurve(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t kind);

// Creates a data source for the plug-in's waveform or markers; null if it has none of that type.
std::unique_ptr<KxDSPDataSource> PnPlugInDataSource(
    PNDOCUMENT document, int32_t instance, int32_t slot, KxDSPDataSourceType type);

// Output buses; 0 is the main output.
int32_t PnPlugInOutputBusCount(PNDOCUMENT document, int32_t instance, int32_t slot);
int32_t PnPlugInOutputBusChannels(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus);
std::string PnPlugInOutputBusName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus, bool isShort);

// ---- Offered: Corvina does not call these ----

// Moves a plug-in with its settings. The plug-in at the target is replaced, or shifts together with those after it.
bool PnInsertMove(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces);
bool PnInsertCopy(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces);
