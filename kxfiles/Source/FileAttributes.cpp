#include "kxfiles/Source/FileAttributes.h"

#include <sys/xattr.h>

#include <array>
#include <fstream>
#include <string_view>
#include <vector>

#include "kxfiles/Source/FileSystem.h"
#include "platform/base/Bytes.h"
#include "platform/base/ReplaceFile.h"

namespace {

constexpr const char* kFinderInfoAttribute = "user.corvina.fileinfo";
constexpr std::string_view kUserAttributes = "user.";
constexpr size_t kFinderInfoSize = 10;

constexpr uint32_t kSidecarMagic = 0x00051607;
constexpr uint32_t kSidecarVersion = 0x00020000;
constexpr size_t kSidecarHeaderSize = 26;
constexpr size_t kSidecarEntrySize = 12;
constexpr uint32_t kResourceForkEntry = 2;

}  // namespace

FinderInfo readFinderInfo(const std::string& path)
{
    std::array<uint8_t, kFinderInfoSize> data {};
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

void copyAttributes(const std::string& from, const std::string& to)
{
    std::vector<char> names(size_t(std::max<ssize_t>(0, listxattr(from.c_str(), nullptr, 0))));
    const auto size = listxattr(from.c_str(), names.data(), names.size());
    for (ssize_t at = 0; at < size;) {
        const std::string name = names.data() + at;
        at += ssize_t(name.size()) + 1;
        if (!name.starts_with(kUserAttributes))
            continue;
        std::vector<char> value(size_t(std::max<ssize_t>(0, getxattr(from.c_str(), name.c_str(), nullptr, 0))));
        if (getxattr(from.c_str(), name.c_str(), value.data(), value.size()) == ssize_t(value.size()))
            setxattr(to.c_str(), name.c_str(), value.data(), value.size(), 0);
    }
}

std::string sidecarPath(const std::string& path)
{
    return filesystem::join(filesystem::parentPath(path), "._" + filesystem::lastComponent(path));
}

int64_t resourceForkSize(const std::string& path)
{
    std::ifstream file(sidecarPath(path), std::ios::binary);
    std::array<uint8_t, kSidecarHeaderSize> header {};
    if (!file.read(reinterpret_cast<char*>(header.data()), header.size())
        || bytes::loadBig<uint32_t>(header.data()) != kSidecarMagic)
        return 0;
    for (int entries = bytes::loadBig<uint16_t>(header.data() + 24); entries > 0; --entries) {
        std::array<uint8_t, kSidecarEntrySize> entry {};
        if (!file.read(reinterpret_cast<char*>(entry.data()), entry.size()))
            return 0;
        if (bytes::loadBig<uint32_t>(entry.data()) == kResourceForkEntry)
            return bytes::loadBig<uint32_t>(entry.data() + 8);
    }
    return 0;
}

bool createResourceFork(const std::string& path)
{
    ByteWriter sidecar;
    sidecar.write<uint32_t>(kSidecarMagic);
    sidecar.write<uint32_t>(kSidecarVersion);
    sidecar.writeZeros(kSidecarHeaderSize - sidecar.size() - sizeof(uint16_t));
    sidecar.write<uint16_t>(1);
    sidecar.write<uint32_t>(kResourceForkEntry);
    sidecar.write<uint32_t>(kSidecarHeaderSize + kSidecarEntrySize);  // its place
    sidecar.write<uint32_t>(0);                                       // and length
    return !filesystem::itemAt(sidecarPath(path)) && !replaceFile(sidecarPath(path), sidecar.data());
}
