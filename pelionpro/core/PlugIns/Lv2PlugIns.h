// The LV2 plug-ins that the program knows, in the order in which they came. Main thread.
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
    // Of the concert that is being read or written. Nodes save paths in there relative to it.
    std::filesystem::path concertFolder;

    // Takes over the results of the scan since the last call. True when there are new plug-ins to offer.
    bool update();

    // Null for an unused number and for an uninstalled plug-in. The number of a plug-in never changes.
    MDPlug* make(int32_t number) const;
    // Whether the plug-in of this kind is there, and the user wants it in menus.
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
