/*
 * Plays mouse gestures on the stage and checks where controls, labels and plates end up. Gestures
 * are mostly given in stage units and turned into pixels before they are sent as press, drag and
 * release. Tests then compare rectangles with a small tolerance and step through undo and redo,
 * usually undoing a drag so that the next one starts from the same layout. What is pressed decides
 * the gesture: the body of a control moves it, a corner or edge of a selected one resizes it, and
 * the edge of a label shifts the label.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVeskFader.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"

namespace {

class Dragging : public EditedStage {
protected:
    // The first point is the press, the others are drags, and the release is at the last point; a
    // single point makes a click. The way is taken by value because it is converted to pixels in
    // place. Keys at the press are separate, since they can choose what is dragged while the later
    // ones only shape the movement.
    void dragBlocks(QList<QPointF> way, Qt::KeyboardModifiers keys = {}, Qt::KeyboardModifiers atPress = {})
    {
        for (auto& point : way)
            point = pixelOf(point);
        send(WsEventType::LeftMouseDown, way.first(), atPress);
        for (const auto& pixel : way.mid(1))
            send(WsEventType::LeftMouseDragged, pixel, keys);
        send(WsEventType::LeftMouseUp, way.last(), keys);
    }
    // Adds up the errors of two opposite corners, so both position and size are covered, and
    // allows for rounding on the way through pixels. On failure the actual rectangle is printed.
    static testing::AssertionResult isAt(const std::shared_ptr<WsPluginFactory>& control, const QRectF& expected)
    {
        const auto rect = control->unitRect();
        const auto error = (rect.topLeft() - expected.topLeft()).manhattanLength()
            + (rect.bottomRight() - expected.bottomRight()).manhattanLength();
        return testing::AssertionResult(error < 0.03) << QDebug::toString(rect).toStdString();
    }
};

}  // namespace

TEST_F(Dragging, aMoveFollowsThePointerWithinTheStage)
{
    const auto control = place({10, 10, 10, 10}), other = place({24, 30, 4, 4});
    const struct {
        const char* what;
        QPointF to;
        Qt::KeyboardModifiers keys;
        // The way is counted from the press at 15, 15. Shift keeps the longer axis of the whole
        // way: 20, 19 gives 5, 0 even though the point before, 16, 17, was further along y. At the
        // stage edges the selection stops together: other has its right edge at 28 and its top at
        // 34, which leaves 140 - 28 = 112 and 87 - 34 = 53 for both.
        QPointF way;
    } cases[] = {
        {"freely", {20, 19}, {}, {5, 4}},
        {"along x", {20, 19}, Qt::ShiftModifier, {5, 0}},
        {"along y", {19, 20}, Qt::ShiftModifier, {0, 5}},
        {"to the lower left", {-30, -30}, {}, {-10, -10}},
        {"to the upper right", {300, 300}, {}, {112, 53}},
    };
    selectOnly({control, other});
    const auto saved = manager.saveData();
    for (const auto& [what, to, keys, way] : cases) {
        dragBlocks({{15, 15}, {16, 17}, to}, keys);
        EXPECT_TRUE(isAt(control, QRectF(10, 10, 10, 10).translated(way))) << what;
        EXPECT_TRUE(isAt(other, QRectF(24, 30, 4, 4).translated(way))) << what;
        EXPECT_EQ(undo.undoActionName(), "Move Screen Controls");
        undoStep();
        EXPECT_TRUE(manager.saveData() == saved) << what;
        EXPECT_TRUE(selectionIs({control, other}));
        redoStep();
        EXPECT_TRUE(selectionIs({control, other})) << what;
        undoStep();
        EXPECT_TRUE(selectionIs({control, other})) << what;
    }
}

TEST_F(Dragging, whatChangesNothingLeavesNoStep)
{
    const auto control = place({10, 10, 10, 10});
    const auto state = undo.state();
    dragBlocks({{15, 15}});
    // There and back in one gesture: the control does move meanwhile, but ends where it began.
    dragBlocks({{15, 15}, {30, 30}, {15, 15}});
    const QPointF pressed = pixelOf({15, 15});
    send(WsEventType::LeftMouseDown, pressed);
    send(WsEventType::LeftMouseDragged, pressed + QPointF(1, 0));
    send(WsEventType::LeftMouseUp, pressed + QPointF(1, 0));  // a click in which the hand has slipped
    EXPECT_TRUE(isAt(control, {10, 10, 10, 10}));
    EXPECT_EQ(undo.state(), state);
    // The shelf must not be left in the middle of a drag either.
    EXPECT_EQ(control->shelf()->manipulationStyle(), 0);
    EXPECT_EQ(control->shelf()->dragPlugin(), nullptr);
}

TEST_F(Dragging, anEdgeSticksToAGuideOnceItHasReachedIt)
{
    const auto control = place({10, 10, 7, 7}), other = place({40, 50, 20, 5});
    // The press at x 15 is 2 to the left of the right edge at 17, so the pointer goes to x - 2 to
    // ask for an edge at x. What comes back is the edge after any sticking.
    const auto rightEdgeAt = [&](double x, Qt::KeyboardModifiers keys = {}) {
        send(WsEventType::LeftMouseDragged, pixelOf({x - 2, 13}), keys);
        return control->unitRect().right();
    };
    send(WsEventType::LeftMouseDown, pixelOf({15, 13}));
    rightEdgeAt(57);
    // The order of these readings matters. At 59.4 the edge is near the guide at 60 but has not
    // reached it, so it moves freely; at 60.3 it has crossed it and sticks. Only then does 59.4
    // stick as well. At 61.5 it is free again, until 59.7 crosses the guide from the other side.
    EXPECT_NEAR(rightEdgeAt(59.4), 59.4, 0.01);
    EXPECT_FLOAT_EQ(float(rightEdgeAt(60.3)), 60);
    EXPECT_EQ(control->shelf()->guides().size(), 1);
    EXPECT_TRUE(other->wasDrawingAsLocked());
    EXPECT_FLOAT_EQ(float(rightEdgeAt(59.4)), 60);
    EXPECT_NEAR(rightEdgeAt(60.3, Qt::AltModifier | Qt::ControlModifier), 60.3, 0.01);
    EXPECT_NEAR(rightEdgeAt(61.5), 61.5, 0.01);
    EXPECT_FLOAT_EQ(float(rightEdgeAt(59.7)), 60);
    send(WsEventType::LeftMouseUp, pixelOf({57.7, 13}));
    EXPECT_FALSE(other->wasDrawingAsLocked());
    EXPECT_TRUE(control->shelf()->guides().isEmpty());
}

TEST_F(Dragging, aMixedSelectionMovesWholeShelves)
{
    const auto onPanel = place({10, 60, 10, 10});
    const auto onShelf = placeOnShelf(30);
    onShelf->shelf()->_setRow(30.5F);
    selectOnly({onPanel, onShelf});
    const auto saved = manager.saveData();
    dragBlocks({{15, 65}, {18, 70}});
    // The control on the shelf goes along x by 3 but keeps its y of 1; the 5 units upward go into
    // the row of its shelf, from 30.5 to 35.5.
    EXPECT_TRUE(isAt(onShelf, {23, 1, 30, 10}));
    EXPECT_NEAR(onShelf->shelf()->row(), 35.5, 0.01);
    undoStep();
    EXPECT_TRUE(manager.saveData() == saved);
}

TEST_F(Dragging, handlesResize)
{
    const auto control = place({20, 20, 20, 10});
    // The edges opposite the handle stay put and no side gets shorter than 1, so a corner dragged
    // too far leaves 1 by 1 below the top edge at 30. In proportion the larger factor wins: 42, 35
    // asks for 22 / 20 = 1.1 and 15 / 10 = 1.5, hence 30 by 15. The stage limits the factor too:
    // the left edge stops at 0, so the width doubles to 40 and the height to 20.
    const struct {
        const char* what;
        QPointF from, to;
        Qt::KeyboardModifiers keys;
        QRectF rect;
    } cases[] = {
        {"top left", {20, 30}, {15, 32}, {}, {15, 20, 25, 12}},
        {"top right", {40, 30}, {45, 32}, {}, {20, 20, 25, 12}},
        {"bottom left", {20, 20}, {25, 22}, {}, {25, 22, 15, 8}},
        {"bottom right, too far", {40, 20}, {5, 50}, {}, {20, 29, 1, 1}},
        {"top", {30, 30}, {35, 34}, {}, {20, 20, 20, 14}},
        {"bottom, off the stage", {30, 20}, {30, -9}, {}, {20, 0, 20, 30}},
        {"left, too far", {20, 25}, {60, 25}, {}, {39, 20, 1, 10}},
        {"right, in proportion", {40, 25}, {50, 25}, Qt::ShiftModifier, {20, 17.5, 30, 15}},
        {"the larger change decides", {40, 30}, {42, 35}, Qt::ShiftModifier, {20, 20, 30, 15}},
        {"about the centre", {40, 30}, {42, 35}, Qt::ShiftModifier | Qt::AltModifier, {15, 17.5, 30, 15}},
        {"in proportion, off the stage", {20, 20}, {-30, 19}, Qt::ShiftModifier, {0, 10, 40, 20}},
    };
    selectOnly({control});
    for (const auto& [what, from, to, keys, rect] : cases) {
        dragBlocks({from, to}, keys);
        EXPECT_TRUE(isAt(control, rect)) << what;
        EXPECT_EQ(undo.undoActionName(), "Resize Screen Controls");
        undoStep();
    }
}

TEST_F(Dragging, onlyCornersPassALimitedChangeOn)
{
    const auto small = place({10, 50, 4, 4}), large = place({30, 20, 20, 20});
    selectOnly({small, large});
    dragBlocks({{50, 40}, {42, 32}});
    // small can lose only 3 of its 4 units, and with a corner that limit holds for large as well:
    // 20 - 3 = 17 instead of 12.
    EXPECT_TRUE(isAt(large, {30, 20, 17, 17}));
    undoStep();
    dragBlocks({{50, 30}, {42, 30}});
    // With an edge, large loses the full 8 whatever small can do.
    EXPECT_TRUE(isAt(large, {30, 20, 12, 20}));
}

TEST_F(Dragging, theEdgeOfALabelIsDragged)
{
    const auto control = place<LabelledControl>({10, 10, 20, 10});
    selectOnly({control});
    dragBlocks({{20, 13}, {20, 14}, {20, 15}});
    // Labels are measured in sixteenths of a unit from the bottom: 48 is 3 units, at y 13, and 5
    // units up at y 15 makes 80.
    EXPECT_NEAR(control->label, 80, 0.2);
    undoStep();
    EXPECT_EQ(control->label, 48);
}

TEST_F(Dragging, aGroupMovesAndScalesAsOne)
{
    const auto control = place<LabelledControl>({12, 12, 6, 6});
    const auto plate = place<PlainPlate>({10, 10, 20, 10});
    plate->isGrouped = true;
    dragBlocks({{15, 16}, {25, 16}});
    EXPECT_TRUE(isAt(plate, {20, 10, 20, 10}));
    EXPECT_TRUE(isAt(control, {22, 12, 6, 6}));
    undoStep();
    // The press is on the control, as before, but with Control held it moves alone and the plate
    // stays.
    dragBlocks({{15, 16}, {21, 16}}, {}, Qt::ControlModifier);
    EXPECT_TRUE(isAt(plate, {10, 10, 20, 10}));
    EXPECT_TRUE(isAt(control, {18, 12, 6, 6}));
    undoStep();

    selectOnly({plate});
    dragBlocks({{30, 20}, {50, 21}});
    // A grouped plate keeps its proportions without Shift: the width asks for a factor of 2, the
    // height only for 1.1, so both double. The control doubles its distance from the plate's
    // corner, its size and its label.
    EXPECT_TRUE(isAt(plate, {10, 10, 40, 20}));
    EXPECT_TRUE(isAt(control, {14, 14, 12, 12}));
    EXPECT_NEAR(control->label, 96, 0.2);
}

TEST_F(Dragging, aPlateSwallowsOneThatItCoversButOneOfTwoEqualOnesStays)
{
    const auto control = place({52, 12, 2, 2});
    const auto inner = place<PlainPlate>({50, 10, 6, 6}), outer = place<PlainPlate>({10, 5, 20, 20});
    // Moved by 35, outer spans x 45 to 65 and y 5 to 25 and so covers inner completely.
    dragBlocks({{20, 20}, {55, 20}});
    EXPECT_EQ(stage().backgroundObjects(), Controls {outer});
    EXPECT_EQ(outer->holdingPlugins(), Controls {control});
    undoStep();
    EXPECT_EQ(stage().backgroundObjects().size(), 2);
    EXPECT_TRUE(isAt(outer, {10, 5, 20, 20}));
    EXPECT_TRUE(outer->holdingPlugins().empty());

    selectOnly({outer, place<PlainPlate>({10, 5, 20, 20})});
    dragBlocks({{20, 20}, {20, 40}});
    // Three plates before the drag: inner, outer and its twin. One twin goes and the other stays;
    // if each swallowed the other, only inner would be left.
    EXPECT_EQ(stage().backgroundObjects().size(), 2);
}

TEST_F(Dragging, survivesWhatHappensMeanwhile)
{
    const auto control = place({10, 10, 10, 10}), other = place({30, 30, 4, 4});
    selectOnly({control, other});
    send(WsEventType::LeftMouseDown, pixelOf({15, 15}));
    stage().removeViewItems({other});
    send(WsEventType::LeftMouseDragged, pixelOf({20, 15}));
    // Leaving layout mode ends the drag, so the release at 50, 50 has no effect and the control
    // keeps the 5 units moved so far.
    setMode(WsWindowMode::Edit);
    send(WsEventType::LeftMouseUp, pixelOf({50, 50}));
    EXPECT_TRUE(isAt(control, {15, 10, 10, 10}));
    setMode(WsWindowMode::Layout);
    undoStep();
    EXPECT_TRUE(isAt(control, {10, 10, 10, 10}));
}

TEST_F(Dragging, canBeUndoneBeforeTheNextTick)
{
    const auto control = place({10, 10, 10, 10});
    send(WsEventType::LeftMouseDown, pixelOf({15, 15}));
    // Goes straight to the stage, and finishMouseEvents takes the place of settling before the
    // first check. The move has to be complete and undoable by then.
    stage().mouseEvent(eventAt(pixelOf({30, 30}), WsEventType::LeftMouseDragged));
    stage().mouseEvent(eventAt(pixelOf({30, 30}), WsEventType::LeftMouseUp));
    stage().finishMouseEvents();
    EXPECT_TRUE(isAt(control, {25, 25, 10, 10}));
    undoStep();
    EXPECT_TRUE(isAt(control, {10, 10, 10, 10}));
}

TEST_F(Dragging, undoAndRedoRestoreAFaderAndItsLabel)
{
    const auto fader = WsPMixerItem::pluginWithRectInShelfStandardWorkspace<WsPMSVeskFader>(
        {20, 20, 10, 30}, shelves().backingShelf(), stage());
    stage().addViewItems({fader});
    fader->setLabelLocation(12 * 16);
    settle();
    const auto saved = manager.saveData();
    // The label's height on the stage, 12 units above the fader's bottom at 20, read back from the
    // fader in case it was adjusted.
    const double label = 20 + fader->labelLocation().value() / 16;
    // The first drag lifts the label by 4. The second pulls the upper right corner down to ask for
    // 2 by 4, far below the label's 12 units, so undo has to restore the label along with the
    // size.
    const std::pair<QPointF, QPointF> drags[] = {{{25, label}, {25, label + 4}}, {{30, 50}, {22, 24}}};
    for (const auto& [from, to] : drags) {
        dragBlocks({from, to});
        EXPECT_EQ(undo.undoActionName(), "Resize Screen Controls");
        const auto changed = manager.saveData();
        // Without a real change the comparisons after undo and redo would prove nothing.
        EXPECT_FALSE(changed == saved);
        undoStep();
        redoStep();
        EXPECT_TRUE(manager.saveData() == changed) << to.x();
        undoStep();
        EXPECT_TRUE(manager.saveData() == saved) << to.x();
        EXPECT_TRUE(fader->isLabelShowing());
    }
}
