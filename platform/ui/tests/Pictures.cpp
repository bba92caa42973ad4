#include <gtest/gtest.h>

#include <QPainter>

#include "platform/ui/Picture.h"

namespace {

// What a screen of that scale shows of 20 by 20 points.
template <typename Draw>
QImage onScreen(int scale, Draw draw)
{
    QImage screen(20 * scale, 20 * scale, QImage::Format_ARGB32_Premultiplied);
    screen.setDevicePixelRatio(scale);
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
        EXPECT_EQ(screen.copy(4 * scale, 3 * scale, 11 * scale, 11 * scale), plus.image(scale)) << scale;
    }
    const auto enlarged = onScreen(1, [&](QPainter& painter) {
        painter.scale(2, 2);
        plus.draw(painter, QRectF(0, 0, 8, 8), QRectF(3, 3, 8, 8));
    });
    EXPECT_EQ(enlarged.copy(0, 0, 16, 16), plus.image(2).copy(6, 6, 16, 16));
}

TEST(Pictures, AreCutIntoFrames)
{
    const auto gear = Picture::named("action");
    const auto corner = gear.cut(QRect(2, 3, 5, 4));
    EXPECT_EQ(corner.size(), QSize(5, 4));
    EXPECT_EQ(corner.image(3), gear.image(3).copy(6, 9, 15, 12));
    EXPECT_FALSE(gear.cut(QRect(10, 0, 5, 4)));
}

TEST(Pictures, OfUnknownNameAreNone)
{
    const auto none = Picture::named("no such picture");
    EXPECT_FALSE(none);
    EXPECT_TRUE(none.size().isEmpty());
    EXPECT_TRUE(none.icon().isNull());
    onScreen(1, [&](QPainter& painter) { none.draw(painter, QRectF(0, 0, 10, 10)); });
    EXPECT_EQ(Picture::named("plus"), Picture::named("plus"));
}

}  // namespace
