// Copies one file as fast as the disk allows.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// Copies contents, attributes, permissions and dates to a path that must not exist yet. Leaves nothing behind on
// failure. `progress` receives percentages in steps of at least 5. Returns a FileStatus. Thread-safe, but not real-time
// safe.
int32_t copyFileData(
    const std::string& to, const std::string& from, const std::function<void(int percent)>& progress = nullptr);
// Copies the file's resources (see ResourceFork.h), too.
int32_t copyFileWithResources(
    const std::string& to, const std::string& from, const std::function<void(int percent)>& progress = nullptr);
// Only the resources, if there are any. They replace those of `to`.
int32_t copyResources(const std::string& to, const std::string& from);
