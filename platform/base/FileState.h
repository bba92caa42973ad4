// Tells whether a file has changed, without reading it.
#pragma once

#include <sys/stat.h>

#include <cstdint>

inline int64_t nanosecondsOf(const timespec& time) { return 1'000'000'000 * int64_t(time.tv_sec) + time.tv_nsec; }

struct FileState {
    uint64_t number = 0;  // the disk's, which it can give to another file later
    int64_t size = 0;
    int64_t changed = 0;  // in nanoseconds; nobody can set this time, as he can that of the last edit

    FileState() = default;
    explicit FileState(const struct stat& file)
        : number(file.st_ino), size(file.st_size), changed(nanosecondsOf(file.st_ctim))
    {
    }
    friend bool operator==(const FileState&, const FileState&) = default;
};
