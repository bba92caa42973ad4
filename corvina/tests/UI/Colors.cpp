/*
 * Checks where colours come from: the built-in lists, the folder of the open concert and the
 * theme. A list is asked for by its type, and a colour's tag is its index there. WsPreferences
 * holds a function that names the concert's folder, and WsColorSource answers according to it.
 * That function is shared by the whole process, so a test that sets one has to clear it again
 * before its folder is gone.
 */
#include <gtest/gtest.h>

#include <thread>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "platform/base/Log.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(Colors, comeInListsWithSeparators)
{
    for (const int type : {0, 1, 2}) {
        const auto colors = WsColorSource::menuColorsForType(type);
        ASSERT_GE(colors.size(), 19) << type;
        // An invalid colour in a list stands for a separator.
        EXPECT_TRUE(colors.contains(QColor())) << type;
        EXPECT_EQ(WsColorSource::defaultColorForType(type), colors[type == 2 ? 18 : 0]);
        EXPECT_TRUE(WsColorSource::defaultColorForType(type).isValid());
        // Separators give 255, as does a colour that is not listed. The check also shows that no
        // valid colour is in a list twice, since both places would get the same tag.
        for (qsizetype i = 0; i < colors.size(); ++i)
            EXPECT_EQ(WsColorSource::tagForColorWithType(colors[i], type), colors[i].isValid() ? i : 255);
    }
    EXPECT_EQ(WsColorSource::tagForColorWithType(QColor(1, 2, 3), 1), 255);

    const auto layers = WsColorSource::defaultLayerColors();
    ASSERT_EQ(layers.size(), 8);
    EXPECT_TRUE(std::ranges::all_of(layers, &QColor::isValid));

    LogCapture log;
    // A type without a list yields a lone separator and one line in the log.
    EXPECT_EQ(WsColorSource::menuColorsForType(3), QList {QColor()});
    EXPECT_EQ(log.take(), "Color plist not opened\n");
}

TEST(Colors, areThoseOfTheOpenConcert)
{
    const TemporaryFolder folder;
    const auto concert = QString::fromStdString(folder.path());
    const QVariantList red {1, 0, 0, 1};
    folder.write("DefaultObjectColors.plist",
        writePropertyList(QVariantList {QVariant(red)}, PropertyListFormat::Xml).toStdString());
    // Asks from a second thread, which must see the same concert as the main one. The join comes
    // before the return, so the reference to the local colour stays valid.
    const auto colorInThread = [] {
        QColor color;
        std::thread([&] { color = WsColorSource::objectColorFrom({}); }).join();
        return color;
    };
    const auto usual = WsColorSource::objectColorFrom({});
    // If the usual colour were red, the test could not tell whether the concert's file was read.
    EXPECT_NE(usual, QColor(Qt::red));
    // The empty path comes second, to show that the red of the closed concert is not kept.
    for (const auto& [open, expected] : {std::pair(concert, QColor(Qt::red)), std::pair(QString(), usual)}) {
        // The function outlives this round of the loop, so it holds its own copy of the path.
        WsPreferences::setConcertFolder([open = open] { return open; });
        EXPECT_EQ(WsColorSource::objectColorFrom({}), expected);
        EXPECT_EQ(colorInThread(), expected);
    }
    WsPreferences::setConcertFolder({});
}

// A list of that length would also take half a minute to read.
TEST(Colors, areTheUsualOnesWhereAConcertBringsNone)
{
    const auto usual = WsColorSource::menuColorsForType(0);
    const TemporaryFolder folder;
    // The first list has three numbers where colours belong. The second has valid colours, but
    // half a million of them. Both are refused as a whole, and the usual list takes their place.
    for (const auto& list : {QVariantList(3, 0), QVariantList(500'000, QVariantList {1, 0, 0, 1})}) {
        folder.write("DefaultObjectColors.plist", writePropertyList(list, PropertyListFormat::Binary).toStdString());
        WsPreferences::setConcertFolder([&] { return QString::fromStdString(folder.path()); });
        EXPECT_EQ(WsColorSource::menuColorsForType(0), usual) << list.size();
        // The function refers to the local folder, so it must not stay set after the test.
        WsPreferences::setConcertFolder({});
        EXPECT_EQ(WsColorSource::menuColorsForType(0), usual);
    }
}

TEST(Colors, haveLighterAndDarkerShades)
{
    // A positive amount moves the hue towards 0.5 and raises saturation and value; a negative one
    // does the reverse. With -0.5, a hue of 0.75 gains 1/48, saturation falls from 0.5 to 0.375
    // and value from 0.5 to 0.3. Greys keep a saturation of 0, and their value changes by only 0.2
    // for a full amount, where that of the colours changes by 0.4.
    const struct {
        QColor color;
        float amount;
        float hue, saturation, value;
    } cases[] = {
        {QColor::fromHsvF(0.25F, 0.5F, 0.5F, 0.3F), 0, 0.25F, 0.5F, 0.5F},
        {QColor::fromHsvF(0.25F, 0.5F, 0.5F), 1, 0.25F + 1 / 24.0F, 0.75F, 0.9F},
        {QColor::fromHsvF(0.75F, 0.5F, 0.5F), 1, 0.75F - 1 / 24.0F, 0.75F, 0.9F},
        {QColor::fromHsvF(0.75F, 0.5F, 0.5F), -0.5F, 0.75F + 1 / 48.0F, 0.375F, 0.3F},
        {QColor::fromRgbF(0.5F, 0.5F, 0.5F), 1, 1 / 24.0F, 0, 0.7F},
        {QColor::fromRgbF(0.5F, 0.5F, 0.5F), -1, 0, 0, 0.3F},
    };
    for (const auto& test : cases) {
        const auto shade = WsColorSource::modifiedColorForColor(test.color, test.amount);
        EXPECT_NEAR(shade.hsvHueF(), test.hue, 0.002);
        EXPECT_NEAR(shade.hsvSaturationF(), test.saturation, 0.002);
        EXPECT_NEAR(shade.valueF(), test.value, 0.002);
        // The shade is opaque even for the first case, whose colour has an alpha of 0.3.
        EXPECT_EQ(shade.alphaF(), 1);
    }
}

TEST(Colors, ofTheThemeAreAllThere)
{
    LogCapture log;
    // The same object is returned by each call, not a copy, so the loop below can keep addresses.
    EXPECT_EQ(&WsThemeColor::paneFocusColor(), &WsThemeColor::paneFocusColor());
    for (const auto* color : {&WsThemeColor::browserCornerBorderColor(), &WsThemeColor::browserCornerFillColor(),
             &WsThemeColor::graphBackgroundColor(), &WsThemeColor::graphBackgroundGraphFillColor(),
             &WsThemeColor::graphBackgroundGraphLineColor(), &WsThemeColor::graphBorderColor(),
             &WsThemeColor::graphFillColor(), &WsThemeColor::graphGridColor(), &WsThemeColor::graphKnobBorderColor(),
             &WsThemeColor::graphKnobColor(), &WsThemeColor::graphKnobSelectedColor(), &WsThemeColor::graphLineColor(),
             &WsThemeColor::graphLineHighlightColor(), &WsThemeColor::graphLineSelectedColor(),
             &WsThemeColor::graphPointLabelColor(), &WsThemeColor::graphSelectionAreaBorderColor(),
             &WsThemeColor::graphSelectionAreaFillColor(), &WsThemeColor::graphThumbnailBorderColor(),
             &WsThemeColor::graphThumbnailFillColor(), &WsThemeColor::mappingTableLearnHighlightColor(),
             &WsThemeColor::paletteGridColor(), &WsThemeColor::paneFocusColor(),
             &WsThemeColor::paneFocusOuterHighlightColor(), &WsThemeColor::patchlistLabelColor(),
             &WsThemeColor::patchlistSeparatorLineColor(), &WsThemeColor::solidSelectionColor(),
             &WsThemeColor::tooltipColor(), &WsThemeColor::workspaceGridColor()})
        EXPECT_TRUE(color->isValid());
    EXPECT_EQ(log.take(), "");
}

}  // namespace
