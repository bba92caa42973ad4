#include "platform/base/CopyFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Links.h"
#include "platform/base/OpenFile.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t block = 1 << 17;
constexpr size_t blockWithinSystem = 1 << 22;
constexpr int progressStep = 5;
constexpr int64_t largeFile = 1 << 24;

// Copies the next piece of a file, of at most `most` bytes: returns how many bytes that were, 0 at its end, or -1 with
// `errno` set. The system copies by itself where it can.
class Copying {
public:
    Copying(int from, int to) : m_from(from), m_to(to) {}

    ssize_t next(size_t most)
    {
        if (m_block.empty()) {
            const auto count = ::copy_file_range(m_from, nullptr, m_to, nullptr, std::min(most, blockWithinSystem), 0);
            // Some special files say that they are empty.
            if (count > 0 || (count == 0 && m_hasCopied) || (count < 0 && (errno == ENOSPC || errno == EIO)))
                return m_hasCopied = count > 0, count;
            m_block.resize(block);
        }
        const auto count = ::read(m_from, m_block.data(), std::min(most, m_block.size()));
        return count > 0 && writeAll(m_to, std::span(m_block).first(size_t(count))) ? -1 : count;
    }

private:
    const int m_from;
    const int m_to;
    bool m_hasCopied = false;
    std::vector<uint8_t> m_block;  // empty while the system copies
};

int64_t sizeOf(int file)
{
    struct stat status {};
    return ::fstat(file, &status) == 0 ? status.st_size : 0;
}

// Moves both files on to the next data at or after `at`, and returns where it ends; `size` when there is none. A hole
// takes no room in the copy, either: a file that is nearly all hole could fill the disk.
int64_t nextData(int from, int to, int64_t& at, int64_t size)
{
    const auto start = ::lseek(from, at, SEEK_DATA);
    if (start < 0 && errno == ENXIO)
        at = size;
    const auto end = start < 0 ? size : ::lseek(from, start, SEEK_HOLE);
    if (start >= 0)
        at = start;
    ::lseek(from, at, SEEK_SET);
    ::lseek(to, at, SEEK_SET);
    return end < 0 ? size : std::min(end, size);
}

// False, with `errno` set, when a read or write fails. Copies what is added to the file meanwhile, too, but ends also
// if somebody goes on adding for ever.
bool copyContents(int from, int to, const std::function<void(int)>& progress)
{
    constexpr int mostAdditions = 10;
    Copying copying(from, to);
    int64_t size = 0, end = 0;
    int reported = 0;
    for (int64_t at = 0, additions = -1;;) {
        if (at >= size) {
            size = sizeOf(from);
            const bool isSpecial = size == 0;  // or empty: only reading tells
            if (!isSpecial && (at >= size || ++additions > mostAdditions))
                return ::ftruncate(to, at) == 0;
        }
        if (at >= end && at < size) {
            end = nextData(from, to, at, size);
            if (at == size)
                continue;
        }
        const auto count = copying.next(at < end ? size_t(end - at) : blockWithinSystem);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count == 0 && ::ftruncate(to, at) == 0;
        at += count;
        const int percent = size > 0 ? int(100 * (double(at) / double(size))) : 0;
        if (progress && percent >= reported + progressStep)
            progress(reported = percent);
    }
}

// The error of creating an item. Disks of other systems refuse some names, and say so in several ways.
std::error_code errorOfCreating(const fs::path& name)
{
    constexpr const char* oftenRefused = "\"*:<>?\\|";
    const auto error = lastError();
    const bool mayBeOfName = error == std::errc::invalid_argument || error == std::errc::no_such_file_or_directory;
    return mayBeOfName && name.native().find_first_of(oftenRefused) != std::string::npos
        ? std::make_error_code(std::errc::illegal_byte_sequence)
        : error;
}

// A symbolic link, a pipe or what else is neither file nor folder.
std::error_code copySpecialItem(const Descriptor& from, const fs::path& to)
{
    struct stat item {};
    if (::fstat(from.get(), &item) != 0)
        return lastError();
    // It has only just taken the place of the special one. mknod() would make an empty file.
    if (S_ISREG(item.st_mode) || S_ISDIR(item.st_mode))
        return std::make_error_code(std::errc::invalid_argument);
    if (!S_ISLNK(item.st_mode))
        return ::mknod(to.c_str(), item.st_mode, item.st_rdev) == 0 ? std::error_code() : lastError();
    char target[PATH_MAX] {};
    const bool isCopied =
        ::readlinkat(from.get(), "", target, sizeof(target) - 1) > 0 && ::symlink(target, to.c_str()) == 0;
    return isCopied ? std::error_code() : lastError();
}

// The copy gets the original's permissions, and those that `how` adds. Not the right of a program to run with those of
// its owner: that would be whoever has copied it. Fails only if the disk could store them.
bool copyPermissions(const Descriptor& copy, const Descriptor& from, const ItemCopying& how)
{
    auto next = Permissions::of(from);
    if (!next)
        return false;
    if (how.copied)
        *how.copied = {*next, Descriptor(::fcntl(copy.get(), F_DUPFD_CLOEXEC, 0))};
    if (how.unlocks)
        next->ofOwner |= next->isFolder ? Permissions::All : Permissions::Read | Permissions::Write;
    if (!how.replacesOriginal)
        return next->giveToCopy(copy, how.sharedIn);
    if (!next->giveToSuccessor(copy))
        return false;
    if (how.sharedIn)
        how.sharedIn->shareItem(copy);
    return true;
}

// The original is opened with `flags`.
std::error_code copyFile(const fs::path& from, int flags, const fs::path& to, const ItemCopying& how,
    const std::function<void(int)>& progress)
{
    struct stat entry {};
    const Descriptor source(openFile(from, O_RDONLY | flags, entry));
    if (!source.isOpen())
        return lastError();
    // Private until the original's permissions are copied.
    Descriptor copy(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (!copy.isOpen())
        return errorOfCreating(to.filename());

    const timespec times[] = {entry.st_atim, entry.st_mtim};
    bool isCopied = copyContents(source.get(), copy.get(), progress);
    if (isCopied)
        copyAttributes(pathOf(source), pathOf(copy));
    isCopied = isCopied && copyPermissions(copy, source, how) && isSetIfPossible(::futimens(copy.get(), times));
    if (!isCopied || !copy.close()) {
        const auto error = lastError();
        ::unlink(to.c_str());
        return error;
    }
    if (how.taken)
        how.taken->insert(ItemNumber(source));
    return {};
}

// Scope guard: lets this user read an item of his own that is closed even to himself, as some archives have them.
class OpenedItem {
public:
    OpenedItem(const HeldFolder& folder, const fs::path& name, const struct stat& found)
    {
        const mode_t needed = S_ISDIR(found.st_mode) ? S_IRUSR | S_IXUSR : S_IRUSR;
        if (S_ISLNK(found.st_mode) || found.st_uid != ::geteuid() || (found.st_mode & needed) == needed)
            return;
        m_item = folder.item(name);
        struct stat held {};
        if (::fstat(m_item.get(), &held) != 0 || held.st_ino != found.st_ino)
            m_item.close();
        else
            ::chmod(pathOf(m_item).c_str(), (m_mode = held.st_mode & 07777) | needed);
    }
    ~OpenedItem()
    {
        if (m_item.isOpen())
            ::chmod(pathOf(m_item).c_str(), m_mode);
    }
    OpenedItem(const OpenedItem&) = delete;
    OpenedItem& operator=(const OpenedItem&) = delete;

private:
    Descriptor m_item {-1};
    mode_t m_mode = 0;
};

// Holds each folder of the copy, too: somebody else may exchange it for a link while it is filled.
class ItemCopy {
public:
    ItemCopy(ItemCopying how, fs::path* failed) : m_how(std::move(how)), m_failed(failed) {}

    // `given` is the path of the item as the caller knows it.
    std::error_code copy(
        const HeldFolder& folder, const fs::path& given, const HeldFolder& target, const fs::path& name, int depth = 0)
    {
        return copy(folder, given.filename(), given, target, name, depth);
    }

    // Remembers only the first item: its folders fail with it.
    std::error_code fail(const fs::path& item, std::error_code error)
    {
        if (error && m_failed && !std::exchange(m_hasFailed, true))
            *m_failed = item;
        return error;
    }

private:
    // `source` is the name of the item in its folder, which `given` may lead to through a link.
    std::error_code copy(const HeldFolder& folder, const fs::path& source, const fs::path& given,
        const HeldFolder& target, const fs::path& name, int depth)
    {
        const auto from = folder.path() / source;
        const auto to = target.path() / name;
        struct stat item {};
        if (::lstat(from.c_str(), &item) != 0) {
            // Such as a disk that somebody else has mounted in the folder for himself.
            const auto error = lastError();
            return isLeftOut(uid_t(-1), error) ? leaveOut(given) : fail(given, error);
        }
        if (m_how.isFile && !S_ISREG(item.st_mode))
            return fail(given, std::make_error_code(std::errc::not_supported));
        if (m_how.sharesContents && !S_ISDIR(item.st_mode)) {
            const auto original = folder.item(source);  // some network disks give its second name another number
            if (::linkat(AT_FDCWD, pathOf(original).c_str(), AT_FDCWD, to.c_str(), AT_SYMLINK_FOLLOW) == 0)
                return take(ItemNumber(original));
        }
        if (m_how.canBeMoved && S_ISREG(item.st_mode) && item.st_uid != ::geteuid())
            return fail(given, std::make_error_code(std::errc::permission_denied));
        const OpenedItem opened(folder, source, item);
        if (S_ISDIR(item.st_mode))
            return fail(given, copyFolder(folder.folder(source), given, target, name, depth));
        if (S_ISREG(item.st_mode)) {
            const auto report = [&](int percent) { m_how.progress(given, percent); };
            const bool isReported = m_how.progress && item.st_size >= largeFile;
            auto error = copyFile(from, O_NOFOLLOW, to, m_how, isReported ? report : std::function<void(int)>());
            // Somebody else can also close his file to all others with a lease.
            if (error == std::errc::device_or_resource_busy && item.st_uid != ::geteuid())
                error = std::make_error_code(std::errc::permission_denied);
            if (!error && m_how.sharesContents && m_how.notShared)
                m_how.notShared->push_back(given);
            return isLeftOut(item.st_uid, error) ? leaveOut(given) : fail(given, error);
        }
        const auto special = folder.item(source);  // which somebody else may exchange now
        const bool mayCopy = mayCopyLink(special, folder.path());
        if (!mayCopy && !m_how.canBeMoved) {
            if (const auto beside = itemBeside(special, folder.path()); !beside.empty() && mayCopyAgain(folder, beside))
                return copy(folder, beside, given, target, name, depth + 1);
        }
        const auto refusal = m_how.canBeMoved ? std::errc::permission_denied : std::errc::operation_not_permitted;
        const auto error = mayCopy ? copySpecialItem(special, to) : std::make_error_code(refusal);
        if (!error)
            return take(ItemNumber(special));
        const bool isLinkLeftOut = isMissingOnDisk(error) && m_how.leavesOutLinks;
        return isLinkLeftOut || isLeftOut(item.st_uid, error) ? leaveOut(given) : fail(given, error);
    }

    std::error_code take(const ItemNumber& original) const
    {
        if (m_how.taken)
            m_how.taken->insert(original);
        return {};
    }

    // Links to folders in each other could make the copy endless.
    bool mayCopyAgain(const HeldFolder& folder, const fs::path& item)
    {
        constexpr int mostFolders = 100;
        return !folder.folder(item).isOpen() || ++m_foldersCopiedAgain <= mostFolders;
    }

    std::error_code copyFolder(
        const HeldFolder& from, const fs::path& given, const HeldFolder& target, const fs::path& name, int depth)
    {
        struct stat folder {};
        const auto end = [&](std::error_code error) {
            return isLeftOut(folder.st_uid, error) ? leaveOut(given) : error;
        };
        if (!from.isOpen() || ::stat(from.path().c_str(), &folder) != 0)
            return end(lastError());
        if (depth == deepestFolder)
            return end(
                std::make_error_code(m_how.canBeMoved ? std::errc::permission_denied : std::errc::filename_too_long));
        std::error_code error;
        const auto members = from.members(error);
        if (error)
            return end(error);
        if (!target.makeClosed(name))
            return errorOfCreating(name);
        const auto to = target.folder(name);
        if (!to.isOpen())
            error = lastError();
        for (const auto& member : members) {
            if (!error)
                error = copy(from, given / member, to, member, depth + 1);
        }
        if (!error) {
            copyAttributes(from.path(), to.path());
            const Descriptor original(::open(from.path().c_str(), O_PATH | O_CLOEXEC));  // may only let one list it
            if (!copyPermissions(to.item("."), original, m_how))
                error = lastError();
        }
        if (error)
            target.remove(name);
        return error ? error : take(from.numberOf(""));
    }

    std::error_code leaveOut(const fs::path& item) const
    {
        if (m_how.leftOut)
            m_how.leftOut->push_back(item);
        return {};
    }

    // Whether an item that cannot be copied may be missing. Somebody else may have closed it, or go on exchanging it,
    // and the disk may be damaged there. But the user can make room for it, rename it, or open what is his own.
    bool isLeftOut(uid_t owner, std::error_code error) const
    {
        const bool canUserHelp = error == std::errc::no_space_on_device || error.value() == EDQUOT
            || error == std::errc::illegal_byte_sequence
            || (error == std::errc::permission_denied && owner == ::geteuid());
        return error && m_how.leavesOutUnreadable && !canUserHelp;
    }

    const ItemCopying m_how;
    fs::path* const m_failed;
    bool m_hasFailed = false;
    int m_foldersCopiedAgain = 0;
};

// The folder of an item that is copied.
HeldFolder folderOf(const fs::path& item, const fs::path& within)
{
    const auto inside = within.empty() ? fs::path() : item.parent_path().lexically_relative(within);
    const bool isInside = !inside.empty() && *inside.begin() != "..";
    return isInside ? HeldFolder(within).folder(inside) : HeldFolder(item.parent_path());
}

}  // namespace

std::error_code copyFile(const fs::path& from, const fs::path& to, const std::function<void(int)>& progress)
{
    const HeldFolder target(to.parent_path());
    return target.isOpen() ? copyFile(from, 0, target.path() / to.filename(), {.unlocks = true}, progress) : lastError();
}

void copyAttributes(const fs::path& from, const fs::path& to)
{
    constexpr std::string_view usersAttributes = "user.";
    std::vector<char> names(size_t(std::max<ssize_t>(0, ::listxattr(from.c_str(), nullptr, 0))));
    const auto size = ::listxattr(from.c_str(), names.data(), names.size());
    std::vector<char> value;
    for (ssize_t at = 0; at < size;) {
        const std::string name = names.data() + at;
        at += ssize_t(name.size()) + 1;
        if (!name.starts_with(usersAttributes))
            continue;
        value.resize(size_t(std::max<ssize_t>(0, ::getxattr(from.c_str(), name.c_str(), nullptr, 0))));
        if (const auto length = ::getxattr(from.c_str(), name.c_str(), value.data(), value.size()); length >= 0)
            ::setxattr(to.c_str(), name.c_str(), value.data(), size_t(length), 0);
    }
}

std::error_code copyItem(const fs::path& from, const fs::path& to, ItemCopying how, fs::path* failed)
{
    const HeldFolder target(to.parent_path());
    if (!target.isOpen())
        return lastError();
    if (target.has(to.filename()))
        return std::make_error_code(std::errc::file_exists);
    const auto given = from.has_filename() ? from : from.parent_path();
    const auto folder = folderOf(given, how.within);
    ItemCopy copying(std::move(how), failed);
    return folder.isOpen() ? copying.copy(folder, given, target, to.filename()) : copying.fail(given, lastError());
}

void removeItem(const fs::path& path) { HeldFolder(path.parent_path()).remove(path.filename()); }
