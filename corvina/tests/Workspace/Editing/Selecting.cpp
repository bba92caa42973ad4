/*
 * Checks how the mouse and the keyboard choose and nudge controls in layout mode. Tests place
 * controls, turn points in blocks into pixels with pixelOf(), and then either send whole mouse
 * events or ask the stage and the selection boxes directly what lies at a pixel. The rubber band
 * needs a press through send() first, because the press fixes both its origin and the selection
 * that it inverts. Handles depend on selection, on grouping and on whether a control stands on a
 * shelf, so those tests select before they look.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTDrawbar.h"
#include "corvina/Source/Workspace/Standard/Selection/WsPMixerSelectionBox.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"

namespace {

using Selecting = EditedStage;

// A shelf control with a label 48 pixels up, for the selection box that is drawn on shelves. It
// registers itself when the first one is made, since the fixture knows nothing of it.
class PedalWithFlap : public ShelfControl {
public:
    PedalWithFlap()
    {
        [[maybe_unused]] static const bool once = (registerClass<PedalWithFlap, WsPluginOpenGL>("PedalWithFlap"), true);
    }
    WsSelectionBoxClass selectionBoxClass() const override { return WsSelectionBoxClass::Mixer3DShelf; }
    bool isLabelShowing() const override { return true; }
    float labelBottomLocation() const override { return 48; }
};

}  // namespace

TEST_F(Selecting, theRubberBandInvertsTheSelectionThatItBeganWith)
{
    using enum WsEventType;
    const auto left = place({10, 10, 5, 5}), right = place({30, 10, 5, 5});
    // Goes straight to mouseDragSelection() without settling, so the selection can be checked in
    // the middle of a band.
    const auto band = [&](WsEventType type, const QPointF& blocks) {
        stage().mouseDragSelection(*eventAt(pixelOf(blocks), type));
    };
    selectOnly({left});
    // A press without Shift on an empty place clears the selection. The band to (12, 12) then
    // begins with nothing and selects both controls that it touches. Drawn back to x = 25, it
    // touches only the right one and lets go of the left.
    send(LeftMouseDown, pixelOf({40, 30}));
    band(LeftMouseDragged, {12, 12});
    EXPECT_TRUE(selectionIs({left, right}));
    band(LeftMouseUp, {25, 12});
    EXPECT_TRUE(selectionIs({right}));

    // Shift keeps the right control selected at the start. The band touches both, so the left is
    // added and the right is taken out.
    send(LeftMouseDown, pixelOf({40, 30}), Qt::ShiftModifier);
    band(LeftMouseDragged, {12, 12});
    EXPECT_TRUE(selectionIs({left}));
    EXPECT_FALSE(right->isSelectedPlugin());
    setMode(WsWindowMode::Edit);
    band(LeftMouseUp, {40, 30});
    setMode(WsWindowMode::Layout);
    band(LeftMouseDragged, {0, 0});
    EXPECT_TRUE(selectionIs({left})) << "the release in another mode has ended the band";
}

TEST_F(Selecting, undoSelectsOnlyWhatItBringsBack)
{
    const auto left = place({10, 10, 5, 5}), right = place({30, 10, 5, 5}), other = place({60, 10, 5, 5});
    selectOnly({left, right});
    stage().deleteAllKeyPluginElements();
    settle();
    selectOnly({other});
    undoStep();
    // Only the two restored controls are selected; the one that was selected just before the undo
    // is not kept alongside them.
    EXPECT_EQ(stage().keyPluginElementsSet().size(), 2);
    EXPECT_FALSE(other->isSelectedPlugin());
}

TEST_F(Selecting, theRubberBandBeginsAtItsPlaceOnTheStageWhenTheViewScrolls)
{
    const auto left = place({20, 20, 5, 5}), right = place({60, 20, 5, 5});
    const auto scrollTo = [&](double x) {
        stage().setPercentRect({x, 0, 0.5, 0.5});
        settle();
    };
    scrollTo(0);
    send(WsEventType::LeftMouseDown, pixelOf({10, 30}));
    scrollTo(0.25);
    // The pixel is worked out after scrolling. The band reaches from x = 10, where it began, to
    // 40, and so touches just the control at 20.
    stage().mouseDragSelection(*eventAt(pixelOf({40, 10}), WsEventType::LeftMouseDragged));
    EXPECT_TRUE(selectionIs({left}));
    // A quarter of the 140 blocks is 35, so the resting pointer is now over about 75 and the band
    // takes in the control at 60 too.
    scrollTo(0.5);  // under the pointer, which stays where it is
    EXPECT_TRUE(selectionIs({left, right}));
    // Asks for the pixel again under the new scroll position, which brings the end of the band
    // back to 40.
    stage().mouseDragSelection(*eventAt(pixelOf({40, 10}), WsEventType::LeftMouseUp));
    EXPECT_TRUE(selectionIs({left}));
}

TEST_F(Selecting, handlesComeBeforeBodiesAndShelvesLastUnlessPreferred)
{
    const auto selected = place({10, 30, 10, 10}), other = place({15, 35, 20, 20});
    const auto plate = place<PlainPlate>({5, 25, 60, 40});
    const auto onShelf = placeOnShelf(40, 90);
    const auto targetAt = [&](const QPointF& blocks) {
        return stage().targetObjectForEvent(*eventAt(pixelOf(blocks)));
    };
    selectOnly({other, selected, onShelf});
    // This point is inside the other control, but also at the top right corner of the selected one
    // at (20, 40), whose handle wins.
    EXPECT_EQ(targetAt({20.1, 40.1}), selected);
    EXPECT_EQ(targetAt({30, 50}), other);
    EXPECT_EQ(targetAt({50, 50}), plate);
    // No control or plate covers this point, so the shelf at row 40 is found. Once shelves are
    // preferred, the same shelf wins even over a handle.
    EXPECT_EQ(targetAt({80, 40}), onShelf->shelf());
    stage().setMousePrefersShelves(true);
    EXPECT_EQ(targetAt({20.1, 40.1}), onShelf->shelf());
    // Neither shelves nor plates are targets of the mouse outside layout mode.
    setMode(WsWindowMode::Edit);
    EXPECT_EQ(targetAt({80, 40}), nullptr);
    EXPECT_EQ(targetAt({50, 50}), nullptr);
}

TEST_F(Selecting, theMouseFindsWhatIsInFrontWhateverCameFirst)
{
    // Several pairs are placed with the one expected in front first, so that the order of placing
    // alone would give the wrong answer: the small plate before the large one, the small picture
    // before the large one, the text before the patch list.
    const auto smallPlate = place<PlainPlate>({62, 12, 10, 10}), plate = place<PlainPlate>({60, 10, 40, 40});
    const auto above = place({5, 40, 10, 20});
    const auto smallPicture = place<WsPImagePlugin>({30, 30, 10, 10}),
               picture = place<WsPImagePlugin>({10, 10, 40, 40});
    const auto text = place<WsPTextPlugin>({12, 12, 20, 10});
    const auto on = place({14, 14, 5, 5});
    const auto chords = place<WsPTextPlugin>({112, 62, 20, 10});
    const auto patchList = place<WsPSSPlugin>({110, 50, 25, 30});
    const auto wide = place({62, 60, 40, 10}), onItsLeft = place({64, 62, 6, 10});
    const auto targetAt = [&](const QPointF& blocks) {
        return stage().targetObjectForEvent(*eventAt(pixelOf(blocks)));
    };
    const auto checkAll = [&] {
        // Each point lies on at least one control, and most lie on two or more. Identities are
        // kept instead of pointers because the same cases are checked again after loading, when
        // the stage has new objects.
        const std::pair<QPointF, Key> cases[] = {{{12, 45}, above->identity()}, {{45, 45}, picture->identity()},
            {{35, 35}, smallPicture->identity()}, {{30, 20}, text->identity()}, {{16, 16}, on->identity()},
            {{65, 15}, smallPlate->identity()}, {{90, 40}, plate->identity()}, {{120, 67}, chords->identity()},
            {{120, 55}, patchList->identity()}, {{66, 66}, onItsLeft->identity()}, {{90, 66}, wide->identity()}};
        for (const auto& [blocks, identity] : cases)
            EXPECT_EQ(targetAt(blocks), stage().pluginForIdentity(identity)) << blocks.x() << ", " << blocks.y();
    };
    checkAll();
    ASSERT_TRUE(manager.loadData(manager.saveData()));
    setMode(WsWindowMode::Layout);
    checkAll();
}

TEST_F(Selecting, eachHandleIsHitAndTracked)
{
    using enum WsSelectionHandle;
    using Name = WsTrackingKey;
    // The label is 48 pixels or 3 blocks up, which is why the middle handles below are at y = 13
    // and not halfway up at 15.
    const auto control = place<LabelledControl>({10, 10, 20, 10});
    selectOnly({control});
    const auto box = control->selectionBox();
    const std::tuple<QPointF, WsSelectionHandle, Name> handles[] = {
        {{10, 10}, BottomLeft, Name::ResizeBottomLeft},
        {{10, 20}, TopLeft, Name::ResizeTopLeft},
        {{30, 10}, BottomRight, Name::ResizeBottomRight},
        {{30, 20}, TopRight, Name::ResizeTopRight},
        {{10, 13}, MidLeft, Name::ResizeLeft},
        {{30, 13}, MidRight, Name::ResizeRight},
        {{20, 10}, Bottom, Name::ResizeBottom},
        {{20, 20}, Top, Name::ResizeTop},
        {{20, 13}, MidPoint, Name::ResizeMid},
    };
    for (const auto& [blocks, code, name] : handles) {
        // Two pixels off in each direction still hits the handle, six pixels to the side no longer
        // does.
        EXPECT_EQ(box->hitHandleForEvent(*eventAt(pixelOf(blocks) + QPointF(2, -2))), code);
        EXPECT_EQ(box->hitHandleForEvent(*eventAt(pixelOf(blocks) + QPointF(6, 0))), None);
        // value(0) gives an empty rectangle if the name has none, so a missing handle fails the
        // check instead of reading past the list.
        EXPECT_TRUE(control->trackingRects()[name].value(0).contains(pixelOf(blocks))) << int(code);
    }
    EXPECT_EQ(box->selectionBoxItem().lines.size(), 60);
    EXPECT_EQ(box->selectionBoxItem().boxes.size(), 144);

    WsRTDrawbar item;
    // The cast is not checked at run time. It relies on the box class that LabelledControl names.
    std::static_pointer_cast<WsPMixerSelectionBox>(box)->calculateWithRenderItem(item);
    // The badge sits in the lower right corner: 32 in from the right edge at 480 gives 448, and 32
    // up from the bottom at 160 gives 192.
    EXPECT_NEAR(item.badgeVertices[0].x, 30 * 16 - 32, 0.1);
    EXPECT_NEAR(item.badgeVertices[2].y, 10 * 16 + 32, 0.1);
}

TEST_F(Selecting, aGroupHasCornerHandlesOnlyAndLocksItsControls)
{
    const auto control = place({12, 12, 5, 5});
    const auto plate = place<PlainPlate>({10, 10, 20, 20});
    plate->isGrouped = true;
    selectOnly({plate, control});
    EXPECT_EQ(plate->trackingRects().size(), 4);
    EXPECT_TRUE(plate->selectionBox()->selectionBoxItem().constrainedResize);
    EXPECT_TRUE(control->trackingRects().isEmpty());
    EXPECT_TRUE(control->selectionBox()->selectionBoxItem().boxes.empty());
    // The control's own corner counts as part of its body now, since a locked control has no
    // handle there.
    EXPECT_TRUE(control->isPointInActionEvent(*eventAt(pixelOf({12, 12}))));

    stage().setInvertPanelLocking(true);
    settle();
    // With locking inverted, the plate has its side handles again besides the four corners, and
    // the control gets its own back.
    EXPECT_EQ(plate->trackingRects().size(), 8);
    EXPECT_EQ(control->selectionBox()->selectionBoxItem().boxes.size(), 128);
}

TEST_F(Selecting, onAShelfTopAndBottomChangeNamesAndTheLabelIsAFlap)
{
    const auto pedal = place<PedalWithFlap>({20, 35, 20, 20});
    selectOnly({pedal});
    const auto rects = pedal->trackingRects();
    // On a shelf, y counts the other way: the top edge of this pedal is at 1 and the bottom edge
    // at 21, whereas on the panel the bottom has the smaller y.
    EXPECT_TRUE(rects[WsTrackingKey::ResizeTopLeft].value(0).contains(pixelOf({20, 1}, pedal->shelf())));
    EXPECT_TRUE(rects[WsTrackingKey::ResizeBottom].value(0).contains(pixelOf({30, 21}, pedal->shelf())));
    const auto flap = rects[WsTrackingKey::ResizeMid].value(0).center();
    EXPECT_EQ(pedal->selectionBox()->hitHandleForEvent(*eventAt(flap)), WsSelectionHandle::MidPoint);
    EXPECT_EQ(pedal->selectionBox()->selectionBoxItem().lines.size(), 72);
    EXPECT_EQ(pedal->selectionBox()->selectionBoxItem().boxes.size(), 144);
}

TEST_F(Selecting, aNudgeMovesAllOrNothing)
{
    const auto onPanel = place({0, 10, 5, 5});
    const auto onShelf = placeOnShelf(40);
    stage().selectAllPluginElements();
    // The panel's control is already at x = 0. Because it cannot go further left, the one on the
    // shelf must stay as well.
    stage().moveSelectedObject({-1, 0});
    EXPECT_EQ(onShelf->renderLocation(), QPointF(20, 1));
    stage().moveSelectedObject({0, 1});
    settle();
    EXPECT_EQ(onPanel->renderLocation(), QPointF(0, 11));
    // The same nudge upwards raises y on the panel from 10 to 11 and lowers it on the shelf from 1
    // to 0.
    EXPECT_EQ(onShelf->renderLocation(), QPointF(20, 0));
    EXPECT_EQ(undo.undoActionName(), "Nudge Object");
    undoStep();
    EXPECT_EQ(onShelf->renderLocation(), QPointF(20, 1));

    // Seven tenths to the right and back must end at exactly 0, so no rounding remainder may pile
    // up over the steps.
    for (const double step : {0.1, -0.1})
        for (int i = 0; i < 7; ++i)
            stage().moveSelectedObject({step, 0});
    EXPECT_EQ(onPanel->renderLocation().x(), 0);

    selectOnly({onShelf});
    // More steps than there is room for. The control has to stop while its edge still shows.
    for (int i = 0; i < 80; ++i)
        stage().moveSelectedObject({0, -1});
    settle();
    EXPECT_GE(pixelOf(onShelf->unitRect().bottomLeft(), onShelf->shelf()).y(), 0) << "it has left the view";
    const auto lowest = onShelf->renderLocation();
    // The steps that were refused are not owed: the first nudge back takes effect at once.
    stage().moveSelectedObject({0, 1});
    EXPECT_EQ(onShelf->renderLocation(), lowest - QPointF(0, 1));
}

TEST_F(Selecting, whatWouldNotFitASmallerStageIsSelected)
{
    const auto fits = place({10, 10, 5, 5}), outside = place({100, 10, 5, 5});
    selectOnly({fits});
    // The right control ends at exactly 105, which still fits, and when all fit the selection is
    // left alone. At 104 it sticks out and replaces the selection.
    EXPECT_FALSE(stage().itemExistsSelectOutsideOfTargetSize({105, 50}));
    EXPECT_TRUE(selectionIs({fits}));
    EXPECT_TRUE(stage().itemExistsSelectOutsideOfTargetSize({104, 50}));
    EXPECT_TRUE(selectionIs({outside}));
}
