/*
 * Loads sampler instruments on a thread of its own and hands them over to the thread that calls
 * idle(). open() queues a path in m_wanted and wakes run(), which has load() read it and puts the
 * result in m_loaded; idle() then registers the instrument, or gives its samples to the one
 * already open. While no path is wanted, the thread watches the files in m_missing and loads an
 * instrument again once they are back. The loading thread never touches m_onTheirWay or m_open;
 * m_progressMutex guards m_unneeded and the name of the instrument being loaded, which both sides
 * use.
 */
#include "pelionpro/core/PlugIns/SamplerInstruments.h"

#include <algorithm>
#include <filesystem>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/MDSampler.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LostFiles.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/Notices.h"

namespace pelion {

namespace {

// Finds the samples of the instruments that this thread is loading; empty on all other threads.
thread_local std::optional<SampleSearch> s_search;

// Deleted zones and zones without a file have nothing to miss, so they don't make an instrument
// incomplete.
bool lacksSample(const CSamplerZone& zone) { return !zone.isDeleted() && zone.file && !zone.file->audio(); }
bool lacksSamples(const CSamplerInst& instrument)
{
    return std::ranges::any_of(instrument.all<CSamplerZone>(), lacksSample);
}

bool hasEditedSamples(const CSamplerInst& instrument)
{
    return std::ranges::any_of(instrument.all<CSamplerFile>(), [](CSamplerFile& file) {
        CFileRef place;
        // A file that isn't there counts as missing rather than edited, so it gives no reason to
        // load again here.
        return file.GetFileRef(place) && isThere(std::string(place)) && file.isOutdated();
    });
}

// Takes samples that were missing or have been edited. `again` was loaded from the same file, so it has them in the
// same order. Samplers that play the instrument keep their settings.
void takeNewSamples(CSamplerInst& instrument, const CSamplerInst& again)
{
    const auto files = instrument.all<CSamplerFile>();
    const auto found = again.all<CSamplerFile>();
    const auto zones = instrument.zonesOfFiles();
    // The instrument's file can have changed between the two loads, so the lists may differ in
    // length, and the names at one index are compared below.
    for (size_t i = 0; i < std::min(files.size(), found.size()); ++i) {
        CSamplerFile& file = files[i];
        // Skips files that already have these samples, that were not found this time either, or
        // that no zone plays.
        if ((file.audio() && file.hasSamplesOf(found[i])) || !found[i].audio() || !zones.contains(&file)
            || found[i].fileName() != file.fileName())
            continue;
        const auto& itsZones = zones.at(&file);
        file.takeAudioData(found[i], itsZones);
        itsZones.front()->CheckUpdateLoop();
    }
    instrument.CompileMatrix();
}

}  // namespace

SamplerInstruments::SamplerInstruments()
{
    static SamplerPreferences preferences;
    CMDPelionInterface::SetMDSamplerPrefs(&preferences);
    CMDPelionInterface::SetMDSamplerInstManager(this);
}

// The thread uses this object's members, and destroying a std::thread that is still joinable would
// end the program.
SamplerInstruments::~SamplerInstruments() { stopLoading(); }

// ---- Opening -------------------------------------------------------------------------------------------------------

void SamplerInstruments::open(const std::string& path, bool looksAgain)
{
    const auto index = indexOf(path);
    const auto* known = index ? GetInstrumentAt(*index) : nullptr;
    // An open instrument is loaded again if samples are missing or, with `looksAgain`, if sample
    // files were edited since.
    const bool isComplete = known && !lacksSamples(*known) && !(looksAgain && hasEditedSamples(*known));
    {
        const std::lock_guard lock(m_progressMutex);
        // Must come before the early return: a path that openOnly() gave up may still be on its
        // way, and this makes it wanted again.
        m_unneeded.erase(path);
    }
    if (isComplete || std::ranges::find(m_onTheirWay, path) != m_onTheirWay.end())
        return;
    m_onTheirWay.push_back(path);
    m_wanted.add(path);
    // Starts the thread on first use, and anew after stopLoading(), which leaves it unjoinable.
    if (!m_thread.joinable())
        m_thread = std::thread([this] { run(); });
    m_wake.post();
}

// Only marks paths instead of taking them out of the queue. The loading thread sees the mark
// before or during a load and returns a left-out result, on which idle() removes the path.
void SamplerInstruments::openOnly(const std::set<std::string>& paths)
{
    const std::lock_guard lock(m_progressMutex);
    for (const auto& path : m_onTheirWay) {
        if (!paths.contains(path) && !m_kept.contains(std::string(CFileRef(path.c_str()))))
            m_unneeded.insert(path);
    }
}

bool SamplerInstruments::isUnneeded(const std::string& path) const
{
    const std::lock_guard lock(m_progressMutex);
    return m_unneeded.contains(path);
}

void SamplerInstruments::stopLoading()
{
    if (!m_thread.joinable())
        return;
    // Set before the post, so that the woken thread sees it. IsLoadCancelled() returns it too,
    // which asks a running load to stop.
    m_ends = true;
    m_wake.post();
    m_thread.join();
    m_ends = false;
    // With the thread gone, paths still queued and results not yet collected are dropped, so a
    // later thread starts with nothing left over.
    while (m_wanted.take() || m_loaded.take()) {
    }
    m_onTheirWay.clear();
    m_unneeded.clear();
    m_missing.clear();
}

std::shared_ptr<void> SamplerInstruments::keep(const std::vector<std::string>& paths)
{
    if (paths.empty())
        return nullptr;
    auto files = std::make_shared<std::vector<std::string>>();
    for (const auto& path : paths)
        files->emplace_back(CFileRef(path.c_str()));
    m_kept.insert(files->begin(), files->end());
    // The deleter runs when the last copy of the returned pointer goes, so this object must
    // outlive all copies. Erasing by iterator removes one entry, and the same path kept by another
    // caller stays.
    return std::shared_ptr<void>(files.get(), [this, files](void*) {
        for (const auto& file : *files)
            m_kept.erase(m_kept.find(file));
    });
}

std::optional<Long> SamplerInstruments::indexOf(const std::string& path)
{
    // Instruments store the path of their file with symbolic links resolved.
    const std::string file(CFileRef(presentPath(path).c_str()));
    for (Long index = 0; auto* instrument = GetInstrumentAt(index); ++index) {
        if (presentPath(std::string(instrument->file())) == file)
            return index;
    }
    return std::nullopt;
}

bool SamplerInstruments::areComplete(const std::string& name)
{
    const auto isMeant = [&](const auto& instrument) { return instrument->name() == name; };
    const auto isComplete = [&](const auto& instrument) { return !isMeant(instrument) || !lacksSamples(*instrument); };
    // all_of() alone would also be true if no instrument of this name were open.
    return std::ranges::any_of(m_open, isMeant) && std::ranges::all_of(m_open, isComplete);
}

bool SamplerInstruments::isExpected(const std::string& name) const
{
    // A project's copy can have another name than stored settings know.
    if (restoredPath && std::ranges::count(m_onTheirWay, *restoredPath) > 0)
        return true;
    return std::ranges::any_of(m_onTheirWay, [expected = composed(name)](const std::filesystem::path& path) {
        return composed(path.filename().string()) == expected;
    });
}

std::optional<std::string> SamplerInstruments::pathPlayedBy(CPlugIn& plugIn)
{
    auto* sampler = dynamic_cast<MDSampler*>(&plugIn);
    if (!sampler)
        return std::nullopt;
    // The control counts instruments from 1, the list from 0. The qualified call bypasses any
    // override of GetControlValue().
    const auto* played = GetInstrumentAt(sampler->MDSampler::GetControlValue(kControlInstrument) - 1);
    return played && played->file().IsValid() ? std::optional(presentPath(std::string(played->file())))
                                                : std::nullopt;
}

void SamplerInstruments::idle(const std::function<void(const std::string& path)>& came)
{
    while (auto loaded = m_loaded.take()) {
        // open() returned early for this path because it was still on its way, so nothing else
        // would queue it again.
        if (loaded->isLeftOut && !isUnneeded(loaded->path)) {  // it is needed again
            m_wanted.add(loaded->path);
            m_wake.post();
            continue;
        }
        std::erase(m_onTheirWay, loaded->path);
        {
            const std::lock_guard lock(m_progressMutex);
            m_unneeded.erase(loaded->path);
        }
        if (loaded->isLeftOut)
            continue;
        const auto index = indexOf(loaded->path);
        // The instrument was open already, so samplers keep the object they play and the newly
        // loaded one is discarded after giving up its samples.
        if (loaded->isReady && index) {
            takeNewSamples(*GetInstrumentAt(*index), *loaded->instrument);
        } else if (loaded->isReady) {
            RegisterInstrument(loaded->instrument.get());
            m_open.push_back(std::move(loaded->instrument));
            MDSampler::UpdateNumInstruments();
        }
        m_areArriving = true;
        // Also called if loading failed, so that whoever waits for the path learns that the
        // attempt is over.
        came(loaded->path);
        m_areArriving = false;
    }
    // Comes after the callbacks, which are the chance for a sampler to start using a new
    // instrument; before them it could be dropped as unused.
    std::erase_if(m_open, [this](const auto& instrument) {
        return MDSampler::IsInstrumentInUse(instrument.get()) == 0 && !m_kept.contains(std::string(instrument->file()));
    });
}

// ---- The loading thread --------------------------------------------------------------------------------------------

void SamplerInstruments::run()
{
    constexpr uint64_t pause = 1'000'000;
    while (true) {
        // With nothing missing, the thread sleeps until it is woken; otherwise it also wakes by
        // itself to check the files.
        if (m_missing.empty())
            m_wake.wait();
        else
            m_wake.waitFor(pause);
        if (m_ends)
            return;
        // One path is taken per round, matching the one post for each path added. Wanted paths go
        // before instruments whose samples are back.
        auto path = m_wanted.take();
        if (!path)
            s_search.reset();  // files can come back
        if (!path)
            path = instrumentWhoseSamplesAreBack();
        if (path)
            m_loaded.add(load(*path));
    }
}

void SamplerInstruments::watchMissingSamples(const std::string& path, const CSamplerInst& instrument)
{
    std::set<std::string> files;
    for (const auto& zone : instrument.all<CSamplerZone>()) {
        CFileRef place;
        // A file that is there but can't be read is not watched, or its instrument would be loaded
        // again and again.
        if (lacksSample(zone) && zone.file->GetFileRef(place) && !place.IsFile())
            files.emplace(place);
    }
    if (!files.empty())
        m_missing[path].files.assign(files.begin(), files.end());
}

// A file that is still being copied grows.
std::optional<std::string> SamplerInstruments::instrumentWhoseSamplesAreBack()
{
    for (auto& [path, samples] : m_missing) {
        uintmax_t size = 0;
        const bool areBack = std::ranges::all_of(samples.files, [&](const std::string& file) {
            std::error_code error;
            const auto bytes = isThere(file) ? std::filesystem::file_size(file, error) : 0;
            size += error ? 0 : bytes;
            return !error && bytes > 0;
        });
        // Returns a path once two checks in a row find the same total. With 1,000, 4,000 and 4,000
        // bytes, the third check succeeds. A missing file resets the total to 0, and sizeTried
        // prevents another attempt at a file that failed to load at that size.
        if (std::exchange(samples.size, areBack ? size : 0) == size && areBack && size != samples.sizeTried)
            return path;
    }
    return std::nullopt;
}

LoadedInstrument SamplerInstruments::load(const std::string& path)
{
    LoadedInstrument loaded {path, std::make_unique<CSamplerInst>(false)};
    m_loadingPath = path;
    m_isLeftOut = loaded.isLeftOut = isUnneeded(path);
    if (loaded.isLeftOut)
        return loaded;
    const auto present = presentPath(path);
    // Forgets what was missing last time; the steps below enter again whatever still is.
    m_missing.erase(path);
    if (!isThere(present)) {
        m_missing[path].files = {present};
        return loaded;
    }
    std::error_code error;
    const auto size = std::filesystem::file_size(present, error);  // before it is read, as it may grow meanwhile
    // The search is kept while the queue lasts. As it is thread-local, its presence also tells the
    // methods below that they run on the loading thread.
    if (s_search)
        s_search->beginInstrument(CFileRef(present.c_str()));
    else
        s_search.emplace(CFileRef(present.c_str()));
    const CFileRef samples(ProjectFolder::samplesOf(present).c_str());
    if (loaded.instrument->Load(CFileRef(present.c_str()), samples.IsValid() ? &samples : nullptr) == 0) {
        loaded.isReady = loaded.instrument->IncRefCount(true);
        loaded.instrument->hasOwnUse = loaded.isReady;
        watchMissingSamples(path, *loaded.instrument);
    } else {  // it may still be being copied
        m_missing[path] = {.files = {present}, .sizeTried = error ? 0 : size};
    }
    // IsLoadCancelled() may have cut the load short. idle() then drops the result or queues the
    // path again, whether or not it is ready.
    loaded.isLeftOut = m_isLeftOut;
    return loaded;
}

void* SamplerInstruments::BeginLoadProgress(Long fileCount, const std::string& instrument)
{
    const std::lock_guard lock(m_progressMutex);
    m_loadingName = instrument;
    m_numFiles = fileCount;
    m_numFilesDone = 0;
    return this;
}

void SamplerInstruments::SetLoadProgressValue(void*, Long index) { m_numFilesDone = index; }

bool SamplerInstruments::IsLoadCancelled(void*)
{
    // Once set, this stays true for the rest of the load even if open() wants the path again, so
    // that load() reports the interruption.
    if (s_search)  // on the loading thread
        m_isLeftOut = m_isLeftOut || isUnneeded(m_loadingPath);
    return m_ends || (s_search && m_isLeftOut);
}

bool SamplerInstruments::RelocateFile(CSamplerFile* file)
{
    return s_search ? relocate(*s_search, *file) : SamplerInstList::RelocateFile(file);
}

bool SamplerInstruments::RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder)
{
    const std::filesystem::path stored = file->storedFolder(), samples = folder.GetPath();
    const auto name = stored.filename().string();
    // These names would lead to the samples folder itself or out of it.
    if (name.empty() || name == "." || name == "..")
        return false;
    // The user can have folders of these names for other sounds. A copy can have been edited since.
    const bool wasCopy = stored.parent_path().filename() == samples.filename();
    if (!wasCopy && !SampleSearch::hasSizeOf(*file, samples / name / file->fileName()))
        return false;
    return SamplerInstList::RelocateFileInFolder(file, CFileRef(folder.GetPath(), name.c_str()));
}

// Other threads only use instruments that are not in the list.
void SamplerInstruments::UnregisterInstrument(CSamplerInst* instrument)
{
    if (PnRuntime::shared().isMainThread())
        SamplerInstList::UnregisterInstrument(instrument);
}

SamplerInstruments::Progress SamplerInstruments::progress() const
{
    const std::lock_guard lock(m_progressMutex);
    const Long count = m_numFiles;
    // The difference can't fall below zero, since openOnly() only marks paths that are on their
    // way and idle() removes them from both. Before the number of files is known, the share is 0.
    return {m_onTheirWay.size() - m_unneeded.size(), m_loadingName, count > 0 ? double(m_numFilesDone) / count : 0.0};
}

// Stored settings come with the path of their instrument. Others can have the same name, such as those of several
// people, and somebody else's project could take those of another open concert along.
bool SamplerInstruments::FindInstrumentIndex(const std::string& name, Long hint, Long& index)
{
    if (!restoredPath)
        return SamplerInstList::FindInstrumentIndex(name, hint, index);
    const auto known = indexOf(*restoredPath);
    // Leaves `index` as it was if the instrument isn't open, and returns false instead of settling
    // for another of the same name.
    index = known.value_or(index);
    return known.has_value();
}

// ---- Changes -------------------------------------------------------------------------------------------------------

void SamplerInstruments::InstrumentSwitched(CSamplerInst*, CSamplerInst*, MDSampler* sampler)
{
    // While stored settings are being restored, a switch is not a change to report.
    if (restoredPath)
        return;
    for (const PnProject* project : PnRuntime::shared().projects) {
        for (const auto& [instance, strip] : project->strips()) {
            // Only a strip's first slot is compared, hence the fixed 0 in the notification.
            if (strip->plugIn(0) == sampler)
                notices::post(OVTInstrumentChangedNotification, project, { instance, 0 });
        }
    }
}

}  // namespace pelion
