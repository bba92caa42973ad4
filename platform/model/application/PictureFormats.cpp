#include "platform/model/application/PictureFormats.h"

#include <QIODevice>
#include <QImageReader>

const QByteArrayList& pictureFormats()
{
    static const QByteArrayList formats {"png", "jpg", "jpeg", "gif", "bmp", "tif", "tiff", "webp", "ico"};
    return formats;
}

namespace {

// Whether the first scan of a JPEG has the whole picture, as in photos of cameras. The decoder ends after it, whatever
// follows. Does not understand all files, so that no decoder can see another first scan.
bool isWholeInFirstScan(const QByteArray& jpeg)
{
    constexpr uint8_t baseline = 0xC0, extended = 0xC1, tables = 0xC4, scan = 0xDA, quantisation = 0xDB,
                      restarts = 0xDD, firstOfProgram = 0xE0, lastOfProgram = 0xEF, comment = 0xFE;
    const auto byte = [&](qsizetype at) { return at < jpeg.size() ? uint8_t(jpeg[at]) : uint8_t(0); };
    int numColors = 0;
    for (qsizetype at = 2; byte(at) == 0xFF; at += 2 + (byte(at + 2) << 8 | byte(at + 3))) {
        const auto marker = byte(at + 1);
        if (marker == scan)
            return numColors > 0 && byte(at + 4) == numColors;
        if (marker == baseline || marker == extended)
            numColors = byte(at + 9);
        else if (marker != tables && marker != quantisation && marker != restarts && marker != comment
            && (marker < firstOfProgram || marker > lastOfProgram))
            return false;
    }
    return false;
}

// How often the decoder of a JPEG goes over the whole picture. Counts the marker wherever it stands, as decoders do not
// agree on what they skip. In compressed data it never does, but in a film that a phone has put behind a photo.
qsizetype numScansIn(const QByteArray& jpeg) { return isWholeInFirstScan(jpeg) ? 1 : jpeg.count("\xFF\xDA"); }

// The compressed texts and profiles in a PNG, which can also be inside an icon. Each is unpacked, to some ten
// megabytes.
qsizetype numPackedTextsIn(const QByteArray& file)
{
    return file.count("zTXt") + file.count("iTXt") + file.count("iCCP");
}

}  // namespace

bool hasPictureFormat(const QImageReader& reader)
{
    constexpr double mostPixels = 1e9;  // of all scans
    constexpr qsizetype mostTexts = 8;
    const auto format = reader.format();
    if (!pictureFormats().contains(format))
        return false;
    auto* device = reader.device();
    const auto file = device ? device->peek(device->size()) : QByteArray();  // before size() reads on
    if (format != "jpeg" && format != "jpg")
        return numPackedTextsIn(file) <= mostTexts;
    const auto scans = numScansIn(file);
    const auto size = reader.size();
    return double(size.width()) * size.height() * double(scans) <= mostPixels;
}
