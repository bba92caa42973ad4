// Finds the installed plug-ins. Descriptions of bundles are cached. New and changed bundles are read and tested in a
// separate process, Remotehost, which may crash; one at a time, on a background thread.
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
    PlugIn about;         // if the description cannot be read, only has the URI, also as its name
    std::string failure;  // why it is not offered; empty if it is
};

struct Bundle {
    std::filesystem::path path;
    uint64_t stamp = 0;  // changes when one of its files changes
    std::string failure;
    std::vector<TriedPlugIn> plugIns;
    std::vector<Preset> presets;
};

std::vector<uint8_t> writeCache(const std::vector<std::shared_ptr<const Bundle>>& bundles);
// Returns an empty list if the cache is damaged.
std::vector<std::shared_ptr<const Bundle>> readCache(std::span<const uint8_t> data);

// Exists while the plug-ins of a concert are loaded. If one of them ends the program, the next start tries all of them
// before any is loaded: an update of the system may have broken it.
class LoadingPlugIns {
public:
    LoadingPlugIns();
    ~LoadingPlugIns();
    LoadingPlugIns(const LoadingPlugIns&) = delete;
    LoadingPlugIns& operator=(const LoadingPlugIns&) = delete;
};

class PlugInScanner {
public:
    // The folders to search for bundles: LV2_PATH or the standard folders.
    static std::vector<std::filesystem::path> folders();
    static std::filesystem::path cacheFile();
    // The initial cache for new users: plug-ins that the supplied concerts need, as installed when the program was
    // built.
    static std::filesystem::path firstCacheFile();

    PlugInScanner() = default;
    // Stops a running scan.
    ~PlugInScanner();
    PlugInScanner(const PlugInScanner&) = delete;
    PlugInScanner& operator=(const PlugInScanner&) = delete;

    // These functions are thread-safe. start() returns when the cache has been read.
    void start();
    // Rescans all plug-ins. Old results stay valid until a plug-in has been rescanned.
    void startOver();
    void stop();

    // Pauses scanning, for live performances.
    void setResting(bool rests);
    bool isScanning() const;

    // All bundles known so far, and a number that changes with the list.
    std::vector<std::shared_ptr<const Bundle>> bundles() const;
    uint32_t revision() const { return m_revision; }

    // Scans the plug-in's bundle next, and waits for the result or a timeout.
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
