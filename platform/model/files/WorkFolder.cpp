#include "platform/model/files/WorkFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QThreadPool>
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

namespace fs = std::filesystem;

namespace {

constexpr const char* workPrefix = ".corvina-saving-";

}  // namespace

// The folder contains the new items in "new". If the disk cannot exchange two items atomically, the old ones are
// temporarily in "old". The folder is locked while the program that created it is running.
WorkFolder::WorkFolder(const fs::path& parent)
{
    recover(parent);
    m_parent = HeldFolder(parent);
    auto name = (m_parent.path() / workPrefix).string() + "XXXXXX";
    if (!m_parent.isOpen() || !mkdtemp(name.data()) || !open(fs::path(name).filename()))
        return;
    if (m_folder.make("new") && m_folder.make("old") && openInside())
        return;
    const int error = errno;
    m_parent.remove(m_name);
    m_lock.close();
    errno = error;
}

WorkFolder::WorkFolder(WorkFolder&& other) noexcept = default;

WorkFolder::~WorkFolder()
{
    if (isOpen() && putBack())
        m_parent.remove(m_name);
}

void WorkFolder::removeInBackground(WorkFolder work)
{
    QThreadPool::globalInstance()->start([owner = std::make_shared<WorkFolder>(std::move(work))]() mutable { owner.reset(); });
}

void WorkFolder::recover(const fs::path& parent)
{
    std::error_code error;
    for (const auto& name : HeldFolder(parent).members(error)) {
        if (!name.native().starts_with(workPrefix))
            continue;
        WorkFolder left;
        left.m_parent = HeldFolder(parent);
        const auto isKnown = [](const fs::path& member) { return member == "new" || member == "old"; };
        if (left.open(name) && !(left.openInside() && std::ranges::all_of(left.m_folder.members(error), isKnown)))
            left.m_lock.close();  // not from this program, but renamed by somebody: stays as it is
    }
}

// Fails if the folder belongs to somebody else, or if the program that created it is still running.
bool WorkFolder::open(const fs::path& name)
{
    m_name = name;
    m_folder = m_parent.folder(name);
    if (!m_folder.isOpen())
        return false;
    if (!m_folder.isOwn())
        return errno = EPERM, false;
    m_lock = Descriptor(::open((m_folder.path() / ".").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (isOpen() && ::flock(m_lock.get(), LOCK_EX | LOCK_NB) != 0)
        m_lock.close();
    return isOpen();
}

// Opens "new" and "old". Either may be missing after a crash, but neither may be anything else than a folder.
bool WorkFolder::openInside()
{
    const auto opens = [this](const char* name, HeldFolder& inside) {
        inside = m_folder.folder(name);
        return inside.isOpen() || errno == ENOENT;
    };
    return opens("new", m_new) && opens("old", m_old);
}

// Moves originals that were not replaced back to their place. Returns false if one has to stay here. An original
// without a new counterpart does not come from this program: such a folder may be part of a package from a stranger.
bool WorkFolder::putBack() const
{
    std::error_code error;
    if (!m_old.isOpen())
        return true;
    const auto taken = m_old.members(error);
    return !error && std::ranges::all_of(taken, [this](const auto& name) {
        return m_parent.has(name) || (m_new.has(name) && !m_old.moveTo(m_parent, name));
    });
}

bool WorkFolder::flushDisk() const { return ::syncfs(m_lock.get()) == 0; }

std::error_code WorkFolder::putInPlace(const fs::path& name) const
{
    const auto fresh = newPath(name);
    const auto place = m_parent.path() / name;
    if (::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, place.c_str(), RENAME_EXCHANGE) == 0)
        return {};
    // There is no old item yet, or the disk cannot exchange items.
    const auto old = m_old.path() / name;
    if (::rename(place.c_str(), old.c_str()) != 0 && errno != ENOENT)
        return lastError();
    if (::rename(fresh.c_str(), place.c_str()) != 0)
        return lastError();
    // Move the old item to where an exchange would have left it. It was replaced, and must not be restored from "old".
    ::rename(old.c_str(), fresh.c_str());
    return {};
}
