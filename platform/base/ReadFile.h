// The other side of replaceFile().
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <vector>

// The whole contents of the file. None when it cannot be read, and for what is no file: a pipe or a device might never
// end. From any thread but those that play.
std::optional<std::vector<uint8_t>> readFile(const std::filesystem::path& path);
