/*
 * Draws one selection box offscreen and counts its bright pixels, which tells a plain outline from
 * one with handles, fills or dashes. The tests change the box or the mode between counts, and
 * litPixels() adds the box again for each picture.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsSelectionBoxItem.h"
#include "corvina/tests/Workspace/Render/OffscreenStage.h"

namespace {

// Two units of the stage are one pixel. The outline is one line of 400 pixels, through a handle of 40.
class SelectionBoxes : public testing::Test {
protected:
    SelectionBoxes()
    {
        stage.renderer().renderMode = WsWindowMode::Layout;
        box.renderMatrix = box.transformMatrix = stage.camera.displayMatrix();
        // From x = 201 to 1001 are 800 units, so 400 pixels. The handle's four edges are 80 units
        // long, 40 pixels each.
        box.lines = {201, 401, 0, 1001, 401, 0};
        box.boxes = {561, 361, 641, 361, 641, 361, 641, 441, 641, 441, 561, 441, 561, 441, 561, 361};
    }

    int litPixels()
    {
        stage.add(box, WsRenderClass::selectionBox());
        const auto picture = stage.draw();
        int count = 0;
        for (int y = 460; y < 540; ++y)
            for (int x = 0; x < picture.width(); ++x)
                count += qBlue(picture.pixel(x, y)) > 128;
        return count;
    }

    OffscreenStage stage;
    WsSelectionBoxItem box;
};

}  // namespace

TEST_F(SelectionBoxes, handlesShowWhereResizingIsAllowedAndAreFilledOnShelves)
{
    EXPECT_NEAR(litPixels(), 400, 2);
    box.allowsResize = true;
    EXPECT_NEAR(litPixels(), 400 + 160, 8);
    box.sitsOnShelf = true;
    // The filled handle hides 40 pixels of the line, which leaves 360.
    EXPECT_NEAR(litPixels(), 360 + 41 * 41, 20);
    stage.renderer().renderMode = WsWindowMode::Perform;
    EXPECT_EQ(litPixels(), 0);
}

TEST_F(SelectionBoxes, theOutlineOfAGroupIsDashedUnlessTheGraphicsAreWeak)
{
    box.constrainedResize = true;
    // Dashes light 10 of every 16 pixels, so 250 of the 400.
    EXPECT_NEAR(litPixels(), 400 * 10 / 16, 4);
    const WsForcedGraphics weak({.level = 2});
    EXPECT_NEAR(litPixels(), 400, 2);
}
