// The descriptions of bundles, as lilv reads them. lilv may crash on what it reads: the program itself opens only bundles
// that Remotehost has read before. One thread at a time.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

struct LilvPluginImpl;
struct LilvWorldImpl;

namespace lv2 {

class PlugInWorld {
public:
    PlugInWorld();
    ~PlugInWorld();
    PlugInWorld(const PlugInWorld&) = delete;
    PlugInWorld& operator=(const PlugInWorld&) = delete;

    // That of the running program, to be locked while it is used.
    static PlugInWorld& shared();
    std::mutex mutex;

    // Does nothing for one that is open.
    void open(const std::filesystem::path& bundle);
    void openAll();

    // Of all bundles that are open.
    std::vector<std::string> plugIns() const;
    BundleContents contents() const;
    std::optional<PlugIn> describe(const std::string& uri) const;

    LilvWorldImpl* get() const { return m_world.get(); }
    // Null for an unknown one.
    const LilvPluginImpl* find(const std::string& uri) const;

private:
    struct Free {
        void operator()(LilvWorldImpl* world) const;
    };
    std::unique_ptr<LilvWorldImpl, Free> m_world;
    std::vector<std::filesystem::path> m_open;
    bool m_hasAll = false;
};

}  // namespace lv2
