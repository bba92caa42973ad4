// Descriptions of bundles, read with the library lilv. As lilv may crash on damaged bundles, the program itself only
// opens bundles that Remotehost has successfully read before. Use it from one thread at a time.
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

    // The program's shared instance. Lock it while using it.
    static PlugInWorld& shared();
    std::mutex mutex;

    // Does nothing if the bundle is already open.
    void open(const std::filesystem::path& bundle);
    void openAll();

    // The URIs of the plug-ins in all open bundles.
    std::vector<std::string> plugIns() const;
    BundleContents contents() const;
    std::optional<PlugIn> describe(const std::string& uri) const;

    LilvWorldImpl* get() const { return m_world.get(); }
    // Returns null if the URI is unknown.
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
