#include "platform/base/FileRemoval.h"

#include <unistd.h>

#include <cerrno>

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
    if (!m_work)
        m_work.emplace(m_folder.path());
    if (!m_work->isOpen())
        return false;
    if (const auto error = m_work->take(name))
        return fail(error.value());
    if (!isIt({HeldFolder(m_work->takenPath(name).parent_path()), name}))
        return fail(EBUSY);
    const auto error = m_work->deleteTaken(name);
    return !error || fail(error.value());
}

bool FileRemoval::remove(const fs::path& name, const FileState& state)
{
    if (m_folder.fileAt(name) != state)
        return errno = EBUSY, false;
    return remove(name, [&](const HeldPlace& item) {
        const auto now = item.folder.fileAt(item.name);  // its time changes when it is moved
        return now && now->number == state.number && now->size == state.size;
    });
}
