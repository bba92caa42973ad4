// Saving a folder so that there is always a whole one: the old or the new. From any thread but those that play.
#pragma once

#include <filesystem>
#include <functional>
#include <system_error>

// Lets `write` make a new file or folder at the path that it gets, beside what stands at `path`, and puts that in the
// old one's place when it has reached the disk. A path that is a symbolic link stays one. Any other answer than success
// means that nothing has changed.
[[nodiscard]] std::error_code replaceFolder(
    const std::filesystem::path& path, const std::function<std::error_code(const std::filesystem::path&)>& write);

// Clears away what programs that were killed while they replaced something in `folder` left there, and puts back what
// stood nowhere else. replaceFolder() begins with it.
void recoverReplacedFolders(const std::filesystem::path& folder);
