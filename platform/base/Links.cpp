#include "platform/base/Links.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/Clock.h"
#include "platform/base/OpenFile.h"
#include "platform/base/Permissions.h"

namespace fs = std::filesystem;

namespace {

constexpr int asItem = O_PATH | O_NOFOLLOW | O_CLOEXEC;

std::error_code errorOf(std::errc error) { return std::make_error_code(error); }

// ---- Users ----

// The owner that the disk shows for what this user creates in the folder; -1 if that is not known. Creates a file for
// it, but only once in some seconds for each disk: another one can have its number later.
uid_t ownerOfNewItems(const fs::path& folder)
{
    static std::mutex mutex;
    struct Owner {
        uid_t owner;
        uint64_t foundAt;
    };
    constexpr uint64_t validFor = 10'000'000;
    static std::map<std::pair<dev_t, uid_t>, Owner> known;
    struct stat disk {};
    if (::stat(folder.c_str(), &disk) != 0)
        return uid_t(-1);
    const std::pair key(disk.st_dev, ::geteuid());
    {
        const std::scoped_lock lock(mutex);
        if (const auto found = known.find(key);
            found != known.end() && microsecondsNow() - found->second.foundAt < validFor)
            return found->second.owner;
    }
    auto name = (folder / ".corvina-owner-XXXXXX").string();
    const Descriptor file(::mkostemp(name.data(), O_CLOEXEC));
    if (!file.isOpen())
        return uid_t(-1);
    ::unlink(name.c_str());
    // Asks the open file: somebody else may already have put another one in its place.
    struct stat made {};
    if (::fstat(file.get(), &made) != 0)
        return uid_t(-1);
    const std::scoped_lock lock(mutex);
    known[key] = {made.st_uid, microsecondsNow()};
    return made.st_uid;
}

// Whether the owner that the disk shows for an item has created it. Windows shares show all as items of this user. On
// other disks of a network, and those of programs, somebody else can have the same number: the user's own links there
// are still followed, but do not have a file behind them replaced.
bool showsOwners(const Descriptor& folder, LinkUse use)
{
    struct statfs disk {};
    const auto type =
        ::fstatfs(folder.get(), &disk) == 0 ? uint32_t(disk.f_type) : CIFS_SUPER_MAGIC;  // its size varies
    const bool isSure = type != NFS_SUPER_MAGIC && type != FUSE_SUPER_MAGIC && type != V9FS_MAGIC;
    return type != CIFS_SUPER_MAGIC && type != SMB2_SUPER_MAGIC && (isSure || use != LinkUse::Replace);
}

// Somebody else who has made a link.
struct Stranger {
    static constexpr uid_t unknown = uid_t(-1);  // not in any group

    uid_t user = unknown;
    std::optional<dev_t> disk = {};  // of the link, if that does not show who has made it
};

// Nullopt if it was this user or the administrator.
std::optional<Stranger> strangerWithLink(uid_t owner, const Descriptor& folder, LinkUse use)
{
    static const uid_t administrator = [] {
        struct stat root {};
        return ::stat("/", &root) == 0 ? root.st_uid : 0;  // containers show him as somebody else
    }();
    struct stat status {};
    if (::fstat(folder.get(), &status) != 0)
        return Stranger {owner};
    const bool isKnown = showsOwners(folder, use);
    if (isKnown && (owner == ::geteuid() || owner == 0 || owner == administrator))
        return std::nullopt;
    // Some servers show all items as those of one user.
    if (!isKnown || owner == ownerOfNewItems(pathOf(folder)))
        return Stranger {Stranger::unknown, status.st_dev};
    return Stranger {owner};
}

// Whether that user gets through all folders above the item. `path` has no links.
bool isReachedBy(uid_t user, const fs::path& path)
{
    for (auto above = path; above.has_relative_path();) {
        above = above.parent_path();
        const auto folder = Permissions::of(above);
        if (!folder || !folder->allow(user, Permissions::Reach))
            return false;
    }
    return path.is_absolute();
}

// ---- The rule ----

bool couldReplaceItemsIn(uid_t user, const Permissions& folder)
{
    return folder.owner == user
        || (folder.allow(user, Permissions::Write | Permissions::Reach) && !(folder.special & S_ISVTX));
}

bool couldUse(const Stranger& stranger, const LinkedItem& found, LinkUse use)
{
    const auto& used = use == LinkUse::Replace ? found.folder : found.item;
    struct stat status {};
    if (stranger.disk && ::fstat(used.get(), &status) == 0 && status.st_dev == *stranger.disk)
        return true;  // on such a disk, nobody can tell
    const auto user = stranger.user;
    const auto permissions = Permissions::of(used);
    std::error_code gone;
    return permissions && isReachedBy(user, fs::canonical(pathOf(used), gone))
        && (use == LinkUse::Read ? permissions->allow(user, Permissions::Read)
                                 : couldReplaceItemsIn(user, *permissions));
}

// ---- Links ----

struct Link {
    fs::path target;
    uid_t owner = 0;
    bool isOfSystem = false;  // in /proc, where the target may be no real path
};

// Nullopt if the item is no link.
std::optional<Link> linkIn(const Descriptor& link)
{
    struct stat item {};
    struct statfs disk {};
    char text[PATH_MAX];
    const auto length = link.isOpen() ? ::readlinkat(link.get(), "", text, sizeof(text)) : -1;
    if (length <= 0 || ::fstat(link.get(), &item) != 0 || ::fstatfs(link.get(), &disk) != 0)
        return std::nullopt;
    return Link {std::string(text, size_t(length)), item.st_uid, disk.f_type == PROC_SUPER_MAGIC};
}

bool namesItemBeside(const Link& link)
{
    return !link.target.has_parent_path() && link.target != "." && link.target != "..";
}

// Who must be able to use what the link leads to. Nullopt also if it only gives another name to an item beside it,
// which its owner could rename, too.
std::optional<Stranger> strangerToFollow(const Link& link, const Descriptor& folder, LinkUse use)
{
    struct stat status {};
    const bool isOtherName =
        namesItemBeside(link) && ::fstat(folder.get(), &status) == 0 && !(status.st_mode & S_ISVTX);
    return isOtherName ? std::nullopt : strangerWithLink(link.owner, folder, use);
}

// The part of a path that leads into a HeldFolder in one step; empty if there is none.
fs::path heldFolderIn(const fs::path& path)
{
    constexpr int parts = 5;  // of "/proc/self/fd/N"
    fs::path held;
    if (isPathOfDescriptor(path))
        std::for_each_n(path.begin(), parts, [&](const fs::path& part) { held /= part; });
    return held;
}

// Goes from folder to folder, as the system would not say whose links it has followed. `strangers` gets their owners.
LinkedItem follow(const fs::path& path, LinkUse use, std::vector<Stranger>& strangers)
{
    constexpr int mostLinks = 40;
    std::vector<fs::path> way;  // its next part is the last one
    const auto go = [&](const fs::path& further) {
        const std::vector<fs::path> parts(further.begin(), further.end());
        way.insert(way.end(), parts.rbegin(), parts.rend());
    };
    const auto start = [](const fs::path& folder, int flags = asItem) {
        LinkedItem top {Descriptor(::open(folder.c_str(), flags)), ".", Descriptor(::open(folder.c_str(), flags)), {}};
        top.error = top.item.isOpen() ? std::error_code() : lastError();
        return top;
    };
    const auto held = use == LinkUse::Replace ? fs::path() : heldFolderIn(path);
    auto found = held.empty() ? start(".") : start(held, O_PATH | O_CLOEXEC);
    go(held.empty() ? path : path.lexically_relative(held));
    const auto fail = [&](std::error_code error) {
        found.folder.close();
        found.item.close();
        found.error = error;
        return std::move(found);
    };
    for (int links = 0; !way.empty();) {
        const auto name = way.back();
        way.pop_back();
        if (name.empty() || name == ".")
            continue;
        if (name.is_absolute()) {
            found = start("/");
            continue;
        }
        if (!found.item.isOpen())
            return fail(found.error);
        Descriptor next(::openat(found.item.get(), name.c_str(), asItem | O_DIRECTORY));  // mounts it if necessary
        if (!next.isOpen())
            next = Descriptor(::openat(found.item.get(), name.c_str(), asItem));
        const auto error = next.isOpen() ? std::error_code() : lastError();
        const auto link = linkIn(next);
        if (link && ++links > mostLinks)
            return fail(errorOf(std::errc::too_many_symbolic_link_levels));
        if (link && !link->isOfSystem) {
            if (const auto stranger = strangerToFollow(*link, found.item, use))
                strangers.push_back(*stranger);
            go(link->target);
            continue;
        }
        // In /proc, links lead to whatever a program has open, such as a recording. Only the program's own paths do so,
        // behind "self": see pathOf().
        if (link && link->target.is_absolute() && !(isPathOfDescriptor(path) && links == 2))
            return fail(errorOf(std::errc::operation_not_permitted));
        if (link)
            next = Descriptor(::openat(found.item.get(), name.c_str(), O_PATH | O_CLOEXEC));
        found = {std::move(found.item), name, std::move(next), error};
    }
    return found;
}

bool isAllowed(const LinkedItem& found, const std::vector<Stranger>& strangers, LinkUse use)
{
    return std::ranges::all_of(strangers, [&](const Stranger& stranger) { return couldUse(stranger, found, use); });
}

}  // namespace

LinkedItem followLinks(const fs::path& path, LinkUse use)
{
    std::vector<Stranger> strangers;
    auto found = follow(path, use, strangers);
    if (isAllowed(found, strangers, use))
        return found;
    return {Descriptor(-1), {}, Descriptor(-1), errorOf(std::errc::operation_not_permitted)};
}

std::optional<fs::path> realPathToRead(const fs::path& path)
{
    const auto found = path.empty() || isPathOfDescriptor(path) ? LinkedItem() : followLinks(path, LinkUse::Read);
    std::error_code gone;
    auto place = found.item.isOpen() ? fs::canonical(pathOf(found.item), gone) : fs::path();
    return place.empty() ? std::nullopt : std::optional(std::move(place));
}

namespace {

std::mutex g_mutex;
std::set<fs::path> g_linkedFiles;

}  // namespace

void rememberLinkedFile(const fs::path& file)
{
    const std::scoped_lock lock(g_mutex);
    g_linkedFiles.insert(file);
}

bool isLinkedFile(const fs::path& file)
{
    const std::scoped_lock lock(g_mutex);
    return g_linkedFiles.contains(file);
}

bool mayCopyLink(const Descriptor& item, const fs::path& folder)
{
    const auto link = linkIn(item);
    if (!link)
        return true;
    const Descriptor place(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const auto stranger = strangerWithLink(link->owner, place, LinkUse::Fill);
    if (!stranger || !stranger->disk)
        return !stranger;
    std::vector<Stranger> strangers {*stranger};
    const auto found = follow(folder / link->target, LinkUse::Fill, strangers);
    const auto target = Permissions::of(found.item);
    return isAllowed(found, strangers, target && target->isFolder ? LinkUse::Fill : LinkUse::Replace);
}

fs::path itemBeside(const Descriptor& item, const fs::path& folder)
{
    const auto link = linkIn(item);
    if (!link || !namesItemBeside(*link))
        return {};
    const Descriptor place(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    std::vector<Stranger> strangers;
    if (const auto stranger = strangerToFollow(*link, place, LinkUse::Read))
        strangers.push_back(*stranger);
    const auto found = follow(folder / link->target, LinkUse::Read, strangers);
    return found.item.isOpen() && isAllowed(found, strangers, LinkUse::Read) ? link->target : fs::path();
}

bool isOfThisUser(uid_t owner, const fs::path& folder)
{
    return owner == ::geteuid() || owner == ownerOfNewItems(folder);
}
