/*
 * Merges the same sub-path of several base folders into one column, and finds the column and row
 * of a given file. The rows are the entries of m_fileList, fetched once in the constructor.
 * Opening a row makes an item with the same configuration and a longer sub-path, so a folder that
 * exists under several base folders opens in all of them together. The search for a file descends
 * through the same child items.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"

#include <QFileInfo>

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/LinkedFolders.h"
#include "platform/model/values/WithoutAccents.h"

namespace {

QString joined(const QString& folder, const QString& subPath)
{
    return subPath.isEmpty() ? folder : folder + '/' + subPath;
}

// Adds the folders to `known`. Returns true if any of them was new.
bool addNew(const QStringList& folders, QSet<QString>& known)
{
    // With A and B known, adding B and C grows the set from 2 to 3 and gives true; adding only B,
    // or nothing, gives false.
    const auto count = known.size();
    known.unite({folders.begin(), folders.end()});
    return known.size() > count;
}

}  // namespace

WsBrowserFileSystemItem::WsBrowserFileSystemItem(WsBrowserMainController* parent, const Configuration& configuration)
    : WsBrowserItem(parent, configuration.title, configuration.tag), m_configuration(configuration)
{
    parent->folders().watch(foldersThatAnswer(configuration.basePaths));
    m_fileList = parent->folders().entriesOf(foldersAt(configuration.subPath), configuration.extensions);
}

QString WsBrowserFileSystemItem::basepath(qsizetype index) const
{
    const auto& basePaths = m_configuration.basePaths;
    return index < basePaths.size() ? placeToRead(joined(basePaths[index], m_configuration.subPath)) : QString();
}

// The folders that exist.
QStringList WsBrowserFileSystemItem::foldersAt(const QString& subPath) const
{
    QStringList places, folders;
    for (const auto& basePath : m_configuration.basePaths)
        places.append(joined(basePath, subPath));
    for (const auto& place : foldersThatAnswer(places)) {
        const auto folder = placeToRead(place);
        // Two base paths can lead to the same folder, which is kept once, at its first position.
        if (!folder.isEmpty() && !folders.contains(folder))
            folders.append(folder);
    }
    return folders;
}

QString WsBrowserFileSystemItem::subPathAt(int index) const
{
    // Only the last part of the entry's path is used, so that the result fits each base path: in
    // sub-path "Bass", an entry "/x/Bass/Deep" gives "Bass/Deep".
    const auto& path = m_fileList->at(index).path;
    const auto name = path.mid(path.lastIndexOf('/') + 1);
    return m_configuration.subPath.isEmpty() ? name : m_configuration.subPath + '/' + name;
}

WsBrowserItems WsBrowserFileSystemItem::childrenAtIndex(int index)
{
    auto below = m_configuration;
    below.subPath = subPathAt(index);
    return {std::make_shared<WsBrowserFileSystemItem>(parent(), below)};
}

QString WsBrowserFileSystemItem::displayNameAt(int index) const
{
    const auto& path = m_fileList->at(index).path;
    const auto name = path.mid(path.lastIndexOf('/') + 1);
    const auto point = name.lastIndexOf('.');
    // Only a listed extension is cut: if "abc" is listed, "Warm.Pad.abc" becomes "Warm.Pad", but
    // "Warm.Pad" stays whole. A name whose only point comes first is kept too.
    return point > 0 && m_configuration.extensions.contains(name.mid(point + 1)) ? name.first(point) : name;
}

void WsBrowserFileSystemItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    const auto& [path, isFolder, isLink] = m_fileList->at(index);
    const auto& accepts = m_configuration.accepts;
    // The filter runs last, only for readable files; without one, each readable file is enabled.
    cell.isEnabled =
        isThere(path.toStdString()) && QFileInfo(path).isReadable() && (isFolder || !accepts || accepts(path));
    cell.title = displayNameAt(index);
    cell.setSmallIconForFile(path);
}

bool WsBrowserFileSystemItem::findInItemAtIndex(const QString& text, int index)
{
    const auto plain = withoutAccents(text);
    // A match in the column's title counts for each of its rows.
    return withoutAccents(displayNameAt(index)).contains(plain, Qt::CaseInsensitive)
        || withoutAccents(title()).contains(plain, Qt::CaseInsensitive);
}

std::shared_ptr<WsBrowserItem> WsBrowserFileSystemItem::setSelectionWithTagAndReferenceAndReturnPath(
    int tag, const QVariant& reference, WsBrowserPath& path, int* index)
{
    const auto wanted = reference.toString();
    // The disk is asked first because canonicalFilePath() below has to access it.
    if (wanted.isEmpty() || tag != this->tag() || !doesDiskAnswer(wanted))
        return nullptr;
    const auto wantedFile = QFileInfo(wanted).canonicalFilePath();
    const auto at = [&](int row) {
        if (index)
            *index = row;
        return self(this);
    };

    // This column's own folders count as visited, so a link below that leads back here adds
    // nothing new and is not entered.
    addNew(foldersAt(m_configuration.subPath), path.folders);
    QList<int> folderRows;
    for (int row = 0; row < count(); ++row) {
        const auto& entry = m_fileList->at(row);
        // Folders wait until all files of this column have been compared, so a direct hit needs no
        // descent. Only links are resolved, which spares a disk access for each ordinary file.
        if (entry.isFolder)
            folderRows.append(row);
        else if (entry.path == wanted || entry.path == wantedFile
            || (entry.isLink && QFileInfo(entry.path).canonicalFilePath() == wantedFile))
            return at(row);
    }
    for (const int row : std::as_const(folderRows)) {
        const auto folders = foldersAt(subPathAt(row));
        // The reference may name a folder, in which case its own row is the result.
        if (folders.contains(wantedFile))
            return at(row);
        // The added slash keeps "/x/Bass" from matching a file in "/x/Bass 2".
        const bool isBelow = std::ranges::any_of(
            folders, [&](const QString& folder) { return wantedFile.startsWith(folder + '/'); });
        // Folders are marked as visited only if the file lies below them. If all of them were
        // visited before, the row is skipped, which ends the recursion when links form a circle.
        if (!isBelow || !addNew(folders, path.folders))
            continue;
        const auto child = childrenAtIndex(row).first();
        int childRow = 0;
        if (auto found = child->setSelectionWithTagAndReferenceAndReturnPath(tag, reference, path, &childRow)) {
            // The calls return from the deepest column upwards, so prepending puts the outer
            // columns first. For row 1 here, row 2 in its child and the file at row 4 below that,
            // `rows` ends as 2, 4 and `index` receives 1, while the item returned is the deepest
            // one.
            path.rows.prepend(childRow);
            path.items.prepend(child);
            at(row);
            return found;
        }
    }
    return nullptr;
}

bool WsBrowserFileSystemItem::isWorthSearchingAtIndex(int index, QSet<QString>& folders)
{
    addNew(foldersAt(m_configuration.subPath), folders);
    const auto& entry = m_fileList->at(index);
    // The limit and the link are tested before addNew(), so a refused row leaves its own folders
    // unmarked. A row whose folders are all in the set already is refused as well, so the caller
    // must pass the same set throughout one search.
    return folders.size() < largest::settingFolders && !(entry.isLink && leadsBack(QFileInfo(entry.path)))
        && addNew(foldersAt(subPathAt(index)), folders);
}
