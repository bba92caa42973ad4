// The user's own files in a concert: scripts, pictures, and what lies in the folders of its nodes, such as texts and
// videos. A save takes them along. They follow a patch whose folder gets another name or place, except those that the
// concert uses by their paths. The files of a deleted patch stay where they are. Main thread only.
#pragma once

#include <QHash>
#include <QString>
#include <QStringList>
#include <QVariantMap>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>

class FileWrapper;
class WsAbstractNode;

// The files and folders in a concert that a save takes along. Others can put millions there, which would fill the
// memory. Only tests change this.
inline size_t mostItemsInConcert = 100'000;

class UserFiles {
public:
    // For a concert without files on disk.
    UserFiles() = default;
    // For a concert that has been read from this package.
    UserFiles(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package);

    // For a backup copy of the concert: where the node of each folder on disk has its folder in the copy. Empty for
    // nodes that are deleted.
    QVariantMap foldersIn(const FileWrapper& copy, const std::shared_ptr<WsAbstractNode>& concert) const;
    // When that copy has been read: makes this the object for the concert itself.
    void moveTo(const QVariantMap& folders);
    // The same if these folders are unknown. Those with equal paths in the concert, which is this package, and in the
    // copy are taken for one.
    void moveTo(const FileWrapper& package);

    // Returns the paths that the concert uses, or nullopt if these cannot be determined.
    using Usage = std::function<std::optional<std::set<std::filesystem::path>>()>;
    // Adds the user's files in the concert at `path` to the new package of the same concert, without loading them.
    // Returns the object to use once that package is the concert's. `unreadable` receives the folders that others have
    // closed to the user or filled, or that are damaged. Throws ArchiveError if one cannot be listed for another
    // reason.
    UserFiles addTo(const std::shared_ptr<FileWrapper>& package, const std::shared_ptr<WsAbstractNode>& concert,
        const QString& path, const Usage& findUsedFiles, QStringList& unreadable) const;

private:
    class Adding;
    // The nodes that folders in a package belong to; null for a deleted one.
    using Owners = std::map<std::shared_ptr<FileWrapper>, std::shared_ptr<WsAbstractNode>>;

    static Owners ownersOfFolders(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package);
    void remember(const FileWrapper& folder, const QString& path, const Owners& owners);

    QHash<QString, std::weak_ptr<WsAbstractNode>> m_nodes;  // by the paths of their folders in the concert
};
