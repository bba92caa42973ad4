// Tracks files and folders that were moved or renamed since the program started: open documents and undo steps still
// use the old paths. Thread-safe, but not real-time safe.
#pragma once

#include <filesystem>
#include <string>

void rememberMovedFile(const std::filesystem::path& from, const std::filesystem::path& to);

// Follows an open file, which the user can rename or move in the file manager meanwhile.
class FollowedFile {
public:
    // The descriptor must stay open as long as this object exists. -1: no file.
    FollowedFile(std::string path, int descriptor);
    ~FollowedFile();
    FollowedFile(const FollowedFile&) = delete;
    FollowedFile& operator=(const FollowedFile&) = delete;

private:
    const std::string m_path;
    const int m_descriptor;
};

// Returns the path itself if it exists, otherwise the path to which the file was moved, if it was seen there: its disk
// may be unplugged now.
std::string presentPath(const std::string& path);

// For files that are played while their disk is unplugged: where the program has copied them to. copyOf() returns an
// empty path if there is no copy.
void rememberCopy(const std::string& original, const std::string& copy);
std::string copyOf(const std::string& original);

// For tests: as if the program had been started anew.
void forgetMovedFiles();
