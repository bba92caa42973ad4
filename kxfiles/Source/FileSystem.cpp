/*
 * Translates between POSIX paths and the older ways to name a file: a volume number with an item
 * number, a parent folder with a name, and paths separated by colons. itemAt() is the common
 * entry, which turns a path into an identity with a resolved path; the volume is then found from
 * that path. Item and volume numbers live in tables guarded by mutexes for as long as the program
 * runs. An item number can be resolved only after it was given out in this run.
 */
#include "kxfiles/Source/FileSystem.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "platform/base/Folders.h"
#include "platform/base/OpenFile.h"
#include "platform/base/TextEncoding.h"

namespace filesystem {

namespace {

constexpr size_t kLongestSpecName = 63;
constexpr std::string_view kStartUpVolume = "System";

// Assigns numbers to items. A number is derived from the item's identity, so that a number that a file has stored in an
// earlier run refers to the same item or to none.
class NumberedItems {
public:
    int32_t number(const FSRef& item)
    {
        std::lock_guard lock(m_mutex);
        // Starts at the number derived from the item and moves up until it meets a free number or
        // the item itself. If two items both start at 500, the one that comes second gets 501.
        for (int32_t number = firstNumber(item);; number = next(number)) {
            const auto [entry, added] = m_items.try_emplace(number, item);
            if (added || entry->second == item) {
                entry->second = item;  // it may have moved
                return number;
            }
        }
    }

    std::optional<FSRef> item(int32_t number)
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_items.find(number);
        return found == m_items.end() ? std::nullopt : std::optional(found->second);
    }

private:
    static constexpr int32_t kFirst = 16;

    // Wraps around to kFirst, so the numbers below 16 are never given out.
    static int32_t next(int32_t number) { return number == INT32_MAX ? kFirst : number + 1; }
    static int32_t firstNumber(const FSRef& item)
    {
        // The path is not part of the mix, so an item that moves within its volume keeps its
        // number.
        uint64_t mixed = item.device;
        for (const uint64_t part : { item.inode, uint64_t(item.birthTime) })
            mixed = (mixed ^ part) * 0x9E3779B97F4A7C15U + (mixed >> 29);
        // Shifting by 33 leaves 31 bits, which fit into an int32_t without becoming negative.
        // Results below 16 are raised, so 5 becomes 16.
        return std::max(kFirst, static_cast<int32_t>(mixed >> 33));
    }

    std::mutex m_mutex;
    std::unordered_map<int32_t, FSRef> m_items;
};

NumberedItems& numberedItems()
{
    static NumberedItems items;
    return items;
}

// A volume keeps its number while the program runs, even if it is unmounted and mounted again.
int16_t volumeNumber(const std::string& root)
{
    static std::mutex mutex;
    static std::vector<std::string> roots { "/" };
    std::lock_guard lock(mutex);
    auto found = std::find(roots.begin(), roots.end(), root);
    if (found == roots.end())
        found = roots.insert(roots.end(), root);
    // Numbers are positions counted from 1, so "/" is 1 and the next new root is 2. Roots must not
    // be removed or reordered, or numbers already given out would change their meaning.
    return static_cast<int16_t>(found - roots.begin() + 1);
}

}  // namespace

std::optional<std::string> realPath(const std::string& path)
{
    // With a null buffer realpath() allocates the result with malloc(), hence std::free. It fails
    // if the path does not exist.
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr), &std::free);
    return real ? std::optional<std::string>(real.get()) : std::nullopt;
}

std::string withoutSlashesAtEnd(std::string path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    return path;
}

std::string lastComponent(const std::string& path)
{
    // Without a slash, npos + 1 is 0 and the whole path is returned. After a slash at the end the
    // result is empty.
    return path.substr(path.find_last_of('/') + 1);
}

std::string join(const std::string& folder, std::string_view name)
{
    return folder + (folder.empty() || folder.ends_with('/') ? "" : "/") + std::string(name);
}

std::string parentPath(const std::string& path)
{
    const auto name = lastComponent(path);
    // Cutting off "." or ".." would not give the folder above, so another step up is appended:
    // "a/.." becomes "a/../..".
    if (name == "." || name == "..")
        return path + "/..";
    const auto slash = path.find_last_of('/');
    if (slash == std::string::npos)
        return {};
    // Skips repeated slashes: "/a//b" gives "/a". If there is nothing but slashes before the name,
    // as in "/a", the parent is "/".
    const auto end = path.find_last_not_of('/', slash);
    return end == std::string::npos ? "/" : path.substr(0, end + 1);
}

std::optional<FSRef> itemAt(const std::string& path)
{
    struct statx entry {};
    // A symbolic link is described itself, not the item it points to.
    if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &entry) != 0)
        return std::nullopt;
    FSRef item;
    item.device = makedev(entry.stx_dev_major, entry.stx_dev_minor);
    item.inode = entry.stx_ino;
    // Not every file system records birth times; the mask tells whether the field was filled in.
    if (entry.stx_mask & STATX_BTIME)
        item.birthTime = entry.stx_btime.tv_sec * 1'000'000'000 + entry.stx_btime.tv_nsec;
    item.isFolder = S_ISDIR(entry.stx_mode);

    const bool isLink = S_ISLNK(entry.stx_mode);
    const auto folder = parentPath(path);
    if (isPathOfDescriptor(path) && !isPathOfDescriptor(folder)) {  // openFile() only knows it by this path
        item.path = path;
        return item;
    }
    // Resolving the path of a link would lead to its target. So only its folder is resolved, and
    // the link's own name is added again below. A bare name has no folder part and is resolved
    // from ".".
    const auto real = realPath(!isLink ? path : folder.empty() ? "." : folder);
    if (!real)
        return std::nullopt;
    item.path = isLink ? join(*real, lastComponent(path)) : *real;
    return item;
}

std::vector<Volume> volumesOf(const Mounts& mounts)
{
    // The start-up volume is added even if the table does not list it, and stays in front;
    // volumeOfPath() relies on the list not being empty.
    std::vector<Volume> volumes {{volumeNumber("/"), std::string(kStartUpVolume), "/", false, false}};
    for (const auto& mount : mounts) {
        const auto& root = mount.root;
        if (root == "/")
            volumes.front().isReadOnly = mount.isReadOnly;
        if (!isBelowVolumesFolder(root))
            continue;
        const Volume volume {volumeNumber(root), lastComponent(root), root, mount.isReadOnly, mount.isNetwork()};
        // A later mount at the same place hides the earlier one.
        const auto same = std::find_if(volumes.begin(), volumes.end(), [&](auto& v) { return v.root == root; });
        if (same == volumes.end())
            volumes.push_back(volume);
        else
            *same = volume;
    }
    return volumes;
}

std::vector<Volume> mountedVolumes()
{
    // Never destroyed, as a thread may still move something to the trash when the program ends.
    static auto& mutex = *new std::mutex;
    static auto& known = *new std::shared_ptr<const Mounts>;
    static auto& volumes = *new std::vector<Volume>;
    const std::lock_guard lock(mutex);
    // The list is rebuilt only when presentMounts() returns a different table. Comparing pointers
    // is enough because `known` keeps the old table alive, so a new one cannot get the same
    // address.
    if (auto mounts = presentMounts(); std::exchange(known, mounts) != mounts)
        volumes = volumesOf(*mounts);
    return volumes;
}

std::optional<Volume> volumeWithNumber(int16_t number)
{
    for (auto& volume : mountedVolumes()) {
        if (volume.number == number)
            return std::move(volume);
    }
    return std::nullopt;
}

Volume volumeOfPath(std::string_view path)
{
    const auto volumes = mountedVolumes();
    const auto* best = &volumes.front();
    for (const auto& volume : volumes) {
        // Mounts can be nested, so the longest matching root wins: "/" contains "/media/usb/a",
        // too, but "/media/usb" is closer. Paths below no other root belong to the start-up
        // volume.
        if (isInFolder(path, volume.root) && volume.root.size() > best->root.size())
            best = &volume;
    }
    return *best;
}

int32_t numberOf(const FSRef& item)
{
    return item.path == volumeOfPath(item.path).root ? kRoot : numberedItems().number(item);
}

std::optional<FSRef> itemWithNumber(int16_t volumeNumber, int32_t number)
{
    const auto volume = volumeWithNumber(volumeNumber);
    if (!volume)
        return std::nullopt;
    if (number == kRoot)
        return itemAt(volume->root);
    const auto known = numberedItems().item(number);
    if (!known)
        return std::nullopt;
    // The table only knows where the item was last seen. If it has moved since, or another item
    // has taken its path, or the path now belongs to another volume, the number refers to nothing.
    const auto now = itemAt(known->path);
    const bool isSame = now && *now == *known && volumeOfPath(now->path).number == volumeNumber;
    return isSame ? now : std::nullopt;
}

FSSpec specOf(const FSRef& item)
{
    const auto volume = volumeOfPath(item.path);
    // A root has no parent folder on its volume, so it is named by kParentOfRoot and the volume's
    // name. itemOf() reverses this.
    if (item.path == volume.root)
        return { volume.number, kParentOfRoot, exchangeSeparators(volume.name) };
    const auto folder = itemAt(parentPath(item.path));
    return { volume.number, folder ? numberOf(*folder) : FSSpec::kNoFolder,
        exchangeSeparators(lastComponent(item.path)) };
}

FSSpec specOfPath(const std::string& path)
{
    if (const auto item = itemAt(path))
        return specOf(*item);
    FSSpec spec;
    // The item does not exist, but its folder may. realPath() is needed first since itemAt() would
    // describe a folder given by a link as the link. If the folder is missing too, only the name
    // is filled in.
    if (const auto folder = itemAt(realPath(parentPath(path)).value_or(""))) {
        spec.vRefNum = volumeOfPath(folder->path).number;
        spec.parID = numberOf(*folder);
    }
    spec.name = firstCharacters(exchangeSeparators(lastComponent(path)), kLongestSpecName);
    return spec;
}

std::optional<FSRef> itemOf(const FSSpec& spec)
{
    if (spec.parID == kParentOfRoot) {
        const auto volume = volumeWithNumber(spec.vRefNum);
        const bool isRoot = volume && (spec.name.empty() || exchangeSeparators(spec.name) == volume->name);
        return isRoot ? itemAt(volume->root) : std::nullopt;
    }
    const auto folder = itemWithNumber(spec.vRefNum, spec.parID);
    // An empty name stands for the folder itself.
    if (!folder || spec.name.empty())
        return folder;
    return folder->isFolder ? itemAt(join(folder->path, exchangeSeparators(spec.name))) : std::nullopt;
}

std::string exchangeSeparators(std::string_view name)
{
    std::string result(name);
    // Swapping both characters makes the function its own inverse: "a:b" becomes "a/b" and back
    // again.
    for (auto& c : result)
        c = c == ':' ? '/' : c == '/' ? ':' : c;
    return result;
}

std::string hfsPath(const std::string& path)
{
    if (!path.starts_with('/'))
        return path.empty() ? path : ":" + exchangeSeparators(path);
    const auto volume = volumeOfPath(path);
    // For "/" the whole path is kept, as its slash also serves as the first separator: "/home/x"
    // becomes "System:home:x". Below "/media/usb" the rest "/a" becomes "usb:a".
    const auto below = path.substr(volume.root == "/" ? 0 : volume.root.size());
    return exchangeSeparators(volume.name) + (below == "/" ? "" : exchangeSeparators(below));
}

std::string pathOfHFSPath(std::string_view hfsPath)
{
    // The volume's name ends at the first ":"; of two ":" in a row the second means the folder above.
    const auto colon = std::min(hfsPath.find(':'), hfsPath.size());
    std::string below;
    for (size_t at = colon; at < hfsPath.size();) {
        // "System:home::etc" yields the names "home", "" and "etc", so `below` becomes
        // "/home/../etc". An empty name at the very end comes from a closing ":" and adds nothing.
        const auto end = std::min(hfsPath.find(':', at + 1), hfsPath.size());
        const auto name = hfsPath.substr(at + 1, end - at - 1);
        if (!name.empty() || end < hfsPath.size())
            below += "/" + (name.empty() ? ".." : exchangeSeparators(name));
        at = end;
    }
    // A colon in front marks a relative path, so ":a:b" becomes "a/b" without the slash.
    if (colon == 0)
        return below.empty() ? below : below.substr(1);

    const auto name = exchangeSeparators(hfsPath.substr(0, colon));
    for (const auto& volume : mountedVolumes()) {
        // The root "/" already ends with a slash, so `below` is used alone to avoid "//home".
        if (volume.name == name)
            return volume.root == "/" && !below.empty() ? below : volume.root + below;
    }
    // No mounted volume has this name; the path then points to where a volume of that name would
    // be in the first volumes folder.
    return std::string(volumesFolders.front()) + name + below;
}

}  // namespace filesystem
