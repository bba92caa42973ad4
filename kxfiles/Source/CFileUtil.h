// Operations on whole files and folders. They answer a FileStatus, wait for the disk, and keep no state: any thread but
// those that play may call them, for one reference at a time.
#pragma once

#include <cstdint>
#include <functional>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"

bool CFileUtilExists(const CFileRef& file);
bool CFileUtilFileExists(const CFileRef& file);
bool CFileUtilPathExists(const CFileRef& folder);
bool CFileUtilCompareCFileRef(const CFileRef& a, const CFileRef& b);
// The same item, or two files with the same bytes.
bool CFileUtilEquals(const CFileRef& a, const CFileRef& b);

// The bytes in the file, on request with those of its resource fork; 0 when it does not exist.
int64_t CFileUtilFileSize(const CFileRef& file, bool withResourceFork);

// Each is 0 for a missing item.
int64_t CFileUtilPhysicalFileSize(const CFileRef& file);
uint32_t CFileUtilFileCreator(const CFileRef& file);
uint16_t CFileUtilFileFlags(const CFileRef& item);
// When the contents last changed, in local time (FileDates.h).
uint32_t CFileUtilModDate(const CFileRef& item);
// Makes that date now.
int32_t CFileUtilBumpDate(const CFileRef& item);

bool CFileUtilIsNetworkDrive(int16_t volume);
bool CFileUtilIsReadOnlyVolume(int16_t volume);

// The number of items directly in the folder, or in a file's folder; sidecars do not count. All bits are set after an
// error.
int32_t CFileUtilDirItemCount(const CFileRef& folder, uint32_t* count);

// Success also when the folder is there already.
int32_t CFileUtilCreateDir(const CFileRef& folder, uint16_t permissions);

// Makes an empty file; kFileExists when something is there. Creator and type are four-character codes, 0 for none.
int32_t CFileUtilCreate(const CFileRef& file, uint32_t creator, uint32_t type, uint16_t permissions);

// Removes a file, with its resources, or an empty folder; success when nothing is there. `isInUse` is asked first: any
// answer but 0 keeps the item, and is the result. `wasDeleted` is told afterwards. Either may be null.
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

// Copies a folder with all that it holds into another. kFileNoFolder unless both are folders; else 0, or -1 and no
// copy.
int32_t CFileUtilCopyFolder(const CFileRef& destination, const CFileRef& source);

// Gives the item another name in its folder, unless that is taken (kFileExists). The reference keeps the old name.
int32_t CFileUtilRename(const CFileRef& item, const std::string& name);

// Moves an item into a folder or to a new path, also on another volume; `moved` then names it. Its waveform overview
// goes along, and keeps its name. Nothing is written over (kFileExists). When the item was copied and cannot be
// removed, both stay, and the answer is that error.
int32_t CFileUtilMove(const CFileRef& destination, const CFileRef& source, CFileRef* moved = nullptr);
// The same from path to path, without the overview.
int32_t moveItem(const std::string& from, const std::string& to);

// A locked file cannot be written by anyone.
int32_t CFileUtilLock(const CFileRef& file);
// True when the file was locked and is no more.
bool CFileUtilUnLock(const CFileRef& file);
