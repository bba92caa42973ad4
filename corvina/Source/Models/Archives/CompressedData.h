// Compressed members of packages.
#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

#include "platform/base/LargestSizes.h"

class FileWrapper;

// Throws ArchiveError if it fails, so that a save cannot lose data.
QByteArray compressed(const QByteArray& data);
// Returns nullopt if the data is damaged.
std::optional<QByteArray> decompressed(const QByteArray& data);

// Expands all compressed files of a package, once for all that read it. Returns false if they are larger than
// largest::expanded together: call this first, as thousands of them could stay below the limit for a single one.
bool expandMembers(FileWrapper& package);
// What a compressed file expands to. Returns nullopt if it is damaged, or longer than that.
std::optional<QByteArray> expandedContents(const FileWrapper& file, size_t longest = largest::archive);

// The contents of the package's compressed member or, if that is missing or damaged, of its plain one. Returns nullopt
// if there is neither.
std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName);
