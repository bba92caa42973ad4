// A short song without a melody, for the template that plays along: four sections, each with a marker.
#pragma once

#include <filesystem>

// Writes it as a WAVE file. False when that fails.
bool makeBackingTrack(const std::filesystem::path& path);
