// The graphics of plug-in windows, by name: "knob" is the program's resource stringdeck/knob.png. The first call must
// not run concurrently with others.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "resources/stringdeck/StringdeckResource.h"

// The library is loaded dynamically, and its `extern "C"` functions are looked up by name.
extern "C" {

// The path of each graphic; always returns the same map, or null if there are none.
const std::map<std::string, std::filesystem::path>* GetRessourceDictionary();

}  // extern "C"

// Reads a PNG file. Returns null if it is empty or incomplete.
std::unique_ptr<StringdeckPngResource> readGraphic(const std::string& name, const std::filesystem::path& path);

// ---- Offered: Corvina does not call these ----

// Reads a graphic. The name is encoded in Mac Roman. Returns 1 and sets `resource`, which the caller must delete; on
// failure, returns 0 and sets it to null.
extern "C" uint32_t GetRessource(const char* name, StringdeckResource** resource);
extern "C" uint8_t GetLibRessource(const char* name, StringdeckResource** resource);
