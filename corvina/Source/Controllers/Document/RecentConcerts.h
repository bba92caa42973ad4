// The concerts that were in front last, newest first. Main thread only.
#pragma once

#include <QStringList>

#include "corvina/Source/Models/ChosenFolder.h"

// Only those that still exist and are not in the trash.
QStringList recentConcerts();
// The names of concerts for a menu. Those that share their name also have their folder.
QStringList titlesOfConcerts(const QStringList& paths);
// Moves a concert to the front; an empty path has no effect.
void addRecentConcert(const QString& path);
void clearRecentConcerts();

// The folder in which the user has last seen the concert that has that path. Unknown if nobody else could exchange it.
ChosenFolder folderOfRecentConcert(const QString& path);
void rememberFolderOfConcert(const QString& path, const ChosenFolder& folder);
