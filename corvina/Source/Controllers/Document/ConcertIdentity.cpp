#include "corvina/Source/Controllers/Document/ConcertIdentity.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <cstdlib>

#include "platform/base/Descriptor.h"

std::optional<ConcertIdentity> ConcertIdentity::of(const QString& path)
{
    struct stat folder {
    }, version {};
    // Held open, so that nobody can exchange it between the two questions.
    const Descriptor concert(::open(QFile::encodeName(path).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (::fstat(concert.get(), &folder) != 0 || ::fstatat(concert.get(), "concert.plist", &version, 0) != 0)
        return std::nullopt;
    return ConcertIdentity {folder.st_ino, 1'000'000'000 * qint64(version.st_mtim.tv_sec) + version.st_mtim.tv_nsec};
}

bool ConcertIdentity::isSameVersionAs(const std::optional<ConcertIdentity>& other) const
{
    constexpr qint64 precision = 2'000'000'000;  // of the times on USB sticks
    return other && std::abs(writtenAt - other->writtenAt) <= precision;
}
