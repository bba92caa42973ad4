/*
 * Looks up catalogue entries, and fills, moves, loads, saves and queries the plug-ins in the slots
 * of strips. Slot calls name their target by document, instance and slot number, and resolve it
 * anew each time. slotAt finds a slot's content even if its plug-in is not loaded, whereas
 * findLoaded gives only a loaded one. Slots are filled through document->setPlugIn and reordered
 * through document->rearrange; settings reach a loaded plug-in from files, stored bytes or factory
 * presets. The presets get paths of their own, so that one string can name either a preset or a
 * file.
 */
#include "pelionpro/core/PlugIns/PnPlugIn.h"

#include <algorithm>
#include <filesystem>

#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PlugIns/SortByName.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/base/Notices.h"
#include "platform/base/ReadFile.h"

using namespace pelion;

namespace {

PlugInCatalogue& catalogue() { return PnRuntime::shared().catalogue; }

// Null both for an empty slot and for one whose plug-in is not loaded. Callers that must tell
// these apart use slotAt.
CPlugIn* findLoaded(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->plugIn() : nullptr;
}

}  // namespace

// ---- The catalogue -------------------------------------------------------------------------------------------------

int32_t PnPlugInCount() { return catalogue().count(); }
const PnPlugInRecord* PnPlugInRecordAt(int32_t index) { return catalogue().at(index); }

bool PnPlugInIsOffered(int32_t index)
{
    const auto* record = catalogue().at(index);
    if (record && !record->isOwn)
        return PnRuntime::shared().lv2PlugIns.isOffered(record->typeCode);
    // External Instrument needs MIDI outputs in the engine. The program has its own strips for external instruments.
    const bool isForOutside = record && record->typeCode == bytes::fourCC("ExI1");
    // An index outside the catalogue also ends here, as a null record passes the LV2 test above.
    if (!record || (isForOutside && CMDPelionInterface::GetMidiDestMax() == 0))
        return false;
    if (!record->isForCategory)
        return true;
    return !PnSamplerInstrumentPaths(index).empty();
}

// ---- Slots ---------------------------------------------------------------------------------------------------------

std::optional<PnInsert> PnInsertGet(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    if (!found)
        return std::nullopt;
    // A plug-in that is not loaded still has an identity, so its name and configuration are
    // reported all the same.
    return PnInsert { catalogue().find(found->identity()), found->identity().name, found->plugIn() != nullptr,
        found->identity().configuration };
}

bool PnInsertSet(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t plugIn, int32_t configuration)
{
    Strip* strip = document ? document->find(instance) : nullptr;
    const auto* record = catalogue().at(plugIn);
    // A negative index has no record either, but means that the slot is to be emptied. Only an
    // index past the end of the catalogue is refused.
    if (!strip || slot < 0 || slot >= kPnNumSlots || (plugIn >= 0 && !record))
        return false;
    if (!record)
        return document->setPlugIn(*strip, size_t(slot), std::nullopt);
    // Slot 0 of an instrument strip takes only instruments, and every other slot only effects. An
    // effect for that slot 0 is refused just like an instrument for slot 1.
    if (record->isInstrument != (strip->isInstrument() && slot == 0))
        return false;
    PlugInData data;
    data.typeCode = record->typeCode;
    data.makerCode = record->makerCode;
    data.name = record->menuName;
    data.configuration = configuration;
    // The bypass belongs to the slot's position on the strip, so without this a new plug-in would
    // take over the bypass of the one before it.
    strip->live.set(kPnBypass + slot, 0, nullptr);
    const bool isLoaded = document->setPlugIn(*strip, size_t(slot), std::move(data));
    // The alert is kept for plug-ins that are not built in, and for when there is an engine that
    // could have loaded them.
    if (!isLoaded && !record->isOwn && PnRuntime::shared().audio.engine())
        showAlert("The plug-in \"%@\" cannot be loaded.", {record->menuName});
    return isLoaded;
}

bool PnInsertSetConfiguration(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t configuration)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    if (!found)
        return false;
    // Starting from the slot's present data is what carries the settings over; only the
    // configuration differs.
    PlugInData data = found->data();
    data.configuration = configuration;
    return document->setPlugIn(*document->find(instance), size_t(slot), std::move(data));
}

std::vector<uint8_t> PnInsertGetData(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? writePlugInSetting(found->data()) : std::vector<uint8_t>();
}

bool PnInsertSetData(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data)
{
    Strip* strip = document ? document->find(instance) : nullptr;
    auto plugIn = readPlugInSetting(data);
    // Data that is not empty but cannot be read is refused, which leaves the slot as it was. Empty
    // data is let through, so that the result of PnInsertGetData for an empty slot can be restored
    // too.
    if (!strip || slot < 0 || slot >= kPnNumSlots || (!plugIn && !data.empty()))
        return false;
    document->setPlugIn(*strip, size_t(slot), std::move(plugIn));
    return true;
}

int32_t PnInsertInputChannels(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const Strip* strip = document ? document->find(instance) : nullptr;
    // The upper bound is one past the last slot, so a caller can also ask what comes out after all
    // slots.
    return strip ? strip->channelsAt(size_t(std::clamp(slot, 0, int32_t(kPnNumSlots)))) : 0;
}

std::optional<std::vector<PnSlotMove>> PnInsertPlanMove(
    PNDOCUMENT document, std::optional<PnSlot> from, PnSlot to, int32_t slotCount)
{
    const Strip* target = document ? document->find(to.instance) : nullptr;
    if (!target || to.slot < 0)
        return std::nullopt;
    std::vector<PnSlotMove> moves;
    if (from)
        moves.push_back({*from, to});
    // Each occupied slot from the target on shifts by one until a free one is found. For a new
    // plug-in at slot 2, with 2 and 3 occupied and 4 free, the plan is 2 to 3, then 3 to 4. If the
    // limit comes first, the moves gathered so far are dropped and there is no plan.
    for (PnSlot at = to; at.slot < std::min<int32_t>(slotCount, kPnNumSlots); ++at.slot) {
        // The slot at `from` counts as free, since its plug-in leaves. Moving 4 to 2 with 2, 3 and
        // 4 occupied gives 4 to 2, 2 to 3 and 3 to 4, and stops there.
        if (at == from || !slotAt(document, at.instance, at.slot))
            return moves;
        // An instrument cannot shift to slot 1, which is for effects, so nothing can be put in
        // front of it. An empty slot 0 has already returned above.
        if (target->isInstrument() && at.slot == 0)
            break;
        moves.push_back({at, {at.instance, at.slot + 1}});
    }
    return std::nullopt;
}

void PnInsertRearrange(PNDOCUMENT document, std::span<const PnSlotMove> moves)
{
    // The moves are judged together, not one after another: a target may be occupied if some move
    // of the plan takes its plug-in away. In 2 to 3, 3 to 4, slot 3 is full but vacated, while
    // slot 4 must be empty. One impossible move stops the whole plan.
    const auto isPossible = [&](const PnSlotMove& move) {
        const bool isVacated = std::ranges::find(moves, move.to, &PnSlotMove::from) != moves.end();
        return slotAt(document, move.from.instance, move.from.slot) && document->find(move.to.instance)
            && move.to.slot >= 0 && move.to.slot < kPnNumSlots
            && (isVacated || !slotAt(document, move.to.instance, move.to.slot));
    };
    if (!moves.empty() && satisfied(std::ranges::all_of(moves, isPossible), "each move is possible"))
        document->rearrange(moves);
}

namespace {

bool mayGo(PNDOCUMENT document, PnSlot from, PnSlot to)
{
    if (!slotAt(document, from.instance, from.slot) || !document->find(to.instance) || to.slot < 0
        || to.slot >= kPnNumSlots)
        return false;
    // Both ends must be instrument slots, or neither. An instrument can go to slot 0 of another
    // instrument strip, but not to an effect slot. The lookups need no null check, as both strips
    // were found above.
    const auto isForInstrument = [&](PnSlot at) { return document->find(at.instance)->isInstrument() && at.slot == 0; };
    return isForInstrument(from) == isForInstrument(to);
}

bool makeRoom(PNDOCUMENT document, std::optional<PnSlot> from, PnSlot to, bool replaces)
{
    // Once the target is emptied, the plan finds it free at once and nothing else shifts. What was
    // there is lost, so the checks of mayGo must come first.
    if (replaces)
        PnInsertSet(document, to.instance, to.slot, -1);
    const auto moves = PnInsertPlanMove(document, from, to, kPnNumSlots);
    if (moves)
        PnInsertRearrange(document, *moves);
    return moves.has_value();
}

}  // namespace

bool PnInsertMove(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces)
{
    // A move onto itself ends before makeRoom, which with `replaces` would empty the very slot
    // that is to be moved.
    return mayGo(document, from, to) && (from == to || makeRoom(document, from, to, replaces));
}

bool PnInsertCopy(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces)
{
    if (!mayGo(document, from, to))
        return false;
    // Data and bypass are read before room is made, because that can shift or empty the source.
    // Copying slot 2 to slot 1, with both occupied and slot 3 free, pushes the source on to slot
    // 3.
    auto data = slotAt(document, from.instance, from.slot)->data();
    const bool isBypassed = document->find(from.instance)->isBypassed(size_t(from.slot));
    if (!makeRoom(document, std::nullopt, to, replaces))
        return false;
    Strip& target = *document->find(to.instance);
    target.live.set(kPnBypass + to.slot, isBypassed, nullptr);
    document->setPlugIn(target, size_t(to.slot), std::move(data));
    return true;
}

// ---- Parameters ----------------------------------------------------------------------------------------------------

int32_t PnPlugInParamCount(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    return plugIn ? plugIn->PlugInfo(kInfoControlCount) : 0;
}

std::optional<PnParamRecord> PnPlugInParamRecord(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    if (!plugIn || index < 0 || index >= plugIn->PlugInfo(kInfoControlCount))
        return std::nullopt;
    const auto control = short(index);
    PnParamRecord record;
    record.name = textWrittenBy([&](short size, char* text) { plugIn->GetControlName(control, size, text); });
    record.path = textWrittenBy([&](short size, char* text) { plugIn->GetControlPath(control, size, text); });
    record.unit = textWrittenBy([&](short size, char* text) { plugIn->GetControlUnit(control, size, text); });
    record.limit = plugIn->GetControlValueLimit(control);
    record.defaultValue = plugIn->GetControlValueDefault(control);
    record.flags = plugIn->GetControlFlags(control) & 0xFFFFFF;
    return record;
}

std::string PnPlugInParamText(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value)
{
    // This goes through the live strip and not through slotAt, since it may run on other threads.
    // The pass is taken before the plug-in pointer is read and held until the text is written. The
    // pointer is read once, so that the checks and the call concern the same plug-in.
    const EnginePass pass;
    const LiveStrip* strip = document && slot >= 0 && slot < kPnNumSlots ? document->live(instance) : nullptr;
    LivePlugIn* plugIn = strip ? strip->plugIns[size_t(slot)].load() : nullptr;
    // A parameter that is not live gives an empty text away from the main thread, rather than
    // asking the plug-in there.
    if (!plugIn || index < 0 || size_t(index) >= plugIn->isLive.size()
        || (!plugIn->isLive[size_t(index)] && !PnRuntime::shared().isMainThread()))
        return {};
    return textWrittenBy(
        [&](short size, char* text) { plugIn->node.GetControlValueString(short(index), value, size, text); });
}

std::optional<int32_t> PnPlugInParamFromText(
    PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& text)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    Long value = 0;
    return plugIn && plugIn->GetControlValueFromString(short(index), text, value) == 0 ? std::optional(value)
                                                                                       : std::nullopt;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

namespace {

// Results of loading and saving. Callers take 0 for success, so no code here may be 0.
constexpr int32_t kNoPlugIn = -50;
constexpr int32_t kDamagedFile = -39;
constexpr int32_t kNoFile = -43;
constexpr int32_t kWriteFails = -36;

// Third-party names can contain characters that are invalid in file names.
std::string asFileName(std::string name)
{
    std::ranges::replace(name, '/', ':');
    // A leading dot would hide the folder, and a name of ".." would lead out of it. An empty name
    // becomes "_", so that it still makes a folder of its own.
    return name.empty() || name.front() == '.' ? '_' + name : name;
}

void tellOfSetting(const PnProject* project, int32_t instance, int32_t slot)
{
    notices::post(plugInSettingLoadedNotification, project, { instance, slot });
}

// The paths under which the factory presets are listed and remembered.
std::vector<std::string> factoryPaths(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    // Position in this list is the preset's index in the plug-in. PnPlugInLoadFile and
    // PnPlugInFactorySelect rely on that, so the list must not be sorted or thinned out.
    std::vector<std::string> paths;
    const PlugInSlot* found = slotAt(document, instance, slot);
    const auto extension = found ? "." + PnPlugInSettingExtension(catalogue().find(found->identity())) : "";
    for (int32_t index = 0, count = PnPlugInFactoryCount(document, instance, slot); index < count; ++index) {
        paths.push_back(PnPlugInFactoryName(document, instance, slot, index) + extension);
        // A slash in a preset's name would look like a folder: "Bass/Warm" is listed as
        // "Bass:Warm" plus the extension.
        std::ranges::replace(paths.back(), '/', ':');
    }
    return paths;
}

}  // namespace

std::string PnPlugInSettingFolder(int32_t plugIn, bool isUsers)
{
    const auto* record = catalogue().at(plugIn);
    if (!record)
        return {};
    const auto support = applicationSupportFolder(isUsers ? Domain::User : Domain::Machine) / "Pelion";
    return record->isOwn ? support / "Plug-In Settings" / record->menuName
                         : support / "Presets" / asFileName(record->category) / asFileName(record->menuName);
}

std::string PnPlugInSettingExtension(int32_t plugIn)
{
    const auto* record = catalogue().at(plugIn);
    // An index of -1, for a plug-in that is not installed, also gives "pst".
    return record && !record->isOwn ? "aupreset" : "pst";
}

int32_t PnPlugInLoadFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path)
{
    PlugInSlot* found = slotAt(document, instance, slot);
    if (!found || !found->plugIn())
        return kNoPlugIn;
    // Presets are tried first, as their paths name no file on disk and the checks below would turn
    // them away.
    const auto presets = factoryPaths(document, instance, slot);
    if (const auto preset = std::ranges::find(presets, path); preset != presets.end())
        return PnPlugInFactorySelect(document, instance, slot, int32_t(preset - presets.begin())) ? 0 : kDamagedFile;
    if (!doesDiskAnswer(path, diskStart))
        return kNoFile;
    document->knownFiles.others.insert(path);
    std::error_code error;
    // A ".pst" file is read as a setting even by a sampler; other files are taken as its
    // instrument. Here 0 tells only that the file exists and was handed over.
    if (!path.ends_with(".pst") && found->takesInstruments()) {
        if (!std::filesystem::is_regular_file(path, error))
            return kNoFile;
        document->knownFiles.instruments.insert(path);
        found->playInstrument(path);
        return 0;
    }
    if (!path.ends_with(".pst") && found->takesAudioFiles()) {
        // The plug-in reports only that it failed, so the file is looked up afterwards to tell a
        // missing one from one it cannot use.
        if (found->plugIn()->SetUsedFiles({CFileRef(path.c_str())}) != 0)
            return std::filesystem::exists(path, error) ? kDamagedFile : kNoFile;
        tellOfSetting(document, instance, slot);
        return 0;
    }
    const auto contents = readFile(path, largest::setting);
    if (!contents)
        return kNoFile;
    const auto setting = readPlugInSetting(*contents);
    if (!setting || !found->takeSetting(*setting, path))
        return kDamagedFile;
    // The files that the setting refers to are noted only once the plug-in has taken it.
    addFilesOf(*setting, document->knownFiles);
    tellOfSetting(document, instance, slot);
    return 0;
}

int32_t PnPlugInSaveFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path)
{
    PlugInSlot* found = slotAt(document, instance, slot);
    if (!found)
        return kNoPlugIn;
    const auto setting = writePlugInSetting(found->data());
    // The size limit is the one used for reading, so that no file is written that PnPlugInLoadFile
    // would then refuse. It is checked before the chosen file is touched.
    if (setting.size() > largest::setting || !doesDiskAnswer(path) || replaceChosenFile(path, setting))
        return kWriteFails;
    // The path becomes the slot's setting only after the file is written.
    found->setSettingPath(path);
    return 0;
}

bool PnPlugInRestoreSetting(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data)
{
    PlugInSlot* found = slotAt(document, instance, slot);
    const auto setting = readPlugInSetting(data);
    if (!found || !setting)
        return false;
    // A sampler only searches for its instrument when it is created.
    return found->takesInstruments() ? PnInsertSetData(document, instance, slot, data)
                                     : found->takeSetting(*setting, setting->settingPath);
}

std::string PnPlugInSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->identity().settingPath : std::string();
}

std::vector<std::string> PnPlugInSettingPaths(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<std::string> paths;
    const PlugInSlot* found = slotAt(document, instance, slot);
    if (!found)
        return paths;
    const int32_t plugIn = catalogue().find(found->identity());
    const auto extension = "." + PnPlugInSettingExtension(plugIn);
    for (const bool isUsers : {true, false}) {
        for (const auto& file : filesBelow(PnPlugInSettingFolder(plugIn, isUsers), {.extension = extension}))
            paths.push_back(file);
    }
    // Sorting comes before the rest is added, so user and machine files mix by name while
    // instruments or presets stay at the end in their own order.
    sortByName(paths);
    std::ranges::move(
        found->takesInstruments() ? PnSamplerInstrumentPaths(plugIn, document) : factoryPaths(document, instance, slot),
        std::back_inserter(paths));
    return paths;
}

int32_t PnPlugInFactoryCount(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    int32_t count = 0;
    // The first empty name ends the count. A slot without a loaded plug-in gives an empty name at
    // once, and so 0.
    while (!PnPlugInFactoryName(document, instance, slot, count).empty())
        ++count;
    return count;
}

std::string PnPlugInFactoryName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    return plugIn ? plugIn->CopyFactorySettingName(index).value_or("") : std::string();
}

bool PnPlugInFactorySelect(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index)
{
    const auto presets = factoryPaths(document, instance, slot);
    const bool exists = index >= 0 && index < std::ssize(presets);
    // If the preset exists, the plug-in is loaded, as the list is empty otherwise. That is why
    // findLoaded needs no null check here.
    if (!exists || findLoaded(document, instance, slot)->SetProgram(index) != 0)
        return false;
    // The remembered path comes from the same list that PnPlugInLoadFile searches, so loading it
    // later selects this preset again.
    slotAt(document, instance, slot)->setSettingPath(presets[size_t(index)]);
    tellOfSetting(document, instance, slot);
    return true;
}

std::vector<std::string> PnPlugInUsedFiles(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<std::string> paths;
    PlugInSlot* found = slotAt(document, instance, slot);
    if (!found || !found->plugIn())
        return paths;
    // A sampler's instrument is held by the slot, apart from the files that the plug-in itself
    // reports.
    if (const auto instrument = found->instrumentPath(); !instrument.empty())
        paths.push_back(instrument);
    std::vector<CFileRef> files;
    found->plugIn()->GetUsedFiles(files);
    for (const auto& file : files)
        paths.emplace_back(file);
    return paths;
}

// ---- Displays and further outputs ----------------------------------------------------------------------------------

std::vector<PnPoint> PnPlugInCurve(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t kind)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    Long count = 0;
    float* x = nullptr;
    float* y = nullptr;
    std::vector<PnPoint> points;
    if (!plugIn || plugIn->GetXYPath(kind, count, &x, &y) != 0 || !x || !y)
        return points;
    // The points are copied, so the result does not depend on the plug-in's own arrays.
    for (Long i = 0; i < count; ++i)
        points.push_back({ x[i], y[i] });
    return points;
}

std::unique_ptr<KxDSPDataSource> PnPlugInDataSource(
    PNDOCUMENT document, int32_t instance, int32_t slot, KxDSPDataSourceType type)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    // The caller owns the new data source.
    return std::unique_ptr<KxDSPDataSource>(
        plugIn ? static_cast<KxDSPDataSource*>(plugIn->MakeViewDataSource(int(type))) : nullptr);
}

int32_t PnPlugInOutputBusCount(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    auto* plugIn = dynamic_cast<MDPlug*>(findLoaded(document, instance, slot));
    // A loaded MDPlug has at least its main output, even if it states no buses. Other kinds of
    // plug-in, and slots with none loaded, give 0.
    return plugIn ? std::max(plugIn->numOutputBuses, 1) : 0;
}

int32_t PnPlugInOutputBusChannels(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus)
{
    auto* plugIn = dynamic_cast<MDPlug*>(findLoaded(document, instance, slot));
    // A bus out of range has 0 channels, which PnPlugInOutputBusName takes to mean that there is
    // no such bus.
    return plugIn && bus >= 0 && bus < PnPlugInOutputBusCount(document, instance, slot)
        ? channelCount(plugIn->outputBusFormat[size_t(bus)])
        : 0;
}

std::string PnPlugInOutputBusName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus, bool isShort)
{
    const int32_t channels = PnPlugInOutputBusChannels(document, instance, slot, bus);
    if (channels == 0)
        return {};
    // Channels are numbered from 1 across all buses. With buses of 2, 2 and 1 channels, bus 1 is
    // "3-4" and bus 2 is "5", or "Output 5" in full.
    int32_t first = 1;
    for (int32_t before = 0; before < bus; ++before)
        first += PnPlugInOutputBusChannels(document, instance, slot, before);
    const auto numbers = std::to_string(first) + (channels > 1 ? "-" + std::to_string(first + channels - 1) : "");
    return isShort ? numbers : "Output " + numbers;
}
