// The files in a folder of the user's library, and in those below it. Links to folders are not followed. If the folder
// is shared, others can have put any number of items into it while the window waits, so only some are looked at.
//     for (const auto& file : filesBelow(folder, {.extension = ".pst"}))
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <vector>

struct FilesWanted {
    std::string extension = {};  // with its dot; empty for all files
    size_t mostItems = 10'000;   // files and folders that are looked at
    size_t mostFiles = 10'000;   // files that are returned
};
std::vector<std::filesystem::path> filesBelow(const std::filesystem::path& folder, const FilesWanted& wanted = {});
