#include "platform/model/application/PictureFormats.h"

#include <QImageReader>

const QByteArrayList& pictureFormats()
{
    static const QByteArrayList formats {"png", "jpg", "jpeg", "gif", "bmp", "tif", "tiff", "webp", "ico"};
    return formats;
}

bool hasPictureFormat(const QImageReader& reader) { return pictureFormats().contains(reader.format()); }
