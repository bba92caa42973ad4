// Compressed members of packages.
#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

class FileWrapper;

// Throws ArchiveError if it fails, so that a save cannot lose data.
QByteArray compressed(const QByteArray& data);
// Returns nullopt if the data is damaged.
std::optional<QByteArray> decompressed(const QByteArray& data);

// The contents of the package's compressed member or, if that is missing or damaged, of its plain one. Returns nullopt
// if there is neither.
std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName);
