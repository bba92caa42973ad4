/*
 * Maps a path to a node type by its extension, ignoring case; nodeTypeFromPath() first asks the
 * disk what the path is.
 */
#include "kxloopmanagement/loop/Files/NodeTypesHelper.h"

#include <filesystem>
#include <strings.h>

namespace loop {

NodeType NodeTypesHelper::nodeTypeFromPath(const std::string& path)
{
    std::error_code error;
    // With an error code, a missing path does not throw; it is neither a directory nor a regular
    // file, and ends as None.
    const auto status = std::filesystem::status(path, error);
    if (std::filesystem::is_directory(status))
        return NodeType::Directory;
    return std::filesystem::is_regular_file(status) ? nodeTypeFromExtension(path) : NodeType::None;
}

NodeType NodeTypesHelper::nodeTypeFromExtension(const std::string& path)
{
    static constexpr struct {
        const char* extension;
        NodeType type;
    } types[] = {
        {".aif", NodeType::AIFF},
        {".aiff", NodeType::AIFF},
        {".aifc", NodeType::AIFF},
        {".wav", NodeType::WAVE},
        {".wave", NodeType::WAVE},
        {".caf", NodeType::CAF},
        {".caff", NodeType::CAF},
        {".mov", NodeType::Movie},
        {".m2v", NodeType::Movie},
    };
    // Only the last extension counts, with its dot: "a.b.WAV" gives ".WAV". A file named just
    // ".wav" has none.
    const auto extension = std::filesystem::path(path).extension();
    for (const auto& known : types) {
        if (::strcasecmp(extension.c_str(), known.extension) == 0)
            return known.type;
    }
    return NodeType::None;
}

}  // namespace loop
