/*
 * Resolves, compares and lists paths. resolvedPath() and isFolder() look at a path only after
 * doesDiskAnswer() has agreed, and both listing functions leave the order to sortByName().
 */
#include "pelionloopbrowser/Packs/Paths.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <filesystem>

#include "platform/model/files/DiskWork.h"
#include "platform/model/values/NameCollator.h"

QString resolvedPath(const QString& path)
{
    if (!doesDiskAnswer(path))
        return path;
    std::error_code error;
    auto resolved = std::filesystem::weakly_canonical(QFile::encodeName(path).toStdString(), error);
    if (error)
        return path;
    // "/Loops/" ends in an empty name, and its parent is "/Loops". The root is its own parent and
    // stays "/".
    if (!resolved.has_filename())  // a "/" at the end
        resolved = resolved.parent_path();
    return QFile::decodeName(resolved.c_str());
}

bool isSamePath(const QString& one, const QString& other)
{
    if (one.isEmpty() || other.isEmpty())
        return false;
    // Equal text settles it without a look at the disk.
    return one == other || resolvedPath(one) == resolvedPath(other);
}

bool isFolder(const QString& path) { return !path.isEmpty() && doesDiskAnswer(path) && QFileInfo(path).isDir(); }

QStringList subfolders(const QString& folder)
{
    auto names = QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Unsorted);
    sortByName(names);
    return names;
}

QStringList filesIn(const QString& folder, const QString& extension)
{
    QStringList paths;
    for (const auto& name : QDir(folder).entryList({"*." + extension}, QDir::Files, QDir::Unsorted))
        paths.append(folder + '/' + name);
    sortByName(paths);
    return paths;
}

void sortByName(QStringList& paths)
{
    // Only the last part of a path counts: "/b/1.wav" comes before "/a/2.wav".
    std::ranges::sort(paths, nameCollator(), [](const QString& path) { return path.section('/', -1); });
}
