#include "platform/model/application/PictureFormats.h"

#include <QIODevice>
#include <QImageReader>

const QByteArrayList& pictureFormats()
{
    static const QByteArrayList formats {"png", "jpg", "jpeg", "gif", "bmp", "tif", "tiff", "webp", "ico"};
    return formats;
}

namespace {

// How often the decoder of a JPEG goes over the whole picture. Counts the marker wherever it stands: in compressed data
// it never does, in others rarely, and decoders do not agree on what they skip.
qsizetype numScansIn(const QByteArray& jpeg) { return jpeg.count("\xFF\xDA"); }

}  // namespace

bool hasPictureFormat(const QImageReader& reader)
{
    constexpr double mostPixels = 1e9;  // of all scans
    if (!pictureFormats().contains(reader.format()))
        return false;
    if (reader.format() != "jpeg" && reader.format() != "jpg")
        return true;
    auto* file = reader.device();
    const auto scans = file ? numScansIn(file->peek(file->size())) : 0;  // before size() reads on
    const auto size = reader.size();
    return double(size.width()) * size.height() * double(scans) <= mostPixels;
}
