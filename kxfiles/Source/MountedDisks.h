// Desktops mount a disk below the name of the user who plugs it in: "/media/ann/Stick" is "/media/bert/Stick" for him.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kxfiles/Source/FileSystem.h"

namespace filesystem {

// Where a file that is missing at its path is on a disk of the same name. Nullopt if it is not there either.
std::optional<std::string> pathOnDiskOfSameName(
    const std::string& path, const std::vector<Volume>& disks = mountedVolumes());

}  // namespace filesystem
