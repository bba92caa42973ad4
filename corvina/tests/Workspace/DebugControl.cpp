/*
 * Waits until a debug control on a shown stage has counted above zero in both lines of its text
 * and something bright is drawn, then checks that StageLights leaves its lights alone when given
 * an index out of range.
 */
#include "corvina/Source/Workspace/Controls/Debug/WsPDebugPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/tests/Workspace/ShownStage.h"

namespace {

using DebugControl = ShownStage;

TEST_F(DebugControl, countsTicksAndFrames)
{
    const auto control = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPDebugPlugin>(
        {40, 20, 12, 12}, stage().shelfManager()->backingShelf(), stage());
    stage().addViewItems({control});
    show();
    EXPECT_TRUE(eventually([&] {
        const auto counts = control->displayString().split('\n');
        // A line that is not there yet gives an empty string and so 0, which keeps the wait going.
        return counts.value(0).toInt() > 0 && counts.value(1).toInt() > 0;
    })) << control->displayString().toStdString();
    const auto isWhite = [](const QImage& image) {
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                if (qGray(image.pixel(x, y)) > 200)
                    return true;
        return false;
    };
    EXPECT_TRUE(eventually([&] { return isWhite(screen()); }));
}

TEST(StageLights, takeOnlyDirectionsOfTheFourLights)
{
    StageLights lights;
    const auto first = lights.direction(0);
    // These are the nearest indexes outside the range on either side. Reading them gives a default
    // direction.
    for (const int light : {-1, StageLights::count}) {
        lights.setDirection(light, {1, 0, 0});
        EXPECT_EQ(lights.direction(light), StageLights::Direction());
    }
    EXPECT_EQ(lights.direction(0), first);
    lights.setDirection(3, {0, 0, 1});
    EXPECT_EQ(lights.direction(3), (StageLights::Direction {0, 0, 1}));
}

}  // namespace
