#include "pelionloopbrowser/Library/DfChmodUtility.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <algorithm>
#include <utility>

#include "pelionloopbrowser/LBPreferences.h"
#include "platform/base/Log.h"

namespace {

constexpr int openMode = 0777;

// Without the setgid bit, which chmod leaves as it is.
int permissionsOf(const QString& path)
{
    struct stat entry {};
    return lstat(QFile::encodeName(path).constData(), &entry) == 0 ? int(entry.st_mode & 0777) : 0755;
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
    if (!missing.isEmpty())
        m_system.runAsAdministrator(QStringList {"/bin/mkdir", "-p", "-m755", "--"} + missing);
    return std::ranges::all_of(missing, [](const QString& path) { return QFileInfo::exists(path); })
        && enableFileRights();
}

bool DfChmodUtility::enableFileRights()
{
    QStringList closed;
    for (const auto& path : m_managedPaths)
        if (!m_system.isWritable(path))
            closed.append(path);
    if (closed.isEmpty())
        return true;
    QMap<int, QStringList> former;
    for (const auto& path : closed)
        former[permissionsOf(path)].append(path);
    m_system.runAsAdministrator(QStringList {"/bin/chmod", QString::number(openMode, 8), "--"} + closed);
    for (const auto& [mode, paths] : former.asKeyValueRange())
        for (const auto& path : paths)
            if (mode != openMode && permissionsOf(path) == openMode)
                m_openedPaths[mode].append(path);
    return std::ranges::all_of(closed, [](const QString& path) { return permissionsOf(path) == openMode; });
}

void DfChmodUtility::disableFileRights()
{
    for (const auto& [mode, paths] : std::exchange(m_openedPaths, {}).asKeyValueRange()) {
        m_system.runAsAdministrator(QStringList {"/bin/chmod", QString::number(mode, 8), "--"} + paths);
        for (const auto& path : paths)
            if (permissionsOf(path) != mode)
                logMessage("\"%s\" could not be closed again, so all users can write there", qPrintable(path));
    }
}
