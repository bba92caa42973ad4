// Small pictures of concerts: that of the stage which each concert keeps, or a drawn document. They are read on a
// worker thread. Main thread only.
//
//     m_thumbnails.pictureOf(item->path()).draw(painter, frame);
//     connect(&m_thumbnails, &ConcertThumbnails::changed, this, qOverload<>(&QWidget::update));
#pragma once

#include <QDateTime>
#include <QHash>
#include <QObject>

#include "platform/ui/Picture.h"

class ConcertThumbnails : public QObject {
    Q_OBJECT
public:
    // The drawn document until the concert's own picture has been read.
    Picture pictureOf(const QString& concertPath);
    // The concerts may have changed on the disk: a picture is read again if its file has another date.
    void checkForChanges();

signals:
    void changed();

private:
    struct Thumbnail {
        Picture picture;
        QDateTime date = {};  // of the file
        bool isUpToDate = false;
    };
    void read(const QString& concertPath, const QDateTime& knownDate);

    QHash<QString, Thumbnail> m_thumbnails;
};
