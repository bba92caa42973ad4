// Disks that do not answer, such as a network folder whose server hangs. A call for a file there returns only when the
// server is back, and nothing can end it before. So ask here first when others wait, as the user does for the main
// thread. Thread-safe, but not real-time safe.
#pragma once

#include <chrono>
#include <filesystem>
#include <vector>

// Only tests change these: the disk of a busy machine can take longer.
inline std::chrono::milliseconds diskTimeout(1000);  // how long the window may stand still for a disk
inline std::chrono::milliseconds diskStart(5000);    // sleeping ones need some seconds

// Those of the files and folders whose disks do not answer. They need not exist. All are asked at the same time. Only
// the first call for a disk that does not answer waits, and an answer counts for a second.
std::vector<std::filesystem::path> filesThatHang(
    const std::vector<std::filesystem::path>& files, std::chrono::milliseconds most = diskTimeout);
bool doesDiskAnswer(const std::filesystem::path& file, std::chrono::milliseconds most = diskTimeout);

// Like std::filesystem::exists(), but false if the disk does not answer.
bool isThere(const std::filesystem::path& file);
