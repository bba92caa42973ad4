// Files and folders of the loop library. A folder that stays where the user keeps it stands in the library as an alias:
// a symbolic link. Nothing here throws; what fails returns false, 0 or an empty text. From any thread, once there is a
// shared search interface.
#pragma once

#include <QString>

// Makes an alias of a folder in another one and returns its path. It has the folder's name, with a number when that is
// taken.
QString DfCreateFolderAlias(const QString& target, const QString& destinationFolder);
// Where an alias leads, through any number of them; for other paths the path itself, without links. Empty when nothing
// is there.
QString DfResolveAliasPath(const QString& path);
// False for an alias that leads nowhere.
bool DfIsAliasFile(const QString& path);
// Deletes a file, or a folder with all that it holds. Of an alias only itself goes, never what it leads to.
bool removeFromLibrary(const QString& path);

// Makes a folder and all that is missing above it, each with these permissions. False when it is there already.
bool DfCreateDirectoriesRecursively(const QString& path, int mode);
// Whether one path lies within the folder, or is it. Both are taken as they stand, by their components.
bool isPathInFolder(const QString& path, const QString& folder);

// The volume that holds a path.
QString DfVolumeNameForPath(const QString& path);
QString DfVolumeRootPathForPath(const QString& path);
quint64 DfFreeBytesOnVolumeOfPath(const QString& path);

// Where the program writes loops that it makes, before they are added. What is not wanted is deleted there.
QString createdLoopsFolder();

// Whether the file is a loop that the browser can show. Reads no more than its header.
bool DfIsLoopAudioFile(const QString& path);
