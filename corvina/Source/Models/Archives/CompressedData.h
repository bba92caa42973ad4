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

// Whether the compressed files of a package together expand to at most largest::expanded. Ask this before any is read:
// thousands of them could stay below the limit for a single one.
bool isWithinLimits(const FileWrapper& package);

// The contents of the package's compressed member or, if that is missing or damaged, of its plain one. Returns nullopt
// if there is neither.
std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName);
