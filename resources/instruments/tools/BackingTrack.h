// A short backing track without a melody, for the template that plays along: four sections, each with a marker.
#pragma once

#include <filesystem>

// Writes a WAVE file. Returns false on failure.
bool makeBackingTrack(const std::filesystem::path& path);
