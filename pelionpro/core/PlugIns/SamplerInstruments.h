// The loaded sampler instruments. They are loaded on a background thread; a sampler is silent until its instrument is
// ready. An instrument stays loaded as long as a sampler uses it, even while the engine restarts. If samples of it are
// missing, they are loaded as soon as all of them are there. Main thread only, except for functions that the loading
// thread calls.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/SamplerInstList.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Semaphore.h"

class CPlugIn;

namespace pelion {

struct LoadedInstrument {
    std::string path;
    std::unique_ptr<CSamplerInst> instrument;
    bool isReady = false;
    bool isLeftOut = false;  // nobody needed it any more
};

class SamplerInstruments : public SamplerInstList {
public:
    SamplerInstruments();
    ~SamplerInstruments() override;

    // Starts loading an instrument file, unless it is already loaded with all its samples, or loading. With
    // `looksAgain` also loads samples whose files have been edited since.
    void open(const std::string& path, bool looksAgain = false);
    // Gives up all others that are still to be loaded, unless they are kept: a concert was closed, or its opening was
    // cancelled. Does not wait for the loading thread, whose disk may hang.
    void openOnly(const std::set<std::string>& paths);
    // Stops the loading thread and drops pending files. Call it before the program exits.
    void stopLoading();
    // Keeps these instruments loaded (now or once they have been loaded) until the returned token is destroyed.
    std::shared_ptr<void> keep(const std::vector<std::string>& paths);
    // True within idle(), when samplers receive instruments that were chosen earlier.
    bool areArriving() const { return m_areArriving; }
    // The instrument's index; nullopt until it is loaded.
    std::optional<Long> indexOf(const std::string& path);
    // Whether instruments of that name are loaded, and lack no sample.
    bool areComplete(const std::string& name);
    // Whether an instrument of that name, or the one whose settings are being restored, is being loaded.
    bool isExpected(const std::string& name) const;
    // The path of the instrument that a plug-in plays; nullopt if it is not a sampler or the instrument has no file.
    std::optional<std::string> pathPlayedBy(CPlugIn& plugIn);

    // Adds newly loaded instruments and calls `came` with each path, even if loading failed. Then closes unused
    // instruments.
    void idle(const std::function<void(const std::string& path)>& came);

    // Loading progress: number of pending files, name of the current one, and how much of it is loaded (0 to 1).
    struct Progress {
        size_t numWaiting = 0;
        std::string name;
        double share = 0;
    };
    Progress progress() const;

    // Set while stored settings are being restored: the path of their instrument, or "". Changes of samplers are then
    // not reported.
    std::optional<std::string> restoredPath;

    // ---- Called by samplers, and some also by the loading thread
    bool FindInstrumentIndex(const std::string& name, Long hint, Long& index) override;
    void* BeginLoadProgress(Long fileCount, const std::string& instrument) override;
    void SetLoadProgressValue(void* progress, Long index) override;
    bool IsLoadCancelled(void* progress) override;
    bool RelocateFile(CSamplerFile* file) override;
    // The folder is that of a project's samples: see ProjectFolder.
    bool RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder) override;
    void UnregisterInstrument(CSamplerInst* instrument) override;
    void InstrumentSwitched(CSamplerInst* before, CSamplerInst* now, MDSampler* sampler) override;

private:
    void run();
    void watchMissingSamples(const std::string& path, const CSamplerInst& instrument);
    std::optional<std::string> instrumentWhoseSamplesAreBack();
    LoadedInstrument load(const std::string& path);
    bool isUnneeded(const std::string& path) const;

    std::vector<std::unique_ptr<CSamplerInst>> m_open;
    std::vector<std::string> m_onTheirWay;
    std::set<std::string> m_unneeded;  // of these; guarded by m_progressMutex
    bool m_areArriving = false;
    std::multiset<std::string> m_kept;  // paths of instruments that keep() protects

    HandoffQueue<std::string> m_wanted { 15 };
    HandoffQueue<LoadedInstrument> m_loaded { 15 };
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;

    mutable std::mutex m_progressMutex;
    std::string m_loadingName;
    std::string m_loadingPath;  // loading thread only
    bool m_isLeftOut = false;   // the same
    std::atomic<Long> m_numFiles = 0;
    std::atomic<Long> m_numFilesDone = 0;

    // Loading thread only: the missing samples of each instrument, by its path, or the instrument itself if that is
    // missing or cannot be read.
    struct MissingSamples {
        std::vector<std::string> files;
        uintmax_t size = 0;  // when they were last looked for; 0: not all of them were there
        uintmax_t sizeTried = 0;  // of an instrument that could not be read
    };
    std::map<std::string, MissingSamples> m_missing;

    std::thread m_thread;  // started when the first file is loaded
};

// Memory and streaming preferences of the samplers.
class SamplerPreferences : public MDSamplerPrefs {
public:
    // Avoids converting integers each time a sample is read.
    Long KeepSamplesAsFloat() override { return 1; }
    // Streams from disk once samples take up half of the memory.
    Long IsDiskStreamingEnabled() override { return 1; }
    Long GetDiskBufferSize() override { return 2; }
    Long GetDiskBufferCount() override { return 2; }
    Long GetResamplingQuality() override { return 1; }
};

}  // namespace pelion
