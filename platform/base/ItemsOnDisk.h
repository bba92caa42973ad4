// All that lies in a folder, found in one pass that reads no file. Can wait for the disk without end: see DiskWork.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base/FileState.h"
#include "platform/base/ItemNumber.h"

class HeldFolder;

struct ItemOnDisk {
    enum class Kind { File, Folder, Other };  // links, pipes and devices are others

    std::string path;  // from the folder
    Kind kind = Kind::Other;
    FileState state;
    ItemNumber number;
};

// Sorted by their paths. A folder that cannot be read is left out with all that is in it.
std::vector<ItemOnDisk> itemsIn(const HeldFolder& folder, size_t most = SIZE_MAX);
ItemNumbers numbersIn(const HeldFolder& folder);
