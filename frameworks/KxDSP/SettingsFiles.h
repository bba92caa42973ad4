// The files that the stored settings of a plug-in with a table of controls name, without making the plug-in. Pure
// functions, for any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Empty for other plug-ins' settings, and for damaged ones.
std::vector<std::string> filesInSettings(std::span<const uint8_t> settings);
// The same settings with these files in place of their own.
std::vector<uint8_t> settingsWithFiles(std::span<const uint8_t> settings, const std::vector<std::string>& files);
