/*
 * Works on a folder through an open descriptor, so that renaming or exchanging it meanwhile does
 * not lead the work elsewhere. A folder is opened by its path, or from one already held by
 * folder(), which refuses links at each step. Calls that take no descriptor get path() instead.
 * Failures come back as an error_code or through errno, which callers must read before another
 * call changes it. The functions at the end turn a path into a held folder and a name in it.
 */
#include "platform/base/HeldFolder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "platform/base/Links.h"
#include "platform/base/Permissions.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

// O_PATH needs no permission to read the folder, but fchmod() rejects such a descriptor. That is
// why permissions are changed through path().
constexpr int asFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;
constexpr mode_t ofOthers = S_IRWXG | S_IRWXO;

// Whether `item` is the one of that name in the folder or, without a name, the folder itself.
bool isOneItem(int item, int folder, const fs::path& name)
{
    struct stat held {
    }, found {};
    // Both numbers must agree, as two disks can use the same inode number. AT_EMPTY_PATH makes an
    // empty name stand for the folder itself.
    return ::fstat(item, &held) == 0
        && ::fstatat(folder, name.c_str(), &found, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH) == 0
        && held.st_ino == found.st_ino && held.st_dev == found.st_dev;
}

// Root does not count as somebody else, as permissions do not stop it anyway.
bool isOfOthers(const Permissions& item) { return item.owner != ::geteuid() && item.owner != 0; }

bool canOthersWrite(const Permissions& item)
{
    return (item.ofOtherPeople().mostOfAnyMember() | item.ofOthers) & Permissions::Write;
}

}  // namespace

HeldFolder::HeldFolder(const fs::path& path)
{
    auto found = followLinks(path, LinkUse::Fill);
    struct stat item {};
    if (found.item.isOpen() && ::fstat(found.item.get(), &item) == 0 && !S_ISDIR(item.st_mode))
        found = {Descriptor(-1), {}, Descriptor(-1), std::make_error_code(std::errc::not_a_directory)};
    m_folder = std::move(found.item);
    // Set last, as the calls above may change errno.
    errno = found.error.value();
}

HeldFolder HeldFolder::of(const Descriptor& item)
{
    // O_DIRECTORY lets the kernel check the kind: for a file, open() returns -1 and the result is
    // not open.
    return HeldFolder(Descriptor(::open(pathOf(item).c_str(), asFolder)));
}

HeldFolder HeldFolder::folder(const fs::path& inner) const
{
    HeldFolder found;
    if (!isOpen())
        return found;  // errno still has the reason
    // Starts with a descriptor of its own for the same folder, so an empty path gives a second
    // hold on it, as permissions() needs.
    found.m_folder = Descriptor(::openat(m_folder.get(), ".", asFolder));
    for (const auto& name : inner) {
        if (name.empty() || name == ".")
            continue;
        // O_NOFOLLOW protects only the last component of a path, so "a/b/c" is opened in three
        // steps. A ".." or a leading "/" would leave this folder and ends the walk with EINVAL.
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

// It is made and opened to others where they cannot reach it yet: they could exchange it for a closed folder.
HeldFolder HeldFolder::make(const fs::path& name) const
{
    if (has(name)) {
        errno = EEXIST;
        return {};
    }
    WorkFolder work(path());
    if (!work.isOpen() || ::mkdir(work.newPath(name).c_str(), S_IRWXU | ofOthers) != 0)
        return {};
    HeldFolder fresh(work.newPath(name));
    if (const auto permissions = Permissions::of(m_folder))
        permissions->shareItem(fresh.m_folder);
    const auto error = work.putInPlace(name, Descriptor(-1));
    // The name can be taken after the check above. This case arrives as operation_canceled and is
    // reported like the early one.
    errno = error == std::errc::operation_canceled ? EEXIST : error.value();
    return error ? HeldFolder() : std::move(fresh);
}

bool HeldFolder::makeClosed(const fs::path& name) const
{
    // The umask can only take permissions away from this mode. On failure errno stays for
    // ownFolder(), which accepts EEXIST.
    return ::mkdirat(m_folder.get(), name.c_str(), S_IRWXU) == 0;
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
    // The kind and the state come from the same call, so they belong to the same item even if the
    // name changes hands.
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
    // All names are collected before the caller sees one, so it can remove items while it goes
    // through them. After a failure half-way, the names found so far are returned and `error` is
    // set.
    for (fs::directory_iterator member(path(), error); !error && member != end(member); member.increment(error))
        names.push_back(member->path().filename());
    return names;
}

bool HeldFolder::isEmpty() const
{
    std::error_code error;
    // A folder that cannot be read gives no names either, so the error decides whether it counts
    // as empty. It is set by members() and must be read after it.
    return members(error).empty() && !error;
}

// Goes up from the folder that is held: by its path, it could be another one by now.
std::vector<Permissions> HeldFolder::permissions() const
{
    std::vector<Permissions> all;
    for (auto part = folder({}); part.isOpen();) {
        if (auto found = Permissions::of(part.m_folder))
            all.push_back(std::move(*found));
        HeldFolder above(Descriptor(::openat(part.m_folder.get(), "..", asFolder)));
        // The ".." of the root is the root itself, which ends the loop. For /a/b the result has b,
        // a and the root, in this order.
        part = above.isSameAs(part) ? HeldFolder() : std::move(above);
    }
    return all;
}

std::vector<Permissions> HeldFolder::limitsIfShared() const
{
    auto limits = permissions();
    const bool isShared = std::ranges::any_of(limits, [](const Permissions& part) {
        // In a folder with the sticky bit, others can rename only what is theirs: /tmp with mode
        // 1777 does not count as shared, but 0777 does. The owner of a folder can rename anything
        // in it, so a foreign owner counts in any case.
        return isOfOthers(part) || (canOthersWrite(part) && !(part.special & S_ISVTX));
    });
    return isShared ? std::move(limits) : std::vector<Permissions>();
}

bool HeldFolder::isOpenToOthers() const
{
    const auto permissions = Permissions::of(item("."));
    // The sticky bit does not matter here, as it does not keep anybody from adding items.
    return permissions && (isOfOthers(*permissions) || canOthersWrite(*permissions));
}

bool HeldFolder::isClosedToOthers() const
{
    const auto self = item(".");
    const auto found = Permissions::of(self);
    if (!found || !(found->mostOfAnyMember() | found->ofOthers))
        return found.has_value();
    auto closed = *found;
    closed.ofGroup = closed.ofOthers = 0;
    closed.users.clear();
    closed.groups.clear();
    // Finds out by trial whether the disk stores permissions. If it reports the same ones after
    // the change, as a FAT stick does, what they grant to others means nothing, and the folder
    // counts as closed.
    const bool isStored = closed.giveTo(self) && Permissions::of(self) != found;
    found->giveTo(self);
    return !isStored;
}

bool HeldFolder::closeNew() const
{
    // Checked before and after closing, as others could put something in until then.
    if (!isEmpty())
        return false;
    if (isClosedToOthers())
        return true;
    constexpr const char* another = "new";
    // A second new folder shows where the permissions come from. If it is open to others as well,
    // the server does that to each one. It must be gone again before the last isEmpty().
    const bool opensAll = makeClosed(another) && !folder(another).isClosedToOthers();
    removeEmpty(another);
    return opensAll && closeToOthers() && isClosedToOthers() && isEmpty();
}

bool HeldFolder::isOwn() const
{
    struct stat folder {};
    return ::fstat(m_folder.get(), &folder) == 0 && isOfThisUser(folder.st_uid, path());
}

HeldFolder HeldFolder::ownFolder(const fs::path& name) const
{
    // Creates first and asks afterwards, so nobody can take the name between a check and the
    // creation. What already has the name must then pass isOwn().
    if (!makeClosed(name) && errno != EEXIST)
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
    // The mask 07777 drops the file type and keeps the special bits: 02775 becomes 02700. A folder
    // that is closed already is not touched.
    return !(folder.st_mode & ofOthers) || isSetIfPossible(::chmod(path().c_str(), folder.st_mode & 07777 & ~ofOthers));
}

std::error_code HeldFolder::moveTo(const HeldFolder& target, const fs::path& name, const fs::path& nameThere) const
{
    const int from = m_folder.get(), to = target.m_folder.get();
    if (::renameat2(from, name.c_str(), to, nameThere.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    // Moving a folder into itself gives EINVAL, too; renameat() below then fails with the same
    // error.
    if (errno != EINVAL)
        return lastError();
    // Some file systems do not support RENAME_NOREPLACE.
    if (target.has(nameThere))
        return std::make_error_code(std::errc::file_exists);
    return ::renameat(from, name.c_str(), to, nameThere.c_str()) == 0 ? std::error_code() : lastError();
}

std::error_code HeldFolder::moveBeside(const HeldFolder& target, const fs::path& name) const
{
    constexpr int mostNames = 1000;
    auto error = moveTo(target, name);
    // Tries "Song.wav", then "Song 2.wav" up to "Song 1000.wav". Any other error than a taken name
    // ends the search at once.
    for (int number = 2; error == std::errc::file_exists && number <= mostNames; ++number)
        error = moveTo(target, name, numbered(name, number));
    return error;
}

bool HeldFolder::mayMove(const fs::path& name) const
{
    const auto mayWriteTo = [](const fs::path& item) {
        return ::faccessat(AT_FDCWD, item.c_str(), W_OK, AT_EACCESS) == 0;
    };
    struct stat folder {
    }, found {};
    if (::fstat(m_folder.get(), &folder) != 0 || !mayWriteTo(path())
        || ::fstatat(m_folder.get(), name.c_str(), &found, AT_SYMLINK_NOFOLLOW) != 0)
        return false;
    // With the sticky bit, an item can be moved only by its owner or the owner of the folder.
    const bool belongsToOthers = folder.st_uid != ::geteuid() && found.st_uid != ::geteuid();
    return !((folder.st_mode & S_ISVTX) && belongsToOthers)
        && (!S_ISDIR(found.st_mode) || mayWriteTo(path() / name));  // its ".." changes
}

std::error_code HeldFolder::exchangeWith(const HeldFolder& other, const fs::path& name) const
{
    const int from = m_folder.get(), to = other.m_folder.get();
    // Both items must exist, otherwise this fails and nothing is moved.
    return ::renameat2(from, name.c_str(), to, name.c_str(), RENAME_EXCHANGE) == 0 ? std::error_code() : lastError();
}

void HeldFolder::remove(const fs::path& name) const { remove(name, 0); }

bool HeldFolder::removeEmpty(const fs::path& name) const
{
    return ::unlinkat(m_folder.get(), name.c_str(), AT_REMOVEDIR) == 0;
}

bool HeldFolder::removeWithEmptyFolders(const fs::path& name) const
{
    std::error_code error;
    const auto inside = folder(name);
    // Files and filled folders withstand removeEmpty(). They stay, and the last call then fails
    // because of them.
    for (const auto& member : inside.members(error))
        inside.removeEmpty(member);
    return removeEmpty(name);
}

void HeldFolder::remove(const fs::path& name, int depth) const
{
    // Held from here on: somebody else may exchange it for another one.
    const auto inner = folder(name);
    // A link does not open as a folder, so it is removed itself and its target is left alone.
    if (inner.isOpen() && depth < deepestFolder) {
        std::error_code error;
        // Without the owner's permissions, the members of a write-protected folder could be
        // neither listed nor removed.
        fs::permissions(inner.path(), fs::perms::owner_all, fs::perm_options::add, error);
        for (const auto& member : inner.members(error))
            inner.remove(member, depth + 1);
    }
    ::unlinkat(m_folder.get(), name.c_str(), inner.isOpen() ? AT_REMOVEDIR : 0);
}

fs::path nameForAnyDisk(const fs::path& name)
{
    constexpr std::string_view rejected = "/\\:*?\"<>|";
    auto result = name.native();
    std::erase(result, '\0');
    // The cast keeps the bytes of UTF-8 letters: as a signed char they would be negative and count
    // as control characters.
    std::ranges::replace_if(
        result, [=](char sign) { return uint8_t(sign) < ' ' || rejected.find(sign) != rejected.npos; }, '_');
    // "Why?. " ends as "Why_". Nothing is left of "..", so it becomes "_".
    while (result.ends_with(' ') || result.ends_with('.'))
        result.pop_back();
    return result.empty() ? "_" : result;
}

fs::path numbered(const fs::path& name, int number)
{
    // Only the last extension stays behind the number: "a.tar.gz" becomes "a.tar 2.gz".
    return number == 1 ? name
                       : fs::path(name.stem().native() + ' ' + std::to_string(number) + name.extension().native());
}

HeldPlace placeWithoutLinks(const fs::path& path)
{
    // The path must be absolute. Its leading "/" is cut off, as folder() would reject it:
    // "/a/b/c.wav" opens "a/b" from the root and keeps "c.wav".
    return {HeldFolder("/").folder(path.parent_path().relative_path()), path.filename()};
}

HeldPlace behindLinks(const fs::path& path, std::error_code& error)
{
    auto found = followLinks(path, LinkUse::Replace);
    if (found.error == std::errc::operation_not_permitted) {
        const auto link = path.has_filename() ? path : path.parent_path();  // without a slash at the end
        found = followLinks(link.parent_path(), LinkUse::Fill);
        // The link's parent becomes the folder and the link's own name the item: for "/a/link/"
        // these are "/a" and "link".
        found = {std::move(found.item), link.filename(), Descriptor(-1), found.error};
    }
    if (!found.folder.isOpen())
        error = found.error;
    return {HeldFolder(std::move(found.folder)), found.name};
}
