// The graphics of plug-in windows, by name: "knob" is the program's resource stringdeck/knob.png. The first call must
// not run concurrently with others.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "resources/stringdeck/StringdeckResource.h"

// The library is loaded dynamically, and these three functions are looked up by name.
extern "C" {

// The path of each graphic; always returns the same map, or null if there are none.
const std::map<std::string, std::filesystem::path>* GetRessourceDictionary();

// Reads a graphic. The name is written in Mac Roman. Answers 1 and sets `resource`, which the caller deletes; or
// returns 0 and sets it to null.
uint32_t GetRessource(const char* name, StringdeckResource** resource);
uint8_t GetLibRessource(const char* name, StringdeckResource** resource);

}  // extern "C"

// Reads any PNG file; null when it is empty or cannot be read whole.
std::unique_ptr<StringdeckPngResource> readGraphic(const std::string& name, const std::filesystem::path& path);
