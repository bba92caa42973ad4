// Recordings and copies of files leave some room on a disk, so that concerts and settings can still be saved there.
#pragma once

#include <cstdint>
#include <filesystem>

// Whether that room is left once `size` more bytes are on the disk that has this file or folder. True if the disk does
// not tell. May block on the disk.
bool leavesRoomToSave(const std::filesystem::path& item, uintmax_t size);
