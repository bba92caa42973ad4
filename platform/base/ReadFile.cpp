#include "platform/base/ReadFile.h"

#include <array>
#include <fstream>

std::optional<std::vector<uint8_t>> readFile(const std::filesystem::path& path)
{
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error))
        return std::nullopt;
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return std::nullopt;
    std::vector<uint8_t> contents;
    std::array<char, 16384> piece {};
    while (file.read(piece.data(), piece.size()).gcount() > 0)
        contents.insert(contents.end(), piece.begin(), piece.begin() + file.gcount());
    return file.bad() ? std::nullopt : std::optional(std::move(contents));
}
