#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QPainter>
#include <QPointer>
#include <QThreadPool>
#include <utility>

#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "platform/model/files/FileContents.h"

namespace {

constexpr qint64 maxFileSize = 64 << 20;
constexpr QSize largestSize(1024, 1024);

QImage readPicture(const QString& path)
{
    const auto picture = decodePicture(contentsOfFile(path, maxFileSize).value_or(QByteArray()));
    return picture.isNull() ? picture : picture.scaled(largestSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

Picture pictureOfImage(const QImage& image)
{
    const auto size = image.size() / 2;
    return Picture::drawn(size, [image, size](QPainter& painter) { painter.drawImage(QRect({}, size), image); });
}

}  // namespace

Picture ConcertThumbnails::pictureOf(const QString& concertPath)
{
    auto found = m_thumbnails.find(concertPath);
    if (found == m_thumbnails.end())
        found = m_thumbnails.insert(concertPath, {Picture::named("ConcertDocument")});
    if (!std::exchange(found->isUpToDate, true))
        read(concertPath, found->date);
    return found->picture;
}

void ConcertThumbnails::checkForChanges()
{
    for (auto& thumbnail : m_thumbnails)
        thumbnail.isUpToDate = false;
}

void ConcertThumbnails::read(const QString& concertPath, const QDateTime& knownDate)
{
    QThreadPool::globalInstance()->start([concertPath, knownDate, owner = QPointer(this)] {
        const QFileInfo file(concertPath + "/workspace.layout/layoutPreview.jp2");
        const auto date = file.lastModified();
        if (date == knownDate)
            return;
        const auto image = readPicture(file.filePath());
        QMetaObject::invokeMethod(qApp, [concertPath, date, image, owner] {
            if (!owner)
                return;
            auto& thumbnail = owner->m_thumbnails[concertPath];
            thumbnail.picture = image.isNull() ? Picture::named("ConcertDocument") : pictureOfImage(image);
            thumbnail.date = date;
            emit owner->changed();
        });
    });
}
