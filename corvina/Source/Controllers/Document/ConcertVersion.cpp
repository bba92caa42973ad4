/*
 * Reduces a concert to a checksum, a size and a disk state for each file that counts, keyed by its
 * comparable() path, and later checks whether a folder still holds the same. isIn() tries the
 * cheap tests before it reads anything, and refreshes the state of each file that it finds
 * unchanged, so that the next call has less to read. Versions restored from stored data start with
 * checksums and sizes only. Layouts are hashed by their object graph instead of their bytes.
 */
#include "corvina/Source/Controllers/Document/ConcertVersion.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QStringList>
#include <ctime>
#include <filesystem>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/OpenFile.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileWrapper.h"

namespace {

// The state of windows and of the preferences, the patch that was played last, and the layout's picture: a mate who has
// only looked at the concert has saved others.
const QStringList unimportant {"base.plist", "base.plistZ", "windowProperties.plist", "windowProperties.plistZ",
    concertPackage::layoutMember + QStringLiteral("/layoutPreview.jp2")};

bool isLayout(const QString& path)
{
    return path == concertPackage::layoutMember + QStringLiteral("/setup.layout")
        || path == concertPackage::layoutMember + QStringLiteral("/setupZ.layout");
}

// Of an archive, without the values and texts that the layout's controls have shown last.
class ChecksumOfLayout {
public:
    explicit ChecksumOfLayout(const QVariantMap& archive) : m_objects(archive["$objects"].toList())
    {
        add(archive["$top"], 0);
    }
    QByteArray result() const { return m_hash.result(); }

private:
    // Walks the graph depth first from the top object. Maps are sorted by key, so equal graphs
    // feed the hash in the same order.
    void add(const QVariant& value, int depth)
    {
        if (depth > largest::nestedObjects)
            return;  // the archive cannot be opened
        if (value.metaType() == QMetaType::fromType<ArchiveUid>()) {
            const auto index = value.value<ArchiveUid>().index;
            // An object gets its number when it is first met, so the checksum does not depend on
            // where the archive stores it: references to 7, 3 and 7 count as 0, 1 and 0. Its
            // contents are added only that first time, which also ends the walk in graphs with
            // cycles.
            const bool isNew = !m_numbers.contains(index);
            addText('#'
                + QByteArray::number(
                    isNew ? m_numbers.emplace(index, m_numbers.size()).value() : m_numbers.value(index)));
            if (isNew)
                add(m_objects.value(index), depth + 1);
        } else if (value.metaType() == QMetaType::fromType<QVariantMap>()) {
            const auto members = value.toMap();
            const bool isShown = members.contains("displayString");
            for (const auto& [key, member] : members.asKeyValueRange()) {
                // Only maps with a displayString lose their "value"; in other objects it counts.
                // What is skipped here is not followed either, so it uses up no number.
                if (isShown && (key == "displayString" || key == "value"))
                    continue;
                addText(key.toUtf8());
                add(member, depth + 1);
            }
            addText("}");
        } else if (value.metaType() == QMetaType::fromType<QVariantList>()) {
            for (const auto& member : value.toList())
                add(member, depth + 1);
            addText("]");
        } else {
            addText(value.toByteArray());
        }
    }

    // The length in front keeps neighbouring texts apart: "ab", "c" gives "2 ab1 c", but "a", "bc"
    // gives "1 a2 bc".
    void addText(const QByteArray& text) { m_hash.addData(QByteArray::number(text.size()) + ' ' + text); }

    const QVariantList m_objects;
    QHash<quint32, qsizetype> m_numbers;  // in the order in which the objects are met
    QCryptographicHash m_hash {QCryptographicHash::Blake2b_256};
};

QByteArray checksumOf(const QString& path, const FileWrapper& file)
{
    const auto contents = file.contents();
    if (isLayout(path)) {
        const auto archive =
            readPropertyList(path.endsWith("Z.layout") ? expandedContents(file).value_or(contents) : contents);
        // A layout that is not such an archive, or cannot be read, is hashed by its bytes like
        // other files.
        if (archive.toMap().contains("$objects"))
            return ChecksumOfLayout(archive.toMap()).result();
    }
    return QCryptographicHash::hash(contents, QCryptographicHash::Blake2b_256);
}

// For a file that has just been compared or written: whether each later change of it will show. Some disks count whole
// seconds, in which it can change twice. The clocks of servers differ by some more.
bool isSettled(const FileState& state)
{
    // A time with a fraction of a second shows that the disk counts finer. A file changed at
    // 12:00:00 sharp is not settled at 12:00:30, as a second change could leave the same time, but
    // it is at 12:01:01.
    constexpr int64_t second = 1'000'000'000, moment = 60 * second;
    timespec now {};
    ::clock_gettime(CLOCK_REALTIME, &now);
    return state.changed % second != 0 || state.changed + moment < nanosecondsOf(now);
}

}  // namespace

ConcertVersion::ConcertVersion(const FileWrapper& package) { add(package, {}); }

void ConcertVersion::add(const FileWrapper& folder, const QString& path)
{
    for (const auto& [name, member] : folder.members()) {
        const auto place = concertPackage::comparable(path + name);
        if (member->isDirectory())
            add(*member, place + '/');
        else if (!member->isFromDisk() && !unimportant.contains(place))
            m_files.insert(place,
                {checksumOf(place, *member), member->state(), isSettled(member->state()),
                    concertPackage::hasFormatOfProgram(member->contents())});
    }
}

bool ConcertVersion::isIn(const HeldFolder& concert, const std::vector<ItemOnDisk>& items)
{
    qsizetype count = 0;
    for (const auto& item : items) {
        const auto place = concertPackage::comparable(QString::fromStdString(item.path));
        const auto file = m_files.find(place);
        if (file == m_files.end())
            continue;
        if (!isSame(place, *file, concert, item))
            return false;
        ++count;
    }
    // The count finds files that are gone: with five known files and four met, the result is
    // false. Without isKnown(), an empty version would match any folder, as 0 equals 0.
    return isKnown() && count == m_files.size();
}

bool ConcertVersion::hasWritten(const HeldFolder& concert, const ItemOnDisk& item) const
{
    const auto place = concertPackage::comparable(QString::fromStdString(item.path));
    // Unimportant files have no entry in m_files, so their first bytes have to tell whose they
    // are.
    if (!unimportant.contains(place)) {
        const auto file = m_files.find(place);
        return file != m_files.end() && file->isOfProgram;
    }
    const std::filesystem::path path = item.path;
    const auto folder = concert.folder(path.parent_path());
    struct stat status {};
    const Descriptor file(openFile(folder.path() / path.filename(), O_RDONLY, status));
    QByteArray beginning(16, 0);
    const auto size = ::read(file.get(), beginning.data(), size_t(beginning.size()));
    // A failed read gives -1 and counts as not written by the program. A file shorter than 16
    // bytes is judged by what it has.
    return size >= 0 && concertPackage::hasFormatOfProgram(beginning.first(size));
}

bool ConcertVersion::isSame(const QString& place, File& file, const HeldFolder& concert, const ItemOnDisk& found)
{
    if (found.kind != ItemOnDisk::Kind::File)
        return false;
    if (found.state == file.state && file.isSettled)
        return true;
    const auto size = found.state.size;
    // The size of a layout may change with the values that its controls show, so it has only an
    // upper limit. For other files another size already means other contents.
    if (isLayout(place) ? size > qint64(largest::archive) : size != file.state.size)
        return false;
    const std::filesystem::path path = found.path;
    const auto item = concert.folder(path.parent_path()).item(path.filename());
    struct stat present {};  // another file may be there by now
    // State and contents are both taken through the one open descriptor, so they belong to the
    // same file even if its name is given to another meanwhile.
    const bool isThere = ::fstat(item.get(), &present) == 0;
    const auto contents = isThere ? contentsOfFile(pathOf(item), size) : std::nullopt;
    if (!contents || checksumOf(place, FileWrapper(*contents)) != file.checksum)
        return false;
    // This state is from before the contents were read. If the file changes during the reading,
    // its newer state will differ from this one and the next comparison reads it again.
    file.state = FileState(present);
    file.isSettled = isSettled(file.state);
    return true;
}

ConcertVersion::ConcertVersion(const QVariantMap& stored)
{
    for (const auto& [path, value] : stored.asKeyValueRange()) {
        const auto file = value.toList();
        // An entry is a list of checksum and size. One of another form makes the whole version
        // unknown, as a partial one could match a concert that has changed.
        if (file.size() != 2) {
            m_files.clear();
            return;
        }
        File known {.checksum = file[0].toByteArray()};
        // The rest of the state is unknown and isSettled stays false, so the first isIn() compares
        // contents.
        known.state.size = file[1].toLongLong();
        if (!known.checksum.isEmpty())  // else it is a folder, from an older program
            m_files.insert(path, known);
    }
}

QVariantMap ConcertVersion::stored() const
{
    QVariantMap stored;
    for (const auto& [path, file] : m_files.asKeyValueRange()) {
        if (file.isOfProgram)  // else hasWritten() would return true for it
            stored[path] = QVariantList {file.checksum, qlonglong(file.state.size)};
    }
    return stored;
}
