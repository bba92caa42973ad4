// Tracks files and folders that this program has moved or renamed since it started: open documents and undo steps still
// use the old paths. Thread-safe, but not real-time safe.
#pragma once

#include <filesystem>
#include <string>

void rememberMovedFile(const std::filesystem::path& from, const std::filesystem::path& to);

// Returns the path itself if it exists, otherwise the path to which the file was moved, if it was seen there: its disk
// may be unplugged now.
std::string presentPath(const std::string& path);

// For files that are played while their disk is unplugged: where the program has copied them to. copyOf() returns an
// empty path if there is no copy.
void rememberCopy(const std::string& original, const std::string& copy);
std::string copyOf(const std::string& original);
