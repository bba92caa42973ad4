#include "pelionpro/core/PlugIns/PnPlugInEditor.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "kxaudioengine/Sampler/MDSampler.h"
#include "kxfiles/Source/AudioFileInfo.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/Folders.h"
#include "platform/base/Notices.h"

using namespace pelion;
using std::filesystem::path;

namespace {

constexpr const char* kInstrumentExtension = ".ovt";

path supportFolder(Domain domain) { return applicationSupportFolder(domain) / "Pelion"; }

path instrumentFolder(const path& support, const PnPlugInRecord& sampler)
{
    const path all = support / "Sampler/Sampler Instruments";
    return sampler.isForCategory ? all / sampler.menuName : all;
}

constexpr int8_t kUnknownKey = 0;
constexpr int8_t kMiddleC = 60;
constexpr int8_t kFirstKey = 36;  // of sounds without a root key: the bass drum of General MIDI
constexpr int8_t kHighestKey = 127;

// A hit plays on when its key is let go, as those of drum pads are at once. Longer sounds, such as rain, end with it.
bool isHit(const CSamplerFile& sample)
{
    constexpr int kLongestHit = 10;  // seconds
    return sample.data.length / kLongestHit < sample.data.sampleRate;
}

// Zones with the same root key share a key range. If there are several, those without a root key get one key each.
void spreadOverKeys(const std::vector<CSamplerZone*>& zones)
{
    if (zones.size() == 1 && zones.front()->data.rootKey == kUnknownKey)
        zones.front()->data.rootKey = kMiddleC;

    std::array<CSamplerZone*, kHighestKey + 1> atKey {};  // a zone with this root key
    std::vector<CSamplerZone*> notes;
    for (CSamplerZone* zone : zones) {
        if (zone->data.rootKey == kUnknownKey)
            continue;
        atKey[size_t(zone->data.rootKey)] = zone;
        notes.push_back(zone);
    }
    int8_t next = kFirstKey;
    for (CSamplerZone* zone : zones) {
        auto& own = zone->data;
        if (own.rootKey != kUnknownKey)
            continue;
        while (next < kHighestKey && atKey[size_t(next)])
            ++next;
        own.rootKey = own.keyLow = own.keyHigh = next;
        atKey[size_t(next)] = zone;
        if (isHit(*zone->file))
            own.flags |= kZoneOneShot;
    }

    // Notes share the keys up to the next note, or have all of them up to a single key.
    for (CSamplerZone* note : notes) {
        auto& own = note->data;
        const auto end = [&](int step) {
            int key = own.rootKey + step;
            while (key >= 0 && key <= kHighestKey && !atKey[size_t(key)])
                key += step;
            if (key < 0 || key > kHighestKey || std::ranges::find(notes, atKey[size_t(key)]) == notes.end())
                return int8_t(key - step);
            const int halfway = (own.rootKey + key) / 2;
            return int8_t(step > 0 ? halfway : halfway + 1);
        };
        own.keyLow = end(-1);
        own.keyHigh = end(1);
    }
}

// Uses the name of the files' folder or, for a single file, its own name.
std::string instrumentNameFor(const std::vector<std::string>& audioFiles)
{
    const path first = audioFiles.front();
    const std::string name = audioFiles.size() == 1 ? first.stem() : first.parent_path().filename();
    return name.empty() || name.starts_with('.') ? "Instrument" : name;
}

path unusedPath(const path& folder, const std::string& name)
{
    path file = folder / (name + kInstrumentExtension);
    std::error_code error;
    for (int number = 2; exists(symlink_status(file, error)); ++number)
        file = folder / (name + " " + std::to_string(number) + kInstrumentExtension);
    return file;
}

}  // namespace

KxDSPEditor* PnPlugInEditor(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found && found->editing() ? &found->editing()->editor() : nullptr;
}

void PnPlugInCloseEditor(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    if (const PlugInSlot* found = slotAt(document, instance, slot); found && found->editing())
        found->editing()->closeEditor();
}

// ---- Third-party plug-ins

namespace {

Lv2Node* lv2NodeAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? dynamic_cast<Lv2Node*>(found->plugIn()) : nullptr;
}

SlotEditing* editingAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->editing() : nullptr;
}

}  // namespace

bool PnPlugInIsStuck(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const auto* editing = editingAt(document, instance, slot);
    return editing && editing->isStuck();
}

bool PnPlugInHasOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const auto* node = lv2NodeAt(document, instance, slot);
    return node && node->about().hasOwnWindow;
}

bool PnPlugInOpenOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, uintptr_t parent,
    std::function<void(int width, int height)> resize)
{
    auto* editing = editingAt(document, instance, slot);
    return editing && editing->openWindow(parent, std::move(resize));
}

void PnPlugInReportEdits(PNDOCUMENT document)
{
    if (!document)
        return;
    {
        const MidiLock lock;
        pelion::SlotEditing::passOnReports();
    }
    document->reportChanges();
}

bool PnPlugInIdleOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    auto* editing = editingAt(document, instance, slot);
    return editing && editing->idleWindow();
}

void PnPlugInCloseOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    auto* editing = editingAt(document, instance, slot);
    if (editing && editing->closeWindow())
        notices::post(plugInSettingLoadedNotification, document, {instance, slot});
}

std::vector<PnPlugInFile> PnPlugInFiles(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<PnPlugInFile> files;
    if (const auto* node = lv2NodeAt(document, instance, slot)) {
        for (auto& path : node->playedFiles())
            files.push_back({node->about().files[files.size()].name, std::move(path), false});
    }
    if (const auto* found = slotAt(document, instance, slot); found && found->takesAudioFiles()) {
        const auto played = PnPlugInUsedFiles(document, instance, slot);
        files.push_back({"Audio File", played.empty() ? std::string() : played.front(), true});
    }
    return files;
}

bool PnPlugInSetFile(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& path)
{
    if (const auto* found = slotAt(document, instance, slot); found && found->takesAudioFiles())
        return index == 0 && PnPlugInLoadFile(document, instance, slot, path) == 0;
    auto* node = lv2NodeAt(document, instance, slot);
    if (!node || index < 0 || !node->playFile(size_t(index), path))
        return false;
    document->knownFiles.others.insert(path);
    return true;
}

std::string PnPlugInWindowTitle(PNDOCUMENT document, int32_t instance)
{
    return document && document->callbacks.pluginWindowTitle ? document->callbacks.pluginWindowTitle(instance) : "";
}

std::string PnPlugInUserSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& name)
{
    const auto insert = PnInsertGet(document, instance, slot);
    const auto* record = insert ? PnPlugInRecordAt(insert->plugIn) : nullptr;
    if (!record || name.empty() || name.starts_with('.') || name.find_first_of({"/\0", 2}) != std::string::npos)
        return {};
    const path folder = PnPlugInSettingFolder(insert->plugIn, true);
    std::error_code error;
    create_directories(folder, error);
    const auto extension = "." + PnPlugInSettingExtension(insert->plugIn);
    return folder / (name.ends_with(extension) ? name : name + extension);
}

// ---- Samplers

bool PnPlugInTakesInstruments(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found && found->takesInstruments();
}

std::string PnPlugInInstrumentPath(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->instrumentPath() : "";
}

bool PnSamplerInstrumentsAreArriving() { return PnRuntime::shared().instruments.areArriving(); }

std::vector<std::string> PnSamplerInstrumentPaths(int32_t plugIn)
{
    std::vector<std::string> paths;
    const auto* record = PnPlugInRecordAt(plugIn);
    if (!record)
        return paths;
    for (const path& support : {supportFolder(Domain::User), supportFolder(Domain::Machine), resourceFolder()}) {
        std::error_code error;
        std::filesystem::recursive_directory_iterator entry(
            instrumentFolder(support, *record), std::filesystem::directory_options::skip_permission_denied, error);
        for (std::error_code ignored; !error && entry != end(entry); entry.increment(error)) {
            if (entry->path().extension() == kInstrumentExtension && entry->is_regular_file(ignored))
                paths.push_back(entry->path());
        }
    }
    std::ranges::stable_sort(paths, {}, [](const path& file) { return file.stem(); });
    return paths;
}

PnNewInstrument PnSamplerMakeInstrument(int32_t plugIn, const std::vector<std::string>& audioFiles, int lowestOctave)
{
    PnNewInstrument result;
    CSamplerInst instrument(false);
    std::vector<CSamplerZone*> zones;
    for (const auto& audioFile : audioFiles) {
        const CFileRef file(audioFile.c_str());
        AudioFileInfo info;
        const bool hasSound = GetAudioFileInfo(file, &info) == 0 && !info.isRaw && info.numFrames > 0;
        auto sample = std::make_unique<CSamplerFile>(&file);
        auto zone = std::make_unique<CSamplerZone>(instrument.GetNextIndex(kSamplerZone));
        zone->data.rootKey = kUnknownKey;
        if (!hasSound || !sample->SearchInstrument(zone->data, false, false, lowestOctave)) {
            result.unreadableFiles.push_back(audioFile);
            continue;
        }
        zone->file = instrument.AddObject(std::move(sample));
        zones.push_back(instrument.AddObject(std::move(zone)));
    }
    const auto* record = PnPlugInRecordAt(plugIn);
    if (zones.empty() || !record)
        return result;
    spreadOverKeys(zones);
    // So that the instrument does not sound with the settings of the one that the sampler played before.
    MDSampler().StoreParamToInstrument(false, &instrument);

    const path folder = instrumentFolder(supportFolder(Domain::User), *record);
    std::error_code error;
    create_directories(folder, error);
    const path target = unusedPath(folder, instrumentNameFor(audioFiles));
    instrument.setName(target.stem().string());
    if (const CFileRef file(target.c_str()); instrument.Save(&file) == 0)
        result.path = target;
    return result;
}
