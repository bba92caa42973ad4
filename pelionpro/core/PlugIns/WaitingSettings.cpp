/*
 * Puts presets and stored settings into the instances of an LV2 plug-in, at once if their workers
 * are idle, otherwise later by polling. load() and loadPreset() either restore right away or leave
 * the request in m_settings or m_preset, which loadWaiting() picks up. Files that a restore could
 * not load go to m_missingFiles, where loadFilesThatAreBack() looks after them; m_expectedFile
 * holds one that the plug-in was asked to load but may not have taken. current() merges what is
 * pending into the settings to save. A new request begins with dropWaiting(), so the latest one
 * wins.
 */
#include "pelionpro/core/PlugIns/WaitingSettings.h"

#include <lv2/atom/atom.h>
#include <lv2/state/state.h>

#include <algorithm>
#include <utility>

#include "kxfiles/Source/SoundInMemory.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "pelionpro/core/PnAlert.h"
#include "platform/base/Clock.h"
#include "platform/base/HangingDisks.h"

using lv2::Instance;

namespace pelion {

namespace {

// How long the main thread waits for the plug-in's worker.
constexpr std::chrono::milliseconds kWorkerTimeout(200);

}  // namespace

WaitingSettings::WaitingSettings(const Lv2PlugIn& plugIn, const Instances& instances, RunAside runAside)
    : m_plugIn(plugIn), m_instances(instances), m_runAside(std::move(runAside))
{
}

bool WaitingSettings::finishWork(std::chrono::milliseconds timeout) const
{
    // The timeout applies to each instance in turn, so with two instances and 200 ms the call may
    // take up to 400 ms. It stops at the first one that is not done. A timeout of 0 only asks.
    return std::ranges::all_of(m_instances, [=](const auto& instance) { return instance->finishWork(timeout); });
}

bool WaitingSettings::restore(const std::function<bool(Instance&)>& change, bool whilePlaying) const
{
    bool isChanged = true;
    const auto work = [&] {
        // The change comes first in the condition, so the remaining instances are still restored
        // after one has failed. The other way round, they would be skipped and the instances would
        // differ.
        for (const auto& instance : m_instances)
            isChanged = change(*instance) && isChanged;
    };
    if (whilePlaying) {
        work();
        return isChanged;
    }
    // The order matters: the work sets isChanged while m_runAside runs, and only then is it read.
    // If the work could not be run at all, the result is false.
    return m_runAside(work) && isChanged;
}

void WaitingSettings::restoreControls(const lv2::Settings& controls) const
{
    for (const auto& instance : m_instances)
        instance->restoreControls(controls);
}

void WaitingSettings::dropWaiting()
{
    m_settings.reset();
    m_preset.reset();
    m_expectedFile.reset();
    // Lets loadFilesThatAreBack() try files of the same size again, as the new settings may be
    // accepted where the old ones were not.
    m_sizeTried = 0;
}

// ---- Presets

bool WaitingSettings::loadPreset(int32_t program)
{
    if (program < 0 || size_t(program) >= m_plugIn.presets.size() || m_instances.empty())
        return false;
    dropWaiting();
    m_controls = {};
    const bool hasState = m_instances.front()->hasState();
    if (hasState && !finishWork(kWorkerTimeout)) {
        // The choice counts as made although nothing is loaded yet: program() already returns it,
        // and a failure later on is not reported to this caller.
        m_preset = m_program = program;
        return true;
    }
    const auto& preset = m_plugIn.presets[size_t(program)];
    // A plug-in without state gets only control values from a preset, so it need not be taken out
    // of processing.
    if (!restore([&](Instance& instance) { return instance.restorePreset(preset); }, !hasState))
        return false;
    // Reached only after success. If the preset cannot be restored, the missing files, the last
    // known state and the program number stay as they were.
    m_missingFiles.clear();
    m_lastKnown = {};
    if (hasState)
        m_lastKnown.setPreset(preset.uri);
    m_program = program;
    return true;
}

// Restores the controls after the preset, as the preset overwrites them.
bool WaitingSettings::loadPreset(int32_t program, const lv2::Settings& controls)
{
    const bool isLoaded = loadPreset(program);
    // The other overload has just cleared m_controls, so they are stored after it. While the
    // preset is pending, the controls are set now and once more when it has been loaded.
    if (m_preset)
        m_controls = controls;
    restoreControls(controls);
    return isLoaded;
}

void WaitingSettings::loadWaitingPreset()
{
    // Passes a copy of m_controls, because loadPreset() clears that member before it uses the
    // controls it was given.
    if (m_preset && finishWork(std::chrono::milliseconds(0)))
        loadPreset(*std::exchange(m_preset, std::nullopt), lv2::Settings(m_controls));
}

// ---- Stored settings

bool WaitingSettings::load(const lv2::Settings& stored, const std::filesystem::path& concertFolder)
{
    dropWaiting();
    if (const auto uri = stored.preset()) {
        // An unknown preset yields the index one past the end, which loadPreset() refuses: with 3
        // presets that is 3. The stored controls are set even so.
        const auto preset = std::ranges::find(m_plugIn.presets, *uri, &lv2::Preset::uri);
        return loadPreset(int32_t(preset - m_plugIn.presets.begin()), stored);
    }
    // Without state there is nothing that the worker could disturb, so such settings never wait.
    if (stored.state.empty() || finishWork(kWorkerTimeout))
        return loadNow(stored, concertFolder);
    restoreControls(stored);
    m_settings = stored;
    m_settings->controls.clear();  // the user may change controls meanwhile
    m_folder = concertFolder;
    return true;
}

void WaitingSettings::expectFile(const std::string& property, const std::string& path)
{
    m_expectedFile = {property, path, microsecondsNow(), ExpectedFile::Way::Settings};
}

// If the settings were saved while the plug-in was still loading its first file, they lack all else that it stores with
// the file. Some plug-ins refuse them, but take the file by a message.
void WaitingSettings::expectStoredFile(const lv2::Settings& stored, const std::filesystem::path& concertFolder)
{
    // A single property is the sign of such incomplete settings. With more than one, the plug-in
    // is taken to have stored everything.
    if (stored.state.size() != 1)
        return;
    for (const auto& file : m_plugIn.about->files) {
        const auto property = std::ranges::find(stored.state, file.uri, &lv2::StateProperty::key);
        if (property == stored.state.end())
            continue;
        const std::string path(property->value.begin(), std::ranges::find(property->value, 0));
        const auto used = std::ranges::find(stored.files, path, &lv2::UsedFile::path);
        const auto found = used == stored.files.end() ? std::nullopt : lv2::findFile(*used, concertFolder);
        if (found && lv2::hasMemoryFor(*found))
            m_expectedFile = {file.uri, *found, microsecondsNow(), ExpectedFile::Way::Message};
    }
}

void WaitingSettings::loadExpectedFile(const std::filesystem::path& concertFolder)
{
    // Half a second for the plug-in to take the file by itself, counted from the request.
    constexpr uint64_t patience = 500'000;
    if (!m_expectedFile || microsecondsNow() - m_expectedFile->askedAt < patience
        || !finishWork(std::chrono::milliseconds(0)))
        return;
    auto wanted = withoutExpectedFile(concertFolder, false);
    const bool mustLoad = addExpectedFile(wanted, concertFolder);
    // Emptied only after addExpectedFile() has read it, but before load(), which may set a new
    // expected file that must not be overwritten.
    const auto expected = *std::exchange(m_expectedFile, std::nullopt);
    if (mustLoad && expected.nextWay == ExpectedFile::Way::Message) {
        for (const auto& instance : m_instances)
            instance->sendStoredFile(expected.property, expected.path);
        // Keeps the file for another half second, so that current() still saves it while the
        // plug-in handles the message. With Way::None it is then given up without another attempt.
        m_expectedFile = {expected.property, expected.path, microsecondsNow(), ExpectedFile::Way::None};
        return;
    }
    if (mustLoad && expected.nextWay == ExpectedFile::Way::Settings && !load(wanted, concertFolder))
        showRefusal();
}

// Returns false if there is none, or the plug-in has already taken it.
bool WaitingSettings::addExpectedFile(lv2::Settings& settings, const std::filesystem::path& concertFolder) const
{
    if (!m_expectedFile || m_preset || !m_instances.front()->hasState())
        return false;
    const auto& [property, path, askedAt, nextWay] = *m_expectedFile;
    // The plug-in lists the file among those it uses, so it has taken it.
    if (std::ranges::count(settings.files, path, &lv2::UsedFile::path) > 0)
        return false;
    std::erase_if(settings.state, [&](const auto& other) { return other.key == property; });
    std::vector<uint8_t> value(path.begin(), path.end());
    // The path is stored with its terminating zero, so "/a.wav" takes 7 bytes. Code that reads
    // such values here stops at that zero.
    value.push_back(0);
    settings.state.push_back({property, LV2_ATOM__Path, LV2_STATE_IS_POD | LV2_STATE_IS_PORTABLE, std::move(value)});
    settings.files.push_back(lv2::usedFile(path, concertFolder));
    return true;
}

void WaitingSettings::loadWaiting(const std::filesystem::path& concertFolder)
{
    loadWaitingPreset();
    loadExpectedFile(concertFolder);
    showRefusedFiles();
    if (!m_settings || !finishWork(std::chrono::milliseconds(0)))
        return;
    // m_settings is emptied first, so settings that the plug-in refuses are not tried again at the
    // next poll. They use the folder that came with them, not the one passed now.
    if (!loadNow(*std::exchange(m_settings, std::nullopt), m_folder))
        showRefusal();
}

void WaitingSettings::showRefusal() const
{
    showAlert("The plug-in \"%@\" could not take its settings.", {m_plugIn.about->name});
}

void WaitingSettings::showRefusedFiles() const
{
    for (const auto& file : m_instances.front()->takeRefusedFiles())
        showAlert(
            "The plug-in \"%@\" was kept from writing to the file \"%@\", which the concert names. To allow it, choose "
            "the file again in the plug-in's window.",
            {m_plugIn.about->name, file});
}

bool WaitingSettings::loadNow(const lv2::Settings& stored, const std::filesystem::path& concertFolder)
{
    std::vector<std::string> missing;
    const auto change = [&](Instance& instance) {
        auto result = instance.restore(stored, concertFolder);
        // An instance that fails leaves the list as it is; otherwise the last instance's list
        // counts.
        missing = result.value_or(missing);
        return result.has_value();
    };
    if (!restore(change, stored.state.empty()))
        return false;
    m_lastKnown = stored;
    keepMissingFiles(stored, missing, concertFolder);
    // Missing files are left to loadFilesThatAreBack(), so the message is only prepared when none
    // is missing.
    if (missing.empty())
        expectStoredFile(stored, concertFolder);
    for (const auto& file : missing) {
        std::error_code error;
        const char* text = "The file \"%@\" of the plug-in \"%@\" is missing.";
        std::function<bool()> isTrue = [file] { return !isThere(file); };  // it is loaded when it is back
        if (isThere(file) && std::filesystem::is_regular_file(file, error)) {
            isTrue = nullptr;
            text = sizeOfSoundInMemory(file) >= kEndlessSound
                ? "The file \"%@\" does not say how long its sound is, so the plug-in \"%@\" cannot load it."
                : lv2::holdFile(file) && !lv2::hasMemoryFor(file)
                ? "There is not enough memory for the file \"%@\" of the plug-in \"%@\"."
                : "The file \"%@\" of the plug-in \"%@\" cannot be read.";
        }
        showAlertAbout({}, text, {file, m_plugIn.about->name}, std::move(isTrue));
    }
    return true;
}

void WaitingSettings::keepMissingFiles(
    const lv2::Settings& stored, const std::vector<std::string>& files, const std::filesystem::path& concertFolder)
{
    m_missingFiles.clear();
    if (files.empty())
        return;
    // Asked after the restore, this shows what the plug-in holds instead of the missing files.
    // withoutExpectedFile() later compares against it to see whether another file has been chosen.
    const auto now = m_instances.front()->settings(concertFolder);
    for (const auto& property : stored.state) {
        const std::string path(property.value.begin(), std::ranges::find(property.value, 0));
        if (std::ranges::count(files, path) == 0)
            continue;
        const auto file = std::ranges::find(stored.files, path, &lv2::UsedFile::path);
        const auto other = std::ranges::find(now.state, property.key, &lv2::StateProperty::key);
        m_missingFiles.push_back({property, file == stored.files.end() ? lv2::UsedFile {path, {}} : *file,
            other == now.state.end() ? std::vector<uint8_t>() : other->value});
    }
}

// Returns an empty list if one of them is not back yet. `size` receives their total size.
std::vector<std::string> WaitingSettings::findMissingFiles(
    const std::filesystem::path& concertFolder, uintmax_t& size) const
{
    std::vector<std::string> files;
    for (const auto& missing : m_missingFiles) {
        // Asked before the file system is touched, as looking for a file on a hanging disk would
        // block the main thread.
        const bool canLook = doesDiskAnswer(missing.file.path) && doesDiskAnswer(concertFolder);
        const auto found = canLook ? lv2::findFile(missing.file, concertFolder) : std::nullopt;
        std::error_code error;
        const auto bytes = found ? std::filesystem::file_size(*found, error) : 0;
        // An empty file counts as not back yet, since copying may have only just begun.
        if (error || bytes == 0)
            return {};
        size += bytes;
        files.push_back(*found);
    }
    return files;
}

// A file that is still being copied grows.
void WaitingSettings::loadFilesThatAreBack(const std::filesystem::path& concertFolder)
{
    constexpr uint64_t second = 1'000'000;
    const uint64_t start = microsecondsNow();
    if (m_missingFiles.empty() || m_settings || m_preset || start < m_nextSearch)
        return;
    uintmax_t size = 0;
    const auto files = findMissingFiles(concertFolder, size);
    // It takes long if somebody else keeps the files in use, perhaps those of many plug-ins: spend a hundredth of the
    // time on it.
    const uint64_t end = microsecondsNow();
    // A search of 50 ms is followed by a pause of 5 s. One of 1 ms would give 0.1 s and is raised
    // to 1 s; one of 400 ms would give 40 s and is cut to 30 s.
    m_nextSearch = end + std::clamp(100 * (end - start), second, 30 * second);
    if (files.empty()) {
        m_sizeFound = 0;
        return;
    }
    // Two searches in a row must find the same total. If the first finds 4 MB, it only notes that;
    // if the next finds 4 MB again, the files are loaded, and if it finds 6 MB, the wait goes on.
    if (std::exchange(m_sizeFound, size) != size || size == m_sizeTried
        || !std::ranges::all_of(files, lv2::hasMemoryFor))
        return;
    const auto wanted = current(concertFolder, false);
    const auto isWanted = [&](const MissingFile& missing) {
        return std::ranges::count(wanted.files, missing.file.path, &lv2::UsedFile::path) > 0;
    };
    // If none of the missing files is in the current settings any more, others have been chosen
    // for all of them, and the search ends.
    if (std::ranges::any_of(m_missingFiles, isWanted))
        load(wanted, concertFolder);
    else
        m_missingFiles.clear();
    // Must follow load(), whose dropWaiting() resets this to 0.
    m_sizeTried = size;
}

// ---- Saving

lv2::Settings WaitingSettings::current(const std::filesystem::path& concertFolder, bool isStuck) const
{
    auto settings = withoutExpectedFile(concertFolder, isStuck);
    addExpectedFile(settings, concertFolder);
    return settings;
}

lv2::Settings WaitingSettings::withoutExpectedFile(const std::filesystem::path& concertFolder, bool isStuck) const
{
    const auto& instance = *m_instances.front();
    // A pending preset is saved by its URI together with the controls that are to follow it; the
    // plug-in's present state is about to be replaced.
    if (m_preset) {
        auto settings = m_controls;
        settings.uri = m_plugIn.about->uri;
        settings.setPreset(m_plugIn.presets[size_t(*m_preset)].uri);
        return settings;
    }
    if (m_settings || isStuck) {
        const auto& known = m_settings ? *m_settings : m_lastKnown;
        // Control values are taken as they are now, since they may have changed while the state
        // was pending. Only the state and its files come from the stored copy, pending settings
        // before the last known ones.
        auto settings = instance.controlSettings();
        settings.state = known.state;
        settings.uris = known.uris;
        settings.files = known.files;
        return settings;
    }
    auto settings = instance.settings(concertFolder);
    for (const auto& [property, file, inItsPlace] : m_missingFiles) {
        const auto now = std::ranges::find(settings.state, property.key, &lv2::StateProperty::key);
        // A property that the plug-in does not report counts as empty, just as keepMissingFiles()
        // recorded it. Any other difference means that it holds a new value, which must not be
        // replaced by the missing file.
        if ((now == settings.state.end() ? std::vector<uint8_t>() : now->value) != inItsPlace)
            continue;
        if (now == settings.state.end())
            settings.state.push_back(property);
        else
            *now = property;
        settings.files.push_back(file);
    }
    // Remembered with the missing files included, so they are still saved if the plug-in hangs
    // later.
    return m_lastKnown = std::move(settings);
}

}  // namespace pelion
