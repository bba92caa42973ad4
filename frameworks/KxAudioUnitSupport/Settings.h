// The saved settings of a plug-in instance: the values of its control ports, and the plug-in's own state.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/base/Descriptor.h"

namespace lv2 {

struct StateProperty {
    std::string key;   // URI, like the type
    std::string type;
    uint32_t flags = 0;
    std::vector<uint8_t> value;  // URIDs in it are replaced by indices into Settings::uris, starting with 1
};

struct UsedFile {
    std::string path;      // absolute path
    std::string relative;  // path relative to the concert's folder; empty if the concert is not saved yet
};
UsedFile usedFile(const std::string& path, const std::filesystem::path& concertFolder);

struct Settings {
    std::string uri;
    std::vector<std::pair<std::string, float>> controls;  // port symbol and value
    std::vector<StateProperty> state;
    std::vector<std::string> uris;
    std::vector<UsedFile> files;

    // For a plug-in that still has to load a preset: stores the preset's URI instead of the state.
    void setPreset(const std::string& uri);
    std::optional<std::string> preset() const;
};

std::vector<uint8_t> writeSettings(const Settings& settings);
// Returns nullopt if the data are damaged.
std::optional<Settings> readSettings(std::span<const uint8_t> data);
// Only needs the first kSettingsHeaderSize bytes.
constexpr size_t kSettingsHeaderSize = 8;
bool areSettingsOf(const void* settings, const std::string& uri);

// Finds the file as LostFiles does, or else beside the concert, where users put it for another computer. Returns
// nullopt if it is missing, or if a plug-in must not open it.
std::optional<std::string> findFile(const UsedFile& file, const std::filesystem::path& concertFolder);
// Call this before a plug-in opens a file, and keep the result meanwhile. Another user can have a lease on a file of
// his, for which the plug-in would wait 45 seconds; while the file is held, he cannot take one. Returns nullopt if he
// has one now, or if the plug-in would wait for a pipe; a folder is not held.
std::optional<Descriptor> holdFile(const std::filesystem::path& path);

// Plug-ins load sounds whole, and a few kilobytes can hold hours of silence. So ask this before a plug-in gets a file,
// and then call expectLoading(), which leaves the memory to it: plug-ins load their files beside each other.
bool hasMemoryFor(const std::string& file);
void expectLoading(const std::string& file);
// How many bytes a file takes once it is loaded; any thread may ask. Without this, there is memory for all files.
using SizeInMemory = int64_t (*)(const std::filesystem::path& file);
void setSizeInMemory(SizeInMemory sizeOf);

}  // namespace lv2
