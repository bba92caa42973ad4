// Where a concert lies on the disk. All functions can wait for the disk without end, but run on any thread: see
// DiskWork.
#pragma once

#include <QString>
#include <optional>
#include <vector>

#include "corvina/Source/Controllers/Document/ConcertIdentity.h"
#include "corvina/Source/Controllers/Document/ConcertVersion.h"
#include "corvina/Source/Models/ChosenFolder.h"
#include "platform/base/Permissions.h"

// Where a concert was read from or saved to last.
struct ConcertPlace {
    std::optional<quint64> disk;              // the volume; empty if it is not known
    std::optional<ConcertIdentity> identity;  // what tells the concert from others there
    QString path;                             // without links
    ConcertVersion version;                   // what it held
    std::vector<Permissions> limits = {};     // of those who could use it: HeldFolder::limitsIfShared()
    ChosenFolder folder = {};                 // the one around it, as the user knows it

    // If somebody has put a more open folder in the place of the one that is known, the user still counts on that one.
    // Returns whether it is so.
    bool keepFolder(const ChosenFolder& known);
    // The same if somebody has exchanged the concert since these were its limits. They are not known if there are none.
    void keepLimits(const std::vector<Permissions>& known);

    // What is at `path` now. The version is left out.
    static ConcertPlace of(const QString& path);
    // The volume of the folder that contains `path`; empty if there is no such folder.
    static std::optional<quint64> diskOf(const QString& path);
    // Where links lead; empty if nothing is there.
    static QString withoutLinks(const QString& path);
};
