#include "corvina/Source/Controllers/Document/ConcertVersion.h"

#include <QCryptographicHash>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "platform/model/files/FileWrapper.h"

ConcertVersion::ConcertVersion(const FileWrapper& package) { add(package, {}); }

void ConcertVersion::add(const FileWrapper& folder, const QString& path)
{
    for (const auto& [name, member] : folder.members()) {
        const auto place = concertPackage::comparable(path + name);
        m_files[place] = member->isDirectory()
            ? QByteArray()
            : QCryptographicHash::hash(member->contents(), QCryptographicHash::Blake2b_256);
        add(*member, place + '/');
    }
}

ConcertVersion::ConcertVersion(const QVariantMap& checksums)
{
    for (const auto& [path, checksum] : checksums.asKeyValueRange())
        m_files[path] = checksum.toByteArray();
}

QVariantMap ConcertVersion::checksums() const
{
    QVariantMap checksums;
    for (const auto& [path, checksum] : m_files.asKeyValueRange())
        checksums[path] = checksum;
    return checksums;
}

bool ConcertVersion::isIn(const std::filesystem::path& concert) const
{
    std::error_code error;
    const auto found = FileWrapper::read(
        concert, error, [&](const QString& path) { return m_files.contains(concertPackage::comparable(path)); });
    return found && !m_files.isEmpty() && ConcertVersion(*found).m_files == m_files;
}
