// Finds files that were moved. There is no index: a search scans all folders except hidden ones, and stops after a time
// limit. Thread-safe, but not real-time safe.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "kxfiles/Source/CFileRef.h"

constexpr double kFileSearchSeconds = 10;

// The level of the volume's index of names: always -1, for none.
int32_t CFileUtilGetSpotlightStatus(const CFileRef& item);

// Finds files with exactly this name (UTF-8) below the folders in `scopes`, writes as many as fit to `results`, and
// returns their number. If `scopes` is null, searches the home folder, the user's application data, and then all
// volumes, except the trash. With `allowFolders`, a folder of that name takes up an entry, but is not stored.
int32_t CFileUtilSpotlightSearch(const std::string& name, std::span<CFileRef> results,
    const std::vector<std::string>* scopes, bool allowFolders = false, double seconds = kFileSearchSeconds);
int32_t CFileUtilSpotlightSearch(const std::string& name, std::span<CFileRef> results, const CFileRef& folder);

// Searches everywhere for a name of unknown encoding. Prefers files whose name matches when decoded as Mac Roman;
// returns others only if there are none.
int32_t CFileUtilSpotlightSearchForHFSFileName(
    std::string_view name, std::span<CFileRef> results, double seconds = kFileSearchSeconds);

// The item itself when it exists, else the first with the same path on a local volume, else an invalid reference.
CFileRef CFileUtilFindPathOnOtherVolumes(const CFileRef& item);
