/*
 * Reads and writes two extended attributes: a fixed block of type, creator and flags, and a
 * comment of any length. Reading either one gives a complete value or none, never a part.
 */
#include "kxfiles/Source/FileAttributes.h"

#include <sys/xattr.h>

#include <array>

#include "platform/base/Bytes.h"

namespace {

constexpr const char* kFinderInfoAttribute = "user.corvina.fileinfo";
constexpr const char* kCommentAttribute = "user.xdg.comment";
// Two codes of 4 bytes and 2 bytes of flags; it has to match what writeFinderInfo() writes.
constexpr size_t kFinderInfoSize = 10;

std::optional<std::string> readAttribute(const std::string& path, const char* name)
{
    // The first call asks for the size, the second reads. If the attribute is missing or changes
    // its size in between, the second result differs from the buffer's size and nothing is
    // returned. An existing empty attribute gives an empty string.
    std::string value(size_t(std::max<ssize_t>(0, getxattr(path.c_str(), name, nullptr, 0))), '\0');
    return getxattr(path.c_str(), name, value.data(), value.size()) == std::ssize(value) ? std::optional(value)
                                                                                         : std::nullopt;
}

}  // namespace

FinderInfo readFinderInfo(const std::string& path)
{
    std::array<uint8_t, kFinderInfoSize> data {};
    // A longer attribute makes the call fail and a shorter one returns fewer bytes; both count as
    // no info.
    if (getxattr(path.c_str(), kFinderInfoAttribute, data.data(), data.size()) != ssize_t(data.size()))
        return {};
    ByteReader reader(data);
    FinderInfo info;
    info.type = reader.read<uint32_t>();
    info.creator = reader.read<uint32_t>();
    info.flags = reader.read<uint16_t>();
    return info;
}

bool writeFinderInfo(const std::string& path, const FinderInfo& info)
{
    ByteWriter writer;
    writer.write<uint32_t>(info.type);
    writer.write<uint32_t>(info.creator);
    writer.write<uint16_t>(info.flags);
    return setxattr(path.c_str(), kFinderInfoAttribute, writer.data().data(), writer.size(), 0) == 0;
}

std::optional<std::string> readComment(const std::string& path) { return readAttribute(path, kCommentAttribute); }

bool writeComment(const std::string& path, std::string_view comment)
{
    return setxattr(path.c_str(), kCommentAttribute, comment.data(), comment.size(), 0) == 0;
}
