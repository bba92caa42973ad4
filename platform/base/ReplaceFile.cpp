#include "platform/base/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <optional>
#include <string>

#include "platform/base/Descriptor.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"

namespace fs = std::filesystem;

namespace {

// The permissions of the file that is to be replaced, or nullopt if it doesn't exist yet.
std::optional<Permissions> permissionsOfOld(const fs::path& path, std::error_code& error)
{
    struct stat old {};
    if (::lstat(path.c_str(), &old) != 0) {
        if (errno != ENOENT)
            error = lastError();
        return std::nullopt;
    }
    if (S_ISLNK(old.st_mode))  // one that behindLinks() does not follow
        return std::nullopt;
    if (S_ISDIR(old.st_mode))
        error = std::make_error_code(std::errc::is_a_directory);
    else if (!S_ISREG(old.st_mode))
        error = std::make_error_code(std::errc::operation_not_permitted);
    else if (::faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0)
        error = lastError();
    return Permissions::of(path);
}

// A new file with a temporary name, deleted again unless it replaces another file.
class FileBeside {
public:
    FileBeside(const fs::path& path, mode_t mode)
    {
        static std::atomic<unsigned> number = 0;
        do {
            const auto name = ".new-" + std::to_string(getpid()) + "-" + std::to_string(number++);
            m_path = path.parent_path() / name;
            m_file = Descriptor(::open(m_path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        } while (!m_file.isOpen() && errno == EEXIST);
    }
    ~FileBeside()
    {
        if (!m_file.isOpen())
            return;
        (void)::ftruncate(m_file.get(), 0);  // the disk may be full
        FileRemoval(HeldFolder(m_path.parent_path())).remove(m_path.filename(), m_file);
    }
    FileBeside(const FileBeside&) = delete;
    FileBeside& operator=(const FileBeside&) = delete;

    const Descriptor& file() const { return m_file; }

    bool takePlaceOf(const fs::path& path)
    {
        if (::fsync(m_file.get()) != 0 || ::rename(m_path.c_str(), path.c_str()) != 0)
            return false;
        m_file.close();
        return true;
    }

private:
    fs::path m_path;
    Descriptor m_file {-1};
};

// Flushes the new name to disk. Errors are ignored, as the file is in place already.
void flushFolderOf(const fs::path& path)
{
    const auto folder = path.has_parent_path() ? path.parent_path() : fs::path(".");
    const Descriptor descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(descriptor.get());
}

}  // namespace

std::error_code replaceFile(const fs::path& path, std::span<const uint8_t> data, NewFile kind)
{
    return replaceFileByWriting(
        path, [data](int file) { return writeAll(file, data); }, kind);
}

std::error_code replaceFileByWriting(
    const fs::path& path, const std::function<std::error_code(int descriptor)>& write, NewFile kind)
{
    std::error_code error;
    const auto place = behindLinks(path, error);
    const auto file = place.path();
    const auto old = error ? std::nullopt : permissionsOfOld(file, error);
    if (error)
        return error;

    constexpr mode_t onlyOwner = 0600;  // until the old file's permissions hold
    constexpr mode_t asUsual = 0666;    // less what the user's mask takes away
    const bool isClosed = kind == NewFile::OnlyForThisUser;
    FileBeside beside(file, old || isClosed ? onlyOwner : asUsual);
    if (!beside.file().isOpen())
        return lastError();
    if ((error = write(beside.file().get())))
        return error;
    if (old && !isClosed)
        old->giveToSuccessor(beside.file());
    else if (const auto around = Permissions::of(place.folder.item(".")); around && !isClosed)
        around->shareItem(beside.file());
    if (!beside.takePlaceOf(file))
        return lastError();
    flushFolderOf(file);
    return {};
}

std::error_code replaceFile(const fs::path& path, std::string_view text, NewFile kind)
{
    return replaceFile(path, std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()), kind);
}
