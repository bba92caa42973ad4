// Small pictures of concerts: the picture of the stage that is stored in each concert, or a generic document icon. They
// are read on worker threads. Main thread only.
//
//     m_thumbnails.pictureOf(item->path()).draw(painter, frame);
//     connect(&m_thumbnails, &ConcertThumbnails::changed, this, qOverload<>(&QWidget::update));
#pragma once

#include <QDateTime>
#include <QHash>
#include <QObject>

#include "platform/model/application/Picture.h"

class ConcertThumbnails : public QObject {
    Q_OBJECT
public:
    // Returns the generic document icon until the concert's own picture has been read.
    Picture pictureOf(const QString& concertPath);
    // To be called when the concerts may have changed on the disk: a picture is read again if the date of its file has
    // changed.
    void checkForChanges();

signals:
    void changed();

private:
    struct Thumbnail {
        Picture picture;
        QDateTime date = {};  // of the file
        bool isUpToDate = false;
    };
    void readNext();

    QHash<QString, Thumbnail> m_thumbnails;
    QStringList m_toRead;
    int m_numReading = 0;
};
