/*
 * Lists folders and caches each result together with the modification times its folders had. A
 * later request asks the disk for these times again and reuses the entries only if all are equal
 * and old enough to be trusted; otherwise the folders are read, merged and sorted afresh. Changes
 * reach the delegate in two ways: through a few event streams made by watch(), and through a file
 * system watcher for listed folders that watchLinked() finds under none of these streams. Call
 * watch() before the folders are listed, or they are added to the watcher as well.
 */
#include "corvina/Source/Patchlist/Browser/BrowserFolders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSet>
#include <algorithm>

#include "corvina/Source/Foundation/WsFSEventController.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/HangingDisks.h"
#include "platform/model/values/NameCollator.h"

namespace {

// Both ways of reporting wait this long, the event streams as well as the delayed call in
// linkedFolderChanged().
constexpr float latency = 0.5F;
constexpr size_t watchCount = 6;
constexpr qsizetype linkedFolderCount = 64;
constexpr qsizetype listingCount = 256;

// The time of the folder's last change in nanoseconds. -1 if another change right now could get the same time: file
// systems have a resolution of some milliseconds.
qint64 changeTimeOf(const QString& folder)
{
    constexpr qint64 second = 1'000'000'000;
    constexpr qint64 step = 50'000'000;
    struct stat status = {};
    // A missing folder has the time 0, so its empty listing can be cached too and becomes outdated
    // once the folder is created.
    if (stat(QFile::encodeName(folder).constData(), &status) != 0)
        return 0;
    const auto time = status.st_mtim.tv_sec * second + status.st_mtim.tv_nsec;
    const auto now = QDateTime::currentMSecsSinceEpoch() * 1'000'000;
    // With a step of 50 ms, a folder changed 20 ms ago gives -1 and one changed 80 ms ago gives
    // its time. The upper bound also covers times slightly ahead of this clock.
    return time > now - step && time < now + step ? -1 : time;
}

bool isIn(const QString& folder, const QString& path)
{
    // The slash keeps "/a/bc" from counting as part of "/a/b".
    return path == folder || path.startsWith(folder + '/');
}

void listFolder(const QString& folder, const QStringList& extensions, QSet<QString>& folderNames,
    QList<BrowserFolders::Entry>& entries)
{
    for (const auto& item : visibleItemsIn(QFile::encodeName(folder).toStdString())) {
        const std::string bytes = item.path().filename();
        std::error_code lost;
        const bool isLink = item.is_symlink(lost);
        if (bytes.starts_with(newStripPrefix) || (isLink && !isThere(item.path())))
            continue;
        const auto name = QFile::decodeName(bytes.c_str());
        const auto path = folder + '/' + name;
        // A directory with a dot in its name may be a package, so isDirectory() has the last word
        // on it. Without a dot it is a folder at once.
        const bool isFolder = item.is_directory(lost) && (!name.contains('.') || isDirectory(path));
        if (isFolder) {
            // The set is shared by all folders of one listing, so the first folder with a name
            // wins. An unreadable one does not claim its name, which leaves room for a readable
            // one in a later folder. Files of the same name are all kept.
            if (folderNames.contains(name) || access(item.path().c_str(), R_OK | X_OK) != 0)
                continue;
            folderNames.insert(name);
        } else if (!extensions.isEmpty()) {
            // Only the part after the last dot counts, and its case matters: "Lead.v2.cst" has the
            // extension "cst".
            const auto point = name.lastIndexOf('.');
            if (point < 0 || !extensions.contains(QStringView(name).mid(point + 1)))
                continue;
        }
        entries.append({path, isFolder, isLink});
    }
}

void sortByName(QList<BrowserFolders::Entry>& entries)
{
    const auto collator = nameCollator();
    // Each sort key is made once, not anew in every comparison. The index leads back to the entry.
    std::vector<std::pair<QCollatorSortKey, qsizetype>> order;
    order.reserve(size_t(entries.size()));
    for (qsizetype i = 0; i < entries.size(); ++i) {
        auto name = entries[i].path.mid(entries[i].path.lastIndexOf('/') + 1);
        if (const auto point = name.lastIndexOf('.'); point > 0 && !entries[i].isFolder)
            name.truncate(point);  // "Organ" before "Organ Soft"
        order.emplace_back(collator.sortKey(name), i);
    }
    std::ranges::sort(order, [](const auto& a, const auto& b) {
        const int sign = a.first.compare(b.first);
        // Equal names keep the order of their folders; the sort itself would not guarantee that.
        return sign != 0 ? sign < 0 : a.second < b.second;
    });
    QList<BrowserFolders::Entry> sorted;
    sorted.reserve(entries.size());
    for (const auto& [key, index] : order)
        sorted.append(std::move(entries[index]));
    entries = std::move(sorted);
}

}  // namespace

BrowserFolders::BrowserFolders(WsFSEventDelegate& delegate) : m_delegate(delegate)
{
    QObject::connect(
        &m_linkedFolders, &QFileSystemWatcher::directoryChanged, &m_linkedFolders, [this] { linkedFolderChanged(); });
}

BrowserFolders::~BrowserFolders() = default;

BrowserFolders::Entries BrowserFolders::entriesOf(const QStringList& folders, const QStringList& extensions)
{
    // The times are taken before the folders are read. If one changes during the reading, the
    // stored time is too old and the next request reads again; taken afterwards, the time would
    // hide that change.
    QList<Folder> state;
    for (const auto& folder : folders)
        state.append({folder, changeTimeOf(folder)});
    // The null string separates folders from extensions, so that the same strings divided
    // differently between the two lists do not share a key.
    auto key = folders;
    key << QString() << extensions;
    const auto known = m_listings.constFind(key);
    // A listing stored with a time of -1 is never reused, because a settled state has no -1 that
    // could equal it.
    const bool isSettled = std::ranges::none_of(state, [](const auto& folder) { return folder.changeTime < 0; });
    if (known != m_listings.constEnd() && isSettled && known->folders == state)
        return known->entries;

    QList<Entry> entries;
    QSet<QString> folderNames;
    for (const auto& folder : folders) {
        watchLinked(folder);
        listFolder(folder, extensions, folderNames, entries);
    }
    sortByName(entries);
    if (m_listings.size() >= listingCount)
        m_listings.clear();
    // Callers share the list, so it stays valid for them when the cache is cleared or the listing
    // replaced.
    return m_listings.insert(key, {state, std::make_shared<const QList<Entry>>(std::move(entries))})->entries;
}

void BrowserFolders::watch(const QStringList& folders)
{
    const auto known = std::ranges::find(m_watches, folders, &Watch::folders);
    if (known != m_watches.end()) {
        // The vector is ordered from the oldest to the latest request: asking for A again turns A,
        // B, C into B, C, A. The first one is therefore the one to drop when all places are taken.
        std::rotate(known, known + 1, m_watches.end());
        return;
    }
    if (m_watches.size() >= watchCount)
        m_watches.erase(m_watches.begin());
    m_watches.push_back(
        {folders, WsFSEventController::eventStreamControllerWithPathsLatencyDelegate(folders, latency, &m_delegate)});
}

// The other watches do not follow links, because links may lead to the whole disk.
void BrowserFolders::watchLinked(const QString& folder)
{
    for (const auto& watch : m_watches)
        for (const auto& watched : watch.folders)
            if (isIn(QFileInfo(watched).canonicalFilePath(), folder) || isIn(watched, folder))
                return;
    // When full, the watcher starts again from nothing. Listings stay correct without it, since
    // entriesOf() compares the times anyway.
    if (m_linkedFolders.directories().size() >= linkedFolderCount)
        m_linkedFolders.removePaths(m_linkedFolders.directories());
    if (QFileInfo(folder).isDir())
        m_linkedFolders.addPath(folder);
}

void BrowserFolders::linkedFolderChanged()
{
    constexpr const char* call = "fsPathsWereUpdated";
    // Restarts the delay, so that a burst of changes ends in one notification.
    m_delayed.cancel(call);
    m_delayed.perform(call, latency, [this] { m_delegate.fsPathsWereUpdated(); });
}
