#include "platform/model/files/WorkFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QThreadPool>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* workPrefix = ".corvina-saving-";

// The items in a folder, as far as they can be read. A range-based loop would throw if the disk fails half-way.
std::vector<fs::path> membersOf(const fs::path& folder, std::error_code& error)
{
    std::vector<fs::path> members;
    for (fs::directory_iterator member(folder, error); !error && member != fs::directory_iterator();
         member.increment(error))
        members.push_back(member->path());
    return members;
}

}  // namespace

// The folder contains the new items in "new". If the disk cannot exchange two items atomically, the old ones are
// temporarily in "old". The folder is locked while the program that created it is running.
WorkFolder::WorkFolder(const fs::path& parent)
{
    recover(parent);
    auto name = (parent / workPrefix).string() + "XXXXXX";
    if (!mkdtemp(name.data()))
        return;
    m_path = name;
    if (!lock())
        return;
    std::error_code error;
    if (fs::create_directory(m_path / "new", error) && fs::create_directory(m_path / "old", error))
        return;
    removeItem(m_path);
    ::close(std::exchange(m_lock, -1));
    errno = error.value();
}

WorkFolder::WorkFolder(WorkFolder&& other) noexcept
    : m_path(std::move(other.m_path)), m_lock(std::exchange(other.m_lock, -1))
{
}

WorkFolder::~WorkFolder()
{
    if (m_lock < 0)
        return;
    if (putBack())
        removeItem(m_path);
    ::close(m_lock);
}

void WorkFolder::removeInBackground(WorkFolder work)
{
    QThreadPool::globalInstance()->start([owner = std::make_shared<WorkFolder>(std::move(work))]() mutable { owner.reset(); });
}

void WorkFolder::recover(const fs::path& parent)
{
    std::error_code error;
    for (const auto& path : membersOf(parent, error)) {
        if (!path.filename().string().starts_with(workPrefix))
            continue;
        WorkFolder left;
        left.m_path = path;
        left.lock();  // fails if the program that created it is still running
    }
}

bool WorkFolder::lock()
{
    m_lock = ::open(m_path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (m_lock >= 0 && ::flock(m_lock, LOCK_EX | LOCK_NB) != 0)
        ::close(std::exchange(m_lock, -1));
    return m_lock >= 0;
}

// Moves originals that were not replaced back to their place. Returns false if one has to stay here. An original
// without a new counterpart does not come from this program: such a folder may be part of a package from a stranger.
bool WorkFolder::putBack() const
{
    std::error_code error;
    const auto taken = membersOf(m_path / "old", error);
    if (error && error != std::errc::no_such_file_or_directory)
        return false;
    for (const auto& old : taken) {
        const auto place = m_path.parent_path() / old.filename();
        std::error_code ignored;
        if (fs::exists(fs::symlink_status(place, ignored)))
            continue;
        if (!fs::exists(fs::symlink_status(newPath(old.filename()), ignored)))
            return false;
        fs::rename(old, place, error);
        if (error)
            return false;
    }
    return true;
}

bool WorkFolder::flushDisk() const { return ::syncfs(m_lock) == 0; }

std::error_code WorkFolder::putInPlace(const fs::path& name) const
{
    const auto fresh = newPath(name);
    const auto place = m_path.parent_path() / name;
    if (::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, place.c_str(), RENAME_EXCHANGE) == 0)
        return {};
    // There is no old item yet, or the disk cannot exchange items.
    const auto old = m_path / "old" / name;
    if (::rename(place.c_str(), old.c_str()) != 0 && errno != ENOENT)
        return lastError();
    if (::rename(fresh.c_str(), place.c_str()) != 0)
        return lastError();
    // Move the old item to where an exchange would have left it. It was replaced, and must not be restored from "old".
    ::rename(old.c_str(), fresh.c_str());
    return {};
}
