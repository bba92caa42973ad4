/*
 * Checks the drawing helpers pixel by pixel, with pictures small enough to be read as text.
 * pictureOf() turns letters into a picture, a helper draws it, and drawn() turns the result back
 * into letters, with a space between rows and the top row first. The box styles are compared by
 * grey levels instead, because their shades would all become the same letter.
 */
#include <gtest/gtest.h>

#include <QPainter>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"

namespace {

// Pictures as rows of letters: r, g and b are colours, a dot is transparent.
Picture pictureOf(const QStringList& rows)
{
    // The first row sets the width, so there must be at least one row, and the others should be as
    // long.
    return Picture::drawn({int(rows[0].size()), int(rows.size())}, [rows](QPainter& painter) {
        for (int y = 0; y < rows.size(); ++y) {
            for (int x = 0; x < rows[y].size(); ++x)
                painter.fillRect(x, y, 1, 1, rows[y][x] == 'r' ? Qt::red : rows[y][x] == 'g' ? Qt::green : Qt::blue);
        }
    });
}

// A pixel less than half opaque becomes a dot. Of the others, red is tested first, then green, and
// what remains counts as blue.
std::string drawn(QSize size, const std::function<void(QPainter&)>& draw)
{
    const auto image = Picture::drawn(size, draw).image();
    std::string text;
    for (int y = 0; y < size.height(); ++y) {
        for (int x = 0; x < size.width(); ++x) {
            const auto pixel = image.pixel(x, y);
            text += qAlpha(pixel) < 128 ? '.' : qRed(pixel) > 128 ? 'r' : qGreen(pixel) > 128 ? 'g' : 'b';
        }
        text += y + 1 < size.height() ? " " : "";
    }
    return text;
}

TEST(ImageDrawing, tilesFromTheBottomLeftAndEndsForNoPicture)
{
    const auto tile = pictureOf({"rg", "bg"});
    // The tile's lower left corner lies in that of the 3 by 3 area. Upwards the rows are thus bg,
    // rg and bg again, each cut after three pixels. The fourth row and column lie outside and stay
    // empty.
    EXPECT_EQ(drawn({4, 4}, [&](QPainter& p) { tileInRect(p, tile, {0, 0, 3, 3}); }), "bgb. rgr. bgb. ....");
    // Without a picture there is no tile size to advance by, and the call must still return.
    EXPECT_EQ(drawn({2, 1}, [&](QPainter& p) { tileInRect(p, {}, {0, 0, 2, 1}); }), "..");
}

TEST(ImageDrawing, alignsAsTheUserSeesIt)
{
    const auto aligned = [](WsRectPosition position) {
        return drawn({3, 3}, [&](QPainter& p) { drawInRectAligned(p, pictureOf({"r"}), {0, 0, 3, 3}, position); });
    };
    EXPECT_EQ(aligned(WsPositionTopRight), "..r ... ...");
    EXPECT_EQ(aligned(WsPositionBottom), "... ... .r.");
    // A picture too wide is neither scaled nor cut: it begins at (2 - 4) / 2 = -1 and juts out on
    // both sides.
    EXPECT_EQ(drawingRectAligned(pictureOf({"rrrr"}), {0, 0, 2, 3}, WsPositionCenter), QRectF(-1, 1, 4, 1));
}

TEST(ImageDrawing, keepsTheEndsOfBars)
{
    EXPECT_EQ(
        drawn({7, 2},
            [](QPainter& p) {
                drawLeftMiddleRight(p, pictureOf({"r"}), pictureOf({"gb"}), pictureOf({"r", "r"}), {0, 0, 7, 2}, true);
            }),
        "rgbgbgr ......r");
    EXPECT_EQ(drawn({8, 1},
                  [](QPainter& p) {
                      // One pixel on the left and two on the right keep their size. The middle
                      // grows from two to 8 - 1 - 2 = 5.
                      drawThreeSegmentsInRect(p, pictureOf({"rggbb"}), {0, 0, 8, 1}, {1, 2});
                  }),
        "rgggggbb");
    EXPECT_EQ(drawn({10, 1},
                  [](QPainter& p) {
                      // Eight units now cover ten pixels. The ends still have one and two pixels,
                      // and the middle takes the other seven.
                      p.scale(1.25, 1);
                      drawThreeSegmentsInRect(p, pictureOf({"rggbb"}), {0, 0, 8, 1}, {1, 2});
                  }),
        "rgggggggbb");
    const auto upright = pictureOf({"b", "b", "g", "r"});
    EXPECT_EQ(drawn({1, 5},
                  [&](QPainter& p) {
                      // Upright, the first number is for the lower end: one red row at the bottom,
                      // two blue ones at the top.
                      drawThreeSegmentsInRect(p, upright, {0, 0, 1, 5}, {1, 2, Qt::Vertical});
                  }),
        "b b g g r");
    const auto copy = scaledCopyWithSize(pictureOf({"rg"}), {4, 1}, Qt::FastTransformation);
    EXPECT_EQ(drawn({5, 1}, [&](QPainter& p) { drawAtPoint(p, copy, {1, 0}); }), ".rrgg");
}

TEST(BoxStyles, haveRimAndFaceAtEveryHeight)
{
    // At a height of 7, the rows tested are the first, the middle and the last, so rim and face
    // must fit even there.
    for (const int height : {7, 10, 40}) {
        const QRect box(0, 0, 40, height);
        const auto plain = Picture::drawn(box.size(), [&](QPainter& p) { drawBoxStyleInRect(p, box); }).image();
        EXPECT_EQ(qGray(plain.pixel(20, 0)), 144) << height;
        EXPECT_EQ(qGray(plain.pixel(20, 3)), 191) << height;
        EXPECT_EQ(qGray(plain.pixel(20, height - 1)), 157) << height;
        const auto dark = Picture::drawn(box.size(), [&](QPainter& p) { drawSelectedBoxStyleInRect(p, box); }).image();
        EXPECT_EQ(qGray(dark.pixel(20, 0)), 83) << height;
        // The selected style leaves the last row transparent, where the plain one has a rim.
        EXPECT_EQ(qAlpha(dark.pixel(20, height - 1)), 0) << height;
    }
    EXPECT_EQ(drawn({10, 1}, [](QPainter& p) { drawBoxStyleInRect(p, {0, 0, 10, 1}); }), "..........");
    EXPECT_EQ(drawn({1, 4},
                  [](QPainter& p) {
                      drawGlassGradientWithStartColor(
                          p, roundedRectPath({0, 0, 1, 4}, 0), Qt::red, Qt::green, Qt::blue, Qt::red);
                  }),
        "r g b r");
}

}  // namespace
