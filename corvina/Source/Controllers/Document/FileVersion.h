// What becomes of a file by the version of the program that wrote it. Concerts, layouts and patch files share the rule.
#pragma once

enum class FileFate {
    Opens,
    MayOpen,       // written by a newer version: the user decides, or is warned
    IsTooNew,
    IsUnfinished,  // written by a version that was never released
};

// `currentVersion` is the one that this program writes. Nothing between `lastVersion`, that of the former program, and
// the current one was ever released.
FileFate openFileVersion(int version, int currentVersion, int lastVersion);
