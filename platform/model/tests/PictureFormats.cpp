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
