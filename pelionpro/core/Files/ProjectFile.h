// The stored forms of projects, strip settings (".cst") and plug-in settings (".pst"): a signature, a version, and
// chunks of an id, a length and as many bytes, all little-endian. Strips and plug-ins hold chunks of their own. Pure
// functions, for any thread.
//
// Reading believes nothing: it answers none when a length, a number or a name cannot be right.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "pelionpro/core/Project/ProjectData.h"

namespace pelion {

// Paths are also stored as they look from `folder`, the concert's: its files are found wherever it is moved with them.
std::vector<uint8_t> writeProject(const ProjectData& project, const std::filesystem::path& folder = {});
std::optional<ProjectData> readProject(std::span<const uint8_t> data, const std::filesystem::path& folder = {});

struct StripSettingFile {
    StripData strip;
    std::string category;
};
std::vector<uint8_t> writeStripSetting(const StripSettingFile& setting);
std::optional<StripSettingFile> readStripSetting(std::span<const uint8_t> data);

std::vector<uint8_t> writePlugInSetting(const PlugInData& plugIn);
std::optional<PlugInData> readPlugInSetting(std::span<const uint8_t> data);

}  // namespace pelion
