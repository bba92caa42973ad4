// The standard folders of the desktop. From any thread.
#pragma once

#include <cstdint>
#include <filesystem>

enum class Domain : uint8_t { User, Machine };

// Where programs keep what supports them, for this user or for all users of the machine. Each program has a folder of
// its own in there. The folder need not exist.
std::filesystem::path applicationSupportFolder(Domain domain);

std::filesystem::path homeFolder();

// For what can be made again at any time.
std::filesystem::path cacheFolder();

// What comes with the program and is only read: pictures, templates, lists. The build gathers it from the resources/
// folders of the libraries. Empty when it is missing.
std::filesystem::path resourceFolder();

// True for what came with this program or with another installation of it, also when a link leads there.
bool isOfInstallation(const std::filesystem::path& path);

// True for what lies in the user's trash, or in that of another volume.
bool isInTrash(const std::filesystem::path& path);
