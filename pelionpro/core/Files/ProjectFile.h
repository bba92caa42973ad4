// File formats of projects, strip settings (".cst") and plug-in settings (".pst"): a signature, a version, and chunks
// that consist of an id, a length and data, all little-endian. Strips and plug-ins contain nested chunks. Thread-safe.
//
// Input is untrusted: the readers return nullopt if a length, number or name is invalid.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "pelionpro/core/Project/ProjectData.h"

namespace pelion {

// Paths are stored both absolute and relative to `folder`, the concert's folder, so that files are found after it was
// moved.
std::vector<uint8_t> writeProject(const ProjectData& project, const std::filesystem::path& folder = {});
// Whether the files that are named are looked for on the disk, as when the sound is to be played: see LostFiles.
enum class StoredPaths : bool { Keep, Find };
std::optional<ProjectData> readProject(
    std::span<const uint8_t> data, const std::filesystem::path& folder = {}, StoredPaths paths = StoredPaths::Find);

struct StripSettingFile {
    StripData strip;
    std::string category;
};
std::vector<uint8_t> writeStripSetting(const StripSettingFile& setting);
std::optional<StripSettingFile> readStripSetting(std::span<const uint8_t> data, StoredPaths paths = StoredPaths::Find);
// The strip that has been saved, from the first bytes of its file. The rest may be damaged.
std::optional<int32_t> instanceInStripSetting(std::span<const uint8_t> start);

std::vector<uint8_t> writePlugInSetting(const PlugInData& plugIn);
std::optional<PlugInData> readPlugInSetting(std::span<const uint8_t> data);

}  // namespace pelion
