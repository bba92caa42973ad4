// The other side of replaceFile(). Not real-time safe.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <system_error>
#include <vector>

constexpr size_t anySize = std::numeric_limits<size_t>::max();

// Reads a whole file into the memory that `makeRoom` returns for its size. Before that it refuses what openFile() does, and
// what has more than `mostBytes` (file_too_large). So files of strangers can be read on the main thread.
[[nodiscard]] std::error_code readFile(const std::filesystem::path& path, size_t mostBytes,
    const std::function<std::span<uint8_t>(size_t size)>& makeRoom);

// The contents of the file, or nullopt with the reason in `error`.
std::optional<std::vector<uint8_t>> readFile(
    const std::filesystem::path& path, size_t mostBytes = anySize, std::error_code* error = nullptr);
