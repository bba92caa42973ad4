// Decides whether a file can be opened, based on the version of the program that wrote it. Used for concerts, layouts
// and patch files.
#pragma once

enum class FileFate {
    Opens,
    MayOpen,       // written by a newer version: ask or warn the user
    IsTooNew,
    IsUnfinished,  // written by an unreleased version
};

// `currentVersion` is what this program writes, `lastVersion` what the previous release wrote. Versions between the two
// were never released.
FileFate openFileVersion(int version, int currentVersion, int lastVersion);
