// Operations on files and folders. They return a FileStatus. Thread-safe for different references, but not real-time
// safe.
#pragma once

#include <cstdint>
#include <functional>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"

// True for the same item, and for two files with equal content.
bool CFileUtilEquals(const CFileRef& a, const CFileRef& b);

// Deletes a file with its resources, or an empty folder; succeeds if it does not exist. First calls `isInUse`: a result
// other than 0 prevents deletion and is returned. Calls `wasDeleted` afterwards. Both may be null.
int32_t CFileUtilDelete(const CFileRef& file, const std::function<int16_t(const CFileRef&)>& isInUse = nullptr,
    const std::function<void(const CFileRef&)>& wasDeleted = nullptr);

// Deletes an empty folder or, with `withEmptyFolders`, one that contains only empty folders; otherwise returns
// kFileFolderNotEmpty. Does nothing, successfully, for files and missing folders.
int32_t CFileUtilDeleteDirIfEmpty(const CFileRef& folder, bool withEmptyFolders);

// Moves an item by path, without its overview.
int32_t moveItem(const std::string& from, const std::string& to);

// ---- Offered: Corvina does not call these ----

// Creates an empty file; returns kFileExists if the path is taken. Creator and type are four-character codes; 0: none.
int32_t CFileUtilCreate(const CFileRef& file, uint32_t creator, uint32_t type, uint16_t permissions);

bool CFileUtilExists(const CFileRef& file);
bool CFileUtilFileExists(const CFileRef& file);
bool CFileUtilPathExists(const CFileRef& folder);
bool CFileUtilCompareCFileRef(const CFileRef& a, const CFileRef& b);

// The file's size in bytes, optionally including its resource fork; 0 if it does not exist.
int64_t CFileUtilFileSize(const CFileRef& file, bool withResourceFork);

// These return 0 for a missing item.
int64_t CFileUtilPhysicalFileSize(const CFileRef& file);
uint32_t CFileUtilFileCreator(const CFileRef& file);
uint16_t CFileUtilFileFlags(const CFileRef& item);
// The modification date in local time (FileDates.h).
uint32_t CFileUtilModDate(const CFileRef& item);
// Sets the modification date to the current time.
int32_t CFileUtilBumpDate(const CFileRef& item);

bool CFileUtilIsNetworkDrive(int16_t volume);
bool CFileUtilIsReadOnlyVolume(int16_t volume);

// Counts the items directly in the folder (or in a file's folder), without sidecar files. On errors `count` is
// 0xFFFFFFFF.
int32_t CFileUtilDirItemCount(const CFileRef& folder, uint32_t* count);

// Also succeeds if the folder already exists.
int32_t CFileUtilCreateDir(const CFileRef& folder, uint16_t permissions);

// Copies a file with its attributes and waveform overview into a folder or to a new name; `destination` is then set to
// the copy. Never overwrites (kFileExists), and leaves nothing behind on failure. `progress` receives percentages in
// steps of at least 5.
int32_t CFileUtilCopyFile(
    CFileRef* destination, const CFileRef& source, const std::function<void(int percent)>& progress = nullptr);

// Copies a folder recursively into another. The user may change the copy, even if the original is read-only. Returns
// kFileNoFolder unless both are folders; -1 on failure, without leaving a partial copy.
int32_t CFileUtilCopyFolder(const CFileRef& destination, const CFileRef& source);

// Renames the item within its folder, unless the name is taken (kFileExists). The reference keeps the old name.
int32_t CFileUtilRename(const CFileRef& item, const std::string& name);

// Moves an item into a folder or to a new path, even on another volume; `moved` receives the new location. Its waveform
// overview is moved, too, and keeps its name. Never overwrites (kFileExists). If the item was copied to another volume
// and the original cannot be deleted, both remain and that error is returned.
int32_t CFileUtilMove(const CFileRef& destination, const CFileRef& source, CFileRef* moved = nullptr);

// A locked file cannot be written by anyone.
int32_t CFileUtilLock(const CFileRef& file);
// Returns true if the file was locked and is now unlocked.
bool CFileUtilUnLock(const CFileRef& file);
