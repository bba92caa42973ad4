// What a save would replace, and whether the user has to be asked before. All functions can wait for the disk without
// end, but run on any thread: see DiskWork.
#pragma once

#include <QString>
#include <memory>
#include <vector>

#include "corvina/Source/Controllers/Document/ConcertPlace.h"
#include "corvina/Source/Controllers/Document/ConcertVersion.h"
#include "platform/base/HeldFolder.h"

class FileWrapper;

class SaveTarget {
public:
    // What a save would replace or miss without the user's knowledge. With the last two, a link leads to another
    // concert: the user's own lies where it was, or was moved.
    enum class Conflict { None, Gone, Changed, LeadsElsewhere, Displaced };

    // `concert` is at `concertPath`, as the user knows it, and is to be saved to `path`.
    SaveTarget(ConcertPlace concert, const QString& concertPath, const QString& path);

    // A save only replaces the version that was opened or last saved, and only where that was. All else is a conflict,
    // except a place that the user has just chosen.
    Conflict conflict() const { return m_conflict; }
    // The user wants to replace what is there.
    void agree()
    {
        m_conflict = Conflict::None;
        m_replacesAnother = true;
    }
    // Whether the user has been asked, and agreed that another concert is replaced.
    bool replacesAnother() const { return m_replacesAnother && !m_itemsThere.empty(); }
    // True if the disk is not mounted. Its mount point may be an empty folder: saving there would succeed, but lose the
    // user's own files in the concert.
    bool isDiskMissing() const { return m_isDiskMissing; }
    // True if there is a folder in the concert's place that is no concert.
    bool isTaken() const { return m_isTaken; }
    // True if programs load plug-ins or starters from the folder around a new place. Somebody else's concert can hold
    // some, and its archive a link that leads there.
    bool isForPrograms() const { return m_isForPrograms; }
    // True if others have put more files into the concert than a save can take along.
    bool isOverfull() const;

    // As the user knows it.
    const QString& path() const { return m_path; }
    // Whether it is the concert's own place, and not one that the user has just chosen.
    bool isInPlace() const { return m_isInPlace; }
    // Where to write: `path`, but if the concert is saved in its place, that without the links that lead there.
    const QString& place() const { return m_place; }
    // The concert's folder, from which the user's own files are copied. Not open if that is gone, or if a folder that
    // is no concert has taken its place: in a shared folder, somebody may have put the user's private files there.
    const HeldFolder& original() const { return m_original; }
    // Those that the concert had when it was opened or saved last, if its folder has gone or is another one. Nobody
    // gets access by a save: he could have moved a closed folder away, and put an open one in its place.
    std::vector<Permissions> limits() const { return m_isSameFolder ? std::vector<Permissions>() : formerLimits(); }
    const std::vector<Permissions>& formerLimits() const { return m_concert.limits; }
    // The one around the concert, as the user knows it.
    const ChosenFolder& formerFolder() const { return m_concert.folder; }
    // Whether the save replaces that very folder.
    bool replacesOriginal() const { return m_original.isOpen() && m_replaced.isSameAs(m_original); }
    // What somebody else has saved in that folder; null if it is as this program left it.
    const std::shared_ptr<FileWrapper>& others() const { return m_others; }

    // Whether `former`, which a save is about to replace, is still the very folder that was found here, with the same
    // items in it. Another one can have other files of the user, also if it is the same version.
    bool isStill(const HeldFolder& former);
    // Those of its items that the program has written, so that the save may delete them.
    ItemNumbers written() const;
    // Whether that folder is in the place now, without a look into it.
    bool isInItsPlace() const;

private:
    void findOriginal(const QString& concertPath);
    void findConflict(const QString& path);

    const QString m_path;
    const bool m_isInPlace;
    ConcertPlace m_concert;
    QString m_place;
    HeldFolder m_original;
    bool m_isSameFolder = false;  // which was opened or saved last
    std::shared_ptr<FileWrapper> m_others;
    HeldFolder m_replaced;          // at m_place
    ConcertVersion m_versionThere;  // unknown if another concert is to be replaced, which is not compared
    std::vector<ItemOnDisk> m_itemsThere;
    Conflict m_conflict = Conflict::None;
    bool m_replacesAnother;
    bool m_isDiskMissing = false;
    bool m_isTaken = false;
    bool m_isForPrograms = false;
};
