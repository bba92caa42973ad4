// A file that a movie is read from: its path and its size. Its bytes come from a data source.
#pragma once

#include <string>

#include "kxfiles/Source/MP4/MP4Err.h"

struct MP4FileMapping {
    std::string path;
    std::string folder;  // up to the last separator, followed by '/'; empty when there is none
    uint64_t size = 0;

    bool isSamePath(const std::string& other) const { return other == path; }
};

// The path without "file://" or "file|//" in front of it.
std::string MP4PathFromURL(const std::string& pathOrURL);

MP4Err MP4OpenFileMapping(const std::string& path, MP4FileMapping& mapping);
MP4Err MP4OpenFileMappingFromURL(const std::string& pathOrURL, MP4FileMapping& mapping);
MP4Err MP4FileExists(const std::string& path);
