/*
 * Lists a folder with all that is in it by going down through held folders and asking for each
 * item's data without opening files. The items of all levels go into one list, with paths such as
 * "Audio/Take.wav", and are sorted at the end.
 */
#include "platform/base/ItemsOnDisk.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "platform/base/HeldFolder.h"

namespace {

// Also asks the server of a network folder, which stat() does not always do.
std::optional<ItemOnDisk> itemAt(const std::filesystem::path& path)
{
    using enum ItemOnDisk::Kind;
    struct statx found {};
    const int flags = AT_SYMLINK_NOFOLLOW | AT_STATX_FORCE_SYNC;
    if (::statx(AT_FDCWD, path.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &found) != 0)
        return std::nullopt;
    // Links are not followed, so one that leads to a folder is listed as Other and not entered.
    const auto kind = S_ISREG(found.stx_mode) ? File : S_ISDIR(found.stx_mode) ? Folder : Other;
    ItemOnDisk item {{}, kind, {}, ItemNumber(found)};
    item.state.number = found.stx_ino;
    item.state.size = int64_t(found.stx_size);
    item.state.changed = nanosecondsOf({found.stx_ctime.tv_sec, found.stx_ctime.tv_nsec});
    return item;
}

// Returns false if the folder cannot be read.
bool addItems(const HeldFolder& folder, const std::string& path, int depth, size_t most, std::vector<ItemOnDisk>& items)
{
    if (!folder.isOpen() || depth > deepestFolder)
        return false;
    const auto top = folder.path();
    std::error_code error;
    for (const auto& name : folder.members(error)) {
        if (items.size() == most)
            break;
        auto item = itemAt(top / name);
        if (!item)  // it has gone meanwhile
            continue;
        item->path = path + name.native();
        // Remembers where the folder's own entry begins. If its contents cannot be read, the list
        // is cut back to here, which drops the folder and what was already found in it.
        const auto place = items.size();
        items.push_back(*item);
        if (item->kind == ItemOnDisk::Kind::Folder
            && !addItems(folder.folder(name), item->path + '/', depth + 1, most, items))
            items.resize(place);
    }
    return !error;
}

}  // namespace

std::vector<ItemOnDisk> itemsIn(const HeldFolder& folder, size_t most)
{
    std::vector<ItemOnDisk> items;
    if (!addItems(folder, {}, 0, most, items))
        return {};
    // Sorted only after the limit has been applied: which items a small `most` lets through
    // depends on the order on the disk.
    std::ranges::sort(items, {}, &ItemOnDisk::path);
    return items;
}

ItemNumbers numbersIn(const HeldFolder& folder)
{
    ItemNumbers numbers;
    for (const auto& item : itemsIn(folder))
        numbers.insert(item.number);
    return numbers;
}
