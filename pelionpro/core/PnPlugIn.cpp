/*
 * Gives the program access to the plug-ins in a project's slots, addressed by document, strip
 * instance and slot number. The calls look their slot up anew, with find() for its data or
 * findLoaded() for the plug-in itself, and answer with an empty value, false or an error if there
 * is none. A slot's plug-in is exchanged through the project's setPlugIn(), while the bypass bits
 * are kept with the strip and have to be set alongside. When a setting file or a factory setting
 * has been loaded, a notice is posted for the project.
 */
#include "pelionpro/core/PnPlugIn.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>

#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxfiles/Source/CFileRef.h"
#include "pelionpro/core/EngineAccess.h"
#include "pelionpro/core/PnProject.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/ProjectFile.h"
#include "platform/base/Folders.h"
#include "platform/base/Notices.h"
#include "platform/base/ReplaceFile.h"

using namespace pelion;

namespace {

PlugInCatalogue& catalogue() { return PnRuntime::shared().catalogue; }

// Null stands for a missing document or strip, a slot number out of range, and an empty slot
// alike.
PlugInSlot* find(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const Strip* strip = document ? document->find(instance) : nullptr;
    return strip && slot >= 0 && slot < kPnNumSlots ? strip->slots[size_t(slot)].get() : nullptr;
}

// Also null if the slot is filled but its plug-in is not loaded. Such a slot still has its
// identity and data, so calls that need only those use find().
CPlugIn* findLoaded(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = find(document, instance, slot);
    return found ? found->plugIn() : nullptr;
}

// Calls an operation that writes a text into a buffer.
template <typename Write>
std::string textFrom(Write write)
{
    std::array<char, 256> text {};
    write(short(text.size()), text.data());
    return text.data();
}

}  // namespace

// ---- The catalogue -------------------------------------------------------------------------------------------------

int32_t PnPlugInCount() { return catalogue().count(); }
const PnPlugInRecord* PnPlugInRecordAt(int32_t index) { return catalogue().at(index); }

bool PnPlugInIsOffered(int32_t index)
{
    const auto* record = catalogue().at(index);
    // A record that is not for a category is offered as soon as it exists. One for a category is
    // offered only while there are instruments under its menu name.
    if (!record || !record->isForCategory)
        return record != nullptr;
    Long first = 0;
    Long count = 0;
    PnRuntime::shared().instruments.GetInstrumentRange(record->menuName, first, count);
    return count > 0;
}

// ---- Slots ---------------------------------------------------------------------------------------------------------

std::optional<PnInsert> PnInsertGet(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = find(document, instance, slot);
    if (!found)
        return std::nullopt;
    return PnInsert { catalogue().find(found->identity()), found->identity().name, found->plugIn() != nullptr,
        found->identity().configuration };
}

bool PnInsertSet(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t plugIn, int32_t configuration)
{
    Strip* strip = document ? document->find(instance) : nullptr;
    const auto* record = catalogue().at(plugIn);
    if (!strip || slot < 0 || slot >= kPnNumSlots || (plugIn >= 0 && !record))
        return false;
    // Only a negative index gets here without a record: it empties the slot.
    if (!record)
        return document->setPlugIn(*strip, size_t(slot), std::nullopt);
    // The first slot of an instrument strip takes only instruments, and instruments go nowhere
    // else. An effect for slot 0 of such a strip is refused, as is an instrument for slot 1.
    if (record->isInstrument != (strip->isInstrument() && slot == 0))
        return false;
    PlugInData data;
    data.typeCode = record->typeCode;
    data.makerCode = record->makerCode;
    data.name = record->menuName;
    data.configuration = configuration;
    // The bypass bit belongs to the strip's slot, not to the plug-in. Without this, the new
    // plug-in would take over the bypass of the one before.
    strip->live.set(kPnBypass + slot, 0, nullptr);
    return document->setPlugIn(*strip, size_t(slot), std::move(data));
}

std::vector<uint8_t> PnInsertGetData(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = find(document, instance, slot);
    return found ? writePlugInSetting(found->data()) : std::vector<uint8_t>();
}

bool PnInsertSetData(PNDOCUMENT document, int32_t instance, int32_t slot, std::span<const uint8_t> data)
{
    Strip* strip = document ? document->find(instance) : nullptr;
    auto plugIn = readPlugInSetting(data);
    // Empty data may come without a plug-in and then empties the slot, which matches what
    // PnInsertGetData() returns for an empty one. Other data that cannot be read is refused before
    // anything changes.
    if (!strip || slot < 0 || slot >= kPnNumSlots || (!plugIn && !data.empty()))
        return false;
    document->setPlugIn(*strip, size_t(slot), std::move(plugIn));
    return true;
}

namespace {

// Puts a plug-in into a slot, where it replaces what is there, or pushes it on, with what follows up to a free slot.
bool place(PnProject& project, Strip& strip, size_t slot, PlugInData plugIn, bool isBypassed, bool replaces)
{
    const auto isTaken = [&](size_t at) { return strip.slots[at] != nullptr; };
    if (!replaces && isTaken(slot)) {
        // Finds the nearest free slot from here on. If there is none, the call fails before
        // anything has changed, which copyOrMove() relies on.
        size_t free = slot;
        while (free < strip.slots.size() && isTaken(free))
            ++free;
        if (free == strip.slots.size())
            return false;
        // Works back from the free slot, so that each plug-in is copied before its slot is
        // overwritten. With A, B and C in slots 0 to 2 and slot 1 as the target, C goes to 3, then
        // B to 2, and the new one takes slot 1 below.
        for (; free > slot; --free) {
            // `bypassed` has one bit per slot, and the bit moves along with its plug-in.
            const bool wasBypassed = strip.live.values().bypassed >> (free - 1) & 1;
            strip.live.set(int32_t(kPnBypass + free), wasBypassed, nullptr);
            project.setPlugIn(strip, free, strip.slots[free - 1]->data());
        }
    }
    strip.live.set(int32_t(kPnBypass + slot), isBypassed, nullptr);
    project.setPlugIn(strip, slot, std::move(plugIn));
    return true;
}

bool copyOrMove(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces, bool moves)
{
    const PlugInSlot* source = find(document, from.instance, from.slot);
    Strip* target = document ? document->find(to.instance) : nullptr;
    if (!source || !target || to.slot < 0 || to.slot >= kPnNumSlots)
        return false;
    const auto isForInstrument = [&](PnSlot at) { return document->find(at.instance)->isInstrument() && at.slot == 0; };
    if (isForInstrument(from) != isForInstrument(to))
        return false;
    // Without this, a copy onto itself that does not replace would push the plug-in on and leave
    // it there twice.
    if (from.instance == to.instance && from.slot == to.slot)
        return true;
    Strip& origin = *document->find(from.instance);
    // A copy is taken now, as emptying the slot below may end what `source` points to.
    PlugInData data = source->data();
    const bool isBypassed = origin.live.values().bypassed >> from.slot & 1;
    // Emptied before placing, so that the freed slot can take up what is pushed on. In a full
    // strip, a move from slot 3 to slot 1 can thus push 2 to 3 and 1 to 2.
    if (moves)
        document->setPlugIn(origin, size_t(from.slot), std::nullopt);
    if (place(*document, *target, size_t(to.slot), data, isBypassed, replaces))
        return true;
    // Nothing else has changed, so putting the data back undoes the move. For this, place() was
    // given a copy.
    if (moves)
        document->setPlugIn(origin, size_t(from.slot), std::move(data));
    return false;
}

}  // namespace

bool PnInsertMove(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces)
{
    return copyOrMove(document, from, to, replaces, true);
}

bool PnInsertCopy(PNDOCUMENT document, PnSlot from, PnSlot to, bool replaces)
{
    return copyOrMove(document, from, to, replaces, false);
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
    if (!plugIn || index < 0 || index > plugIn->PlugInfo(kInfoControlCount))
        return std::nullopt;
    const auto control = short(index);
    PnParamRecord record;
    record.name = textFrom([&](short size, char* text) { plugIn->GetControlName(control, size, text); });
    record.path = textFrom([&](short size, char* text) { plugIn->GetControlPath(control, size, text); });
    record.unit = textFrom([&](short size, char* text) { plugIn->GetControlUnit(control, size, text); });
    record.limit = plugIn->GetControlValueLimit(control);
    record.defaultValue = plugIn->GetControlValueDefault(control);
    // Only the lower 24 bits are passed on.
    record.flags = plugIn->GetControlFlags(control) & 0xFFFFFF;
    return record;
}

std::string PnPlugInParamText(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value)
{
    const EnginePass pass;
    const LiveStrip* strip = document && slot >= 0 && slot < kPnNumSlots ? document->live(instance) : nullptr;
    LivePlugIn* plugIn = strip ? strip->plugIns[size_t(slot)].load() : nullptr;
    // Off the main thread, only parameters marked in `isLive` are asked for their text. The others
    // give an empty one, as does an index beyond that list.
    if (!plugIn || index < 0 || size_t(index) >= plugIn->isLive.size()
        || (!plugIn->isLive[size_t(index)] && !PnRuntime::shared().isMainThread()))
        return {};
    return textFrom([&](short size, char* text) { plugIn->node.GetControlValueString(short(index), value, size, text); });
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

constexpr int32_t kNoPlugIn = -50;
constexpr int32_t kDamagedFile = -39;
constexpr int32_t kNoFile = -43;
constexpr int32_t kWriteFails = -36;
constexpr const char* kSettingExtension = ".pst";

std::optional<std::vector<uint8_t>> contentsOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return std::nullopt;
    // An empty file gives empty bytes rather than no value, so callers can tell it from a file
    // that cannot be opened.
    return std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {});
}

void tellOfSetting(const PnProject* project, int32_t instance, int32_t slot)
{
    notices::post(plugInSettingLoadedNotification, project, { instance, slot });
}

}  // namespace

int32_t PnPlugInLoadFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path)
{
    PlugInSlot* found = find(document, instance, slot);
    if (!found || !found->plugIn())
        return kNoPlugIn;
    // If the plug-in takes instruments, a path without the setting extension is taken as an
    // instrument. In all other cases the file is read as a setting.
    if (!path.ends_with(kSettingExtension) && found->takesInstruments()) {
        if (!std::filesystem::is_regular_file(path))
            return kNoFile;
        // The 0 below only means that the file has been handed over, as instruments are loaded on
        // a background thread. No notice is posted here.
        found->playInstrument(path);
        return 0;
    }
    const auto contents = contentsOf(path);
    if (!contents)
        return kNoFile;
    const auto setting = readPlugInSetting(*contents);
    if (!setting || !found->takeSetting(*setting, path))
        return kDamagedFile;
    tellOfSetting(document, instance, slot);
    return 0;
}

int32_t PnPlugInSaveFile(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& path)
{
    PlugInSlot* found = find(document, instance, slot);
    // Saving needs only the slot's data, so unlike loading it also works while the plug-in is not
    // loaded.
    if (!found)
        return kNoPlugIn;
    // replaceFile() gives a true value on failure. The slot then keeps its former setting path.
    if (replaceFile(path, writePlugInSetting(found->data())))
        return kWriteFails;
    found->setSettingPath(path);
    return 0;
}

std::string PnPlugInSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = find(document, instance, slot);
    return found ? found->identity().settingPath : std::string();
}

std::vector<std::string> PnPlugInSettingPaths(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<std::string> paths;
    const PlugInSlot* found = find(document, instance, slot);
    if (!found)
        return paths;
    for (const auto domain : { Domain::User, Domain::Machine }) {
        const auto folder
            = applicationSupportFolder(domain) / "Pelion" / "Plug-In Settings" / found->identity().name;
        std::error_code error;
        // With `error`, a folder that does not exist gives an empty loop instead of an exception.
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, error)) {
            if (entry.path().extension() == kSettingExtension)
                paths.push_back(entry.path().string());
        }
    }
    // Sorted by file name alone, so the settings of the user, the machine and their subfolders are
    // mixed. Two with the same name are both kept.
    std::ranges::sort(paths, {}, [](const auto& path) { return std::filesystem::path(path).filename().string(); });
    return paths;
}

int32_t PnPlugInFactoryCount(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    int32_t count = 0;
    // Asks with a rising index until a name is empty, so a setting without a name ends the count.
    // The result is 0 if no plug-in is loaded.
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
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    const bool exists = plugIn && index >= 0 && index < PnPlugInFactoryCount(document, instance, slot);
    if (!exists || plugIn->SetProgram(index) != 0)
        return false;
    tellOfSetting(document, instance, slot);
    return true;
}

std::vector<std::string> PnPlugInUsedFiles(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<std::string> paths;
    PlugInSlot* found = find(document, instance, slot);
    if (!found || !found->plugIn())
        return paths;
    // The instrument comes first, then the files in the plug-in's own order. A file named by both
    // appears twice.
    if (const auto instrument = found->data().instrumentPath; !instrument.empty())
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
    for (Long i = 0; i < count; ++i)
        points.push_back({ x[i], y[i] });
    return points;
}

std::unique_ptr<KxDSPDataSource> PnPlugInDataSource(
    PNDOCUMENT document, int32_t instance, int32_t slot, KxDSPDataSourceType type)
{
    CPlugIn* plugIn = findLoaded(document, instance, slot);
    // The caller becomes the owner of the source. It is null if no plug-in is loaded.
    return std::unique_ptr<KxDSPDataSource>(
        plugIn ? static_cast<KxDSPDataSource*>(plugIn->MakeViewDataSource(int(type))) : nullptr);
}

int32_t PnPlugInOutputBusCount(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    auto* plugIn = dynamic_cast<MDPlug*>(findLoaded(document, instance, slot));
    // Plug-ins that are not an MDPlug have no output buses here, while an MDPlug counts as having
    // at least one.
    return plugIn ? std::max(plugIn->numOutputBuses, 1) : 0;
}

int32_t PnPlugInOutputBusChannels(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus)
{
    auto* plugIn = dynamic_cast<MDPlug*>(findLoaded(document, instance, slot));
    return plugIn && bus >= 0 && bus < PnPlugInOutputBusCount(document, instance, slot)
        ? channelCount(plugIn->outputBusFormat[size_t(bus)])
        : 0;
}

std::string PnPlugInOutputBusName(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t bus, bool isShort)
{
    const int32_t channels = PnPlugInOutputBusChannels(document, instance, slot, bus);
    if (channels == 0)
        return {};
    // Channels are numbered from 1 through all buses. After a stereo and a mono bus, a third one
    // in stereo begins at 1 + 2 + 1 = 4 and is named "Output 4-5", or "4-5" for short; the mono
    // one before it is "Output 3".
    int32_t first = 1;
    for (int32_t before = 0; before < bus; ++before)
        first += PnPlugInOutputBusChannels(document, instance, slot, before);
    const auto numbers = std::to_string(first) + (channels > 1 ? "-" + std::to_string(first + channels - 1) : "");
    return isShort ? numbers : "Output " + numbers;
}
