// Saves folders atomically: after a crash there is either the complete old folder or the complete new one. Not
// real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <system_error>

#include "platform/base/WorkFolder.h"

// Creates the new folder at that path, and fills in what becomes of the items in the former one.
using WriteFolder = std::function<std::error_code(const std::filesystem::path& fresh, FormerItems& former)>;

// Calls `write` with a temporary path beside `target`, which behindLinks() has found, flushes to disk what it has
// created there, and moves that to `target`. Extended attributes are kept, permissions are up to `write`. On failure
// nothing has changed; if an item could not be moved into the new folder, `failed` has its path.
//
// `former` is what the caller has found in that place; not open if there was nothing. If something else is there by
// then, that stays, and the error is std::errc::operation_canceled. The same happens if `mayReplace` returns false: it
// is asked once, when the former folder is where nobody else can exchange it. `throwAway` receives the former folder,
// on another thread; without it, the folder is deleted.
[[nodiscard]] std::error_code replaceFolder(const HeldPlace& target, const Descriptor& former, const WriteFolder& write,
    const MayReplace& mayReplace = {}, const ThrowAway& throwAway = {}, std::filesystem::path* failed = nullptr);

// Cleans up after programs of this user that were killed while replacing something in `folder`: removes leftovers, and
// restores originals that had been moved away. replaceFolder() calls this first.
void recoverReplacedFolders(const std::filesystem::path& folder);
