#include "platform/model/ReplaceFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr const char* workPrefix = ".corvina-saving-";

std::error_code lastError()
{
    return { errno, std::generic_category() };
}

// A write-protected folder does not give up its members. Follows no links.
void removeProtected(const fs::path& path)
{
    std::error_code ignored;
    if (fs::is_directory(fs::symlink_status(path, ignored))) {
        fs::permissions(path, fs::perms::owner_all, fs::perm_options::add, ignored);
        for (const auto& member : fs::directory_iterator(path, ignored))
            removeProtected(member.path());
    }
    fs::remove(path, ignored);
}

// A hidden folder beside the one that is replaced. It holds the new one under "new" and, where a disk cannot exchange
// two folders at one stroke, for a moment the old one under "old". It is locked while its program lives.
class WorkFolder {
public:
    explicit WorkFolder(const fs::path& parent)
    {
        auto name = (parent / workPrefix).string() + "XXXXXX";
        if (!mkdtemp(name.data()))
            return;
        m_path = name;
        if (!lock())
            return;
        fs::create_directory(m_path / "new");
        fs::create_directory(m_path / "old");
    }

    // Takes over the folder that a killed program left; not open when the program lives.
    static WorkFolder leftAt(const fs::path& path)
    {
        WorkFolder folder;
        folder.m_path = path;
        folder.lock();
        return folder;
    }

    WorkFolder(WorkFolder&& other) noexcept
        : m_path(std::move(other.m_path)), m_lock(std::exchange(other.m_lock, -1))
    {
    }

    ~WorkFolder()
    {
        if (m_lock < 0)
            return;
        if (putBack())
            removeProtected(m_path);
        ::close(m_lock);
    }

    bool isOpen() const { return m_lock >= 0; }
    fs::path newPath(const fs::path& name) const { return m_path / "new" / name; }
    fs::path oldPath(const fs::path& name) const { return m_path / "old" / name; }
    bool flushDisk() const { return ::syncfs(m_lock) == 0; }

private:
    WorkFolder() = default;

    bool lock()
    {
        m_lock = ::open(m_path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (m_lock >= 0 && ::flock(m_lock, LOCK_EX | LOCK_NB) != 0)
            ::close(std::exchange(m_lock, -1));
        return m_lock >= 0;
    }

    // Moves what was taken away and not replaced back to its place; false when something has to stay here.
    bool putBack() const
    {
        std::error_code error;
        for (const auto& old : fs::directory_iterator(m_path / "old", error)) {
            const auto place = m_path.parent_path() / old.path().filename();
            if (!fs::exists(fs::symlink_status(place, error)))
                fs::rename(old.path(), place, error);
            if (error)
                return false;
        }
        return true;
    }

    fs::path m_path;
    int m_lock = -1;
};

std::error_code putInPlace(const fs::path& fresh, const fs::path& place, const fs::path& old)
{
    if (::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, place.c_str(), RENAME_EXCHANGE) == 0)
        return {};
    // There is nothing yet, or the disk cannot do it.
    if (::rename(place.c_str(), old.c_str()) != 0 && errno != ENOENT)
        return lastError();
    return ::rename(fresh.c_str(), place.c_str()) == 0 ? std::error_code() : lastError();
}

void flushFolder(const fs::path& folder)
{
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return;
    ::fsync(descriptor);
    ::close(descriptor);
}

}  // namespace

std::error_code replaceFolder(const fs::path& path, const std::function<std::error_code(const fs::path&)>& write)
{
    std::error_code error;
    const auto place = fs::weakly_canonical(fs::absolute(path), error);
    if (error)
        return error;
    recoverReplacedFolders(place.parent_path());

    const WorkFolder work(place.parent_path());
    if (!work.isOpen())
        return lastError();
    const auto fresh = work.newPath(place.filename());
    if ((error = write(fresh)))
        return error;
    struct stat old {};
    if (::stat(place.c_str(), &old) == 0)
        ::chmod(fresh.c_str(), old.st_mode & 0777);
    if (!work.flushDisk())
        return lastError();
    error = putInPlace(fresh, place, work.oldPath(place.filename()));
    flushFolder(place.parent_path());
    return error;
}

void recoverReplacedFolders(const fs::path& folder)
{
    std::error_code error;
    std::vector<fs::path> found;
    for (const auto& entry : fs::directory_iterator(folder, error))
        if (entry.path().filename().string().starts_with(workPrefix))
            found.push_back(entry.path());
    for (const auto& path : found)
        WorkFolder::leftAt(path);
}
