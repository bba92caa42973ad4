// Unicode has two forms for accented letters, "é" and "e" with an accent. They look the same, but are different file
// names. Macs, their disks and archives change names to the second form. Thread-safe, but not real-time safe.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <string>

// The name in the first form, for comparisons. Returns names that are not UTF-8 unchanged.
std::string composed(const std::string& name);

// Finds files whose paths look the same. A concert of a stranger can name thousands of files that are not there, in
// folders with thousands of others: each folder is read once, and after very many steps it only finds the paths as
// given.
class EquivalentFiles {
public:
    // Returns `path` itself if it exists, otherwise an item whose path looks the same. If there is none, returns where
    // in an existing folder that looks the same it would be.
    std::filesystem::path find(const std::filesystem::path& path);

private:
    using Names = std::map<std::string, std::string>;  // by the first form

    const Names& namesIn(const std::filesystem::path& folder);

    std::map<std::filesystem::path, Names> m_folders;
    size_t m_numSteps = 0;
};
