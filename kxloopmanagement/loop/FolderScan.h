// Finds the loop files below a folder.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>

namespace loop {

struct FolderScan {
    std::map<std::string, int64_t> files;  // paths, with the time of the last change in seconds since 1970
    int unreadable = 0;                    // folders and files that could not be read
};

// Follows links, but visits each folder only once, and none that contains `folder`. Skips names that start with a dot,
// and paths that are too long for the index. Stops when `cancel` becomes true.
FolderScan scanFolder(const std::string& folder, const std::atomic<bool>& cancel);

}  // namespace loop
