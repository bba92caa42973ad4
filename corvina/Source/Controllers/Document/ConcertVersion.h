// What the program has written into a concert. Tells later whether somebody else has saved it meanwhile, also through a
// program that synchronises folders. Only contents count: a concert that was touched, copied or restored is the same
// version, and so is one into which the user has put files. Thread-safe.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>
#include <QVariantMap>
#include <filesystem>

class FileWrapper;

class ConcertVersion {
public:
    ConcertVersion() = default;  // an unknown one, which lies nowhere
    // Of a package that has been read, or is about to be written. Leave out the user's own files.
    explicit ConcertVersion(const FileWrapper& package);

    // Reads these files of the concert.
    bool isIn(const std::filesystem::path& concert) const;
    bool isKnown() const { return !m_files.isEmpty(); }

    // As it is stored.
    explicit ConcertVersion(const QVariantMap& checksums);
    QVariantMap checksums() const;

private:
    void add(const FileWrapper& folder, const QString& path);

    QHash<QString, QByteArray> m_files;  // checksums by paths in the concert; empty for folders
};
