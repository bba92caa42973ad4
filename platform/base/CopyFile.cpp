#include "platform/base/CopyFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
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
    return end < 0 ? size : end;
}

// False, with `errno` set, when a read or write fails. Copies what is added to the file meanwhile, too.
bool copyContents(int from, int to, int64_t size, const std::function<void(int)>& progress)
{
    Copying copying(from, to);
    int64_t end = 0;
    int reported = 0;
    for (int64_t at = 0;;) {
        if (at == end && at < size)
            end = nextData(from, to, at, size);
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

// Whether a call that sets permissions or times has succeeded, or failed only because the disk doesn't store them.
bool isSetIfPossible(int result) { return result == 0 || errno == EPERM || errno == ENOTSUP; }

fs::path pathOf(const Descriptor& file) { return "/proc/self/fd/" + std::to_string(file.get()); }

// What a copy keeps. A program of somebody else's that runs with its owner's rights would run with those of whoever has
// copied it.
constexpr mode_t permissions = 0777;

// A symbolic link, a pipe or what else is neither file nor folder.
std::error_code copySpecialItem(const fs::path& from, const fs::path& to, const struct stat& item)
{
    std::error_code error;
    if (S_ISLNK(item.st_mode))
        fs::copy_symlink(from, to, error);
    else if (::mknod(to.c_str(), item.st_mode, item.st_rdev) != 0)
        error = lastError();
    return error;
}

// `flags` are those for opening the original.
std::error_code copyFile(const fs::path& from, int flags, const fs::path& to, const std::function<void(int)>& progress)
{
    struct stat entry {};
    const Descriptor source(openFile(from, O_RDONLY | flags, entry));
    if (!source.isOpen())
        return lastError();
    // Private until the original's permissions are copied.
    Descriptor copy(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (!copy.isOpen())
        return lastError();

    const timespec times[] = {entry.st_atim, entry.st_mtim};
    bool isCopied = copyContents(source.get(), copy.get(), entry.st_size, progress);
    if (isCopied)
        copyAttributes(pathOf(source), pathOf(copy));
    isCopied = isCopied && isSetIfPossible(::fchmod(copy.get(), entry.st_mode & permissions))
        && isSetIfPossible(::futimens(copy.get(), times));
    if (!isCopied || !copy.close()) {
        const auto error = lastError();
        ::unlink(to.c_str());
        return error;
    }
    return {};
}

class ItemCopy {
public:
    ItemCopy(ItemCopying how, fs::path* failed) : m_how(std::move(how)), m_failed(failed) {}

    // `given` is the path of the item as the caller knows it.
    std::error_code copy(const HeldFolder& folder, const fs::path& given, const fs::path& to, int depth = 0)
    {
        const auto from = folder.path() / given.filename();
        struct stat item {};
        if (::lstat(from.c_str(), &item) != 0)
            return fail(given, lastError());
        if (S_ISDIR(item.st_mode))
            return copyFolder(folder.folder(given.filename()), given, to, depth);
        if (m_how.sharesContents && ::linkat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0)
            return {};
        if (S_ISREG(item.st_mode)) {
            const auto report = [&](int percent) { m_how.progress(given, percent); };
            const bool isReported = m_how.progress && item.st_size >= largeFile;
            const auto error = copyFile(from, O_NOFOLLOW, to, isReported ? report : std::function<void(int)>());
            if (!error && m_how.unlocks)
                ::chmod(to.c_str(), (item.st_mode | S_IRUSR | S_IWUSR) & permissions);
            return fail(given, error);
        }
        if (m_how.leavesOutLinks && folder.hasTrap(given.filename()))
            return {};
        const auto error = copySpecialItem(from, to, item);
        const bool hasDiskNone = error == std::errc::operation_not_permitted || error == std::errc::not_supported;
        return hasDiskNone && m_how.leavesOutLinks ? std::error_code() : fail(given, error);
    }

    std::error_code fail(const fs::path& item, std::error_code error) const
    {
        if (error && m_failed)
            *m_failed = item;
        return error;
    }

private:
    std::error_code copyFolder(const HeldFolder& from, const fs::path& given, const fs::path& to, int depth)
    {
        struct stat folder {};
        if (!from.isOpen() || ::stat(from.path().c_str(), &folder) != 0)
            return fail(given, lastError());
        if (depth == deepestFolder)
            return fail(given, std::make_error_code(std::errc::filename_too_long));
        if (::mkdir(to.c_str(), S_IRWXU) != 0)
            return fail(given, lastError());
        std::error_code error;
        const auto members = from.members(error);
        if (error)
            return fail(given, error);
        for (const auto& member : members) {
            if (const auto problem = copy(from, given / member, to / member, depth + 1))
                return problem;
        }
        copyAttributes(from.path(), to);
        const mode_t mode = m_how.unlocks ? folder.st_mode | S_IRWXU : folder.st_mode;
        return isSetIfPossible(::chmod(to.c_str(), mode & (permissions | S_ISGID | S_ISVTX)))
            ? std::error_code()
            : fail(given, lastError());
    }

    const ItemCopying m_how;
    fs::path* const m_failed;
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
    return copyFile(from, 0, to, progress);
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
    std::error_code ignored;
    if (fs::exists(fs::symlink_status(to, ignored)))
        return std::make_error_code(std::errc::file_exists);
    const auto given = from.has_filename() ? from : from.parent_path();
    const auto folder = folderOf(given, how.within);
    ItemCopy copying(std::move(how), failed);
    const auto error = folder.isOpen() ? copying.copy(folder, given, to) : copying.fail(given, lastError());
    if (error)
        removeItem(to);
    return error;
}

void removeItem(const fs::path& path) { HeldFolder(path.parent_path()).remove(path.filename()); }
