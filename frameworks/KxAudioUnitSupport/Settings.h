// What an instance of a plug-in plays with, as it is stored: the values of its ports, and whatever the plug-in itself
// keeps besides.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace lv2 {

struct StateProperty {
    std::string key;   // a URI, as the type
    std::string type;
    uint32_t flags = 0;
    std::vector<uint8_t> value;  // where a URI's number would stand it has the URI's place in Settings::uris, from 1 on
};

struct UsedFile {
    std::string path;      // absolute
    std::string relative;  // as it looks from the concert's folder; empty for a concert without one
};

struct Settings {
    std::string uri;
    std::vector<std::pair<std::string, float>> controls;  // by symbol
    std::vector<StateProperty> state;
    std::vector<std::string> uris;
    std::vector<UsedFile> files;

    // Of a plug-in that has yet to load a preset: the preset's name, a URI, takes the place of the state.
    void setPreset(const std::string& uri);
    std::optional<std::string> preset() const;
};

std::vector<uint8_t> writeSettings(const Settings& settings);
// None for damaged bytes.
std::optional<Settings> readSettings(std::span<const uint8_t> data);
// Reads only the first kSettingsHeaderSize bytes.
constexpr size_t kSettingsHeaderSize = 8;
bool areSettingsOf(const void* settings, const std::string& uri);

// Where such a file is now: seen from the concert's folder, or else at its old place. None when it has gone.
std::optional<std::string> findFile(const UsedFile& file, const std::filesystem::path& concertFolder);

}  // namespace lv2
