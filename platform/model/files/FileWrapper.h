// A file or a folder in memory. Documents that are folders on the disk are built and read as trees of these.
//
//     FileWrapper package;
//     package.add("notes.txt", std::make_shared<FileWrapper>("Hello"));
//     if (const auto error = package.write(path))
//         show(error.message());
//
// From one thread at a time.
#pragma once

#include <QByteArray>
#include <QSet>
#include <QString>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <system_error>

class FileWrapper {
public:
    FileWrapper() = default;                                // an empty folder
    explicit FileWrapper(QByteArray contents) : m_isDirectory(false), m_contents(std::move(contents)) {}

    bool isDirectory() const { return m_isDirectory; }
    const QByteArray& contents() const { return m_contents; }

    // The members of a folder by their file names.
    const std::map<QString, std::shared_ptr<FileWrapper>>& members() const { return m_members; }
    // None when there is no member of that name.
    std::shared_ptr<FileWrapper> member(const QString& name) const;
    // The same for a name whose accented letters may be stored in another form, as some disks do.
    std::shared_ptr<FileWrapper> memberWithEquivalentName(const QString& name) const;
    // Answers the name that the member got: the preferred one, made fit for a file and different from all others, also
    // on disks where upper and lower case are the same.
    QString add(const QString& preferredName, std::shared_ptr<FileWrapper> member);
    // What add() makes of a name that is not taken: one that all file systems take, also those of USB sticks.
    static QString fileName(const QString& name);
    // Adds one that comes from a disk, under that very name, which no other member has.
    void insert(const QString& name, std::shared_ptr<FileWrapper> member);

    // Which members read() takes, by their paths in the folder.
    using Choice = std::function<bool(const QString& path)>;
    // Reads a file, or a folder with everything in it but symbolic links, pipes and devices; null with the error when
    // that fails. A folder may come from a stranger: what would not fit into the memory is refused before it is read.
    static std::shared_ptr<FileWrapper> read(const QString& path, std::error_code& error, const Choice& isWanted = {});

    // Stands for what lies at that path, a folder with all that is in it. It is not read, and may have any size: write()
    // puts the same there, whose links stay links, with permissions and dates.
    static std::shared_ptr<FileWrapper> onDisk(const QString& path);

    // Writes the tree beside what stands at `path` and puts it in that place when it has reached the disk. Any other
    // answer than success means that nothing has changed; `failed` is what could not be copied, if it was that. A program
    // that is killed meanwhile leaves the old tree or the new one whole; the next read or write there clears away what
    // else it left. A folder is replaced with everything in it, whoever wrote that.
    [[nodiscard]] std::error_code write(const QString& path, QString* failed = nullptr) const;

private:
    class Reading;
    class Writing;

    bool m_isDirectory = true;
    QByteArray m_contents;
    std::filesystem::path m_source;  // of what stays on the disk
    std::map<QString, std::shared_ptr<FileWrapper>> m_members;
    QSet<QString> m_takenNames;     // as disks compare them
};
