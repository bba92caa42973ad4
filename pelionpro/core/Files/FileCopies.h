// The copies of files in a project's folder, and whether their originals have changed since.
//
// Until it is opened again, a project plays the originals. So a new mix of a song is heard at once, but only a save
// copies it for the next time.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>

namespace pelion {

struct FileCopy {
    std::string path;
    // State of the original when it was copied.
    uintmax_t size = 0;
    int64_t time = 0;
    uint32_t checksum = 0;    // only of instruments whose copies refer to other samples
    // State of the copy then. Somebody else can exchange it, or a backup on another disk can take the project's place.
    uintmax_t copySize = 0;
    int64_t copyTime = 0;
    bool isUsed = false;      // whether the last save needed the original
    bool isOutdated = false;  // whether the original was changed after that

    friend bool operator==(const FileCopy&, const FileCopy&) = default;
};
using FileCopies = std::map<std::string, FileCopy>;  // key: path of the original

// Describes a copy that is made of the file now; the path is empty if the file does not exist.
FileCopy stateOf(const std::filesystem::path& file, const std::filesystem::path& copy);
// Sets the path and state of the copy.
void setCopy(FileCopy& copy, const std::filesystem::path& path);
// Whether the copy is still there. Newer contents are the user's, who has exported a new mix over it; an older file
// comes from a backup.
bool isCopyThere(const FileCopy& copy);
// Compares the sizes and times of originals.
bool isSameState(const FileCopy& a, const FileCopy& b);
bool haveSameContents(const std::filesystem::path& a, const std::filesystem::path& b);
// 0 if the file cannot be opened, and 0xFFFFFFFF if it cannot be read.
uint32_t checksumOfFile(const std::filesystem::path& file);
// Whether the original still has the contents that were copied.
bool hasContentsOf(const std::filesystem::path& original, const FileCopy& copy);

// Finds changed originals. Those that are gone do not count: the project continues with its copies.
class ChangedOriginals {
public:
    explicit ChangedOriginals(FileCopies copies) : m_copies(std::move(copies)) {}

    // Blocks until all files are compared. Their disks can hang, so call it on a thread of its own.
    void find();
    // Marks the copies that were found outdated so far, unless a save has renewed them meanwhile. Returns whether there
    // are any. A file with a new time counts as changed until its contents have been compared. Thread-safe.
    bool markIn(FileCopies& copies) const;

private:
    const FileCopies m_copies;
    mutable std::mutex m_mutex;
    FileCopies m_found;  // new states of copies, also of those whose originals were only touched
};

}  // namespace pelion
