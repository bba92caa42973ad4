/*
 * Tests the highest limit first. If this program writes 300 and the last one wrote 200, 5300 is
 * too new, 1300 may open, 250 is unfinished, and 301 opens.
 */
#include "corvina/Source/Controllers/Document/FileVersion.h"

FileFate openFileVersion(int version, int currentVersion, int lastVersion)
{
    constexpr int doubtful = 1000;
    constexpr int hopeless = 5000;
    if (version >= currentVersion + hopeless)
        return FileFate::IsTooNew;
    if (version >= currentVersion + doubtful)
        return FileFate::MayOpen;
    return version > lastVersion && version < currentVersion ? FileFate::IsUnfinished : FileFate::Opens;
}
