// Compressed members of packages.
#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

class FileWrapper;

// Throws ArchiveError when it fails: the save must not lose what it was given.
QByteArray compressed(const QByteArray& data);
// Nothing when the data is damaged.
std::optional<QByteArray> decompressed(const QByteArray& data);

// What the package's compressed member holds or, when that is absent or damaged, its plain one. Nothing without either.
std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName);
