// Unicode has two forms for accented letters, "é" and "e" with an accent. They look the same, but are different file
// names. Macs, their disks and archives change names to the second form. Thread-safe, but not real-time safe.
#pragma once

#include <filesystem>
#include <string>

// The name in the first form, for comparisons. Returns names that are not UTF-8 unchanged.
std::string composed(const std::string& name);

// Returns `path` itself if it exists, otherwise an item whose path looks the same. If there is none, returns where in
// an existing folder that looks the same it would be.
std::filesystem::path findEquivalent(const std::filesystem::path& path);
