// Finds the plug-ins that are installed. What is known of a bundle stands in a cache; those that are new or have changed
// are read and tried by Remotehost, one after the other on a thread of its own, and may crash there.
#pragma once

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

namespace lv2 {

struct TriedPlugIn {
    PlugIn about;         // of one whose description cannot be read only the URI, which is its name, too
    std::string failure;  // why it is not offered, or nothing
};

struct Bundle {
    std::filesystem::path path;
    uint64_t stamp = 0;  // another when one of its files has changed
    std::string failure;
    std::vector<TriedPlugIn> plugIns;
    std::vector<Preset> presets;
};

std::vector<uint8_t> writeCache(const std::vector<std::shared_ptr<const Bundle>>& bundles);
// Empty for a damaged one.
std::vector<std::shared_ptr<const Bundle>> readCache(std::span<const uint8_t> data);

class PlugInScanner {
public:
    // Where bundles are looked for: in LV2_PATH, or the usual folders.
    static std::vector<std::filesystem::path> folders();
    static std::filesystem::path cacheFile();
    // What a user begins with: those that the program's own concerts need, as they were when it was built.
    static std::filesystem::path firstCacheFile();

    PlugInScanner() = default;
    // Ends what is being tried.
    ~PlugInScanner();
    PlugInScanner(const PlugInScanner&) = delete;
    PlugInScanner& operator=(const PlugInScanner&) = delete;

    // Thread-safe. The first returns when the cache has been read.
    void start();
    // Tries all plug-ins anew. What is known of each stands until that is done.
    void startOver();
    void stop();

    // Nothing is tried meanwhile, as somebody is on stage.
    void setResting(bool rests);
    bool isScanning() const;

    // All that are known so far, and a number that changes with them.
    std::vector<std::shared_ptr<const Bundle>> bundles() const;
    uint32_t revision() const { return m_revision; }

    // Tries the bundle that has the plug-in next, and returns when that is done, or has taken too long.
    void hurryFor(const std::string& uri);

private:
    void start(const std::vector<std::shared_ptr<const Bundle>>& all, bool triesAll);
    void take(std::shared_ptr<const Bundle> bundle);
    void scan();
    std::shared_ptr<const Bundle> tryBundle(const std::filesystem::path& path, uint64_t stamp) const;
    void store() const;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::filesystem::path> m_installed;
    std::vector<std::shared_ptr<const Bundle>> m_bundles;  // in the same order
    std::vector<std::filesystem::path> m_waiting;
    std::filesystem::path m_current;
    bool m_isResting = false;
    std::atomic<uint32_t> m_revision = 0;
    std::atomic<bool> m_mustStop = false;
    std::thread m_thread;
};

}  // namespace lv2
