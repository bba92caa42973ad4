#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QPainter>
#include <QPointer>
#include <QThreadPool>

#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"

namespace {

constexpr qint64 maxFileSize = 64 << 20;
constexpr QSize largestSize(1024, 1024);

QImage readPicture(const QString& path)
{
    QFile file(path);
    if (file.size() > maxFileSize || !file.open(QIODevice::ReadOnly))
        return {};
    const auto picture = decodePicture(file.readAll());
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
    const QFileInfo file(concertPath + "/workspace.layout/layoutPreview.jp2");
    const auto key = file.filePath() + file.lastModified().toString(Qt::ISODateWithMs);
    const auto known = m_pictures.constFind(key);
    if (known != m_pictures.constEnd())
        return *known;
    const auto picture = Picture::named("ConcertDocument");
    m_pictures.insert(key, picture);
    if (file.exists()) {
        QThreadPool::globalInstance()->start([path = file.filePath(), key, owner = QPointer(this)] {
            QMetaObject::invokeMethod(qApp, [image = readPicture(path), key, owner] {
                if (!owner || image.isNull())
                    return;
                owner->m_pictures.insert(key, pictureOfImage(image));
                emit owner->changed();
            });
        });
    }
    return picture;
}
