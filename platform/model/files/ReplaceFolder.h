// Saves folders atomically: after a crash there is either the complete old folder or the complete new one. Not
// real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <system_error>
#include <vector>

#include "platform/base/WorkFolder.h"

// Calls `write` with a temporary path beside `path`, flushes to disk what it has created there, and moves that to
// `path`. A symbolic link at `path` is followed as by behindLinks(), not replaced. Extended attributes are kept,
// permissions are up to `write`. On failure nothing has changed.
//
// If something else is at `path` by then than before, that stays, and the error is std::errc::operation_canceled. With
// `mayReplace` the caller decides about that: it is asked once, when the former folder is where nobody else can
// exchange it.
//
// If `takeAlong` fails, that is the error. `rest` is what it moves, once `write` has returned: see
// WorkFolder::remember().
[[nodiscard]] std::error_code replaceFolder(const std::filesystem::path& path,
    const std::function<std::error_code(const std::filesystem::path&)>& write, const MayReplace& mayReplace = {},
    const TakeAlong& takeAlong = {}, const std::vector<MovingItem>& rest = {});

// Cleans up after programs of this user that were killed while replacing something in `folder`: removes leftovers, and
// restores originals that had been moved away. replaceFolder() calls this first.
void recoverReplacedFolders(const std::filesystem::path& folder);
