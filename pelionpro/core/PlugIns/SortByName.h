// Sorts files by their names without extensions, as menus list them: "Kit 2" before "Kit 10", ignoring case.
#pragma once

#include <string.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <string>
#include <vector>

namespace pelion {

inline void sortByName(std::vector<std::string>& paths)
{
    const auto comesBefore = [](const std::string& a, const std::string& b) {
        return ::strverscmp(a.c_str(), b.c_str()) < 0;
    };
    std::ranges::stable_sort(paths, comesBefore, [](const std::string& path) {
        auto name = std::filesystem::path(path).stem().string();
        std::ranges::transform(name, name.begin(), [](unsigned char letter) { return char(std::tolower(letter)); });
        return name;
    });
}

}  // namespace pelion
