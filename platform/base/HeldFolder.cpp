#include "platform/base/HeldFolder.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/magic.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>

#include "platform/base/LinkTraps.h"

namespace fs = std::filesystem;

namespace {

constexpr int asFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;
constexpr mode_t ofOthers = S_IRWXG | S_IRWXO;

// The owner that the disk shows for what this user creates in the folder; -1 if he cannot create anything there.
uid_t ownerOfNewItems(const fs::path& folder)
{
    auto name = (folder / ".corvina-owner-XXXXXX").string();
    const Descriptor file(::mkostemp(name.data(), O_CLOEXEC));
    if (!file.isOpen())
        return uid_t(-1);
    ::unlink(name.c_str());
    // Asks the open file: somebody else may already have put another one in its place.
    struct stat made {};
    return ::fstat(file.get(), &made) == 0 ? made.st_uid : uid_t(-1);
}

bool isOfUser(uid_t owner, const fs::path& folder) { return owner == ::geteuid() || owner == ownerOfNewItems(folder); }

constexpr int mostLinks = 40;

struct Link {
    fs::path target;
    uid_t owner = 0;
    bool isOfSystem = false;  // in /proc, where the target is no real path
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

std::optional<Link> linkAt(int folder, const fs::path& name)
{
    return linkIn(Descriptor(::openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)));
}

// Whether the owner is neither this user nor the administrator.
bool isStranger(uid_t owner, const fs::path& folder)
{
    constexpr uid_t administrator = 0;
    constexpr uid_t unknown = 65534;  // as the system shows the administrator in containers and some network folders
    return owner != administrator && owner != unknown && !isOfUser(owner, folder);
}

bool isMember(uid_t user, gid_t group)
{
    constexpr int mostGroups = 1000;
    constexpr size_t longestEntry = 1 << 14;  // all texts of a user's entry
    passwd entry {};
    passwd* found = nullptr;
    std::string text(longestEntry, 0);
    std::vector<gid_t> groups(mostGroups);
    int count = mostGroups;
    return ::getpwuid_r(user, &entry, text.data(), text.size(), &found) == 0 && found
        && ::getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) >= 0
        && std::ranges::find(groups.begin(), groups.begin() + count, group) != groups.begin() + count;
}

// Whether the permissions of the item let that user do this: S_IROTH to read, S_IXOTH to reach what is in a folder.
bool permits(const struct stat& item, uid_t user, mode_t use)
{
    const int shift = item.st_uid == user ? 6 : isMember(user, item.st_gid) ? 3 : 0;
    return (item.st_mode >> shift) & use;
}

// Whether that user gets through all folders above the item. `path` has no links.
bool isReachedBy(uid_t user, const fs::path& path)
{
    struct stat folder {};
    for (auto above = path; above.has_relative_path();) {
        above = above.parent_path();
        if (::stat(above.c_str(), &folder) != 0 || !permits(folder, user, S_IXOTH))
            return false;
    }
    return path.is_absolute();
}

// Whether that user could replace everything in the folder by himself.
bool isOpenTo(uid_t user, const Descriptor& folder)
{
    struct stat item {};
    std::error_code gone;
    if (::fstat(folder.get(), &item) != 0 || !isReachedBy(user, fs::canonical(pathOf(folder), gone)))
        return false;
    if (item.st_uid == user)
        return true;
    const bool isWritable = (item.st_mode & S_IWOTH) || ((item.st_mode & S_IWGRP) && isMember(user, item.st_gid));
    return isWritable && !(item.st_mode & S_ISVTX);
}

// Whether somebody else may have put the link into that folder, where it could lead this user to his own private files.
bool isOfStranger(const Link& link, const fs::path& path)
{
    struct stat folder {};
    if (::stat(path.c_str(), &folder) != 0)
        return true;
    // It leads to nothing that could not have been renamed instead, except where only owners may do that.
    const bool staysInFolder = !link.target.has_parent_path() && link.target != "..";
    if (staysInFolder && !(folder.st_mode & S_ISVTX))
        return false;
    // Links of this user are followed also where others could have moved them: concerts have an identity.
    return isStranger(link.owner, path);
}

// Whether `item` is the one of that name in the folder or, without a name, the folder itself.
bool isOneItem(int item, int folder, const fs::path& name)
{
    struct stat held {
    }, found {};
    return ::fstat(item, &held) == 0
        && ::fstatat(folder, name.c_str(), &found, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH) == 0
        && held.st_ino == found.st_ino && held.st_dev == found.st_dev;
}

Descriptor failed(int error)
{
    errno = error;
    return Descriptor(-1);
}

// Goes from folder to folder, as the system would not say whose links it has followed.
Descriptor openFolder(const fs::path& path)
{
    std::vector<fs::path> way(path.begin(), path.end());
    std::ranges::reverse(way);
    std::vector<uid_t> strangers;
    Descriptor folder(::open(path.is_absolute() ? "/" : ".", asFolder));
    for (int links = 0; folder.isOpen() && !way.empty();) {
        const auto name = way.back();
        way.pop_back();
        if (name.empty())
            continue;
        if (Descriptor next(::openat(folder.get(), name.c_str(), asFolder | O_NOFOLLOW)); next.isOpen()) {
            folder = std::move(next);
            continue;
        }
        const int error = errno;
        const auto link = linkAt(folder.get(), name);
        if (!link)
            return failed(error);
        if (++links > mostLinks)
            return failed(ELOOP);
        if (link->isOfSystem) {
            folder = Descriptor(::openat(folder.get(), name.c_str(), asFolder));
            continue;
        }
        if (isOfStranger(*link, pathOf(folder)))
            strangers.push_back(link->owner);
        const std::vector<fs::path> more(link->target.begin(), link->target.end());
        way.insert(way.end(), more.rbegin(), more.rend());
    }
    if (folder.isOpen() && !std::ranges::all_of(strangers, [&](uid_t stranger) { return isOpenTo(stranger, folder); }))
        return failed(EPERM);
    return folder;
}

}  // namespace

bool isTrap(const fs::path& link, uid_t owner, const fs::path& target)
{
    if (!isStranger(owner, link.parent_path()))
        return false;
    struct stat item {};
    return ::stat(target.c_str(), &item) != 0 || !permits(item, owner, S_IROTH) || !isReachedBy(owner, target);
}

bool isTrap(const Descriptor& item, const HeldFolder& folder)
{
    const auto link = linkIn(item);
    if (!link || !isStranger(link->owner, folder.path()))
        return false;
    const bool leadsOut = link->target.is_absolute() || std::ranges::find(link->target, "..") != link->target.end();
    const auto target = folder.path() / link->target;
    return leadsOut && !isOpenTo(link->owner, Descriptor(::open(target.c_str(), O_PATH | O_CLOEXEC)));
}

HeldFolder::HeldFolder(const fs::path& path) : m_folder(openFolder(path)) {}

HeldFolder HeldFolder::folder(const fs::path& inner) const
{
    HeldFolder found;
    if (!isOpen())
        return found;  // errno still has the reason
    found.m_folder = Descriptor(::openat(m_folder.get(), ".", asFolder));
    for (const auto& name : inner) {
        if (name.empty() || name == ".")
            continue;
        const bool leadsOut = name == ".." || name.is_absolute();
        found.m_folder =
            Descriptor(leadsOut ? -1 : ::openat(found.m_folder.get(), name.c_str(), asFolder | O_NOFOLLOW));
        if (leadsOut)
            errno = EINVAL;
        if (!found.isOpen())
            break;
    }
    return found;
}

bool HeldFolder::make(const fs::path& name, mode_t mode) const
{
    return ::mkdirat(m_folder.get(), name.c_str(), mode) == 0;
}

fs::path HeldFolder::path() const { return pathOf(m_folder); }

fs::path HeldFolder::place() const
{
    std::error_code gone;
    return fs::canonical(path(), gone);
}

bool HeldFolder::has(const fs::path& name) const
{
    struct stat item {};
    return ::fstatat(m_folder.get(), name.c_str(), &item, AT_SYMLINK_NOFOLLOW) == 0;
}

std::optional<FileState> HeldFolder::fileAt(const fs::path& name) const
{
    struct stat item {};
    const bool isFile =
        ::fstatat(m_folder.get(), name.c_str(), &item, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(item.st_mode);
    return isFile ? std::optional(FileState(item)) : std::nullopt;
}

bool HeldFolder::isSameAs(const HeldFolder& other) const { return isOneItem(m_folder.get(), other.m_folder.get(), ""); }

Descriptor HeldFolder::item(const fs::path& name) const
{
    return Descriptor(::openat(m_folder.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
}

bool HeldFolder::has(const fs::path& name, const Descriptor& item) const
{
    return isOneItem(item.get(), m_folder.get(), name);
}

std::vector<fs::path> HeldFolder::members(std::error_code& error) const
{
    // A range-based loop would throw if the disk fails half-way.
    std::vector<fs::path> names;
    for (fs::directory_iterator member(path(), error); !error && member != end(member); member.increment(error))
        names.push_back(member->path().filename());
    return names;
}

bool HeldFolder::isOwn() const
{
    struct stat folder {};
    return ::fstat(m_folder.get(), &folder) == 0 && isOfUser(folder.st_uid, path());
}

HeldFolder HeldFolder::ownFolder(const fs::path& name) const
{
    if (!make(name, S_IRWXU) && errno != EEXIST)
        return {};
    auto own = folder(name);
    if (!own.isOpen() || (own.isOwn() && own.closeToOthers()))
        return own;
    errno = EACCES;
    return {};
}

bool HeldFolder::closeToOthers() const
{
    struct stat folder {};
    if (::fstat(m_folder.get(), &folder) != 0)
        return false;
    // Disks without permissions refuse this or ignore it.
    return !(folder.st_mode & ofOthers) || ::chmod(path().c_str(), folder.st_mode & 07777 & ~ofOthers) == 0
        || errno == EPERM || errno == ENOTSUP;
}

std::error_code HeldFolder::moveTo(const HeldFolder& target, const fs::path& name) const
{
    if (::renameat2(m_folder.get(), name.c_str(), target.m_folder.get(), name.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    if (errno != EINVAL)
        return lastError();
    // Some file systems do not support RENAME_NOREPLACE.
    if (target.has(name))
        return std::make_error_code(std::errc::file_exists);
    return ::renameat(m_folder.get(), name.c_str(), target.m_folder.get(), name.c_str()) == 0 ? std::error_code()
                                                                                              : lastError();
}

std::error_code HeldFolder::exchangeWith(const HeldFolder& other, const fs::path& name) const
{
    const int from = m_folder.get(), to = other.m_folder.get();
    return ::renameat2(from, name.c_str(), to, name.c_str(), RENAME_EXCHANGE) == 0 ? std::error_code() : lastError();
}

void HeldFolder::remove(const fs::path& name) const { remove(name, 0); }

bool HeldFolder::removeEmpty(const fs::path& name) const
{
    return ::unlinkat(m_folder.get(), name.c_str(), AT_REMOVEDIR) == 0;
}

void HeldFolder::remove(const fs::path& name, int depth) const
{
    const auto inner = folder(name);
    if (inner.isOpen() && depth < deepestFolder) {
        std::error_code error;
        fs::permissions(inner.path(), fs::perms::owner_all, fs::perm_options::add, error);
        for (const auto& member : inner.members(error))
            inner.remove(member, depth + 1);
    }
    ::unlinkat(m_folder.get(), name.c_str(), inner.isOpen() ? AT_REMOVEDIR : 0);
}

HeldPlace placeWithoutLinks(const fs::path& path)
{
    return {HeldFolder("/").folder(path.parent_path().relative_path()), path.filename()};
}

HeldPlace behindLinks(const fs::path& path, std::error_code& error)
{
    const auto placeOf = [](const fs::path& item) {
        const auto whole = item.has_filename() ? item : item.parent_path();  // without a slash at the end
        return HeldPlace {HeldFolder(whole.parent_path()), whole.filename()};
    };
    auto place = placeOf(path);
    for (int links = 0; place.folder.isOpen(); ++links) {
        const auto folder = place.folder.path();
        const auto link = linkAt(AT_FDCWD, place.path());
        if (!link)
            return place;
        if (links == mostLinks) {
            error = std::make_error_code(std::errc::too_many_symbolic_link_levels);
            return place;
        }
        if (isOfStranger(*link, folder))
            return place;
        place = placeOf(folder / link->target);
    }
    error = lastError();
    return place;
}

fs::path realPathOfFile(const fs::path& path)
{
    std::error_code error;
    const auto place = behindLinks(path, error);
    return !error && place.folder.fileAt(place.name) ? place.folder.place() / place.name : fs::path();
}
