// Copies one file as fast as the disk allows.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// Copies the contents, attributes, permissions and dates to a path where nothing is. A copy that fails leaves nothing
// behind. `progress` hears percents, at least 5 apart. Returns a FileStatus. Thread-safe, but not real-time safe.
int32_t copyFileData(
    const std::string& to, const std::string& from, const std::function<void(int percent)>& progress = nullptr);
