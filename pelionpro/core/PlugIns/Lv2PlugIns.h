// The known LV2 plug-ins, in the order in which they were found. Main thread only.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"

class MDPlug;

namespace pelion {

struct Lv2PlugIn {
    std::shared_ptr<const lv2::PlugIn> about;
    std::vector<lv2::Preset> presets;
};

class Lv2PlugIns {
public:
    lv2::PlugInScanner scanner;
    // Folder of the concert that is being read or written. Nodes store paths within it as relative paths.
    std::filesystem::path concertFolder;

    // Adds the scan's results since the last call. Returns true if there are new plug-ins.
    bool update();

    // Null for an unused number and for an uninstalled plug-in. The number of a plug-in never changes.
    MDPlug* make(int32_t number) const;
    // Null if the plug-in is not installed.
    std::shared_ptr<const lv2::PlugIn> about(uint32_t subtype) const;
    // Whether the plug-in is installed and not hidden by the user.
    bool isOffered(uint32_t subtype) const;

    // Stored with the user's settings, by URI.
    static bool isHidden(const std::string& uri);
    static void setHidden(const std::string& uri, bool hides);

private:
    struct Known {
        std::string uri;
        std::shared_ptr<const Lv2PlugIn> plugIn;  // null once it is uninstalled
    };
    const Known* find(uint32_t subtype) const;

    std::vector<Known> m_known;
    std::map<uint32_t, size_t> m_bySubtype;
    uint32_t m_revision = 0;
};

}  // namespace pelion
