// Reads whole files. Not real-time safe.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <system_error>
#include <vector>

#include "platform/base/LargestSizes.h"

// Reads a whole file into the memory that `makeRoom` returns for its size. Refuses what openFile() refuses, and files
// larger than `mostBytes` (file_too_large), so that untrusted files can be read on the main thread.
[[nodiscard]] std::error_code readFile(const std::filesystem::path& path, size_t mostBytes,
    const std::function<std::span<uint8_t>(size_t size)>& makeRoom);

// Returns the file's contents, or nullopt with the reason in `error`.
std::optional<std::vector<uint8_t>> readFile(
    const std::filesystem::path& path, size_t mostBytes = largest::setting, std::error_code* error = nullptr);
