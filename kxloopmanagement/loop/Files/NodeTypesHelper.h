// Tells loop files, other files and folders apart by the path's extension; no file is opened. Thread-safe.
#pragma once

#include <cstdint>
#include <string>

namespace loop {

enum class NodeType : int16_t { None = -1, Directory = 1, AIFF = 4, WAVE = 5, Movie = 6, CAF = 7 };

class NodeTypesHelper {
public:
    // Returns None if the path does not exist or is neither a folder nor a file.
    static NodeType nodeTypeFromPath(const std::string& path);

    // Like nodeTypeFromPath(), but the file need not exist.
    static NodeType nodeTypeFromExtension(const std::string& path);
};

}  // namespace loop
