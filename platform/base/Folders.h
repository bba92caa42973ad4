// The standard folders of the desktop. Thread-safe.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

enum class Domain : uint8_t { User, Machine };

// The folder for application data, of this user or of all users. Each program has its own subfolder in it. It may not
// exist yet.
std::filesystem::path applicationSupportFolder(Domain domain);

std::filesystem::path homeFolder();

// True for the folder itself and for all paths below it, whether or not they exist.
bool isInFolder(std::string_view path, std::string_view folder);

// For files that can be regenerated at any time.
std::filesystem::path cacheFolder();

// The program's read-only resources: pictures, templates, lists. The build collects them from the resources/ folders of
// the libraries. Returns an empty path if the folder is missing.
std::filesystem::path resourceFolder();

// True if the path, after following links, belongs to this or another installation of the program.
bool isOfInstallation(const std::filesystem::path& path);

// True if the path is in the trash of the user's home or of any other volume.
bool isInTrash(const std::filesystem::path& path);

// True if the path is in the trash, in the cache, or in the folder for temporary files, where mail programs and archive
// managers put what they open.
bool isEmptiedLater(const std::filesystem::path& path);
