// Saves folders atomically: after a crash there is either the complete old folder or the complete new one. Not
// real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <system_error>

// Calls `write` with a temporary path beside `path`, flushes to disk what it has created there, and moves that to
// `path`, unless `mayReplace` then returns false. A symbolic link at `path` is followed as by behindLinks(), not
// replaced. Extended attributes are kept, permissions are up to `write`. On failure nothing has changed.
[[nodiscard]] std::error_code replaceFolder(const std::filesystem::path& path,
    const std::function<std::error_code(const std::filesystem::path&)>& write,
    const std::function<bool()>& mayReplace = {});

// Cleans up after programs of this user that were killed while replacing something in `folder`: removes leftovers, and
// restores originals that had been moved away. replaceFolder() calls this first.
void recoverReplacedFolders(const std::filesystem::path& folder);
