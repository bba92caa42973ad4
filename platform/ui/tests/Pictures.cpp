/*
 * Checks how a Picture gives its pixels for screens of different scale, whether it comes from a
 * name, a file, a cut or a drawing function. Sizes and rectangles are in points, and image(scale)
 * has that many times more pixels each way, so the tests compare exact pixels. Those about files
 * write them to a temporary folder first and then load them by path, including files that are too
 * large, wrongly labelled or not regular files.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <QBuffer>
#include <QFile>
#include <QPainter>
#include <QtEndian>
#include <tuple>

#include "platform/model/application/Picture.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// What a screen of that scale shows of 20 by 20 points.
template <typename Draw>
QImage onScreen(int scale, Draw draw)
{
    QImage screen(20 * scale, 20 * scale, QImage::Format_ARGB32_Premultiplied);
    // With this ratio the painter counts in points, so the same draw function serves every scale.
    screen.setDevicePixelRatio(scale);
    // A new QImage has undefined pixels, which would spoil the comparisons.
    screen.fill(Qt::transparent);
    QPainter painter(&screen);
    draw(painter);
    return screen;
}

TEST(Pictures, AreDrawnPixelByPixelOnEveryScreen)
{
    const auto plus = Picture::named("plus");
    ASSERT_EQ(plus.size(), QSize(11, 11));
    for (const int scale : {1, 2, 3}) {
        EXPECT_EQ(plus.image(scale).size(), QSize(11, 11) * scale);
        const auto screen = onScreen(scale, [&](QPainter& painter) { plus.draw(painter, QRectF(4, 3, 11, 11)); });
        // At scale 2, the point (4, 3) is the pixel (8, 6) and the 11 points are 22 pixels. Any
        // smoothing or shift would make the images differ.
        EXPECT_EQ(screen.copy(4 * scale, 3 * scale, 11 * scale, 11 * scale), plus.image(scale)) << scale;
    }
    const auto enlarged = onScreen(1, [&](QPainter& painter) {
        painter.scale(2, 2);
        plus.draw(painter, QRectF(0, 0, 8, 8), QRectF(3, 3, 8, 8));
    });
    // Here the painter enlarges, not the screen: 8 points become 16 pixels, and the source starts
    // at 3 * 2 = 6. So draw() has to choose its image by the painter's whole scale.
    EXPECT_EQ(enlarged.copy(0, 0, 16, 16), plus.image(2).copy(6, 6, 16, 16));
}

TEST(Pictures, AreCutIntoFrames)
{
    const auto gear = Picture::named("action");
    const auto corner = gear.cut(QRect(2, 3, 5, 4));
    EXPECT_EQ(corner.size(), QSize(5, 4));
    // The cut is given in points, so at scale 3 its corner (2, 3) is the pixel (6, 9) and its size
    // 5 by 4 becomes 15 by 12.
    EXPECT_EQ(corner.image(3), gear.image(3).copy(6, 9, 15, 12));
    EXPECT_FALSE(gear.cut(QRect(10, 0, 5, 4)));
}

TEST(Pictures, OfTheUserNeedNoLargerFiles)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "icon.png");
    // Asked for before the file exists, so that a failed attempt must not be remembered for this
    // path.
    EXPECT_FALSE(Picture::file(path));
    QImage icon(8, 6, QImage::Format_RGB32);
    icon.fill(Qt::red);
    ASSERT_TRUE(icon.save(path));
    const auto picture = Picture::file(path);
    EXPECT_EQ(picture.size(), QSize(8, 6));
    EXPECT_EQ(picture.image(2).size(), QSize(16, 12));
    // The last pixel of the enlarged image, which has to be filled up to its edge.
    EXPECT_EQ(picture.image(2).pixelColor(15, 11), QColor(Qt::red));
    EXPECT_EQ(Picture::file(path), picture);
}

TEST(Pictures, TakeLittleMemoryAlsoIfTheirFileIsLarger)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "icon.png");
    QImage icon(4000, 2000, QImage::Format_RGB32);
    icon.fill(Qt::red);
    ASSERT_TRUE(icon.save(path));
    ASSERT_TRUE(icon.save(QString::fromStdString(folder.path() / "icon@2x.png")));
    // The longer side is brought down to 512 points and the proportions stay. At scale 2, the
    // larger file may fill twice as many pixels each way.
    EXPECT_EQ(Picture::file(path).size(), QSize(512, 256));
    EXPECT_EQ(Picture::file(path).image(2).size(), QSize(1024, 512)) << "on a screen with twice as many pixels";
}

// Each strip of a stranger's archive can have one, and the window waits for them.
TEST(Pictures, AreNoneIfTheirFileIsHuge)
{
    const TemporaryFolder folder;
    const auto pathOf = [&](const char* name) { return QString::fromStdString(folder.path() / name); };
    // These are 20 million pixels, whereas the 8 million of the test above are still read and made
    // smaller.
    QImage huge(5000, 4000, QImage::Format_RGB32), icon(8, 6, QImage::Format_RGB32);
    huge.fill(Qt::red);
    icon.fill(Qt::blue);
    for (const char* name : {"huge.png", "huge.jpg", "icon@2x.png"})
        ASSERT_TRUE(huge.save(pathOf(name)));
    ASSERT_TRUE(icon.save(pathOf("icon.png")));
    EXPECT_FALSE(Picture::file(pathOf("huge.png")));
    EXPECT_FALSE(Picture::file(pathOf("huge.jpg")));
    // Blue shows that the small file was enlarged, as the huge one for this scale is red.
    EXPECT_EQ(Picture::file(pathOf("icon.png")).image(2).pixelColor(0, 0), QColor(Qt::blue));

    // An ICO says that its PNG has 32 by 32 pixels, whatever that has.
    for (const auto& [name, picture, isShown] : {std::tuple("small.ico", icon, true), {"huge.ico", huge, false}}) {
        QBuffer png;
        png.open(QIODevice::WriteOnly);
        ASSERT_TRUE(picture.save(&png, "PNG"));
        auto file = QByteArray::fromHex("000001000100"
                                        "2020000001002000"
                                        "00000000"
                                        "16000000");
        // The length of the PNG replaces the four zero bytes that begin at 6 + 8 = 14. The PNG
        // itself follows the 22 bytes of the header.
        qToLittleEndian(quint32(png.size()), file.data() + 14);
        QFile ico(pathOf(name));
        ASSERT_TRUE(ico.open(QIODevice::WriteOnly));
        ico.write(file + png.data());
        // QFile buffers what it writes, so it has to be closed before the picture is read.
        ico.close();
        EXPECT_EQ(bool(Picture::file(ico.fileName())), isShown) << name;
    }
}

TEST(Pictures, DoNotWaitForPipes)
{
    const TemporaryFolder folder;
    const auto picture = QString::fromStdString(folder.path() / "icon.png");
    // Opening a pipe to read normally waits until someone opens it to write. Nobody does here, so
    // a plain attempt would hang the test.
    ASSERT_EQ(mkfifo((folder.path() / "pipe.png").c_str(), 0600), 0);
    ASSERT_EQ(mkfifo((folder.path() / "icon@2x.png").c_str(), 0600), 0);
    EXPECT_FALSE(Picture::file(QString::fromStdString(folder.path() / "pipe.png")));
    QImage icon(8, 6, QImage::Format_RGB32);
    icon.fill(Qt::red);
    ASSERT_TRUE(icon.save(picture));
    // The pipe has the name of the larger file, so the size has to come from enlarging the 8 by 6
    // icon.
    EXPECT_EQ(Picture::file(picture).image(2).size(), QSize(16, 12));
}

TEST(Pictures, AreDrawnForEachKindOfScreen)
{
    const auto dot = Picture::drawn({4, 3}, [](QPainter& painter) { painter.fillRect(QRectF(1, 1, 1, 1), Qt::red); });
    EXPECT_EQ(dot.image(1).pixelColor(1, 1), QColor(Qt::red));
    EXPECT_EQ(dot.image(3).size(), QSize(12, 9));
    // The dot covers the points from 1 to 2, which are the pixels 3 to 5 at scale 3. Pixel 5 is
    // therefore its last one and pixel 6 is clear.
    EXPECT_EQ(dot.image(3).pixelColor(5, 5), QColor(Qt::red));
    EXPECT_EQ(dot.image(3).pixelColor(6, 5).alpha(), 0);
}

TEST(Pictures, OfUnknownNameAreNone)
{
    const auto none = Picture::named("no such picture");
    EXPECT_FALSE(none);
    EXPECT_TRUE(none.size().isEmpty());
    EXPECT_TRUE(none.icon().isNull());
    // Drawing no picture has to be harmless, so callers need not check first.
    onScreen(1, [&](QPainter& painter) { none.draw(painter, QRectF(0, 0, 10, 10)); });
    EXPECT_EQ(Picture::named("plus"), Picture::named("plus"));
}

}  // namespace
