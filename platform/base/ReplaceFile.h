// Saves files atomically: after a crash there is either the complete old file or the complete new one.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string_view>
#include <system_error>

#include "platform/base/WorkFolder.h"

enum class NewFile : uint8_t {
    LikeOld,
    OnlyForThisUser,  // whoever could read the old file
};

// Writes `data` to a temporary file in a WorkFolder, flushes it to disk, and moves it to `path`. It keeps the
// permissions of the old file. If the path is a symbolic link, the file that it points to is replaced (see
// behindLinks()). On failure nothing has changed. Fails for read-only files and for anything that is not a regular
// file. Where others can write, it replaces only the file that was there when it was called. If another one has its
// name by then, that stays, and the error is std::errc::operation_canceled. If the user has chosen the name, pass
// `throwAway`, which receives the old file if isThrownAway(). Not real-time safe.
[[nodiscard]] std::error_code replaceFile(const std::filesystem::path& path, std::span<const uint8_t> data,
    NewFile kind = NewFile::LikeOld, const ThrowAway& throwAway = {});
[[nodiscard]] std::error_code replaceFile(const std::filesystem::path& path, std::string_view text,
    NewFile kind = NewFile::LikeOld, const ThrowAway& throwAway = {});

// For contents that are too large for memory: `write` receives the descriptor of the new file and writes them.
[[nodiscard]] std::error_code replaceFileByWriting(const std::filesystem::path& path,
    const std::function<std::error_code(int descriptor)>& write, NewFile kind = NewFile::LikeOld,
    const ThrowAway& throwAway = {});

// Whether a file that the user replaces there is kept elsewhere: if others can write there, or if links lead there, he
// may not know that it is one of his own. A stranger's archive can hold such a link.
bool isThrownAway(const std::filesystem::path& path);
