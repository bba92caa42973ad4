/*
 * Compares the free space with the new bytes plus a reserve.
 */
#include "platform/base/DiskRoom.h"

#include <algorithm>

bool leavesRoomToSave(const std::filesystem::path& item, uintmax_t size)
{
    constexpr uintmax_t mostKept = uintmax_t(32) << 20;
    std::error_code error;
    const auto disk = std::filesystem::space(item, error);
    if (error || disk.capacity == 0)  // some network folders do not say
        return true;
    // A disk of 100 MiB keeps 10 MiB.
    return disk.available >= size + std::min(mostKept, disk.capacity / 10);
}
