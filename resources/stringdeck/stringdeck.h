// The graphics of the plug-ins' windows, by name: "knob" is the program's resource stringdeck/knob.png. The first call
// comes from one thread alone.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "resources/stringdeck/StringdeckResource.h"

// The library is loaded by name, and these three are looked up by theirs.
extern "C" {

// Where each graphic's file lies; always the same map, or null when there are none.
const std::map<std::string, std::filesystem::path>* GetRessourceDictionary();

// Reads a graphic. The name is written in Mac Roman. Answers 1 and sets `resource`, which the caller deletes; or
// returns 0 and sets it to null.
uint32_t GetRessource(const char* name, StringdeckResource** resource);
uint8_t GetLibRessource(const char* name, StringdeckResource** resource);

}  // extern "C"

// Reads any PNG file; null when it is empty or cannot be read whole.
std::unique_ptr<StringdeckPngResource> readGraphic(const std::string& name, const std::filesystem::path& path);
