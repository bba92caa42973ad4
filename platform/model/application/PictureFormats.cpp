#include "platform/model/application/PictureFormats.h"

#include <QIODevice>
#include <QImageReader>
#include <QtEndian>
#include <algorithm>

const QByteArrayList& pictureFormats()
{
    static const QByteArrayList formats {"png", "jpg", "jpeg", "gif", "bmp", "tif", "tiff", "webp", "ico"};
    return formats;
}

namespace {

struct DecodingOfJPEG {
    qsizetype numScans;
    double bytesForPixel;  // that the decoder keeps until it has read all scans, however small the result becomes
};

// If its first scan has the whole picture, as in photos of cameras, the decoder ends after it, whatever follows, and
// keeps nothing. Does not understand all files, so that no decoder can see another first scan: expects the worst then.
DecodingOfJPEG decodingOf(const QByteArray& jpeg)
{
    constexpr uint8_t baseline = 0xC0, extended = 0xC1, progressive = 0xC2, tables = 0xC4, scan = 0xDA,
                      quantisation = 0xDB, restarts = 0xDD, firstOfProgram = 0xE0, lastOfProgram = 0xEF, comment = 0xFE;
    constexpr double bytesOfSample = 2;
    // Counts the marker wherever it stands, as decoders do not agree on what they skip. In compressed data it never
    // does, but in a film that a phone has put behind a photo.
    const auto allScans = [&] { return jpeg.count("\xFF\xDA"); };
    const auto byte = [&](qsizetype at) { return at < jpeg.size() ? uint8_t(jpeg[at]) : uint8_t(0); };
    int numColors = 0;
    bool isProgressive = false;
    double samplesOfPixel = 0;
    for (qsizetype at = 2; byte(at) == 0xFF; at += 2 + (byte(at + 2) << 8 | byte(at + 3))) {
        const auto marker = byte(at + 1);
        if (marker == scan && numColors > 0) {
            if (!isProgressive && byte(at + 4) == numColors)
                return {1, 0};
            return {allScans(), bytesOfSample * samplesOfPixel};
        }
        if (marker == baseline || marker == extended || marker == progressive) {
            isProgressive = marker == progressive;
            numColors = byte(at + 9);
            // Most photos have fewer samples of the colours than of the brightness.
            int samples = 0, mostAcross = 1, mostDown = 1;
            for (int color = 0; color < numColors; ++color) {
                const int across = byte(at + 11 + 3 * color) >> 4, down = byte(at + 11 + 3 * color) & 15;
                samples += across * down;
                mostAcross = std::max(mostAcross, across);
                mostDown = std::max(mostDown, down);
            }
            samplesOfPixel = double(samples) / (mostAcross * mostDown);
        } else if (marker != tables && marker != quantisation && marker != restarts && marker != comment
            && (marker < firstOfProgram || marker > lastOfProgram))
            break;
    }
    constexpr int mostColors = 4;
    return {allScans(), bytesOfSample * mostColors};
}

// Ask before size(), which reads on.
QByteArray fileOf(const QImageReader& reader)
{
    auto* device = reader.device();
    return device ? device->peek(device->size()) : QByteArray();
}

// The compressed texts and profiles in a PNG, which can also be inside an icon. Each is unpacked, to some ten
// megabytes.
qsizetype numPackedTextsIn(const QByteArray& file)
{
    return file.count("zTXt") + file.count("iTXt") + file.count("iCCP");
}

// Of the largest PNG in an ICO, which itself tells only what it likes.
double pixelsInIcon(const QByteArray& file)
{
    const QByteArrayView header("IHDR");
    double pixels = 0;
    for (auto at = file.indexOf(header); at >= 0; at = file.indexOf(header, at + 1)) {
        if (const auto* size = file.constData() + at + header.size(); at + header.size() + 8 <= file.size())
            pixels = std::max(pixels, double(qFromBigEndian<quint32>(size)) * qFromBigEndian<quint32>(size + 4));
    }
    return pixels;
}

}  // namespace

bool hasPictureFormat(const QImageReader& reader)
{
    constexpr double mostPixels = 1e9;  // of all scans
    constexpr double mostBytes = 256 << 20;  // of a decoder, besides the result
    constexpr qsizetype mostTexts = 8;
    const auto format = reader.format();
    if (!pictureFormats().contains(format))
        return false;
    const auto file = fileOf(reader);
    if (format != "jpeg" && format != "jpg")
        return numPackedTextsIn(file) <= mostTexts;
    const auto decoding = decodingOf(file);
    const auto size = reader.size();
    const auto pixels = double(size.width()) * size.height();
    return pixels * double(decoding.numScans) <= mostPixels && pixels * decoding.bytesForPixel <= mostBytes;
}

bool isIconFile(const QImageReader& reader)
{
    const auto pixelsInside = reader.format() == "ico" ? pixelsInIcon(fileOf(reader)) : 0;
    if (!hasPictureFormat(reader))
        return false;
    const auto size = reader.size();
    return !size.isEmpty() && std::max(pixelsInside, double(size.width()) * size.height()) <= mostPixelsOfIcon;
}
