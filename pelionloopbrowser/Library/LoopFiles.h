// Files and folders of the loop library. Folders that are used in place are represented in the library by an alias, a
// symbolic link. No exceptions are thrown; on failure functions return false, 0 or an empty string. Thread-safe, once
// the shared search interface exists.
#pragma once

#include <QString>

class HeldFolder;

// Creates an alias of `target` in `destinationFolder` and returns its path. It has the target's name, with a number if
// that is taken.
QString DfCreateFolderAlias(const QString& target, const QString& destinationFolder);
// Resolves all aliases and links in a path. Returns an empty string if the target does not exist.
QString DfResolveAliasPath(const QString& path);
// Deletes a file, or a folder recursively. For an alias, only deletes the link, never its target.
bool removeFromLibrary(const QString& path);
// Moves a loop or folder that was replaced to the trash, as it may have recordings of the user; deletes a link. `place`
// is where it was in the library, and `folder` holds it now. Returns false if it is still there.
bool throwAwayReplaced(const HeldFolder& folder, const QString& place);

// Creates a folder and its missing parents, all with these permissions. Returns false if the folder already exists.
bool DfCreateDirectoriesRecursively(const QString& path, int mode);
// Whether the path is the folder or inside it. Compares path components without resolving links.
bool isPathInFolder(const QString& path, const QString& folder);

QString DfVolumeRootPathForPath(const QString& path);
quint64 DfFreeBytesOnVolumeOfPath(const QString& path);

// The folder for loops that the program has created, before they are added to the library. Rejected loops are deleted.
QString createdLoopsFolder();

// Whether the file is a loop that the browser can show. Reads no more than its header.
bool DfIsLoopAudioFile(const QString& path);

// ---- Offered: Corvina does not call these ----

// Returns false for an alias whose target is missing.
bool DfIsAliasFile(const QString& path);

// The volume that holds a path.
QString DfVolumeNameForPath(const QString& path);
