// Files and folders that this program has moved or renamed since it started. What is open, and what undo can bring back,
// still knows them by their former places. From any thread but those that play.
#pragma once

#include <filesystem>
#include <string>

void noteMovedFile(const std::filesystem::path& from, const std::filesystem::path& to);

// The path itself as long as something is there, and else where that has gone.
std::string presentPath(const std::string& path);
