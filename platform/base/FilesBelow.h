// What a folder of the user's library contains. If it is shared, others can have put any number of items into it while
// the window waits, so only some are looked at. A folder on a disk that does not answer has none: see HangingDisks.h.
//     for (const auto& item : visibleItemsIn(folder))
//     for (const auto& file : filesBelow(folder, {.extension = ".pst"}))
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <vector>

constexpr size_t mostItemsOfFolder = 10'000;

// The files, folders and links in the folder itself, in no order. Their types are known without asking the disk again.
// This waits for the disk.
std::vector<std::filesystem::directory_entry> itemsIn(const std::filesystem::path& folder, size_t most);
// The same without hidden ones, for lists that the user sees.
std::vector<std::filesystem::directory_entry> visibleItemsIn(const std::filesystem::path& folder);

// The files in the folder and in those below it. Links to folders are not followed.
struct FilesWanted {
    std::string extension = {};  // with its dot; empty for all files
    size_t mostItems = mostItemsOfFolder;  // files and folders that are looked at
    size_t mostFiles = mostItemsOfFolder;  // files that are returned
};
std::vector<std::filesystem::path> filesBelow(const std::filesystem::path& folder, const FilesWanted& wanted = {});
