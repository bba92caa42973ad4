#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"

#include <QDateTime>
#include <QFileInfo>
#include <QLocale>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

constexpr qint64 maxDescriptionSize = 1 << 20;

// In the user's language, where the template has a folder for it.
QVariantMap descriptionOf(const QString& package)
{
    if (!doesDiskAnswer(package))
        return {};
    const auto language = QLocale().name().section('_', 0, 0);
    for (const auto& folder : {package + '/' + language + ".lproj", package}) {
        const QFileInfo file(folder + "/template.plist");
        if (file.isReadable() && file.size() <= maxDescriptionSize)
            return readPropertyListFile(file.filePath()).toMap().value("_LOCALIZABLE_").toMap();
    }
    return {};
}

// Tells an older concert from a newer one of the same name.
QString placeOf(const QString& concert)
{
    const auto folder = abbreviatePath(QFileInfo(concert).path(), {});
    const auto saved = doesDiskAnswer(concert) ? QFileInfo(concert + "/concert.plist").lastModified() : QDateTime();
    return saved.isValid() ? folder + ", " + QLocale().toString(saved, QLocale::ShortFormat) : folder;
}

}  // namespace

WsFanshowConcertItem::WsFanshowConcertItem(const QString& path, bool isTemplate)
    : m_path(path), m_isTemplate(isTemplate)
{
    const auto description = descriptionOf(path);
    // A stranger's concert can have a million accents here, and is shown at each start.
    m_title = nameInOneLine(description.value("Name").toString());
    m_description = nameInOneLine(description.value("Description").toString());
    if (m_description.isEmpty() && !isTemplate)
        m_description = placeOf(path);
}

QString WsFanshowConcertItem::imageTitle() const
{
    return m_title.isEmpty() ? QFileInfo(m_path).completeBaseName() : m_title;
}
