// File system access for CFileRef: items, mounted volumes, and the numbers by which older records identify volumes and
// folders. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/MountTable.h"

// An existing item, identified by its inode: two are equal if they are the same item on disk.
struct FSRef {
    uint64_t device = 0;
    uint64_t inode = 0;
    int64_t birthTime = 0;  // in nanoseconds; distinguishes items that have reused an inode; 0: unknown
    bool isFolder = false;
    std::string path;  // without symbolic links, except if the item itself is one

    friend bool operator==(const FSRef& a, const FSRef& b)
    {
        return a.device == b.device && a.inode == b.inode && a.birthTime == b.birthTime;
    }
};

// An item named by its volume, its folder's number and its name. The item need not exist. The name is UTF-8, with ":"
// where the disk has "/" and the other way round.
struct FSSpec {
    static constexpr int16_t kNoVolume = 0x7FFF;
    static constexpr int32_t kNoFolder = -1;

    int16_t vRefNum = kNoVolume;
    int32_t parID = kNoFolder;
    std::string name;
};

inline namespace kxfiles {

struct Volume {
    int16_t number = FSSpec::kNoVolume;  // the same while the program runs
    std::string name;
    std::string root;
    bool isReadOnly = false;
    bool isNetwork = false;
};

}  // namespace kxfiles

namespace filesystem {

// The folder numbers that every volume has.
constexpr int32_t kParentOfRoot = 1;
constexpr int32_t kRoot = 2;

// Returns the item at the path, without following a final symbolic link; nullopt if there is none.
std::optional<FSRef> itemAt(const std::string& path);
// Resolves all symbolic links; returns nullopt if the item does not exist.
std::optional<std::string> realPath(const std::string& path);
std::string withoutSlashesAtEnd(std::string path);
// The path without its last component; "" for a relative path of one component, "/" for "/".
std::string parentPath(const std::string& path);
// The last component; "" for "/".
std::string lastComponent(const std::string& path);
// The path of the item of that name in the folder; the name alone for an empty folder.
std::string join(const std::string& folder, std::string_view name);

// The start-up volume, followed by mounted removable and network volumes.
std::vector<Volume> mountedVolumes();
std::vector<Volume> volumesOf(const Mounts& mounts);
std::optional<Volume> volumeWithNumber(int16_t number);
// The volume that holds the absolute path, whether or not anything exists there.
Volume volumeOfPath(std::string_view path);

// The item's number on its volume, for itemWithNumber. Valid while this process is running.
int32_t numberOf(const FSRef& item);
// Returns nullopt if the number is unknown or its item no longer exists; never another item.
std::optional<FSRef> itemWithNumber(int16_t volume, int32_t number);

// Converts an item to an FSSpec and back. An absolute path may refer to a missing item, whose name is truncated to 63
// bytes.
FSSpec specOf(const FSRef& item);
FSSpec specOfPath(const std::string& path);
std::optional<FSRef> itemOf(const FSSpec& spec);

// Paths with ":" between the components, the volume's name first; one that begins with ":" is relative.
std::string hfsPath(const std::string& path);
std::string pathOfHFSPath(std::string_view hfsPath);
// Exchanges ":" and "/".
std::string exchangeSeparators(std::string_view name);

}  // namespace filesystem
