// Counts the users of an instrument, and loads its samples for the first one. Blocks the host thread, but reports the
// progress to it.
#include <algorithm>
#include <new>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Clock.h"

namespace {

// Reports the loading progress to the host, at a limited rate.
class LoadProgress {
public:
    // Without a manager or a handle, nothing is reported and the other methods do nothing.
    LoadProgress(CSamplerInst& instrument, bool isWanted)
        : m_manager(isWanted ? CMDPelionInterface::GetMDSamplerInstManager() : nullptr)
    {
        if (m_manager)
            m_handle = m_manager->BeginLoadProgress(instrument.data.counts[kSamplerFile - 1], instrument.GetFileName());
    }
    // Ends the progress on every way out of loading. As a member of SampleLoading, it lives until
    // IncRefCount() returns, thus also during its alerts.
    ~LoadProgress()
    {
        if (m_handle)
            m_manager->EndLoadProgress(m_handle);
    }
    // A copy would end the same progress twice.
    LoadProgress(const LoadProgress&) = delete;
    LoadProgress& operator=(const LoadProgress&) = delete;

    // `isUrgent` skips the rate limit. Text and value have separate limits, so the value can
    // advance several times while one name is shown.
    void show(Long index, const CSamplerFile& file, bool isUrgent)
    {
        if (!m_handle)
            return;
        const auto now = ticksNow();
        if (isUrgent || now - m_textShown >= kTextTicks) {
            m_manager->SetLoadProgressText(m_handle, file.name());
            m_textShown = now;
        }
        if (isUrgent || now - m_valueShown >= kValueTicks) {
            m_manager->SetLoadProgressValue(m_handle, index);
            m_valueShown = now;
        }
    }
    bool isCancelled() const { return m_handle && m_manager->IsLoadCancelled(m_handle); }
    void* handle() const { return m_handle; }

private:
    static constexpr uint32_t kTextTicks = 15;
    static constexpr uint32_t kValueTicks = 6;
    // Not null whenever m_handle is set, so the methods test only the handle.
    MDSamplerInstManager* m_manager;
    void* m_handle = nullptr;
    // Starts one interval in the past, so that the first file is shown at once.
    uint32_t m_textShown = ticksNow() - kTextTicks;
    uint32_t m_valueShown = ticksNow() - kValueTicks;
};

// One loading pass over an instrument. The files' zones are collected once at construction, and
// decide which files are loaded at all.
class SampleLoading {
public:
    SampleLoading(CSamplerInst& instrument, bool showProgress)
        : m_instrument(instrument), m_zones(instrument.zonesOfFiles()), m_progress(instrument, showProgress)
    {
    }

    // Loads all samples that zones use. Missing samples are reported together, and do not prevent the others from
    // playing. Returns 0, or kFileUserCancelled or kMemFullErr, which abort loading.
    Long LoadFiles();

    Long numChanges = 0;                 // number of zones and samples that differ from the saved instrument
    std::vector<CSamplerFile*> missing;  // samples that could not be loaded

private:
    Long reportMissing();
    Long LoadFile(CSamplerFile& file);
    Long findAndLoad(CSamplerFile& file, Long status);

    CSamplerInst& m_instrument;
    const CSamplerInst::ZonesOfFiles m_zones;
    LoadProgress m_progress;
};

Long SampleLoading::LoadFiles()
{
    CSamplerFile::mLastPathChosen.clear();
    const auto files = m_instrument.all<CSamplerFile>();
    for (Long index = 0; auto& file : files) {
        // The last file is always shown; otherwise the rate limit could leave the display at an
        // earlier one.
        m_progress.show(index, file, index + 1 == Long(files.size()));
        // Files without zones are disposed of too, so that they keep no audio from before.
        file.DisposeAudioData();
        CMDPelionInterface::MDbusy();
        const Long status = m_zones.contains(&file) ? LoadFile(file) : kFileOk;
        // Checked before the status, so cancelling wins over a memory error, and missing samples
        // are then not reported.
        if (m_progress.isCancelled())
            return kFileUserCancelled;
        // Other errors do not end the loop, as LoadFile() has already added the file to `missing`.
        if (status == kMemFullErr)
            return status;
        ++index;
    }
    return reportMissing();
}

// Lists at most five names: seven files give the first five and ", ...".
std::string namesOf(const std::vector<CSamplerFile*>& files)
{
    constexpr size_t most = 5;
    std::string names;
    for (size_t i = 0; i < std::min(files.size(), most); ++i)
        names += (i > 0 ? ", " : "") + files[i]->name();
    return files.size() > most ? names + ", ..." : names;
}

// Reports missing samples, and tries again as long as the host requests it.
Long SampleLoading::reportMissing()
{
    constexpr int tryAgain = 1;
    while (!missing.empty()
        && CMDPelionInterface::MDalert(kMsgSampleFails, m_instrument.name(), namesOf(missing)) == tryAgain) {
        // Takes the list and leaves it empty, as LoadFile() adds the files that fail again. The
        // loop ends when none is left or the host gives another answer.
        for (auto* file : std::exchange(missing, {})) {
            if (LoadFile(*file) == kMemFullErr)
                return kMemFullErr;
        }
    }
    return kFileOk;
}

// Only for files that have zones.
Long SampleLoading::LoadFile(CSamplerFile& file)
{
    const auto& zones = m_zones.at(&file);
    auto status = file.LoadAudioData(m_instrument, zones);
    // Searching is no help when memory is short, so that error goes straight back to the caller.
    if (status != kFileOk && status != kMemFullErr)
        status = findAndLoad(file, status);
    if (status != kFileOk && status != kMemFullErr)
        missing.push_back(&file);
    // A retry can count the same file again, which does no harm, as IncRefCount() only tests for
    // more than 0.
    numChanges += zones.front()->CheckUpdateLoop();
    numChanges += bool(file.header.flags & kFileMoved);
    return status;
}

// Lets the host search for the sample.
Long SampleLoading::findAndLoad(CSamplerFile& file, Long status)
{
    auto* manager = CMDPelionInterface::GetMDSamplerInstManager();
    if (!manager)
        return status;
    // Tries relocation first, and asks the host to locate the file only if that fails or the
    // relocated file does not load. If nothing is located, the last error is returned.
    if (manager->MayRelocate(&m_instrument) && manager->RelocateFile(&file)) {
        status = file.LoadAudioData(m_instrument, m_zones.at(&file));
        if (status == kFileOk || status == kMemFullErr)
            return status;
    }
    return manager->LocateFile(&file, m_progress.handle()) ? file.LoadAudioData(m_instrument, m_zones.at(&file))
                                                           : status;
}

}  // namespace

// Only the first user loads; later ones return true at once. The result is false only if memory
// runs out in CompileMatrix(): after cancelling or with missing samples, the instrument still
// counts as used and returns true.
bool CSamplerInst::IncRefCount(bool showProgress)
{
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->InstrumentsChanged();
    if (++m_numUsers > 1)
        return true;

    CMDPelionInterface::MDbusyInit();
    Count();
    SampleLoading loading(*this, showProgress);
    const auto status = loading.LoadFiles();
    if (loading.numChanges > 0)
        saveChanges();
    bool isReady = true;
    // Catching the exception here lets the busy state end and the user count be taken back below.
    try {
        CompileMatrix();
    } catch (const std::bad_alloc&) {
        isReady = false;
    }
    CMDPelionInterface::MDbusyExit();

    // Shows at most one of these messages. DecRefCount() undoes the count from above, and so also
    // releases the samples just loaded.
    if (!isReady) {
        DecRefCount();
        CMDPelionInterface::MDalert(kMsgNoMemoryForZones, GetFileName());
    } else if (status == kMemFullErr) {
        // Reached also after cancelling, with that status. If samples are missing, reportMissing()
        // has already told the user, or loading was cancelled.
        CMDPelionInterface::MDalert(kMsgNoMemoryForSamples, GetFileName());
    } else if (loading.missing.empty()) {
        CMDPelionInterface::CheckOSError(short(status));
    }
    return isReady;
}

void CSamplerInst::DecRefCount()
{
    // Stays at 0 if called too often.
    m_numUsers = std::max(m_numUsers - 1, 0);
    if (!isInUse()) {
        // Withdraws the matrix before the audio is disposed of below, so that it is no longer
        // published when its samples go.
        m_matrix.publish(nullptr);
        for (auto& voices : playing.voicesOfKey)
            voices = 0;
        for (auto& file : all<CSamplerFile>())
            file.DisposeAudioData();
    }
    // Comes last, so that the manager sees the new count.
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->InstrumentsChanged();
}
