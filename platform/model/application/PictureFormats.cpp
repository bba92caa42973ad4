#include "platform/model/application/PictureFormats.h"

#include <QIODevice>
#include <QImageReader>
#include <algorithm>

const QByteArrayList& pictureFormats()
{
    static const QByteArrayList formats {"png", "jpg", "jpeg", "gif", "bmp", "tif", "tiff", "webp", "ico"};
    return formats;
}

namespace {

// The scans of a JPEG: how often its decoder goes over the whole picture.
int numScansIn(const QByteArray& jpeg)
{
    constexpr uint8_t startOfScan = 0xDA, endOfPicture = 0xD9, firstWithoutLength = 0xD0, lastWithoutLength = 0xD8;
    const auto byte = [&](qsizetype at) { return at < jpeg.size() ? uint8_t(jpeg[at]) : 0; };
    int scans = 0;
    for (qsizetype at = 0; at >= 0 && at < jpeg.size(); at = jpeg.indexOf('\xFF', at)) {
        const auto marker = byte(at + 1);
        if (marker == endOfPicture)
            break;
        scans += marker == startOfScan;
        const bool hasLength =
            marker != 0 && marker != 0xFF && marker != 1 && (marker < firstWithoutLength || marker > lastWithoutLength);
        at += hasLength ? 2 + std::max(2, byte(at + 2) << 8 | byte(at + 3)) : marker == 0xFF ? 1 : 2;
    }
    return scans;
}

}  // namespace

bool hasPictureFormat(const QImageReader& reader)
{
    constexpr double mostPixels = 1e9;  // of all scans
    if (!pictureFormats().contains(reader.format()))
        return false;
    if (reader.format() != "jpeg" && reader.format() != "jpg")
        return true;
    auto* file = reader.device();
    const int scans = file ? numScansIn(file->peek(file->size())) : 0;  // before size() reads on
    const auto size = reader.size();
    return double(size.width()) * size.height() * scans <= mostPixels;
}
