// Copying files and folders as fast as the disk allows, and removing them. Not real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <system_error>

// Copies the contents of a file, with the permissions, dates and attributes that the disk can hold, to a path where
// nothing is. Refuses what openFile() does. Leaves nothing behind when it fails. `progress` hears percents, at least 5 apart.
[[nodiscard]] std::error_code copyFile(const std::filesystem::path& from, const std::filesystem::path& to,
    const std::function<void(int percent)>& progress = nullptr);

// Copies what users and programs have noted beside a file's contents, such as a comment.
void copyAttributes(const std::filesystem::path& from, const std::filesystem::path& to);

struct ItemCopying {
    bool sharesContents = false;  // by hard links where the disk has them: at once, for an original that is about to go
    bool leavesOutLinks = false;  // and pipes, on disks that have none, such as USB sticks
};

// Copies a file, or a folder with all that is in it, to a path where nothing is. Symbolic links stay links and are never
// followed. Leaves nothing behind when it fails; then `failed` is what could not be copied.
[[nodiscard]] std::error_code copyItem(const std::filesystem::path& from, const std::filesystem::path& to,
    ItemCopying how = {}, std::filesystem::path* failed = nullptr);

// Removes a file or link, or a folder with all that is in it, as far as the disk lets it. A write-protected folder gives
// up its members, too. Follows no links.
void removeItem(const std::filesystem::path& path);
