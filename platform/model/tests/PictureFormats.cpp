#include "platform/model/application/PictureFormats.h"

#include <gtest/gtest.h>

#include <QBuffer>
#include <QImage>
#include <QImageReader>

namespace {

bool isTaken(QByteArray file)
{
    QBuffer buffer(&file);
    buffer.open(QIODevice::ReadOnly);
    const QImageReader reader(&buffer);
    return hasPictureFormat(reader);
}

}  // namespace

// In the bytes of the film, the marker of a scan stands by accident.
TEST(PictureFormats, takeAPhotoWithAFilmBehindIt)
{
    QImage image(4000, 3000, QImage::Format_RGB32);
    image.fill(Qt::darkBlue);
    QByteArray photo;
    QBuffer buffer(&photo);
    ASSERT_TRUE(image.save(&buffer, "JPEG"));
    const auto film = QByteArray::fromHex("0000FFDA").repeated(200);
    EXPECT_TRUE(isTaken(photo + film));
    photo.replace("\xFF\xC0", "\xFF\xC2");
    EXPECT_TRUE(isTaken(photo));
    EXPECT_FALSE(isTaken(photo + film)) << "a progressive one can go over the picture 200 times";
}

// The decoder keeps all of it until the last scan, however small the picture is to become. Half a megabyte of zeros
// would take a gigabyte.
TEST(PictureFormats, takeNoJPEGOfManyScansThatNeedsTooMuchMemory)
{
    struct Case {
        const char* what;
        int side;
        const char* frame;   // its marker
        const char* colors;  // number, and for each its name, samples across and down, and table
        const char* scan;    // number of its colours, and their names and tables
        bool isTaken;
    };
    for (const auto& file : {
             Case {"photo", 11'000, "FFC0", "03 012200 021100 031100", "03 0100 0200 0300", true},
             Case {"a scan for each colour", 11'000, "FFC0", "03 012200 021100 031100", "01 0100", false},
             Case {"progressive photo", 9'000, "FFC2", "03 012200 021100 031100", "03 0100 0200 0300", true},
             Case {"all samples", 9'000, "FFC2", "03 011100 021100 031100", "03 0100 0200 0300", false},
             Case {"four colours", 6'000, "FFC2", "04 011100 021100 031100 041100", "04 0100 0200 0300 0400", false},
             Case {"smaller", 5'000, "FFC2", "04 011100 021100 031100 041100", "04 0100 0200 0300 0400", true},
         }) {
        const auto segment = [](const char* marker, const QByteArray& data) {
            return QByteArray::fromHex(marker) + char((data.size() + 2) >> 8) + char(data.size() + 2) + data;
        };
        const auto side = QByteArray(1, char(file.side >> 8)) + char(file.side);
        const auto jpeg = QByteArray::fromHex("FFD8")
            + segment(file.frame, char(8) + side + side + QByteArray::fromHex(file.colors))
            + segment("FFDA", QByteArray::fromHex(file.scan) + QByteArray::fromHex("000000"));
        EXPECT_EQ(isTaken(jpeg), file.isTaken) << file.what;
    }
}
