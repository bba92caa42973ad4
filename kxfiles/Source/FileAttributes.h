// What is stored beside a file's contents: the type and creator that older systems marked files with, and the sidecar file
// "._NAME" that holds a file's resource fork. File systems without such attributes have none: reading answers zeros, and
// what cannot be written is left out. From any thread that may read files.
#pragma once

#include <cstdint>
#include <string>

// Four-character codes, 0 for none, and flags.
struct FinderInfo {
    uint32_t type = 0;
    uint32_t creator = 0;
    uint16_t flags = 0;
};

FinderInfo readFinderInfo(const std::string& path);
bool writeFinderInfo(const std::string& path, const FinderInfo& info);

// Copies every attribute that users and programs gave the file: type, creator, comment and others.
void copyAttributes(const std::string& from, const std::string& to);

std::string sidecarPath(const std::string& path);
// The length of the resource fork in the file's sidecar; 0 when it has none.
int64_t resourceForkSize(const std::string& path);
// Gives the file a sidecar with an empty resource fork. False when it has a sidecar already, or none can be written.
bool createResourceFork(const std::string& path);
