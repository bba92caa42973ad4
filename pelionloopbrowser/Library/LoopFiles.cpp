/*
 * Creates, resolves and removes links, folders and files of the library, and answers questions
 * about paths and volumes. Qt cleans and examines the paths, while changes are made on the file
 * system's bytes with POSIX calls, std::filesystem or HeldFolder. The functions share no state of
 * their own, but the test for loops relies on the shared search engine.
 */
#include "pelionloopbrowser/Library/LoopFiles.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QStorageInfo>
#include <cerrno>
#include <filesystem>

#include "kxfiles/Source/CFileUtilDesktop.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"

namespace {

// Cleaning drops a trailing slash. With "Drums/", system calls would follow a link named Drums to
// its target, and filename() would be empty.
std::filesystem::path bytesOf(const QString& path) { return QFile::encodeName(QDir::cleanPath(path)).toStdString(); }

QStorageInfo volumeOf(const QString& path)
{
    return path.isEmpty() || !QFileInfo::exists(path) ? QStorageInfo() : QStorageInfo(path);
}

}  // namespace

QString DfCreateFolderAlias(const QString& target, const QString& destinationFolder)
{
    // The target is made absolute, as a relative one would be resolved from the folder that holds
    // the link. The root folder has no name and is refused below.
    const auto folder = QDir::cleanPath(QFileInfo(target).absoluteFilePath());
    const auto name = QFileInfo(folder).fileName();
    if (target.isEmpty() || name.isEmpty() || !QFileInfo::exists(folder) || !QFileInfo(destinationFolder).isDir())
        return {};
    // Tries "Drums", "Drums 2" and so on up to "Drums 999". symlink() itself reports a taken name,
    // even if a broken link has it, so nothing can come between a check and the creation. After
    // other errors, another number would not help.
    for (int counter = 1; counter < 1000; ++counter) {
        const auto path = QDir(destinationFolder).filePath(counter == 1 ? name : name + ' ' + QString::number(counter));
        if (symlink(bytesOf(folder).c_str(), bytesOf(path).c_str()) == 0)
            return path;
        if (errno != EEXIST)
            return {};
    }
    return {};
}

QString DfResolveAliasPath(const QString& path)
{
    return path.isEmpty() ? QString() : QFileInfo(path).canonicalFilePath();
}

bool DfIsAliasFile(const QString& path)
{
    return QFileInfo(QDir::cleanPath(path)).isSymLink() && !DfResolveAliasPath(path).isEmpty();
}

bool removeFromLibrary(const QString& path)
{
    std::error_code error;
    // remove_all() returns 0 if nothing was there, but the largest possible number on an error, so
    // both checks are needed.
    return !path.isEmpty() && std::filesystem::remove_all(bytesOf(path), error) > 0 && !error;
}

bool throwAwayReplaced(const HeldFolder& folder, const QString& place)
{
    const auto path = bytesOf(place), item = folder.path() / path.filename();
    std::error_code error;
    return std::filesystem::is_symlink(item, error) ? std::filesystem::remove(item, error)
                                                    : CFileUtilMoveToTrash(folder, path) == kFileOk;
}

bool DfCreateDirectoriesRecursively(const QString& path, int mode)
{
    const auto folder = bytesOf(path);
    std::error_code error;
    // symlink_status() does not follow links, so a broken link also counts as existing.
    if (path.isEmpty() || std::filesystem::exists(std::filesystem::symlink_status(folder, error)))
        return false;
    const auto parent = QFileInfo(QDir::cleanPath(path)).path();
    // Goes up to the nearest existing folder: for /a/b/c with just /a present, b is made before c.
    // The result is not needed, as a missing parent shows when the folder is made in it.
    if (!QFileInfo::exists(parent))
        DfCreateDirectoriesRecursively(parent, mode);
    // By its path, it could be a closed folder by now. Unlike mkdir(), chmod() ignores the umask.
    const auto made = HeldFolder(folder.parent_path()).make(folder.filename());
    return made.isOpen() && chmod(made.path().c_str(), mode_t(mode)) == 0;
}

bool isPathInFolder(const QString& path, const QString& folder)
{
    const auto inner = QDir::cleanPath(path);
    const auto outer = QDir::cleanPath(folder);
    // The added slash keeps /Loops2 out of /Loops. The root already ends in one, and a second
    // would match nothing.
    return inner == outer || inner.startsWith(outer.endsWith('/') ? outer : outer + '/');
}

QString DfVolumeNameForPath(const QString& path) { return volumeOf(path).displayName(); }

QString DfVolumeRootPathForPath(const QString& path) { return volumeOf(path).rootPath(); }

quint64 DfFreeBytesOnVolumeOfPath(const QString& path)
{
    const auto volume = volumeOf(path);
    // A negative size would become a huge number when converted to unsigned.
    return volume.isValid() ? quint64(std::max<qint64>(volume.bytesAvailable(), 0)) : 0;
}

QString createdLoopsFolder() { return QString::fromStdString(cacheFolder().string()) + "/Corvina/Created Loops"; }

bool DfIsLoopAudioFile(const QString& path)
{
    static const QStringList extensions {"wav", "wave", "aif", "aiff", "aifc", "caf", "caff"};
    // The suffix is compared first, so that files of other types do not reach the search engine.
    return extensions.contains(QFileInfo(path).suffix().trimmed().toLower())
        && sharedSEWrapper().isFileIndexable(enginePath(path));
}
