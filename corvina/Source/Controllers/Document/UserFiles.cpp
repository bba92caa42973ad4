/*
 * Remembers which node each folder of a saved concert belongs to, so that a save can carry the
 * user's items to where that node has its folder now. ownersOfFolders walks the nodes and the
 * package side by side, and remember turns the result into a table from comparable paths to nodes.
 * In addTo, Adding lists the concert on disk with the help of that table, and then puts the items
 * into the new package. The object itself stays as it is: addTo returns another one, so a save
 * that fails leaves the old table valid.
 */
#include "corvina/Source/Controllers/Document/UserFiles.h"

#include <QCoreApplication>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace fs = std::filesystem;

// ---- Owners of folders ----

UserFiles::UserFiles(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package)
{
    remember(package, {}, ownersOfFolders(concert, package));
}

// Pairs nodes and folders by order: the child at index i gets the folder that has the i-th name in
// its parent's list. Folders for which there is no node are entered with null, and so are those
// below them, so that they still count as folders of nodes.
UserFiles::Owners UserFiles::ownersOfFolders(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package)
{
    Owners owners;
    const std::function<void(const std::shared_ptr<WsAbstractNode>&, const std::shared_ptr<FileWrapper>&)> add =
        [&](const auto& node, const auto& folder) {
            if (!folder)
                return;
            owners[folder] = node;
            const auto* parent = dynamic_cast<const WsAbstractFolder*>(node.get());
            const auto names = concertPackage::foldersOfChildren(*folder);
            for (qsizetype i = 0; i < names.size(); ++i)
                add(parent ? parent->childAtIndex(i) : nullptr, folder->memberWithEquivalentName(names[i]));
        };
    add(concert, package.member(concertPackage::nodesMember));
    return owners;
}

// `path` is that of the folder in the concert, with a slash at the end, or empty.
void UserFiles::remember(const FileWrapper& folder, const QString& path, const Owners& owners)
{
    // Only goes down into members that have an entry among the owners, even a null one. A folder
    // without an entry is the user's own, and ends the walk there.
    for (const auto& [name, member] : folder.members()) {
        if (const auto owner = owners.find(member); owner != owners.end()) {
            m_nodes.insert(concertPackage::comparable(path + name), owner->second);
            remember(*member, path + name + '/', owners);
        }
    }
}

// Joins two tables by their nodes. If a node has the folder "A" on disk and "B" in the copy, the
// result maps "A" to "B".
QVariantMap UserFiles::foldersIn(const FileWrapper& copy, const std::shared_ptr<WsAbstractNode>& concert) const
{
    const UserFiles inCopy(concert, copy);
    QHash<std::shared_ptr<WsAbstractNode>, QString> places;
    for (const auto& [path, node] : inCopy.m_nodes.asKeyValueRange())
        places.insert(node.lock(), path);
    QVariantMap folders;
    for (const auto& [path, node] : m_nodes.asKeyValueRange())
        folders.insert(path, places.value(node.lock()));
    return folders;
}

// The reverse of foldersIn. This object was made from the copy, so its keys are paths in there:
// with "A" mapped to "B", the node found at "B" is stored under "A". An empty or unknown place
// gives a null node, but the path is kept, so that the folder is still treated as that of a
// deleted node.
void UserFiles::moveTo(const QVariantMap& folders)
{
    const auto nodes = std::exchange(m_nodes, {});
    for (const auto& [path, place] : folders.asKeyValueRange())
        m_nodes.insert(path, nodes.value(place.toString()));
}

void UserFiles::moveTo(const FileWrapper& package)
{
    QVariantMap folders;
    // Only the paths matter here, so the table is built without nodes. Paths that exist only in
    // the copy are dropped.
    const auto paths = UserFiles(nullptr, package).m_nodes.keys();
    for (const auto& path : paths)
        folders.insert(path, path);
    moveTo(folders);
}

// ---- Saving ----

class UserFiles::Adding {
public:
    Adding(const UserFiles& files, std::shared_ptr<FileWrapper> package, Owners& owners, const QString& concertPath,
        const Usage& findUsedFiles, QStringList& unreadable)
        : m_files(files),
          m_package(std::move(package)),
          m_owners(owners),
          m_concertPath(concertPath.toStdString()),
          m_findUsedFiles(findUsedFiles),
          m_unreadable(unreadable)
    {
        // The owners turned round, to find a folder by its node. Several folders can have a null
        // owner and would share one entry, which is why newFolderOf does not look at it.
        for (const auto& [folder, node] : owners)
            m_newFolders[node] = folder;
    }

    // Lists everything before the first item is added. collect compares places on disk with the
    // folders of the new package, and folderAt creates folders in it, which would distort that
    // comparison.
    void run()
    {
        collect({}, nullptr, m_package);
        // First those that stay, as the others may get new names.
        for (const bool stay : {true, false}) {
            for (const auto& item : m_items) {
                // Items without a new folder always stay, so the pointer is only followed where it
                // is set.
                if (item.stays == stay)
                    add(item.path, stay ? *folderAt(item.folder, item.node) : *item.newFolder);
            }
        }
    }

private:
    struct Item {
        fs::path path;
        QString folder;  // in the concert on disk, with a slash at the end, or empty
        std::shared_ptr<WsAbstractNode> node;
        std::shared_ptr<FileWrapper> newFolder;
        bool stays = false;
    };

    // `folder` is that of the node, which now has `newFolder`, or null if it is deleted.
    void collect(const QString& folder, const std::shared_ptr<WsAbstractNode>& node,
        const std::shared_ptr<FileWrapper>& newFolder)
    {
        std::error_code error;
        const auto place = m_concertPath / folder.toStdString();
        // Compares the folders themselves, not their names. If two patches have swapped names,
        // there is a folder at the old path, but it is the other patch's, so this one moves.
        const bool moves = newFolder != memberAt(folder);
        std::optional<QSet<QString>> strips;  // only read if the new folder lacks one
        // A file named like a strip is only the user's if the new folder lacks it and the node on
        // disk does not list it either. If the node lists it, it is a strip that the concert no
        // longer has, and copying it would bring it back as a leftover.
        const auto isStripOfUser = [&](const fs::path& file) {
            const auto name = QString::fromStdString(file);
            if (!concertPackage::isNamedLikeStrip(name) || (newFolder && newFolder->memberWithEquivalentName(name)))
                return false;
            if (!strips)
                strips = concertPackage::stripsOfNode(QString::fromStdString(place));
            return !strips->contains(concertPackage::comparable(name));
        };
        for (fs::directory_iterator item(place, error); !error && item != end(item); item.increment(error)) {
            std::error_code ignored;
            const bool isFolder = fs::is_directory(item->symlink_status(ignored));  // not a link to one
            const auto path = folder + QString::fromStdString(item->path().filename());
            const auto owner = m_files.m_nodes.constFind(concertPackage::comparable(path));
            // A deleted node has no new folder, so null is passed on, and what is in its folder
            // stays.
            if (isFolder && owner != m_files.m_nodes.constEnd())
                collect(path + '/', owner->lock(), newFolderOf(owner->lock()));
            else if (isFolder && path == concertPackage::layoutMember)
                collect(path + '/', nullptr, memberAt(path + '/'));
            else if (isFolder || !concertPackage::isWrittenByProgram(path) || isStripOfUser(item->path().filename())) {
                // The limit holds for the whole concert, as all folders share m_items. A folder
                // further up that still has an item to add is then reported too.
                if (m_items.size() == mostItemsInConcert)
                    return endListing(place, std::make_error_code(std::errc::file_too_large));
                // The usage is only looked up for items that would move, as finding it can be left
                // out otherwise.
                m_items.push_back({*item, folder, node, newFolder, !newFolder || (moves && isUsed(*item))});
            }
        }
        endListing(place, error);
    }

    // Leaves out a folder that has gone, or that others have closed to the user or filled, or that is damaged.
    void endListing(const fs::path& folder, std::error_code error)
    {
        if (!error || error == std::errc::no_such_file_or_directory)
            return;
        std::error_code unknown;
        const auto known = QString::fromStdString(fs::canonical(folder, unknown));  // it may be in a HeldFolder
        const auto reason = QString::fromStdString(error.message());
        if (unknown)  // its disk was removed
            throw ArchiveError(reason);
        // These errors concern a single folder, so the save goes on without the rest of it. Any
        // other one ends the save, as files could be lost unnoticed.
        if (error != std::errc::permission_denied && error != std::errc::io_error && error != std::errc::file_too_large)
            throw ArchiveError(
                QCoreApplication::translate("WsDocument", "\"%1\" cannot be read: %2").arg(known, reason));
        m_unreadable.append(known);
    }

    std::shared_ptr<FileWrapper> newFolderOf(const std::shared_ptr<WsAbstractNode>& node) const
    {
        const auto folder = m_newFolders.find(node);
        return node && folder != m_newFolders.end() ? folder->second : nullptr;
    }

    // If the usage is unknown, the item might be used.
    bool isUsed(const fs::path& item)
    {
        // Asks once, also if the answer is nullopt, which m_usedFiles alone could not tell from
        // not having asked.
        if (!m_knowsUsage)
            m_usedFiles = m_findUsedFiles();
        m_knowsUsage = true;
        std::error_code error;
        const auto place = fs::canonical(item, error);
        if (!m_usedFiles)
            return true;
        const auto file = m_usedFiles->lower_bound(place);  // in order, a folder comes just before what is in it
        // Compares whole names. With "/c/A/media/x.mov" in use, the folder "/c/A/media" counts as
        // used, but "/c/A/med" does not, although its text is a prefix.
        return file != m_usedFiles->end() && std::ranges::mismatch(place, *file).in1 == place.end();
    }

    // The folder of the new package at that path; null if there is none.
    std::shared_ptr<FileWrapper> memberAt(const QString& path) const
    {
        auto folder = m_package;
        for (const auto& name : path.split('/', Qt::SkipEmptyParts))
            folder = folder ? folder->member(name) : nullptr;
        return folder;
    }

    // The same, but creates what is missing. New folders belong to the node, as the user may undo its deletion.
    std::shared_ptr<FileWrapper> folderAt(const QString& path, const std::shared_ptr<WsAbstractNode>& node)
    {
        auto folder = m_package;
        for (const auto& name : path.split('/', Qt::SkipEmptyParts)) {
            auto member = folder->member(name);
            if (!member)
                folder->insert(name, member = std::make_shared<FileWrapper>());
            // Folders on the way get an entry too, with a null owner if they are new. Without it,
            // remember would stop there and not reach the folder below.
            m_owners.try_emplace(folder = member);
        }
        // An owner that is already known stays. If another patch now has its folder at the path of
        // a deleted one, the files are put there, but the folder remains the other patch's.
        if (auto& owner = m_owners[folder]; !owner)
            owner = node;
        return folder;
    }

    // Adds an item of the user. Folders are merged with existing folders of the same name.
    void add(const fs::path& item, FileWrapper& to)
    {
        std::error_code error;
        const auto same = to.member(QString::fromStdString(item.filename()));
        // Only a real folder that meets a folder of the same name is merged, item by item. A link
        // to a folder is added as it is, and not followed.
        if (!same || !same->isDirectory() || !fs::is_directory(fs::symlink_status(item, error)))
            return to.addFromDisk(item);
        for (fs::directory_iterator inner(item, error); !error && inner != end(inner); inner.increment(error))
            add(*inner, *same);
        endListing(item, error);
    }

    const UserFiles& m_files;
    const std::shared_ptr<FileWrapper> m_package;
    Owners& m_owners;
    const fs::path m_concertPath;
    const Usage& m_findUsedFiles;
    QStringList& m_unreadable;
    std::map<std::shared_ptr<WsAbstractNode>, std::shared_ptr<FileWrapper>> m_newFolders;
    std::vector<Item> m_items;
    bool m_knowsUsage = false;
    std::optional<std::set<fs::path>> m_usedFiles;
};

UserFiles UserFiles::addTo(const std::shared_ptr<FileWrapper>& package, const std::shared_ptr<WsAbstractNode>& concert,
    const QString& path, const Usage& findUsedFiles, QStringList& unreadable) const
{
    auto owners = ownersOfFolders(concert, *package);
    // A concert without a place on disk has no files to take along, and only gets its table.
    if (!path.isEmpty())
        Adding(*this, package, owners, path, findUsedFiles, unreadable).run();
    UserFiles next;
    // The owners now include the folders that Adding has created for deleted nodes, so the next
    // save recognizes these as well.
    next.remember(*package, {}, owners);
    return next;
}
