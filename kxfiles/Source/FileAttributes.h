// Extended attributes of files: comment, and type and creator codes of older systems. On file systems without such
// attributes, reading returns zeros and writing is ignored. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline namespace kxfiles {

// Four-character codes, 0 for none, and flags.
struct FinderInfo {
    uint32_t type = 0;
    uint32_t creator = 0;
    uint16_t flags = 0;
};

}  // namespace kxfiles

FinderInfo readFinderInfo(const std::string& path);
bool writeFinderInfo(const std::string& path, const FinderInfo& info);

std::optional<std::string> readComment(const std::string& path);
bool writeComment(const std::string& path, std::string_view comment);
