// Helpers for files and folders. Hidden items are skipped; unreadable folders count as empty.
#pragma once

#include <QString>
#include <QStringList>

// The path without symbolic links, as far as it exists.
QString resolvedPath(const QString& path);
// False when either is empty.
bool isSamePath(const QString& one, const QString& other);
bool isFolder(const QString& path);

// Sorted by name, as people do: "2 Pianos" comes before "10 Pianos".
QStringList subfolders(const QString& folder);                         // names
QStringList filesIn(const QString& folder, const QString& extension);  // paths
void sortByName(QStringList& paths);
