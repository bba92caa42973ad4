/*
 * Checks the pictures, icon names and keywords that the resource provider of the loop browser
 * hands out, and the plate that it draws for a dragged loop. The first test installs the provider
 * as the default one and asks for pictures by number and state; the others use its static lookups
 * or its shared object.
 */
#include <gtest/gtest.h>

#include "pelionloopbrowser/LBResourceProvider.h"

namespace {

TEST(Resources, haveEveryPicture)
{
    LBResourceProvider::initialize();
    auto& resources = JxResourceProvider::defaultResourceProvider();
    // The general provider and the shared one must be the same object, or the rest would test
    // another set of pictures.
    ASSERT_EQ(&resources, &LBResourceProvider::shared());
    for (int id = 0; id < 68; ++id)
        for (const auto state : {JxState::Off, JxState::OffPressed, JxState::OnPressed})
            EXPECT_TRUE(resources.imageForIDAndState(id, state)) << id;
    for (int id = LBImage::SoftwareLoop; id <= LBImage::TableHandle; ++id)
        EXPECT_TRUE(resources.imageForID(id)) << id;
    for (int id = LBImage::SplitHandle; id <= LBImage::MoreGlyph; ++id)
        EXPECT_TRUE(resources.imageForID(id)) << id;
    for (const int id : {LBImage::KeywordButton, LBImage::KeywordMenuButton, LBImage::CheckBox})
        for (const auto state : {JxState::OffPressed, JxState::OffDisabled, JxState::On, JxState::OnPressed})
            EXPECT_TRUE(resources.imageForIDAndState(id, state)) << id;
    // Numbers outside the blocks above must give an empty image and not a neighbour's picture.
    for (const int id : {kImage_None, 69, 500, 999, 1013, 10007, 20000})
        EXPECT_FALSE(resources.imageForID(id)) << id;
}

TEST(Resources, showEachInstrumentWithItsIcon)
{
    // A name without a picture of its own gets 14, as the empty name does.
    for (const auto& [name, id] : {std::pair("Drums-Kick", 15), {"Vocals-Female", 67}, {"Horn|Wind-Flute-Section", 39},
             {"Horn|Wind-Whistle", 14}, {"", 14}})
        EXPECT_EQ(LBResourceProvider::imageIDForIconName(name), id) << name;
}

TEST(Resources, offerBothOfTwoOppositeMoods)
{
    const auto moods = LBResourceProvider::moodKeywords();
    EXPECT_TRUE(moods.contains("Acoustic") && moods.contains("Electric")) << moods.join(' ').toStdString();
    EXPECT_TRUE(LBResourceProvider::instrumentKeywords()["Drums"].contains("Kick"));
}

TEST(Resources, fitTheDraggedPlateToTheName)
{
    auto& resources = LBResourceProvider::shared();
    QPoint offset;
    const auto plate = resources.dragImageForString("A loop with a name of some length", false, &offset);
    // An empty name leaves just the two end pieces, whose widths are added up below as the measure
    // for the longer plate.
    const auto narrow = resources.dragImageForString("", false);
    const int ends = resources.imageForIDAndState(LBImage::RealDragPiece, JxState::Off).size().width()
        + resources.imageForIDAndState(LBImage::RealDragPiece, JxState::OffDisabled).size().width();
    EXPECT_EQ(narrow.size().width(), ends);
    EXPECT_GT(plate.size().width(), ends + 100);
    // Half the width, rounded up: a plate of 301 pixels gives 151.
    EXPECT_EQ(offset, QPoint((plate.size().width() + 1) / 2, 0));

    // The name stands on the plate, not beside it.
    const auto image = plate.image();
    // Counts pixels with a grey below 60. The width of both ends is left out on either side, and
    // two rows at the top and bottom, so that the border is not taken for letters.
    int dark = 0;
    for (int x = ends; x < image.width() - ends; ++x)
        for (int y = 2; y < image.height() - 2; ++y)
            dark += qGray(image.pixel(x, y)) < 60;
    EXPECT_GT(dark, 50);
    EXPECT_EQ(image.pixelColor(0, 0).alpha(), 0) << "round corners";
}

}  // namespace
