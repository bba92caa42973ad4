// The path and the size of the file from which a movie is read. Its bytes come from a data source.
#pragma once

#include <string>

#include "kxfiles/Source/MP4/MP4Err.h"

struct MP4FileMapping {
    std::string path;
    std::string folder;  // with '/' at its end; empty for a plain file name
    uint64_t size = 0;

    bool isSamePath(const std::string& other) const { return other == path; }
};

// Removes "file://" or "file|//" from the start of a path.
std::string MP4PathFromURL(const std::string& pathOrURL);

MP4Err MP4OpenFileMapping(const std::string& path, MP4FileMapping& mapping);
MP4Err MP4OpenFileMappingFromURL(const std::string& pathOrURL, MP4FileMapping& mapping);

// ---- Offered: Corvina does not call these ----

MP4Err MP4FileExists(const std::string& path);
