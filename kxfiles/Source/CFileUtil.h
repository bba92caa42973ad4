// Operations on whole files and folders. They answer a FileStatus, wait for the disk, and keep no state: any thread but
// those that play may call them, for one reference at a time.
#pragma once

#include <cstdint>
#include <functional>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"

bool CFileUtilExists(const CFileRef& file);
bool CFileUtilCompareCFileRef(const CFileRef& a, const CFileRef& b);

// The bytes in the file, on request with those of its resource fork; 0 when it does not exist.
int64_t CFileUtilFileSize(const CFileRef& file, bool withResourceFork);

// Makes an empty file; kFileExists when something is there. Creator and type are four-character codes, 0 for none.
int32_t CFileUtilCreate(const CFileRef& file, uint32_t creator, uint32_t type, uint16_t permissions);

// Removes a file or an empty folder; success when nothing is there. `isInUse` is asked first: any answer but 0 keeps the
// item, and is the result. `wasDeleted` is told afterwards. Either may be null.
int32_t CFileUtilDelete(const CFileRef& file, const std::function<int16_t(const CFileRef&)>& isInUse = nullptr,
    const std::function<void(const CFileRef&)>& wasDeleted = nullptr);

// Removes a folder that holds nothing, or with the flag nothing but empty folders; otherwise answers kFileFolderNotEmpty.
// Success for files and missing folders, which stay as they are.
int32_t CFileUtilDeleteDirIfEmpty(const CFileRef& folder, bool withEmptyFolders);

// Copies a file, with its attributes and its waveform overview, into a folder or to a new name; the destination then names
// the copy. Nothing is written over (kFileExists), and a copy that fails leaves nothing behind. `progress` hears percents,
// at least 5 apart.
int32_t CFileUtilCopyFile(
    CFileRef* destination, const CFileRef& source, const std::function<void(int percent)>& progress = nullptr);

// A locked file cannot be written by anyone.
int32_t CFileUtilLock(const CFileRef& file);
// True when the file was locked and is no more.
bool CFileUtilUnLock(const CFileRef& file);
