// Finds files that are no longer where they were. There is no index to ask: a search walks the folders, hidden ones
// excepted, and gives up after a time. Thread-safe, but not real-time safe.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "kxfiles/Source/CFileRef.h"

constexpr double kFileSearchSeconds = 10;

// The level of the volume's index of names: always -1, for none.
int32_t CFileUtilGetSpotlightStatus(const CFileRef& item);

// Stores the files of exactly that name (UTF-8) that lie below the folders in `scopes`, as far as `results` has room,
// and answers their number. Null searches the home folder, what programs have installed for the user, and then all
// volumes, but not the trash. With `allowFolders` a folder of that name uses up room, but is not stored.
int32_t CFileUtilSpotlightSearch(const std::string& name, std::span<CFileRef> results,
    const std::vector<std::string>* scopes, bool allowFolders = false, double seconds = kFileSearchSeconds);
int32_t CFileUtilSpotlightSearch(const std::string& name, std::span<CFileRef> results, const CFileRef& folder);

// The same, everywhere, for a name whose encoding nobody noted. Files that have the name as Mac Roman reads it are
// preferred: others are only stored when there are none of these.
int32_t CFileUtilSpotlightSearchForHFSFileName(
    std::string_view name, std::span<CFileRef> results, double seconds = kFileSearchSeconds);

// The item itself when it exists, else the first with the same path on a local volume, else an invalid reference.
CFileRef CFileUtilFindPathOnOtherVolumes(const CFileRef& item);
