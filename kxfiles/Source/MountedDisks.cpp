/*
 * Takes a path below the folder of mounted volumes, looks for a folder in it named like a disk,
 * and tries the rest of the path on that disk.
 */
#include "kxfiles/Source/MountedDisks.h"

#include "platform/base/HangingDisks.h"

namespace filesystem {

std::optional<std::string> pathOnDiskOfSameName(const std::string& path, const std::vector<Volume>& disks)
{
    if (!isBelowVolumesFolder(path))
        return std::nullopt;
    for (const auto& disk : disks) {
        const auto place = disk.root == "/" ? std::string::npos : path.find('/' + disk.name + '/');
        if (place == std::string::npos)
            continue;
        // For the disk "Stick", "/media/ann/Stick/a.wav" leaves "/a.wav", which goes behind the
        // disk's root.
        if (const auto present = disk.root + path.substr(place + 1 + disk.name.size()); isThere(present))
            return present;
    }
    return std::nullopt;
}

}  // namespace filesystem
