// Tells loop files, other files and folders apart by the path's extension; no file is opened. Thread-safe.
#pragma once

#include <cstdint>
#include <string>

namespace loop {

enum class NodeType : int16_t { None = -1, Directory = 1, AIFF = 4, WAVE = 5, Movie = 6, CAF = 7 };

class NodeTypesHelper {
public:
    // None for a path that does not exist, and for what is neither a folder nor a file, such as a pipe.
    static NodeType nodeTypeFromPath(const std::string& path);

    // The same for a file that need not exist.
    static NodeType nodeTypeFromExtension(const std::string& path);
};

}  // namespace loop
