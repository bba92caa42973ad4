/*
 * Gathers what a concert's path tells about its place on disk, and lets earlier knowledge of its
 * folder or limits replace what was found there.
 */
#include "corvina/Source/Controllers/Document/ConcertPlace.h"

#include <sys/stat.h>

#include <QFile>
#include <QFileInfo>

#include "platform/base/HeldFolder.h"

namespace {

HeldFolder folderAround(const QString& concert) { return HeldFolder(QFileInfo(concert).path().toStdString()); }

}  // namespace

ConcertPlace ConcertPlace::of(const QString& path)
{
    const auto place = withoutLinks(path);
    // If the links lead nowhere, the path stays as given and there are no limits, which
    // keepLimits() takes as unknown.
    return {diskOf(path), ConcertIdentity::of(path), place.isEmpty() ? path : place, {},
        place.isEmpty() ? std::vector<Permissions>() : HeldFolder(place.toStdString()).limitsIfShared(),
        ChosenFolder(folderAround(place.isEmpty() ? path : place))};
}

bool ConcertPlace::keepFolder(const ChosenFolder& known)
{
    if (!known.isMoreClosedThan(folderAround(path)))
        return false;
    folder = known;
    return true;
}

void ConcertPlace::keepLimits(const std::vector<Permissions>& known)
{
    if (known.empty() || known == limits)
        return;
    limits = known;
    // The first entry is for the concert itself and the rest for the folders around it. The test
    // for an empty list above keeps begin() + 1 valid.
    folder = ChosenFolder({known.begin() + 1, known.end()});
}

std::optional<quint64> ConcertPlace::diskOf(const QString& path)
{
    struct stat folder {};
    const auto parent = QFile::encodeName(QFileInfo(path).absolutePath());
    return ::stat(parent.constData(), &folder) == 0 ? std::optional(quint64(folder.st_dev)) : std::nullopt;
}

QString ConcertPlace::withoutLinks(const QString& path)
{
    return path.isEmpty() ? QString() : QFileInfo(path).canonicalFilePath();
}
