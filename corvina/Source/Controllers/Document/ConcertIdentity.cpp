#include "corvina/Source/Controllers/Document/ConcertIdentity.h"

#include <sys/stat.h>

#include <QFile>
#include <cstdlib>

std::optional<ConcertIdentity> ConcertIdentity::of(const QString& path)
{
    struct stat folder {
    }, version {};
    const auto name = QFile::encodeName(path);
    if (::stat(name.constData(), &folder) != 0 || ::stat((name + "/concert.plist").constData(), &version) != 0)
        return std::nullopt;
    return ConcertIdentity {folder.st_ino, 1'000'000'000 * qint64(version.st_mtim.tv_sec) + version.st_mtim.tv_nsec};
}

bool ConcertIdentity::isSameVersionAs(const std::optional<ConcertIdentity>& other) const
{
    constexpr qint64 precision = 2'000'000'000;  // of the times on USB sticks
    return other && std::abs(writtenAt - other->writtenAt) <= precision;
}
