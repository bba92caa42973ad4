// The sampler instruments that are open. They are read and converted on a thread of their own, so that nothing waits
// for them; a sampler that is to play one is silent until it is there. Each stays loaded as long as a sampler plays it,
// also while the engine is made anew. Main thread, but for what the loading thread calls.
#pragma once

#include <atomic>
#include <functional>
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
};

class SamplerInstruments : public SamplerInstList {
public:
    SamplerInstruments();
    ~SamplerInstruments() override;

    // Begins to load the instrument file, unless it is open or on its way.
    void open(const std::string& path);
    // Ends the loading thread, and forgets what is on its way. It must not go on while the program ends.
    void stopLoading();
    // Those that are open, or will be, are not closed as long as the result lives.
    std::shared_ptr<void> keep(const std::vector<std::string>& paths);
    // Within idle(): that a sampler gets an instrument now follows from an earlier choice.
    bool areArriving() const { return m_areArriving; }
    // Its number, once it is open.
    std::optional<Long> indexOf(const std::string& path);
    // Whether an instrument of that name is on its way.
    bool isExpected(const std::string& name) const;
    // The file of the instrument that a plug-in plays; none for other plug-ins, and for instruments without a file.
    std::optional<std::string> pathPlayedBy(CPlugIn& plugIn);

    // Takes over what has been loaded: tells each path, whether or not there is an instrument now. Then closes those
    // that nobody plays.
    void idle(const std::function<void(const std::string& path)>& came);

    // How loading goes: what is on its way, the present one's name, and how much of it is there, from 0 to 1.
    struct Progress {
        size_t numWaiting = 0;
        std::string name;
        double share = 0;
    };
    Progress progress() const;

    // While stored settings are taken up: the file of their instrument, or "". That samplers change is no news then.
    std::optional<std::string> restoredPath;

    // ---- For samplers. The loading thread calls some of them, too.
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
    LoadedInstrument load(const std::string& path);

    std::vector<std::unique_ptr<CSamplerInst>> m_open;
    std::vector<std::string> m_onTheirWay;
    bool m_areArriving = false;
    std::multiset<std::string> m_kept;  // files, as instruments know them

    HandoffQueue<std::string> m_wanted { 15 };
    HandoffQueue<LoadedInstrument> m_loaded { 15 };
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;

    mutable std::mutex m_progressMutex;
    std::string m_loadingName;
    std::atomic<Long> m_numFiles = 0;
    std::atomic<Long> m_numFilesDone = 0;

    std::thread m_thread;  // from the first file on
};

// How samples are kept and played.
class SamplerPreferences : public MDSamplerPrefs {
public:
    // Whole numbers would cost a conversion at each reading.
    Long KeepSamplesAsFloat() override { return 1; }
    // Once the samples in memory take half of what there is.
    Long IsDiskStreamingEnabled() override { return 1; }
    Long GetDiskBufferSize() override { return 2; }
    Long GetDiskBufferCount() override { return 2; }
    Long GetResamplingQuality() override { return 1; }
};

}  // namespace pelion
