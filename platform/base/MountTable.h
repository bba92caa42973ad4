// The disks that are mounted, as the system lists them. Thread-safe, but not real-time safe. Never waits for a disk.
#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct Mount {
    std::string root;  // the folder where it is mounted
    std::string type;  // of its file system, such as "ext4"
    bool isReadOnly = false;
    std::string options = {};  // of the file system

    // Its files are on another computer.
    bool isNetwork() const;
};

// In the order in which they were mounted: a later one hides an earlier one in the same place.
using Mounts = std::vector<Mount>;
Mounts mountsIn(std::string_view mountInfo);
// Reads the system's table only if that has changed.
std::shared_ptr<const Mounts> presentMounts();

// Desktops and users mount disks below these folders.
inline constexpr std::array<std::string_view, 3> volumesFolders {"/media/", "/run/media/", "/mnt/"};
bool isBelowVolumesFolder(std::string_view path);
// Where disks are mounted there now.
std::vector<std::string> rootsOfDisks();

// The root of the first mount on the way to the file that can stop to answer: one of a network, or of a program (FUSE).
// Follows links on local disks only. Empty if the file is on one of these, or is missing there.
std::filesystem::path serverOn(const std::filesystem::path& way);
