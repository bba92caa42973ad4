#include "corvina/Source/Controllers/Document/ConcertIdentity.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <cstdlib>

#include "platform/base/Descriptor.h"
#include "platform/base/FileState.h"

std::optional<ConcertIdentity> ConcertIdentity::of(const QString& path)
{
    struct stat folder {
    }, version {};
    // Held open, so that nobody can exchange it between the two questions.
    const Descriptor concert(::open(QFile::encodeName(path).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (::fstat(concert.get(), &folder) != 0 || ::fstatat(concert.get(), "concert.plist", &version, 0) != 0)
        return std::nullopt;
    return ConcertIdentity {folder.st_ino, nanosecondsOf(version.st_mtim)};
}

bool ConcertIdentity::isSameVersionAs(const std::optional<ConcertIdentity>& other) const
{
    constexpr qint64 precision = 2'000'000'000;  // of the times on USB sticks
    return other && std::abs(writtenAt - other->writtenAt) <= precision;
}
