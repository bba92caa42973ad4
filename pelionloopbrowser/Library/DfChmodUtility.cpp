/*
 * Hands folders that the user cannot write to over to him with chown, and later returns them to
 * their former owners. Opening records in m_openedPaths who owned the folders that changed hands,
 * and closing, which the destructor also does, works through that map. The administrator's
 * commands report nothing back, so success is read from the file system after each one.
 */
#include "pelionloopbrowser/Library/DfChmodUtility.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <algorithm>
#include <optional>
#include <utility>

#include "pelionloopbrowser/LBPreferences.h"
#include "platform/base/Log.h"

namespace {

// Of the folder itself: none if it is missing, or if a link stands in its place.
std::optional<uid_t> ownerOf(const QString& folder)
{
    struct stat item {};
    // lstat() describes a link itself where stat() would follow it, so a link to a folder fails
    // the S_ISDIR test.
    if (lstat(QFile::encodeName(folder).constData(), &item) != 0 || !S_ISDIR(item.st_mode))
        return {};
    return item.st_uid;
}

QStringList commandToGive(const QStringList& folders, uid_t owner)
{
    return QStringList {"/bin/chown", "--no-dereference", QString::number(owner), "--"} + folders;
}

QStringList foldersOfAllUsers()
{
    const auto& preferences = LBPreferences::sharedPreferences();
    return {preferences.sharedUserLoopLibraryFolder(), preferences.factoryLoopIndexFolder(),
        preferences.factoryLoopLibrarySingleFileFolder()};
}

}  // namespace

DfChmodUtility::System DfChmodUtility::System::standard()
{
    return {
        .isWritable = [](const QString& path) { return access(QFile::encodeName(path).constData(), W_OK) == 0; },
        .runAsAdministrator = [](const QStringList& command) { QProcess::execute("pkexec", command); },
        .user = getuid(),
    };
}

DfChmodUtility::DfChmodUtility(const System& system) : DfChmodUtility(foldersOfAllUsers(), system) {}

DfChmodUtility::DfChmodUtility(const QStringList& managedPaths, const System& system)
    : m_system(system), m_managedPaths(managedPaths)
{
}

// All folders in one command, so that the user is asked once.
bool DfChmodUtility::createMissingPathsAndEnableFileRights()
{
    QStringList missing;
    for (const auto& path : m_managedPaths)
        if (!QFileInfo::exists(path))
            missing.append(path);
    // The new folders belong to the administrator and have mode 755, so enableFileRights() has to
    // run afterwards to hand them over.
    if (!missing.isEmpty())
        m_system.runAsAdministrator(QStringList {"/bin/mkdir", "-p", "-m755", "--"} + missing);
    return std::ranges::all_of(missing, [](const QString& path) { return QFileInfo::exists(path); })
        && enableFileRights();
}

bool DfChmodUtility::enableFileRights()
{
    QStringList closed;
    QMap<QString, uid_t> owners;
    for (const auto& path : m_managedPaths) {
        if (m_system.isWritable(path))
            continue;
        // A new owner helps only with a folder of someone else. If the user owns it already, or
        // there is no folder, this gives up before any owner has been changed.
        const auto owner = ownerOf(path);
        if (!owner || *owner == m_system.user)
            return false;
        closed.append(path);
        owners.insert(path, *owner);
    }
    if (closed.isEmpty())
        return true;
    m_system.runAsAdministrator(commandToGive(closed, m_system.user));
    // The command can succeed for some folders only, so each is looked at. Those recorded here are
    // given back even if this method returns false.
    for (const auto& path : closed)
        if (ownerOf(path) == m_system.user)
            m_openedPaths[owners.value(path)].prepend(path);  // a folder is given back before the one that it is in
    return std::ranges::all_of(closed, m_system.isWritable);
}

void DfChmodUtility::disableFileRights()
{
    // std::exchange() empties the map first, so a second call, such as the destructor's after an
    // explicit one, has nothing to do.
    for (const auto& [owner, paths] : std::exchange(m_openedPaths, {}).asKeyValueRange()) {
        m_system.runAsAdministrator(commandToGive(paths, owner));
        for (const auto& path : paths)
            if (ownerOf(path) != owner)
                logMessage("\"%s\" could not be given back to its owner", qPrintable(path));
    }
}
