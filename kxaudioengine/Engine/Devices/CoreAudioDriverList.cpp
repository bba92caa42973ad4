/*
 * Keeps numbered lists of the audio devices, in which an output and an input that belong together
 * form one entry. ScanCoreAudioDrivers() fills them from AudioDevices, and the lookups by index or
 * name work on these copies until the next scan. Indexes and entry pointers therefore hold until
 * then; RescanCoreAudioDrivers() finds the chosen devices again. With the feature for a separate
 * input device there is a second list for inputs, and listOf() and isInputList() decide which list
 * and which ID of an entry a side means. Hardware IDs in the settings help to recognize a device
 * whose name has changed.
 */
#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>
#include <vector>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Settings.h"

// Indexes of the chosen devices, or -1 for none: the first in gCoreAudioDriver, the second in
// gCoreAudioDriverInput. The second is updated only while the input device is separate.
int gCoreAudio = -1;
int gCoreAudio2 = -1;

namespace {

using Entries = std::vector<CoreAudioDriverInfo>;

// Pairs and single outputs. Without a separate input device, this list answers for both sides.
Entries gCoreAudioDriver;
// Empty unless the input device is separate.
Entries gCoreAudioDriverInput;

constexpr uint32_t kBuiltIn = bytes::fourCC("bltn");
constexpr double kCommonRate = 44100;

bool hasSeparateInput() { return CMDConfiguration::IsFeatureEnabled(kFeatureSeparateInputDevice); }

// Asking for the input side is not enough: without the feature, inputs are looked up in the common
// list, whose entries are identified by their output device.
bool isInputList(AudioSide side) { return side == AudioSide::Input && hasSeparateInput(); }

const Entries& listOf(AudioSide side) { return isInputList(side) ? gCoreAudioDriverInput : gCoreAudioDriver; }

AudioDeviceId deviceOf(const CoreAudioDriverInfo& entry, bool isInput)
{
    return isInput ? entry.inputDevice : entry.outputDevice;
}

// The result points into `entries`, so it is valid as long as they are, and its distance from the
// first entry is the index.
template <typename Condition>
const CoreAudioDriverInfo* findEntry(const Entries& entries, Condition isMeant)
{
    const auto found = std::find_if(entries.begin(), entries.end(), isMeant);
    return found == entries.end() ? nullptr : &*found;
}

// ---- One device ----------------------------------------------------------------------------------------------------

eApogeeDeviceID apogeeModelOf(const std::string& name)
{
    static constexpr std::array<std::pair<const char*, int>, 6> models {
        { { "Ensemble", 1 }, { "Duet", 2 }, { "Symphony", 3 }, { "One", 4 }, { "ONE", 4 }, { "GiO", 5 } } };
    // Looks for the model anywhere in the name, with matching case, and takes the first hit in the
    // order of the table: "Ensemble 2" gives 1, and both "One" and "ONE" give 4.
    const auto model = std::find_if(
        models.begin(), models.end(), [&](const auto& entry) { return name.find(entry.first) != std::string::npos; });
    // 0 means that it is none of these models; tellApogeeDevice() relies on that.
    return eApogeeDeviceID(model == models.end() ? 0 : model->second);
}

// A format at 44100 Hz settles the question, as does one without a rate if the device's range
// includes 44100. Otherwise, formats with other rates mean no. If no format names a rate, the
// current format decides, and an unknown current rate counts as yes.
bool CoreAudioDeviceCan44100(const AudioDevice& device, AudioSide side)
{
    const auto ranges = device.rates();
    // The range must be a real one: 32000 to 96000 counts, while one with equal ends does not.
    const bool isInRange = !ranges.empty() && ranges.front().minimum > 0
        && ranges.front().minimum < ranges.front().maximum && ranges.front().contains(kCommonRate);
    bool isKnown = false;
    for (const AudioFormat& format : device.formats(side)) {
        // A format without a rate supports all rates of the device.
        if (format.rate == kCommonRate || (format.rate <= 0 && isInRange))
            return true;
        // With formats at 48000 and 96000 this becomes true, and the result is false whatever the
        // current rate is.
        isKnown = isKnown || format.rate > 0;
    }
    const auto current = device.format(side);
    return !isKnown && (!current || current->rate <= 0 || current->rate == kCommonRate);
}

// Fills in the ID of one side. The other one stays open until DeviceScan::pair() finds a partner.
CoreAudioDriverInfo describe(const AudioDevice& device, AudioSide side)
{
    CoreAudioDriverInfo entry;
    entry.name = device.name();
    entry.can44100 = CoreAudioDeviceCan44100(device, side);
    entry.isIPC = CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32) && device.uniqueId() == "Audio_IPC";
    entry.apogeeModel = apogeeModelOf(entry.name);
    entry.transport = device.transport().value_or(0);
    if (side == AudioSide::Output) {
        // Kept separately, because merged() replaces the name of a pair with that of its input.
        entry.outputName = entry.name;
        entry.outputDevice = device.id();
    } else {
        entry.inputDevice = device.id();
    }
    return entry;
}

// ---- Outputs and inputs that belong together -----------------------------------------------------------------------

// "Built-in Output" and "Built-in Input" are "Built-in Output/Input".
std::string joinedName(const std::string& output, const std::string& input)
{
    // Other inputs are simply appended: "Speakers" and "Line In" give "Speakers/Line In".
    if (!input.starts_with("Built-in"))
        return output + "/" + input;
    const auto rest = afterCommonStart(input, output);
    // If the input's name has nothing of its own to add, the output's name is enough.
    return rest.empty() ? output : output + "/" + std::string(rest);
}

// Sorts the devices into outputs and inputs, then joins those that belong together. All devices
// must have been added before pair() runs, since belongTogether() depends on the final number of
// built-in outputs.
class DeviceScan {
public:
    explicit DeviceScan(const std::vector<std::shared_ptr<AudioDevice>>& devices)
    {
        for (const auto& device : devices)
            add(*device);
        pair();
    }

    Entries outputList() const { return listWith(m_outputs, &CoreAudioDriverInfo::inputDevice); }
    Entries inputList() const { return listWith(m_inputs, &CoreAudioDriverInfo::outputDevice); }

private:
    void add(const AudioDevice& device)
    {
        // Entries are found again by their names, so a device without one cannot be listed.
        if (device.name().empty())
            return;
        const bool isOutput = !device.formats(AudioSide::Output).empty();
        // Described even if the device has no input formats, because its transport and isIPC are
        // needed below.
        const CoreAudioDriverInfo input = describe(device, AudioSide::Input);
        if (isOutput)
            m_outputs.push_back(describe(device, AudioSide::Output));
        // A device with both sides gets into both lists and is paired with itself later through
        // its equal name. The IPC device counts as an input even without formats.
        if (!device.formats(AudioSide::Input).empty() || input.isIPC)
            m_inputs.push_back(input);
        else if (isOutput && input.transport == kBuiltIn)
            ++m_numBuiltInOutputs;
    }

    // Equal names are enough. Otherwise both must be built-in; if the input device is separate,
    // there must also be exactly one built-in output without an input, as with two of them it
    // would be unclear which one the input belongs to.
    bool belongTogether(const CoreAudioDriverInfo& output, const CoreAudioDriverInfo& input) const
    {
        if (output.name == input.name)
            return true;
        // The null device is never paired with another device.
        const AudioDeviceId none = AudioDevices::current()->nullDevice().id();
        const bool areBuiltIn = output.transport == kBuiltIn && input.transport == kBuiltIn
            && output.outputDevice != none && input.inputDevice != none;
        return areBuiltIn && (!hasSeparateInput() || m_numBuiltInOutputs == 1);
    }

    void pair()
    {
        for (auto& output : m_outputs) {
            // The search does not stop at the first match: an output with two matching inputs
            // gives two pairs.
            for (auto& input : m_inputs) {
                if (!belongTogether(output, input))
                    continue;
                // Both IDs are set before merged() copies the output, so that the pair has them,
                // too. They also keep the two entries out of the single ones in listWith().
                output.inputDevice = input.inputDevice;
                input.outputDevice = output.outputDevice;
                m_pairs.push_back(merged(output, input));
            }
        }
    }

    // Makes one entry of two: the output's data under the input's name. outputName still has the
    // name of the output.
    CoreAudioDriverInfo merged(const CoreAudioDriverInfo& output, const CoreAudioDriverInfo& input) const
    {
        CoreAudioDriverInfo pair = output;
        pair.name = input.name;
        pair.isSameDevice = output.outputDevice == input.inputDevice;
        if (!pair.isSameDevice) {
            // The IDs differ, but the input device can be composed of several, with the output
            // among them. That counts as the same device, too.
            const auto device = AudioDevices::current()->find(input.inputDevice);
            const auto parts = device ? device->subDevices() : std::vector<AudioDeviceId>();
            pair.isSameDevice = std::find(parts.begin(), parts.end(), output.outputDevice) != parts.end();
        }
        // Several built-in outputs can share one input. Named after that input alone, their
        // entries could not be told apart in the common list, so the output's name is put in
        // front.
        if (!hasSeparateInput() && m_numBuiltInOutputs > 1 && pair.transport == kBuiltIn && output.name != input.name)
            pair.name = joinedName(output.name, input.name);
        return pair;
    }

    // Returns all pairs, followed by the entries of one side that have no partner.
    Entries listWith(const Entries& entries, AudioDeviceId CoreAudioDriverInfo::*partner) const
    {
        Entries list = m_pairs;
        // A partner ID of 0 marks entries that pair() left alone. With two pairs and three single
        // outputs, the list has five entries, with the pairs at 0 and 1.
        std::copy_if(entries.begin(), entries.end(), std::back_inserter(list),
            [=](const CoreAudioDriverInfo& entry) { return entry.*partner == 0; });
        return list;
    }

    Entries m_outputs;
    Entries m_inputs;
    Entries m_pairs;
    int m_numBuiltInOutputs = 0;  // built-in outputs without a matching input
};

// Reports one device at most: the last in the list whose name contains a known model.
void tellApogeeDevice(const std::vector<std::shared_ptr<AudioDevice>>& devices)
{
    const auto last = std::find_if(
        devices.rbegin(), devices.rend(), [](const auto& device) { return apogeeModelOf(device->name()) != 0; });
    if (last != devices.rend()) {
        CMDPelionInterface::ApogeeDeviceFound(
            apogeeModelOf((*last)->name()), (*last)->configurationApplication().value_or(""));
    }
}

// ---- Other names of a device ---------------------------------------------------------------------------------------

// By the names that devices had when they were chosen, or seen first. Equal devices can change names when they are
// switched on.
constexpr const char* kHardwareIds = "AudioHardwareIds";

void rememberHardwareIds(const std::vector<std::shared_ptr<AudioDevice>>& devices)
{
    const auto before = settings::value(kHardwareIds).dictionary();
    auto known = before;
    for (const auto& device : devices) {
        // try_emplace keeps an ID that is already stored for the name. Otherwise, an equal device
        // that now bears the name would displace the one that was chosen.
        if (const auto id = device->hardwareId(); !id.empty())
            known.try_emplace(device->name(), Setting(id));
    }
    // This runs at each scan, so the settings are written only if a name was added.
    if (known != before)
        settings::setValue(kHardwareIds, known);
}

// An interface that comes back can have another name: that of another profile or sound server, or of an equal
// interface.
const CoreAudioDriverInfo* findEntryByName(const Entries& entries, const char* name, bool isInput)
{
    const auto* system = AudioDevices::current();
    const Setting known = settings::value(kHardwareIds);
    const auto* id = std::get_if<std::string>(&known[name].value());
    // False for every entry if no ID is stored for the name; then the name alone decides.
    const auto isMeant = [&](const CoreAudioDriverInfo& entry) {
        const auto device = system && id ? system->find(deviceOf(entry, isInput)) : nullptr;
        return device && device->hasHardwareId(*id);
    };
    // An entry with the right name and the right ID comes first, then one with the right ID under
    // another name, and last the name alone. If "Duet" was stored with the ID A, but A is now
    // called "Duet 2" and "Duet" has the ID B, the result is "Duet 2".
    const auto* named = findEntry(entries, [=](const auto& each) { return each.name == name; });
    const auto* meant = named && isMeant(*named) ? named : findEntry(entries, isMeant);
    return meant ? meant : named;
}

// Returns the first entry whose device was not in the earlier list, or null. Devices are compared
// by ID, so neither a new name nor a new position makes one new, and nor does an output's new
// partner.
const CoreAudioDriverInfo* newEntry(const Entries& entries, const Entries& before, bool isInput)
{
    return findEntry(entries, [&](const CoreAudioDriverInfo& entry) {
        return !findEntry(before, [&](const CoreAudioDriverInfo& old) {
            return deviceOf(old, isInput) == deviceOf(entry, isInput);
        });
    });
}

}  // namespace

// ---- Scanning ------------------------------------------------------------------------------------------------------

int ScanCoreAudioDrivers()
{
    // Without AudioDevices, the lists become empty and the result is 0. The chosen indexes are not
    // adjusted here.
    const AudioDevices* system = AudioDevices::current();
    const auto devices = system ? system->devices() : std::vector<std::shared_ptr<AudioDevice>>();
    tellApogeeDevice(devices);
    rememberHardwareIds(devices);
    const DeviceScan scan(devices);
    gCoreAudioDriver = scan.outputList();
    gCoreAudioDriverInput = hasSeparateInput() ? scan.inputList() : Entries();
    // Counts the first list; separate inputs are not included.
    return int(gCoreAudioDriver.size());
}

// Scans again and returns an entry that was not there before, outputs first, or null. The pointer
// leads into the new lists and is valid until the next scan.
const CoreAudioDriverInfo* RescanCoreAudioDrivers()
{
    // Copies, because the scan replaces both lists and the comparison below needs the old ones.
    const Entries outputs = gCoreAudioDriver;
    const Entries inputs = gCoreAudioDriverInput;
    ScanCoreAudioDrivers();
    // A device can have moved to another position, so the indexes are found again from the stored
    // names. They become -1 if the device is gone.
    gCoreAudio = FindCoreAudioDriver(CMDConfiguration::GetStringPreference(kPrefDeviceName, 0), AudioSide::Output);
    if (hasSeparateInput())
        gCoreAudio2 = FindCoreAudioDriver(CMDConfiguration::GetStringPreference(kPrefDeviceName, 1), AudioSide::Input);
    const auto* entry = newEntry(gCoreAudioDriver, outputs, false);
    return entry ? entry : newEntry(gCoreAudioDriverInput, inputs, true);
}

// ---- Looking up ----------------------------------------------------------------------------------------------------

int FindCoreAudioDriver(const char* name, AudioSide side)
{
    const Entries& entries = listOf(side);
    const CoreAudioDriverInfo* entry = nullptr;
    // The system's default is searched for by its ID, since its name need not be that of the
    // entry: a pair is named after its input.
    if (name && std::string_view(name) == kSystemDefaultDevice) {
        const AudioDevices* system = AudioDevices::current();
        if (const auto preferred = system ? system->defaultDevice(side) : nullptr) {
            entry = findEntry(
                entries, [&](const auto& each) { return deviceOf(each, isInputList(side)) == preferred->id(); });
        }
        // From here on, a default that is missing from the list is treated like no name at all,
        // which leads to the built-in device. A real name that is not found gives -1 instead, so
        // no other device takes its place unasked.
        name = nullptr;
    }
    if (!entry && name)
        entry = findEntryByName(entries, name, isInputList(side));
    if (!entry && !name) {
        // The null device is built-in, too, but inaudible.
        const auto* system = AudioDevices::current();
        const AudioDeviceId none = system ? system->nullDevice().id() : 0;
        const auto isBuiltIn = [](const auto& each) { return each.transport == kBuiltIn; };
        const auto isAudible = [&](const auto& each) {
            return isBuiltIn(each) && deviceOf(each, isInputList(side)) != none;
        };
        entry = findEntry(entries, isAudible);
        // The null device is better than none, so it is taken if there is no other built-in one.
        if (!entry)
            entry = findEntry(entries, isBuiltIn);
    }
    // The entry lies in `entries`, so the difference of the pointers is its index.
    return entry ? int(entry - entries.data()) : -1;
}

// Stores which device is meant by the name in the list, for findEntryByName(). Nothing changes if
// the device is not found or has no hardware ID.
void RememberCoreAudioDriver(int index, AudioSide side)
{
    const auto* system = AudioDevices::current();
    const auto device = system ? system->find(GetCoreAudioDriverAudioDeviceID(index, side)) : nullptr;
    if (const auto id = device ? device->hardwareId() : std::string(); !id.empty()) {
        auto known = settings::value(kHardwareIds).dictionary();
        // Replaces an earlier ID, unlike rememberHardwareIds(): what has been chosen counts more
        // than what was seen first.
        known.insert_or_assign(GetCoreAudioDriverName(index, side), Setting(id));
        settings::setValue(kHardwareIds, known);
    }
}

// Returns null for an index outside the list, so -1 from FindCoreAudioDriver() can be passed on
// without a check. The pointer is valid until the next scan.
const CoreAudioDriverInfo* GetCoreAudioDriverInfo(int index, AudioSide side)
{
    const Entries& entries = listOf(side);
    return index >= 0 && size_t(index) < entries.size() ? &entries[size_t(index)] : nullptr;
}

std::string GetCoreAudioDriverName(int index, AudioSide side)
{
    const auto* entry = GetCoreAudioDriverInfo(index, side);
    // A text to display for no device. CFGetCoreAudioDriverName() tells that case apart by
    // returning no value.
    return entry ? entry->name : "---";
}

std::optional<std::string> CFGetCoreAudioDriverName(int index, AudioSide side)
{
    const auto* entry = GetCoreAudioDriverInfo(index, side);
    if (!entry)
        return std::nullopt;
    // With a separate input device, the output needs its own name, since a pair is named after its
    // input.
    return hasSeparateInput() && side == AudioSide::Output ? entry->outputName : entry->name;
}

// Returns 0 for an index outside the list. In the common list, the input side gets the output's
// ID, too, because that is what identifies the entries there.
AudioDeviceId GetCoreAudioDriverAudioDeviceID(int index, AudioSide side)
{
    const auto* entry = GetCoreAudioDriverInfo(index, side);
    return entry ? deviceOf(*entry, isInputList(side)) : 0;
}

bool CoreAudioCan44100(int index, AudioSide side) { return index < int(listOf(side).size()); }

// ---- Settings ------------------------------------------------------------------------------------------------------

namespace {

constexpr const char* kSettings = "AudioHardwarePreferences";

// Returns the settings key for a side: "CurrentCoreAudioDeviceName" or "CurrentCoreAudioInputDeviceName".
std::string keyOf(AudioSide side, std::string_view what)
{
    return std::string("CurrentCoreAudio").append(side == AudioSide::Input ? "Input" : "").append(what);
}

// Without a value, the key is removed. If it was not there, nothing is written.
void SetAudioHardwarePreference(const std::string& key, const std::optional<Setting>& value)
{
    // The preferences are one dictionary under a single key, so it is read, changed and written
    // back as a whole to keep the other entries.
    auto all = settings::value(kSettings).dictionary();
    if (value)
        all.insert_or_assign(key, *value);
    else if (all.erase(key) == 0)
        return;
    settings::setValue(kSettings, all);
}

}  // namespace

std::optional<std::string> GetCurrentCoreAudioDeviceNameFromUserDefaults(AudioSide side)
{
    const Setting all = settings::value(kSettings);
    // A missing entry and one that is not a text both give no name.
    const auto* name = std::get_if<std::string>(&all[keyOf(side, "DeviceName")].value());
    return name ? std::optional(*name) : std::nullopt;
}

void SetCurrentCoreAudioDeviceNameFromUserDefaults(const std::optional<std::string>& name, AudioSide side)
{
    SetAudioHardwarePreference(keyOf(side, "DeviceName"), name);
}

// Stores the ID even if no device has it at the moment. The other two entries come from the device
// itself and stay as they are if it is not found.
void SetCurrentCoreAudioAudioDeviceIDFromUserDefaults(AudioDeviceId id, AudioSide side)
{
    SetAudioHardwarePreference(keyOf(side, "DeviceID"), Setting(id));
    const AudioDevices* system = AudioDevices::current();
    const auto device = system ? system->find(id) : nullptr;
    if (!device)
        return;
    SetAudioHardwarePreference(keyOf(side, "DeviceUID"), Setting(device->uniqueId()));
    if (const auto model = device->modelId())
        SetAudioHardwarePreference(keyOf(side, "ModelUID"), Setting(*model));
}
