/*
 * Keeps one picture for each concert path and refreshes it without making the caller wait.
 * pictureOf() returns what is known and queues a path that is not up to date; readNext() takes
 * paths from the queue, reads on workers, and stores the results back on the object's own thread
 * before it emits changed(). A repaint in answer to that signal calls pictureOf() again and gets
 * the new picture.
 */
#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"

#include <QFileInfo>
#include <QPainter>
#include <QTimer>
#include <memory>
#include <utility>

#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileContents.h"

namespace {

constexpr qint64 maxFileSize = 64 << 20;
constexpr QSize largestSize(1024, 1024);

QImage readPicture(const QString& path)
{
    const auto picture = decodePicture(contentsOfFile(path, maxFileSize).value_or(QByteArray()), largestSize.width());
    // The longer side becomes 1024, also for smaller pictures: 512 x 256 grows to 1024 x 512.
    return picture.isNull() ? picture : picture.scaled(largestSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

Picture pictureOfImage(const QImage& image)
{
    // Half the size in pixels, so 1024 x 512 is drawn as 512 x 256 and stays sharp on a screen
    // with a scale of 2.
    const auto size = image.size() / 2;
    return Picture::drawn(size, [image, size](QPainter& painter) { painter.drawImage(QRect({}, size), image); });
}

}  // namespace

Picture ConcertThumbnails::pictureOf(const QString& concertPath)
{
    auto found = m_thumbnails.find(concertPath);
    if (found == m_thumbnails.end())
        found = m_thumbnails.insert(concertPath, {Picture::named("ConcertDocument")});
    // The flag is set when the path is queued, not when it has been read, so that repaints in
    // between do not queue it again.
    if (!std::exchange(found->isUpToDate, true))
        m_toRead.append(concertPath);
    readNext();
    return m_thumbnails[concertPath].picture;
}

void ConcertThumbnails::checkForChanges()
{
    // The old pictures stay visible. Reading starts with the next pictureOf() for a path.
    for (auto& thumbnail : m_thumbnails)
        thumbnail.isUpToDate = false;
}

// Not in Qt's thread pool: some disks do not answer, and Qt's painting waits for a thread of that pool. Such a disk
// holds up the pictures on others for a few seconds.
void ConcertThumbnails::readNext()
{
    constexpr int mostAtOnce = 4;
    while (m_numReading < mostAtOnce && !m_toRead.isEmpty()) {
        const auto concertPath = m_toRead.takeFirst();
        struct Found {
            QDateTime date;
            QImage image;
        };
        const auto found = std::make_shared<Found>();
        const auto knownDate = m_thumbnails[concertPath].date;
        const DiskWork work([=] {
            const QFileInfo file(concertPath + "/workspace.layout/layoutPreview.jp2");
            // A disk that does not answer reports the known date, which leaves the old picture in
            // place.
            found->date = doesDiskAnswer(concertPath) ? file.lastModified() : knownDate;
            if (found->date != knownDate)
                found->image = readPicture(file.filePath());
        });
        ++m_numReading;
        // Called by the timer and again when the work ends. Whichever comes first frees the slot,
        // and the shared flag keeps the other from freeing it twice.
        const auto goOn = [this, isWaiting = std::make_shared<bool>(true)] {
            if (std::exchange(*isWaiting, false))
                --m_numReading;
            readNext();
        };
        QTimer::singleShot(diskStart, this, goOn);
        work.then(this, [=, this] {
            if (found->date != knownDate) {
                // A date without a readable picture, as after the file was removed, brings back
                // the generic icon. The flag is carried over because checkForChanges() may have
                // cleared it during the reading.
                m_thumbnails[concertPath] = {
                    found->image.isNull() ? Picture::named("ConcertDocument") : pictureOfImage(found->image),
                    found->date, m_thumbnails[concertPath].isUpToDate};
                emit changed();
            }
            goOn();
        });
    }
}
