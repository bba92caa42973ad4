// Small pictures of concerts: that of the stage which each concert keeps, or a drawn document. They are read on a
// worker thread. Main thread only.
//
//     m_thumbnails.pictureOf(item->path()).draw(painter, frame);
//     connect(&m_thumbnails, &ConcertThumbnails::changed, this, qOverload<>(&QWidget::update));
#pragma once

#include <QHash>
#include <QObject>

#include "platform/ui/Picture.h"

class ConcertThumbnails : public QObject {
    Q_OBJECT
public:
    // The drawn document until the concert's own picture has been read.
    Picture pictureOf(const QString& concertPath);

signals:
    void changed();

private:
    QHash<QString, Picture> m_pictures;  // by path and date of the file
};
