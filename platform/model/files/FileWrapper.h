// A file or a folder in memory. Documents that are stored as folders are built and read as trees of FileWrappers.
//
//     FileWrapper package;
//     package.add("notes.txt", std::make_shared<FileWrapper>("Hello"));
//     if (const auto error = package.write(path))
//         show(error.message());
//
// Use a tree from one thread at a time.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QSet>
#include <QString>
#include <QStringList>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <system_error>
#include <vector>

#include "platform/base/FileState.h"
#include "platform/base/ItemNumber.h"
#include "platform/base/Permissions.h"
#include "platform/base/WorkFolder.h"

class FileWrapper {
public:
    FileWrapper() = default;                                // an empty folder
    explicit FileWrapper(QByteArray contents) : m_isDirectory(false), m_contents(std::move(contents)) {}
    // A file that another thread is still making. contents() waits for it, and write() only when it comes to this file,
    // which it leaves out if there is nothing in it.
    explicit FileWrapper(std::shared_future<QByteArray> contents)
        : m_isDirectory(false), m_pendingContents(std::move(contents))
    {
    }

    bool isDirectory() const { return m_isDirectory; }
    const QByteArray& contents() const { return m_pendingContents.valid() ? m_pendingContents.get() : m_contents; }
    // What a compressed file expands to, if the reader of its package has stored that here.
    const std::optional<QByteArray>& expanded() const { return m_expanded; }
    void setExpanded(QByteArray expanded) { m_expanded = std::move(expanded); }
    // Of the file or folder on the disk, when it was read or the file was written; its number is 0 if it was not.
    const FileState& state() const { return m_state; }
    // HeldFolder::limitsIfShared() of a package, where it was read or written.
    const std::vector<Permissions>& limitsOnDisk() const { return m_limitsOnDisk; }

    // The members of a folder by their file names.
    const std::map<QString, std::shared_ptr<FileWrapper>>& members() const { return m_members; }
    // Returns null if there is no member of that name.
    std::shared_ptr<FileWrapper> member(const QString& name) const;
    // Also finds names whose accented letters use another Unicode normalisation, as some file systems do.
    std::shared_ptr<FileWrapper> memberWithEquivalentName(const QString& name) const;
    // Returns the member's actual name: the preferred one, made valid as a file name and unique, also on
    // case-insensitive file systems.
    QString add(const QString& preferredName, std::shared_ptr<FileWrapper> member);
    // Adds a file or folder of the user without loading it, so it can be of any size and have any name, also one that
    // is not UTF-8. It gets a new name only if another member has its own. write() copies it with permissions and
    // dates; symbolic links stay links.
    void addFromDisk(const std::filesystem::path& item);
    // True for such a member.
    bool isFromDisk() const { return !m_source.empty(); }
    // Makes the name valid on all file systems, including those of USB sticks.
    static QString fileName(const QString& name);
    // Adds a member that was read from disk, without changing its name, which must be unique.
    void insert(const QString& name, std::shared_ptr<FileWrapper> member);

    // Takes a member out again, if there is one of that name.
    void leaveOut(const QString& name);

    // Decides which members read() loads, by their paths relative to the folder.
    using Choice = std::function<bool(const QString& path)>;
    // Reads a file, or a folder recursively, skipping symbolic links, pipes and devices. Returns null and sets `error`
    // on failure. Safe for untrusted folders: fails if there is more than any document has.
    static std::shared_ptr<FileWrapper> read(
        const std::filesystem::path& path, std::error_code& error, const Choice& isWanted = {});
    static std::shared_ptr<FileWrapper> read(const QString& path, std::error_code& error, const Choice& isWanted = {})
    {
        return read(std::filesystem::path(path.toStdString()), error, isWanted);
    }
    // The same for what becomes part of another document: somebody else who reads that must not get to know a private
    // package to which he has made a link (platform/base/Links.h).
    static std::shared_ptr<FileWrapper> readToImport(const QString& path, std::error_code& error);

    // write() keeps the permissions of the package that it replaces. For a copy, name the original: its permissions are
    // used instead, but the owner may always write.
    void copyPermissionsOf(const std::filesystem::path& package) { m_permissionsFrom = package; }
    // In any case, nobody can read what write() creates who could not read a package with these permissions: its own,
    // and those of the folders above it. Everybody may if there are none.
    void setLimits(std::vector<Permissions> limits) { m_limits = std::move(limits); }

    // write() asks this last, when the new tree is on the disk: see replaceFolder(). It receives the folder that is
    // about to be replaced, which is not open if there is none.
    void setMayReplace(MayReplace mayReplace) { m_mayReplace = std::move(mayReplace); }
    // What write() may delete of the former package, besides the items that the new one takes along: see FormerItems.
    // Otherwise that is all that the package holds when it is called.
    void setWritten(ItemNumbers written) { m_written = std::move(written); }
    // Receives the former package, on another thread. Without this, that is deleted; a file in its place is kept beside
    // the new one.
    void setThrowAway(ThrowAway throwAway) { m_throwAway = std::move(throwAway); }

    // Items from disk that are not in the package.
    struct Untaken {
        QString failed;       // which could not be copied, if write() has failed for that reason
        QStringList leftOut;  // others have closed them to this user, or the disk cannot store such items
    };
    // Writes the tree to a temporary place beside `path`, flushes it to disk, then replaces what is at `path`,
    // including all files in an old folder. On failure nothing has changed. `progress` receives the names of large
    // files from disk, and percentages. If the program is killed meanwhile, the complete old or new tree remains; the
    // next read or write there removes leftovers. Fails at once if read() would refuse the tree, and with
    // std::errc::file_exists if a folder is there that is no such package: it could be one of the user's own, behind a
    // link that he does not know.
    using Progress = std::function<void(const QString& file, int percent)>;
    [[nodiscard]] std::error_code write(
        const QString& path, Untaken* untaken = nullptr, const Progress& progress = {}) const;

private:
    class Reading;
    class Writing;
    std::error_code checkLimits(qint64& room, int depth) const;
    bool isLike(const HeldFolder& former) const;
    QString freeName(const QString& wanted) const;
    std::filesystem::path nameOnDisk(const QString& name) const;

    bool m_isDirectory = true;
    QByteArray m_contents;
    std::shared_future<QByteArray> m_pendingContents;
    std::optional<QByteArray> m_expanded;
    mutable FileState m_state;
    mutable std::vector<Permissions> m_limitsOnDisk;
    std::map<QString, std::shared_ptr<FileWrapper>> m_members;
    QHash<QString, QString> m_equivalentNames;  // of members, by their normalised names
    QSet<QString> m_takenNames;      // normalised as case-insensitive file systems compare them
    std::filesystem::path m_source;  // on disk, of a member that was not loaded
    std::filesystem::path m_permissionsFrom;
    std::vector<Permissions> m_limits;
    MayReplace m_mayReplace;
    std::optional<ItemNumbers> m_written;
    ThrowAway m_throwAway;
};
