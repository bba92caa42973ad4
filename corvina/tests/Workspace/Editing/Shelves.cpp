/*
 * Checks how shelves hold, show and move controls on a stage: which rows they take, how their tilt
 * maps blocks to pixels, and how dragging, snapping, guides, deletion and undo behave. The fixture
 * places controls and sends mouse events, and pixelOf() turns block positions into the pixels
 * those events need, on the backing shelf or on the shelf passed to it. Rows grow upwards, so a
 * shelf's nearer edge lies below its own row. Several results are read after settle(), and undo is
 * mostly judged by comparing manager.saveData() before and after.
 */
#include <numbers>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"

namespace {

using namespace WsAlignmentFlag;
using enum WsEventType;
using Shelves = EditedStage;

constexpr float upright = std::numbers::pi_v<float> / 2;

}  // namespace

TEST_F(Shelves, areFoundAtWholeRowsOnly)
{
    const auto low = shelves().createShelfAtRow(1), high = shelves().createShelfAtRow(5);
    const auto middle = shelves().createShelfAtRow(3);
    // Asking for an occupied row returns the shelf that is already there, and the rotation of 1
    // passed here leaves its default tilt alone.
    EXPECT_EQ(shelves().createShelfAtRowWithRotation(5, 1), high);
    EXPECT_FLOAT_EQ(high->rotationAngle(), WsShelf::defaultRotationAngle);
    // The backing shelf comes first, then the others from the highest row down: 5, 3, 1.
    EXPECT_EQ(shelves().orderedShelves(), (WsShelfManager::Shelves {shelves().backingShelf(), high, middle, low}));
    EXPECT_EQ(shelves().shelfAtRow(0), nullptr);
    // A shelf between rows answers to neither neighbour by rounding: at 2.5 it is not found as row
    // 2.
    middle->_setRow(2.5F);
    EXPECT_EQ(shelves().shelfAtRow(2), nullptr);

    // Overflow goes one row down, 5 - 1 = 4. Below row 1 it does not use row 0 but starts again at
    // the top, as it does for the backing shelf.
    const float top = std::floor(float(stage().unitSize().height())) - 1;
    EXPECT_EQ(shelves().overflowShelfForCurrentShelf(*high)->row(), 4);
    EXPECT_EQ(shelves().overflowShelfForCurrentShelf(*low)->row(), top);
    EXPECT_EQ(shelves().overflowShelfForCurrentShelf(*shelves().backingShelf())->row(), top);
}

TEST_F(Shelves, aControlIsHitWhereItsShelfShowsIt)
{
    const auto control = placeOnShelf(40);
    const auto shelf = control->shelf();
    EXPECT_EQ(shelf->currHeight(), 11);
    // The shelf's block row 0 meets the backing shelf at the shelf's own row, 40, and block row 11
    // is its nearer edge, with a smaller pixel y.
    EXPECT_NEAR(pixelOf({30, 0}, shelf).y(), pixelOf({30, 40}).y(), 0.01);
    EXPECT_LT(pixelOf({30, 11}, shelf).y(), pixelOf({30, 0}, shelf).y() - 10);
    const auto back = shelf->blockLocationConvertingPoint(pixelOf({30, 6}, shelf));
    EXPECT_NEAR(back.x(), 30, 0.05);
    EXPECT_NEAR(back.y(), 6, 0.05);
    // The control's own origin is block (20, 1) of its shelf, so this ties the control's
    // projection to the shelf's.
    EXPECT_NEAR(control->projectPointToForeground({0, 0}).y(), pixelOf({20, 1}, shelf).y(), 0.01);
    // The same block numbers name two places: (30, 6) on the shelf is inside the control, while
    // (30, 6) on the backing shelf is far below row 40 and hits nothing.
    EXPECT_EQ(stage().targetObjectForEvent(*eventAt(pixelOf({30, 6}, shelf))), control);
    EXPECT_EQ(stage().targetObjectForEvent(*eventAt(pixelOf({30, 6}))), nullptr);
}

TEST_F(Shelves, rowAndTiltStayWithinTheView)
{
    const auto shelf = placeOnShelf(40)->shelf();
    // Angles out of range are clamped. The upper end shows as a true angle of 0, and the lower end
    // lies a fixed amount above yCorrection(), so it moves with the correction.
    shelf->setRotationAngle(3);
    EXPECT_EQ(shelf->trueRotationAngle(), 0);
    shelf->setRotationAngle(-1);
    EXPECT_NEAR(shelf->rotationAngle(), shelf->yCorrection() + 0.0918594, 1e-5);
    // NaN compares false with both limits, so a plain clamp by comparisons could let it through.
    shelf->setTrueRotationAngle(NAN);
    EXPECT_TRUE(std::isfinite(shelf->trueRotationAngle()));
    shelf->setRow(1000);
    EXPECT_FLOAT_EQ(shelf->row(), float(stage().unitSize().height()) - 1);

    shelf->_setRow(8);
    shelf->setRotationAngle(WsShelf::defaultRotationAngle);
    const float before = shelf->rotationAngle();
    // From row 8 the nearer edge would come to 8 - 11 = -3. Such a turn is refused as a whole, and
    // the angle keeps its former value instead of going to the nearest one that fits.
    shelf->setRotationAngle(upright);  // its 11 blocks would reach below the view
    EXPECT_EQ(shelf->rotationAngle(), before);
    settle();
    shelf->setRow(-5);
    EXPECT_GT(shelf->row(), 1);
}

TEST_F(Shelves, aMoveIsOneStepOfUndoWithTheShelfThatItDisplaces)
{
    const auto control = placeOnShelf(20);
    const auto moved = control->shelf(), other = placeOnShelf(70)->shelf();
    const auto saved = manager.saveData();
    const float angle = moved->trueRotationAngle();
    drag({pixelOf({100, 20}), pixelOf({100, 30})});
    EXPECT_EQ(moved->row(), 20) << "a shelf that does not show cannot be grabbed";
    stage().mouseDragSelection(*eventAt(pixelOf({100, 20}), LeftMouseUp));

    // Selecting the control makes its shelf show, which the press below needs in order to grab it.
    selectOnly({control});
    send(LeftMouseDown, pixelOf({100, 20}));
    // While the dragged shelf is over row 70, the shelf from there stands in at row 20, where the
    // drag began. Moving on to 60.5 frees row 70 and sends it back, so the swap is worked out anew
    // during the drag.
    send(LeftMouseDragged, pixelOf({100, 70.5}));
    EXPECT_EQ(other->row(), 20);
    send(LeftMouseDragged, pixelOf({100, 60.5}));
    EXPECT_EQ(other->row(), 70);
    send(LeftMouseDragged, pixelOf({100, 70.25}));
    send(LeftMouseUp, pixelOf({100, 70.25}));
    // The drop keeps the fraction of the row, and the tilt changes along with the row.
    EXPECT_NEAR(moved->row(), 70.25, 0.02);
    EXPECT_GT(moved->trueRotationAngle(), angle);
    EXPECT_EQ(undo.undoActionName(), "Move Shelf");

    const auto afterwards = manager.saveData();
    undoStep();
    // The whole saved layout is compared, so one undo has to bring back both shelves and the tilt.
    EXPECT_TRUE(manager.saveData() == saved);
    redoStep();
    EXPECT_TRUE(manager.saveData() == afterwards);
}

TEST_F(Shelves, aDragOfTheNearerEdgeTilts)
{
    const auto control = placeOnShelf(40);
    const auto shelf = control->shelf();
    selectOnly({control});
    const float before = shelf->trueRotationAngle();
    const auto edge = pixelOf({100, 11}, shelf);
    // A press on the edge without any movement must not add an undo step, so the last action is
    // still the placing of the control.
    drag({edge});
    EXPECT_EQ(undo.undoActionName(), "Add Screen Control");
    // The edge is pulled down by 5.5 of the shelf's 11 blocks. That is a sine of 0.5, so about
    // 0.524 radians are added to the tilt.
    drag({edge, edge + pixelOf({0, 0}) - pixelOf({0, 5.5})});
    EXPECT_NEAR(shelf->trueRotationAngle(), before + std::asin(0.5), 0.01);
    EXPECT_EQ(undo.undoActionName(), "Rotate Shelf");
    undoStep();
    EXPECT_EQ(shelf->trueRotationAngle(), before);
}

TEST_F(Shelves, aMoveThatIsCutShortClosesItsUndoGroup)
{
    // Each ending interrupts a drag that has opened an undo group. If the group stayed open, later
    // actions would fall into the same step.
    const std::pair<const char*, std::function<void()>> endings[] = {
        {"another mode", [&] { setMode(WsWindowMode::Edit), setMode(WsWindowMode::Layout); }},
        {"deselected", [&] { stage().removeAllKeyPluginElements(), send(LeftMouseUp, {}); }},
        {"deleted", [&] { stage().deleteAllKeyPluginElements(); }},
        {"another layout", [&] { manager.loadData(); }},
    };
    int row = 20;
    for (const auto& [how, end] : endings) {
        // The increment happens here, before the press reads row, so the four shelves stand at 30,
        // 40, 50 and 60.
        selectOnly({placeOnShelf(row += 10)});
        send(LeftMouseDown, pixelOf({100, double(row)}));
        send(LeftMouseDragged, pixelOf({100, row + 2.5}));
        EXPECT_EQ(undo.groupingLevel(), 1) << how;
        end();
        settle();
        EXPECT_EQ(undo.groupingLevel(), 0) << how;
    }
}

TEST_F(Shelves, undoPutsADeletedControlBackOnItsShelfBetweenTheRows)
{
    const auto first = placeOnShelf(40), second = placeOnShelf(40, 60);
    assign(*first, Port(), 3);
    // Row 40.5 cannot be found again by a search for whole rows, so undo has to keep the exact
    // row.
    first->shelf()->_setRow(40.5F);
    const auto saved = manager.saveData();
    // Deleting one of two controls leaves their shelf and the backing shelf, 2 in all. An empty
    // list stands for every control on the stage, and then the shelf goes too, so undo has to make
    // it again.
    for (const auto& [deleted, left] : {std::pair(Controls {first}, 2), std::pair(Controls {}, 1)}) {
        selectOnly(deleted.empty() ? stage().viewObjects() : deleted);
        stage().deleteAllKeyPluginElements();
        settle();
        EXPECT_EQ(shelves().shelves().size(), left);
        undoStep();
        EXPECT_EQ(shelves().shelves().size(), 2);
        EXPECT_TRUE(manager.saveData() == saved);
    }
    // The identity is taken before loading, as it is what finds the control on the stage
    // afterwards.
    const auto identity = first->identity();
    ASSERT_TRUE(manager.loadData(saved));
    EXPECT_EQ(stage().pluginForIdentity(identity)->shelf()->row(), 40.5F);
}

TEST_F(Shelves, edgesAndCentresSnapWithinABlock)
{
    place<LabelledControl>({10, 10, 10, 10});  // its label ends at 13
    const struct {
        const char* what;
        QRectF rect;
        int flags;
        // The coordinate of the edge or centre that met something, not of the rectangle's origin:
        // a right edge at 15.5 + 4 = 19.5 gives 20, and a top edge at 5.5 + 4 = 9.5 gives 10.
        QPointF snapped;
        int found;
    } cases[] = {
        {"left edges", {10.4, 40, 4, 4}, LeftEdge, {10, 40}, LeftEdge},
        {"exactly a block apart", {11, 40, 4, 4}, LeftEdge, {11, 40}, 0},
        {"side by side", {20.5, 12, 4, 4}, LeftEdge, {20, 12}, LeftEdge},
        {"not side by side", {20.5, 20, 4, 4}, LeftEdge, {20.5, 20}, 0},
        {"the right edge, not the origin", {15.5, 40, 4, 4}, RightEdge, {20, 40}, RightEdge},
        {"below it", {12, 5.5, 4, 4}, TopEdge, {12, 10}, TopEdge},
        {"the closer of two, as measured from the first", {10.5, 40, 9.5, 4}, LeftEdge | HorizontalCenter, {15, 40},
            HorizontalCenter},
        {"the middle of the stage", {67.5, 40, 4, 4}, HorizontalCenter, {70, 40}, HorizontalCenter},
        {"a label drops the other flags", {10.5, 13.5, 0, 0}, LeftEdge | LabelLine, {10, 13}, LabelLine},
    };
    // Copied by value because the call writes to flags: what goes in is what may snap, and what
    // comes out is what did. In the case of two candidates the left edge is 0.5 away from 10 and
    // the centre, 15.25, only 0.25 from 15, so the centre wins.
    for (auto [what, rect, flags, snapped, found] : cases) {
        EXPECT_EQ(shelves().backingShelf()->restrictRectIgnoringPluginsOfType(rect, {}, flags), snapped) << what;
        EXPECT_EQ(flags, found) << what;
    }
}

TEST_F(Shelves, guidesShowWhereEdgesMeet)
{
    place({10, 10, 10, 10});
    const auto dragged = place({40, 10, 4, 10});
    const auto background = shelves().backingShelf();
    // Guides are measured at 16 units to a block and run across the full stage.
    const auto size = stage().unitSize() * 16;
    const auto across = [&](double y) { return QLineF(0, 16 * y, size.width(), 16 * y); };
    const auto down = [&](double x) { return QLineF(16 * x, 0, 16 * x, size.height()); };
    // Where both edges meet, the shared centre at 15 gets no line of its own. Otherwise centres
    // count too: 13 + 4 / 2 = 15 beside the control, and 68 + 4 / 2 = 70 in the middle of the
    // stage.
    const std::pair<QRectF, QList<QLineF>> cases[] = {
        {{40, 10, 4, 10}, {across(10), across(20)}},
        {{40, 13, 4, 4}, {across(15)}},
        {{13, 50, 4, 4}, {down(15)}},
        {{68, 50, 4, 4}, {down(70)}},
        {{40, 50, 4, 4}, {}},
    };
    background->setManipulationStyle(0x707);
    for (const auto& [rect, guides] : cases) {
        dragged->setUnitRect(rect);
        background->setDragPlugin(dragged);
        settle();
        EXPECT_EQ(background->guides(), guides) << rect.x() << ", " << rect.y();
    }

    const auto onShelf = placeOnShelf(60, 55);
    // The backing shelf shows the guide even though the drag belongs to another shelf. The last
    // case above left it without guides, so this line comes from the new drag.
    onShelf->shelf()->setDragPlugin(onShelf);
    settle();
    EXPECT_EQ(background->guides(), QList {down(70)});
    onShelf->shelf()->setDragPlugin(nullptr);
    settle();
    EXPECT_TRUE(background->guides().isEmpty());
}

TEST_F(Shelves, controlsAreMadeFromListsWhereTheyFit)
{
    const auto existing = placeOnShelf(30)->shelf();
    const struct {
        const char* className;
        QPointF location;
        // Empty where creation must fail: a full block or more beyond the left edge, at the right
        // edge of the 140 blocks, at NaN, or for a class that is no control.
        std::optional<QPointF> placed;
        float row = 0;
    } cases[] = {
        {"LabelledControl", {5, -3}, QPointF(5, 0)},
        {"LabelledControl", {-0.5, 5}, QPointF(-0.5, 5)},
        {"LabelledControl", {-1, 5}, {}},
        {"LabelledControl", {140, 5}, {}},
        {"LabelledControl", {5, NAN}, {}},
        {"WsPluginIdentity", {5, 5}, {}},
        {"ShelfControl", {5, 29}, QPointF(5, 0), 30},
        {"ShelfControl", {5, 49}, QPointF(5, 1), 50},
    };
    for (const auto& [className, location, placed, row] : cases) {
        // The call may replace this pointer. A control that sits on a shelf ends up on the one at
        // row 30 or on a new one at row 50, and the others stay on the backing shelf.
        auto shelf = shelves().backingShelf();
        const auto control = shelves().createPluginWithPlist(
            {{"Class", className}, {"SitsOnShelf", row > 0}}, nullptr, location, {4, 2}, false, shelf);
        ASSERT_EQ(bool(control), placed.has_value()) << className << " at " << location.x();
        if (control) {
            EXPECT_EQ(control->renderLocation(), *placed);
            EXPECT_EQ(shelf->row(), row);
        }
    }

    const auto over = pixelOf({70, 5}, existing);
    EXPECT_EQ(shelves().shelfForDragLocationAndSize(over, {4, 2}), shelves().backingShelf());
    // Until the dragged item says that it sits on a shelf, even a point over one belongs to the
    // backing shelf.
    stage().setDraggingPlist({{"SitsOnShelf", true}});
    EXPECT_EQ(shelves().shelfForDragLocationAndSize(over, {4, 2}), existing);
    EXPECT_FALSE(shelves().shelfExistsForDragLocationAndSizeIgnoring(over, {4, 2}, existing));
    EXPECT_EQ(shelves().shelfForDragLocationAndSize({-500, -500}, {4, 2}), nullptr);
}

TEST_F(Shelves, aControlDoesNotFitAStageThatEndsBelowItsShelf)
{
    const auto low = placeOnShelf(40), high = placeOnShelf(80);
    // The question also selects what does not fit. Row 80 still fits a height of 80 but not 60,
    // and a width of 40 is too narrow for the lower control as well.
    EXPECT_FALSE(stage().itemExistsSelectOutsideOfTargetSize({140, 80}));
    EXPECT_TRUE(stage().itemExistsSelectOutsideOfTargetSize({140, 60}));
    EXPECT_TRUE(selectionIs({high}));
    EXPECT_TRUE(stage().itemExistsSelectOutsideOfTargetSize({40, 60}));
    EXPECT_TRUE(selectionIs({low, high}));
}

TEST_F(Shelves, coverAsManyRowsAsTheyShowOn)
{
    const auto shelf = shelves().createShelfAtRowWithRotation(14, 0.6F);
    stage().addViewItems(
        {WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>({18, 1, 86, 18}, shelf, stage())});
    settle();
    // The tilted shelf must hide as many rows of the backing shelf as its height in blocks claims,
    // so both edges are compared in pixels.
    const double nearerEdge = shelf->row() - shelf->blockSizeRespectingBounds().height();
    EXPECT_NEAR(pixelOf({70, nearerEdge}).y(), pixelOf({70, shelf->currHeight()}, shelf).y(), 0.1);
}
