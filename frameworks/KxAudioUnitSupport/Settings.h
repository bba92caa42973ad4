// The saved settings of a plug-in instance: the values of its control ports, and the plug-in's own state.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <vector>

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

// Finds the file: relative to the concert's folder, otherwise at its old absolute path, otherwise beside the concert,
// where users put it for another computer. Returns nullopt if it is missing, or if there is not enough memory for it.
std::optional<std::string> findFile(const UsedFile& file, const std::filesystem::path& concertFolder);
// Call it when a plug-in gets such a file, so that findFile() leaves memory for that.
void expectLoading(const std::string& file);

}  // namespace lv2
