/*
 * Deletes a file once a check has confirmed that it is the expected one. In a folder that is not
 * shared, it is unlinked right after the check. In a shared one it is first moved to a closed
 * folder, which is made at the first such removal and used again later, and checked there once
 * more. The overloads differ only in their checks.
 */
#include "platform/base/FileRemoval.h"

#include <unistd.h>

#include <cerrno>

#include "platform/base/Log.h"

namespace fs = std::filesystem;

FileRemoval::FileRemoval(const HeldFolder& folder)
    : m_folder(folder.folder({})), m_isShared(!folder.limitsIfShared().empty())
{
}

bool FileRemoval::remove(const fs::path& name, const std::function<bool(const HeldPlace&)>& isIt)
{
    const auto fail = [](int error) { return errno = error, false; };
    const HeldPlace item {m_folder.folder({}), name};
    if (!isIt(item))
        return fail(EBUSY);
    if (!m_isShared)
        return ::unlink(item.path().c_str()) == 0;
    if (!m_work) {
        m_work.emplace(m_folder.path());
        // Keeps the error of opening the work folder, which the assignment to m_closed could
        // overwrite.
        const int error = errno;
        m_closed = m_work->isOpen() ? HeldFolder(m_work->takenPath(name).parent_path()) : HeldFolder();
        errno = error;
    }
    if (!m_closed.isOpen())
        return false;
    if (const auto error = m_folder.moveTo(m_closed, name))
        return fail(error.value());
    // If something else was moved, it goes back below and the removal fails with EBUSY.
    if (const HeldPlace taken {m_closed.folder({}), name}; isIt(taken))
        return ::unlink(taken.path().c_str()) == 0;
    if (const auto error = m_closed.moveBeside(m_folder, name))  // the work folder keeps it
        logMessage("%s could not be put back: %s", (m_closed.place() / name).c_str(), error.message().c_str());
    return fail(EBUSY);
}

bool FileRemoval::remove(const fs::path& name, const Descriptor& item)
{
    return remove(name, [&](const HeldPlace& found) { return found.folder.has(found.name, item); });
}

bool FileRemoval::remove(const fs::path& name, const FileState& state)
{
    // The time of the last change can only be compared here, before the move.
    if (m_folder.fileAt(name) != state)
        return errno = EBUSY, false;
    return remove(name, [&](const HeldPlace& item) {
        const auto now = item.folder.fileAt(item.name);  // its time changes when it is moved
        return now && now->number == state.number && now->size == state.size;
    });
}
