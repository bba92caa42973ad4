// Saving a file so that there is always a whole one: the old or the new.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string_view>
#include <system_error>

// Writes `data` beside the file at `path`, makes sure that it has reached the disk, and puts it in the file's place,
// with the old file's permissions. A path that is a symbolic link stays one: the file that it leads to is replaced. Any
// other answer than success means that nothing has changed. Fails for a file that the user may not write to, and for
// what is no file. From any thread but those that play.
[[nodiscard]] std::error_code replaceFile(const std::filesystem::path& path, std::span<const uint8_t> data);
[[nodiscard]] std::error_code replaceFile(const std::filesystem::path& path, std::string_view text);

// The same for contents that are too large for memory: `write` puts them into the new file, whose descriptor it gets.
[[nodiscard]] std::error_code replaceFileByWriting(
    const std::filesystem::path& path, const std::function<std::error_code(int descriptor)>& write);
