#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"

#include <QFileInfo>
#include <QLocale>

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

}  // namespace

WsFanshowConcertItem::WsFanshowConcertItem(const QString& path, bool isTemplate)
    : m_path(path), m_isTemplate(isTemplate)
{
    const auto description = descriptionOf(path);
    m_title = description.value("Name").toString();
    m_description = description.value("Description").toString();
}

QString WsFanshowConcertItem::imageTitle() const
{
    return m_title.isEmpty() ? QFileInfo(m_path).completeBaseName() : m_title;
}
