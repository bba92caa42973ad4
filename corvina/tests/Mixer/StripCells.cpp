// What the meters and the curve of a channel strip draw.
#include <gtest/gtest.h>

#include <QImage>

#include "corvina/Source/Mixer/Views/Strip/WsClipIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsEQThumbnailCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsLevelIndicatorCell.h"
#include "platform/ui/CellView.h"

namespace {

// Draws single cells of a channel strip into an image and judges them by their pixels, or asks
// them for the text and the changes they report. The fixture gives the cell and the view around it
// the same size, so the coordinates of the image are those of the cell. A cell has to be added to
// the view before it can be in the picture.
class StripCells : public testing::Test {
protected:
    QImage pictureOf(Cell& cell, const QSize& size)
    {
        cell.setFrame({{0, 0}, size});
        view.resize(size);
        QImage image(size, QImage::Format_RGB32);
        view.render(&image);
        return image;
    }

    CellView view;
};

TEST_F(StripCells, aMeterIsLitInStepsOfTwoPixels)
{
    const auto meter = view.add(std::make_shared<WsLevelIndicatorCell>());
    const auto size = meter->size();
    const double way = size.height() - 3;
    // Taken before any level is set. What is lit at silence is in this picture too, and so never
    // counts as a difference.
    const auto dark = pictureOf(*meter, size);
    // The rows from the bottom up that look different; a single one is lit at silence.
    const auto litRows = [&](float level, float peak) {
        meter->setLevelAndPeak(0, level, peak);
        const auto lit = pictureOf(*meter, size);
        QList<int> rows;
        for (int y = 0; y < size.height(); ++y)
            if (lit.pixel(size.width() / 2, size.height() - 1 - y) != dark.pixel(size.width() / 2, size.height() - 1 - y))
                rows.append(y);
        return rows;
    };
    const auto top = [&](float level) { return litRows(level, 0).value(litRows(level, 0).size() - 1); };
    EXPECT_EQ(top(0.01F), 4) << "the least that shows";
    // The top goes to the nearest even row: 36.9 falls back to 36, while 39.1 rises to 40.
    EXPECT_EQ(top(float(36.9 / way)), 36);
    EXPECT_EQ(top(float(39.1 / way)), 40);
    // The mark of the peak takes the two rows above its position of 100.
    const auto withPeak = litRows(0, float(100 / way));
    EXPECT_EQ(withPeak, QList<int>({101, 102}));
    EXPECT_TRUE(litRows(float(100 / way), float(100 / way)).last() == 100) << "no mark at the level itself";
}

TEST_F(StripCells, aMeterChangesOnlyForWhatCanBeSeen)
{
    WsLevelIndicatorCell meter;
    meter.setNumLevels(2);
    // Too quiet to light anything, so there is nothing to redraw. Falling from 0.002 to 0.0005
    // does count, because something lit goes out.
    EXPECT_FALSE(meter.setLevelAndPeak(0, 0.0008F, 0));
    EXPECT_TRUE(meter.setLevelAndPeak(1, 0.002F, 0));
    EXPECT_FALSE(meter.setLevelAndPeak(1, 0.002F, 0));
    EXPECT_TRUE(meter.setLevelAndPeak(1, 0.0005F, 0));
    EXPECT_FALSE(meter.setLevelAndPeak(2, 1, 1));
    // At most eight levels are kept, so 99 becomes 8 and index 98 is refused. With none, the index
    // is -1.
    for (const int count : {0, 3, 8, 99}) {
        meter.setNumLevels(count);
        EXPECT_EQ(meter.numLevels(), std::min(count, 8));
        EXPECT_EQ(meter.setLevelAndPeak(count - 1, 1, 1), count > 0 && count <= 8);
    }
}

TEST_F(StripCells, theReadoutKeepsTheHighestLevelUntilItIsClicked)
{
    WsClipIndicatorCell readout;
    const struct {
        float peak;
        const char* text;
    } cases[] = {{0.25F, "-12"}, {0.5F, "-6.0"}, {0.3F, "-6.0"}, {1.2F, "1.6"}};
    // One readout goes through the cases in order: 0.5 is 20 * log10(0.5) = -6.0 dB, and the lower
    // 0.3 after it changes nothing.
    for (const auto& [peak, text] : cases) {
        readout.setPeakValue(peak);
        EXPECT_EQ(readout.accessibleValue(), text) << peak;
    }
    readout.click();
    EXPECT_EQ(readout.accessibleValue(), "");
}

TEST_F(StripCells, theCurveOfAnEQIsGreenAboveAndBelowItsLine)
{
    const auto curve = view.add(std::make_shared<WsEQThumbnailCell>());
    const QSize size(56, 22);
    const auto greenRowsAt = [&](int x) {
        const auto image = pictureOf(*curve, size);
        QList<int> rows;
        for (int y = 0; y < size.height(); ++y)
            if (const QColor color = image.pixelColor(x, y); color.green() > color.red() + 40)
                rows.append(y);
        return rows;
    };
    EXPECT_TRUE(greenRowsAt(28).isEmpty());
    // The height 0.5 is the line itself. Column 14 is a quarter of 56, where the curve is at its
    // top, and 41 is next to its lowest point at 42.
    curve->showCurve({{0, 0.5}, {0.25, 1}, {0.5, 0.5}, {0.75, 0}, {1, 0.5}});
    EXPECT_LT(greenRowsAt(14).value(0), 5) << "a boost";
    EXPECT_GT(greenRowsAt(41).last(), 16) << "and a cut";
    curve->showCurve({{0, 0.5}, {1, 0.5}});
    EXPECT_TRUE(greenRowsAt(14).isEmpty());
}

}  // namespace
