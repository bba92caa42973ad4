/*
 * Keeps two entries in the user settings: the list of paths, and a map from such a path to the
 * folder in which the concert was seen. Reading the list filters it without storing the result,
 * while adding a path works on the stored list. The map follows the list: whenever a folder is
 * remembered, those of concerts no longer in the list are dropped.
 */
#include "corvina/Source/Controllers/Document/RecentConcerts.h"

#include <QFileInfo>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"

namespace {

constexpr const char* key = "RecentConcerts";
constexpr const char* foldersKey = "FoldersOfRecentConcerts";
constexpr int capacity = 10;

}  // namespace

QStringList recentConcerts()
{
    auto paths = UserSettings::standard().value(key).toStringList();
    // Found first, because asking whether a file exists could block on such a folder. Concerts
    // there stay in the list, as nobody can tell whether they are gone.
    const auto hanging = foldersThatHang(paths);
    paths.removeIf([&](const auto& path) {
        return isInTrash(path.toStdString()) || (!hanging.contains(path) && !QFileInfo::exists(path));
    });
    return paths;
}

QStringList titlesOfConcerts(const QStringList& paths)
{
    QStringList names;
    for (const auto& path : paths)
        names.append(QFileInfo(path).completeBaseName());
    // Counts in `names`, which stays as it is. In `titles`, the first of two equal names would
    // already have its folder, and the second would seem to be the only one.
    auto titles = names;
    for (qsizetype i = 0; i < paths.size(); ++i)
        if (names.count(names[i]) > 1)
            titles[i] += " (" + abbreviatePath(QFileInfo(paths[i]).path(), {}) + ')';
    return titles;
}

void addRecentConcert(const QString& path)
{
    if (path.isEmpty())
        return;
    // Takes the stored list, not recentConcerts(), so a concert that is only out of reach for now
    // is not lost.
    auto paths = UserSettings::standard().value(key).toStringList();
    WsPreferences::addRecentObjectInArrayWithCapacity(path, paths, capacity);
    UserSettings::standard().setValue(paths, key);
}

void clearRecentConcerts()
{
    UserSettings::standard().remove(key);
    UserSettings::standard().remove(foldersKey);
}

ChosenFolder folderOfRecentConcert(const QString& path)
{
    return ChosenFolder::from(UserSettings::standard().value(foldersKey).toMap().value(path).toMap());
}

void rememberFolderOfConcert(const QString& path, const ChosenFolder& folder)
{
    const auto known = UserSettings::standard().value(foldersKey).toMap();
    const auto recent = UserSettings::standard().value(key).toStringList();
    QVariantMap folders;
    for (const auto& concert : recent)
        if (known.contains(concert))
            folders[concert] = known[concert];
    // Removed first, so that a folder without limits also clears what was known before.
    folders.remove(path);
    if (!path.isEmpty() && !folder.limits().empty())
        folders[path] = folder.stored();
    if (folders != known)
        UserSettings::standard().setValue(folders, foldersKey);
}
