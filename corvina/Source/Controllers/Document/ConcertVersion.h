// What the program has written into a concert. Tells later whether somebody else has saved it meanwhile, also through a
// program that synchronises folders. Only contents count: a concert that was touched, copied or restored is the same
// version, and so is one into which the user has put files, or in which somebody has only played another patch.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>
#include <QVariantMap>
#include <vector>

#include "platform/base/FileState.h"
#include "platform/base/ItemsOnDisk.h"

class FileWrapper;
class HeldFolder;

class ConcertVersion {
public:
    ConcertVersion() = default;  // an unknown one, which lies nowhere
    // Of a package that has been read or written.
    explicit ConcertVersion(const FileWrapper& package);

    // Reads only files whose state on the disk has changed since it was read, written or compared. `items` are all
    // items in the concert's folder.
    bool isIn(const HeldFolder& concert, const std::vector<ItemOnDisk>& items);
    bool isKnown() const { return !m_files.isEmpty(); }
    // Whether the program has written this item of a concert in which the version is.
    bool hasWritten(const HeldFolder& concert, const ItemOnDisk& item) const;

    // As it is stored. The result is unknown for copies of older programs.
    explicit ConcertVersion(const QVariantMap& stored);
    QVariantMap stored() const;

private:
    struct File {
        QByteArray checksum;
        FileState state;         // only its size is always known
        bool isSettled = false;  // as long as it has this state, it need not be read
        bool isOfProgram = true;  // false if something else had its name when the concert was opened
    };

    void add(const FileWrapper& folder, const QString& path);
    static bool isSame(const QString& place, File& file, const HeldFolder& concert, const ItemOnDisk& found);

    QHash<QString, File> m_files;  // by their paths in the concert
};
