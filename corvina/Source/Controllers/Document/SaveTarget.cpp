/*
 * Finds out, before a concert is saved, what stands at the target and whether saving there would
 * overwrite somebody else's work. The constructor does this once, in a fixed order: the original
 * folder, the place to write to, the items there, and last the conflict, which needs all of these.
 * Later, isInItsPlace() and isStill() compare the disk with that first look, and written() tells
 * which items there come from the known version.
 */
#include "corvina/Source/Controllers/Document/SaveTarget.h"

#include <sys/stat.h>

#include <QFileInfo>
#include <algorithm>
#include <filesystem>
#include <ranges>
#include <set>
#include <string>
#include <tuple>
#include <utility>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/UserFiles.h"
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "platform/base/Folders.h"
#include "platform/model/files/FileWrapper.h"

namespace {

// Asks for one item more than a concert may have, so that isOverfull() can tell a full folder from
// one with too many.
std::vector<ItemOnDisk> itemsOf(const HeldFolder& concert) { return itemsIn(concert, mostItemsInConcert + 1); }

bool isConcert(const HeldFolder& folder)
{
    return std::ranges::any_of(concertPackage::projectMembers, [&](const char* name) { return folder.has(name); });
}

// Whether programs load what is in the folder: LV2 plug-ins from the folder itself, others, and the starters in the
// desktop's menu, also from folders in theirs.
bool isSearchedByPrograms(const HeldFolder& folder)
{
    const auto home = homeFolder();
    const std::filesystem::path searched[] = {home / ".vst3", home / ".vst", home / ".clap", home / ".ladspa",
        home / ".dssi", applicationSupportFolder(Domain::User) / "applications"};
    // An LV2 folder has to be the very folder; for the others, any folder inside counts too. One
    // that cannot be opened matches nothing.
    return std::ranges::any_of(lv2::PlugInScanner::folders(), [&](const auto& plugIns) {
        return HeldFolder(plugIns).isSameAs(folder);
    }) || std::ranges::any_of(searched, [&](const auto& around) {
        const HeldFolder found(around);
        return found.isOpen() && isInFolder(folder.place().native(), found.place().native());
    });
}

}  // namespace

SaveTarget::SaveTarget(ConcertPlace concert, const QString& concertPath, const QString& path)
    : m_path(path), m_isInPlace(path == concertPath), m_concert(std::move(concert)), m_replacesAnother(!m_isInPlace)
{
    findOriginal(concertPath);
    // In place, the concert is written to the folder that was found, not to the path, which may
    // lead there through links.
    m_place = m_isInPlace && m_original.isOpen() ? QString::fromStdString(m_original.place()) : path;
    std::error_code error;
    const auto replaced = behindLinks(m_place.toStdString(), error);
    m_replaced = replaced.folder.folder(replaced.name);
    m_itemsThere = itemsOf(m_replaced);  // before the user's files are taken along
    if (m_isInPlace) {
        m_isDiskMissing = !QFileInfo::exists(path) && ConcertPlace::diskOf(path) != m_concert.disk;
        // Something stands at the path, but findOriginal() did not take it for a concert.
        m_isTaken = !m_original.isOpen() && m_replaced.isOpen();
    } else {
        m_isForPrograms = isSearchedByPrograms(replaced.folder);
    }
    findConflict(path);
}

void SaveTarget::findOriginal(const QString& concertPath)
{
    const std::filesystem::path path = concertPath.toStdString();
    std::error_code error;
    // Fails if nothing is at the path. Then m_original stays closed, which findConflict() reports
    // as Gone.
    const auto place = std::filesystem::canonical(path, error);
    if (error)
        return;
    // The very folder that the user has opened, whoever has made the links that lead there.
    HeldFolder same(place);
    struct stat found {};
    // The inode and the disk together identify the folder, whatever its name is now. An inode
    // number alone can occur on several disks.
    if (same.isOpen() && ::stat(same.path().c_str(), &found) == 0 && m_concert.identity
        && m_concert.identity->folder == found.st_ino && m_concert.disk == found.st_dev) {
        m_original = std::move(same);
        m_isSameFolder = true;
        return;
    }
    // Somebody else has saved the concert, or the user has put back an older one.
    const auto replaced = behindLinks(path, error);
    // Another folder is accepted only if it has one of the project's members. m_isSameFolder is
    // not set for it.
    if (auto other = replaced.folder.folder(replaced.name); isConcert(other))
        m_original = std::move(other);
}

void SaveTarget::findConflict(const QString& path)
{
    const auto hasConcert = [&](const HeldFolder& folder) {
        // Uses the list already made if it is the same folder, so the verdict rests on the same
        // look at the disk as the rest.
        return folder.isOpen()
            && m_concert.version.isIn(folder, folder.isSameAs(m_replaced) ? m_itemsThere : itemsOf(folder));
    };
    const bool isSame = hasConcert(m_original);
    if (m_original.isOpen() && !isSame) {
        std::error_code unread;
        m_others = concertPackage::read(QString::fromStdString(m_original.path()), unread);
    }
    const auto former = ConcertPlace::withoutLinks(m_concert.path);
    // Saving elsewhere conflicts only if the path leads back to the concert's former place, and
    // that no longer holds the version known here.
    if (!m_isInPlace) {
        const bool isFormer = !former.isEmpty() && ConcertPlace::withoutLinks(path) == former;
        m_conflict = isFormer && !hasConcert(m_replaced) ? Conflict::Changed : Conflict::None;
        return;
    }
    m_versionThere = isSame ? m_concert.version : m_others ? ConcertVersion(*m_others) : ConcertVersion();
    // The first case that fits wins. After Gone and None, the concert there is another version. It
    // is Changed if the place is the same or no former one is known. Otherwise the place differs:
    // if the former path still resolves to itself, the path used now leads elsewhere; if not, the
    // former place itself has been displaced.
    m_conflict = !m_original.isOpen()                           ? Conflict::Gone
        : isSame                                                ? Conflict::None
        : m_concert.path.isEmpty() || m_place == m_concert.path ? Conflict::Changed
        : former == m_concert.path                              ? Conflict::LeadsElsewhere
                                                                : Conflict::Displaced;
}

bool SaveTarget::isOverfull() const { return m_isInPlace && m_itemsThere.size() > mostItemsInConcert; }

bool SaveTarget::isInItsPlace() const
{
    std::error_code error;
    const auto place = behindLinks(m_place.toStdString(), error);
    const auto present = place.folder.folder(place.name);
    // If nothing was there at first, there must still be nothing.
    return present.isOpen() ? present.isSameAs(m_replaced) : !m_replaced.isOpen();
}

bool SaveTarget::isStill(const HeldFolder& former)
{
    if (!m_replaced.isOpen() || !former.isOpen())
        return m_replaced.isOpen() == former.isOpen();
    const auto numberAndPath = [](const ItemOnDisk& item) { return std::tie(item.state.number, item.path); };
    const auto items = itemsOf(former);
    // The same folder is not enough: its items must have the same numbers and paths in the same
    // order. Contents are compared through the version, if one is known.
    return former.isSameAs(m_replaced) && std::ranges::equal(items, m_itemsThere, {}, numberAndPath, numberAndPath)
        && (!m_versionThere.isKnown() || m_versionThere.isIn(former, items));
}

ItemNumbers SaveTarget::written() const
{
    ItemNumbers written;
    std::set<std::string> folders;                                 // with such items
    // Goes from the innermost items outwards, so that a folder counts as written as soon as
    // something in it does. If \"a/b/c\" was written, \"a/b\" is noted before its turn comes, and
    // then \"a\".
    for (const auto& item : m_itemsThere | std::views::reverse) {  // a folder comes before what is in it
        if (!folders.contains(item.path) && !m_versionThere.hasWritten(m_replaced, item))
            continue;
        written.insert(item.number);
        folders.insert(std::filesystem::path(item.path).parent_path());
    }
    return written;
}
