// Access to the file paths in saved settings of a ControlledPlugIn, without creating the plug-in. Pure, thread-safe
// functions.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Returns the paths; empty if the settings are damaged or belong to another kind of plug-in.
std::vector<std::string> filesInSettings(std::span<const uint8_t> settings);
// Returns a copy of the settings with these files instead.
std::vector<uint8_t> settingsWithFiles(std::span<const uint8_t> settings, const std::vector<std::string>& files);
