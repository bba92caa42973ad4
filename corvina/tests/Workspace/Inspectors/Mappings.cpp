/*
 * Checks the arithmetic that derives one target's graph from another's, then the inspector of a
 * knob with two targets: volume in slot 0 and pan in slot 1. The fixture maps both, builds the
 * inspector's views and makes slot 0 current. The tests then act through the inspector's setters,
 * its table model, the mouse or the shared graph panel, and read the result from the mapping
 * objects. Where a test undoes something, endAction() has to close the step first. Tests that need
 * the engine send a control position through a mapping and look at what the strip or the control
 * does.
 */
#include <QTableView>

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/RelationGraph.h"
#include "corvina/Source/Workspace/Controls/Inspectors/ValueIncrements.h"
#include "corvina/Source/Workspace/Controls/Mixer/InspectorMappingTable.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "frameworks/Tessel/Scrubber.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

using enum MappingRelation;

// relationGraph() gets where the first and the further target stand and the first one's graph. It
// returns a graph that puts the further target at its present value for the present position,
// clipped to 0 to 1.
TEST(RelationGraph, leadsAFurtherTargetFromWhereBothStand)
{
    // The expected rows take this as the straight line from (0, 0) to (1, 1).
    const auto line = defaultTransformGraph();
    // Offset adds the difference: from 0.5 to 0.75 the line rises by 0.25 and so reaches 1 at x =
    // 0.75. Proportional multiplies: from 0.5 to 0.25 it ends at 0.5. Where one of the two values
    // is 0 there is no usable ratio, and the rows expect the same as for Offset. Meeting keeps the
    // ends and bends the line through the present point, here (0.25, 0.75).
    const struct {
        MappingRelation relation;
        float first, other;
        // The graph is the first target's. An unknown relation is expected to give an empty graph,
        // which is not the same as no result.
        TransformGraph graph, expected;
    } cases[] {
        {Offset, 0.5F, 0.75F, line, {{0, 0.25}, {0.75, 1}}},
        {Offset, 0.5F, 0.25F, line, {{0.25, 0}, {1, 0.75}}},
        {Offset, 0.5F, 0.5F, line, line},
        {Offset, 1, 0, line, {{0, 0}, {1, 0}}},
        {Offset, 0, 1, line, {{0, 1}, {1, 1}}},
        {Offset, 0, 0.5F, {{0, 0}, {0.5, 0}, {0.5, 1}, {1, 1}}, {{0, 0.5}, {0.5, 0.5}, {0.5, 1}}},
        {Proportional, 0.5F, 0.25F, line, {{0, 0}, {1, 0.5}}},
        {Proportional, 0.25F, 0.5F, line, {{0, 0}, {0.5, 1}}},
        {Proportional, 0, 0.25F, line, {{0, 0.25}, {0.75, 1}}},
        {Proportional, 0.25F, 0, line, {{0.25, 0}, {1, 0.75}}},
        {Meeting, 0.25F, 0.75F, line, {{0, 0}, {0.25, 0.75}, {1, 1}}},
        {Meeting, 0, 0.75F, line, {{0, 0.75}, {1, 1}}},
        {Meeting, 1, 0, line, {{0, 0}, {1, 0}}},
        {MappingRelation(7), 0.25F, 0.75F, line, {}},
    };
    // The relation is printed as a number, since the rows include one that has no enumerator.
    for (const auto& each : cases)
        EXPECT_EQ(relationGraph(each.relation, each.first, each.other, each.graph), each.expected)
            << int(each.relation) << " from " << each.first << " to " << each.other;
    // A graph with a curved segment has no result at all, so a caller must test the optional
    // before using it.
    EXPECT_EQ(
        relationGraph(Offset, 0, 1, {{0, 0}, {.x = 1, .y = 1, .isCurve = true, .cpx = 1, .cpy = 0}}), std::nullopt);
}

// The inspector of a knob that drives volume and pan in edit mode.
class MappingInspector : public MixerStage {
protected:
    // The order gives the slots their meaning: volume has to be the first target, because the
    // graph of pan is reckoned from it.
    MappingInspector()
    {
        setMode(WsWindowMode::Edit);
        volume = mapToStrip(knob, BaseplateParameter::Volume);
        patch->insertParameterMappingAtVirtualIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Pan), 1,
            knob->identity());
        // Read back from slot 1, so that the tests look at the object that the inspector works on.
        pan = inspector().parameterMappingAtIndex(1);
        views = inspector().editInspectorViews();
        // Tests of pan therefore select slot 1 themselves or use the setters that take an index.
        inspector().setCurrentMappingIndex(0);
        // Closes the set-up as a step of its own, so that the first undo in a test takes back what
        // the test did and not the mappings.
        endAction();
    }
    // Runs while the knob, its controller and the document still exist. The inspector lets go of
    // its views before the fixture drops its own hold on them.
    ~MappingInspector() override
    {
        inspector().destroyViews();
        views = {};
    }

    // The cast throws std::bad_cast if the knob's controller is of another type, so a wrong set-up
    // fails at once.
    WsPMixerController& inspector() const { return dynamic_cast<WsPMixerController&>(*knob->controller()); }
    // The model behind the table, with one row for each slot: row 0 is volume and row 1 is pan.
    QAbstractItemModel& rows() const { return *dynamic_cast<QTableView&>(*views.mappingTable).model(); }
    // Reads the number to be edited, not the text on show. QVariant::toInt() gives 0 for what is
    // no number.
    int cell(int row, int column) const { return rows().data(rows().index(row, column), Qt::EditRole).toInt(); }

    // Initialised before the constructor's body runs, which already maps it.
    MixerControl knob = add("Round Knob");
    std::shared_ptr<WsParameterMapping> volume, pan;
    WsPluginController::Views views;
};

// An emptied slot keeps its place, so the index of pan stays 1, and what is set on the empty slot
// must reach neither pan nor the object that stands for emptiness.
TEST_F(MappingInspector, rangesAreThoseOfTheSlotsAlsoBehindAnEmptyOne)
{
    // Writes to slot 1 while slot 0 is the current one.
    inspector().setRangeLowForMappingIndex(20, 1);
    EXPECT_EQ(pan->rangeLow(), 20);
    // Empties slot 0 without moving pan down to it.
    patch->convertToVirtualMappingAtIndexForPluginIdentity(0, knob->identity());
    inspector().setCurrentMappingIndex(1);
    inspector().setRangeHigh(30);
    EXPECT_EQ(pan->rangeHigh(), 30);
    inspector().setCurrentMappingIndex(0);
    // There is no mapping here to take the 5. Pan still having 30 shows that the index was not
    // applied to the next real mapping instead.
    inspector().setRangeHigh(5);
    EXPECT_EQ(pan->rangeHigh(), 30);
    EXPECT_FALSE(WsNoParameterMapping::emptyMapping()->isRangeHighSet()) << "all empty slots share it";
}

// Inversion does not swap the stored ends, only the cells that show them. With 10 to 40 stored,
// the low cell reads 40 and the high cell 10, so an entry has to be written to the opposite end.
TEST_F(MappingInspector, theTableShowsAnInvertedRangeWithItsEndsExchanged)
{
    using enum MappingTableModel::Column;
    // Without a second row the indexes below would be invalid and setData() would have nothing to
    // change.
    ASSERT_EQ(rows().rowCount(), 2);
    rows().setData(rows().index(1, RangeLow), 10);
    rows().setData(rows().index(1, RangeHigh), 40);
    rows().setData(rows().index(1, InvertRange), Qt::Checked, Qt::CheckStateRole);
    EXPECT_EQ(cell(1, RangeLow), 40);
    EXPECT_EQ(cell(1, RangeHigh), 10);
    // The low cell stands for the stored high end now: 30 replaces the 40, and the 10 stays.
    rows().setData(rows().index(1, RangeLow), 30);
    EXPECT_EQ(pan->rangeHigh(), 30);
    EXPECT_EQ(pan->rangeLow(), 10);
    // The graph cannot be edited while the range is inverted, and that holds for this row alone.
    EXPECT_FALSE(rows().index(1, Transform).flags() & Qt::ItemIsEnabled);
    EXPECT_TRUE(rows().index(0, Transform).flags() & Qt::ItemIsEnabled);
}

TEST_F(MappingInspector, theTableTellsScreenReadersWhatIsMapped)
{
    // Just the ending is checked, so the words in front of the parameter's name may change.
    const auto name = rows().index(1, MappingTableModel::Mapping).data(Qt::AccessibleTextRole).toString();
    EXPECT_TRUE(name.endsWith(", Pan")) << qPrintable(name);
}

// For this action the limits of the output are fixed, although canEditRange() still says yes. Code
// that enables the output limits has to ask canEditYRange().
TEST_F(MappingInspector, theRangeOfTheCurrentPatchIsThatOfTheConcert)
{
    using enum MappingTableModel::Column;
    EXPECT_TRUE(inspector().canEditYRange());
    addPatch("Another");
    // Replaces volume in slot 0. Pan stays in slot 1 and shows that the other row can still be
    // edited.
    patch->setMappingAtIndexForPluginIdentity(WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
                                                  int32_t(WsAction::CurrentPatch), {}, &document),
        0, knob->identity());
    endAction();
    EXPECT_TRUE(inspector().canEditRange());
    EXPECT_FALSE(inspector().canEditYRange());
    EXPECT_FALSE(rows().index(0, RangeHigh).flags() & Qt::ItemIsEnabled);
    EXPECT_TRUE(rows().index(1, RangeHigh).flags() & Qt::ItemIsEnabled);
}

// Selection and current mapping follow each other in both directions. With several rows selected
// no mapping counts as selected, and setting the index reduces the selection to that one row
// again.
TEST_F(MappingInspector, oneSelectedRowIsTheCurrentMapping)
{
    auto& table = dynamic_cast<QTableView&>(*views.mappingTable);
    table.show();
    table.selectRow(1);
    EXPECT_EQ(inspector().currentMappingIndex(), 1);
    table.selectAll();
    EXPECT_FALSE(inspector().mappingIsSelected());
    inspector().setCurrentMappingIndex(0);
    // The selection is read after the pending events have been handled.
    settle();
    EXPECT_EQ(table.selectionModel()->selectedRows().size(), 1);
    EXPECT_TRUE(table.selectionModel()->isRowSelected(0));
}

// The drag goes 80 pixels down, far out of the cell where it began, and the table refreshes on the
// way. Neither may end the drag or split it into several undo steps.
TEST_F(MappingInspector, aRangeIsDraggedInTheTableHoweverFarTheMouseGoes)
{
    using enum MappingTableModel::Column;
    auto& table = dynamic_cast<QTableView&>(*views.mappingTable);
    table.resize(600, 200);
    showOnScreen(table);
    // Asks the table anew at each call, as the place of a cell may change with the layout.
    const auto placeOf = [&](int column) { return table.visualRect(rows().index(1, column)).center(); };
    const int highest = pan->rangeHigh();
    Mouse mouse {*table.viewport()};
    mouse.press(placeOf(RangeHigh));
    for (int y = 8; y <= 80; y += 8) {
        mouse.move(placeOf(RangeHigh) + QPoint(0, y));
        settle();  // the table shows each value
    }
    mouse.release(placeOf(RangeHigh) + QPoint(0, 80));
    // The value counts from where the button went down: all 80 pixels divided by the pixels of a
    // step. Downwards is less.
    EXPECT_EQ(pan->rangeHigh(), highest - 80 / Scrubber::pixelsPerStep);
    // Pressing in the row has also made it the current one; the fixture had left slot 0 current.
    EXPECT_EQ(inspector().currentMappingIndex(), 1);
    EXPECT_TRUE(inspector().mappingIsSelected());
    endAction();
    undo.undo();
    EXPECT_EQ(pan->rangeHigh(), highest) << "in one step";

    // Inverting disables the Transform cell. Slot 0 is made current again so that the click below
    // has something to change.
    inspector().setRangeIsFlippedForMappingIndex(true, 1);
    inspector().setCurrentMappingIndex(0);
    settle();
    mouse.click(placeOf(Transform));
    EXPECT_EQ(inspector().currentMappingIndex(), 1) << "also by a cell that is disabled";
}

// With 40 to 50 the ends are 10 steps apart, so a drag of 20 steps pushes one end past the other
// and takes it along. Going back must restore the pushed end too, as long as the button is down.
TEST_F(MappingInspector, anEndOfARangeThatIsDraggedTooFarInTheTableBringsTheOtherOneBack)
{
    using enum MappingTableModel::Column;
    auto& table = dynamic_cast<QTableView&>(*views.mappingTable);
    table.resize(600, 200);
    showOnScreen(table);
    inspector().setRangeLowForMappingIndex(40, 1);
    inspector().setRangeHighForMappingIndex(50, 1);
    for (const bool isFlipped : {false, true}) {
        inspector().setRangeIsFlippedForMappingIndex(isFlipped, 1);
        // Moving up raises a value, hence -1 for the low end and 1 for the high one: both
        // directions lead towards the other end.
        for (const auto& [column, direction] : {std::pair(RangeLow, -1), std::pair(RangeHigh, 1)}) {
            // The cell's place is read after the table has taken in the inversion or the drag
            // before.
            settle();
            const auto place = table.visualRect(rows().index(1, column)).center();
            // When inverted, the low cell shows the 50 and has to go down to meet the 40, so the
            // direction turns round.
            const auto at = [&, way = isFlipped ? -direction : direction](
                                int steps) { return place + QPoint(0, way * steps * Scrubber::pixelsPerStep); };
            Mouse mouse {*table.viewport()};
            mouse.press(place);
            mouse.move(at(20));
            EXPECT_EQ(pan->rangeLow(), pan->rangeHigh());
            // 15 steps are still beyond the distance of 10, so the ends stay together on the way
            // back.
            mouse.move(at(15));
            EXPECT_EQ(pan->rangeLow(), pan->rangeHigh());
            // Back at the start both ends have their old values, which the next round relies on.
            mouse.move(place);
            mouse.release(place);
            EXPECT_EQ(std::pair(pan->rangeLow(), pan->rangeHigh()), std::pair(40, 50)) << column << isFlipped;
        }
    }
}

// The panel is shared, so it has to show whichever mapping is current and pass its edits on to the
// inspector as its delegate.
TEST_F(MappingInspector, theGraphPanelEditsTheCurrentMappingWithTheOthersBehindIt)
{
    const auto light = inspector().mappingGraphImage();
    inspector().openGraphPanel();
    auto& graph = WsGraphPanelController::graph();
    ASSERT_EQ(graph.delegate(), &inspector());
    // Lifts the lower end: the output covers the upper half, from 0.5 to 1.
    const TransformGraph bent {{0, 0.5}, {1, 1}};
    inspector().editableGraphDidChange(bent);
    EXPECT_EQ(volume->storedGraph(), bent);
    EXPECT_EQ(graph.graphPoints(), bent);
    EXPECT_NE(inspector().mappingGraphImage().image(), light.image());
    inspector().setRangeLow(20);
    EXPECT_EQ(graph.ymin(), 20);

    inspector().setCurrentMappingIndex(1);
    // Pan has no graph of its own, so the default line is shown, not the bent one of volume.
    EXPECT_EQ(graph.graphPoints(), defaultTransformGraph());
    // An inverted mapping has no graph to edit, so the panel closes.
    inspector().setRangeIsFlipped(true);
    EXPECT_FALSE(WsGraphPanelController::sharedInstance().graphPanel()->isVisible());

    inspector().setCurrentMappingIndex(0);
    // The reset also takes back the range, which began at 20 since the change above. An empty
    // stored graph stands for the default one.
    EXPECT_TRUE(inspector().editableGraphWasReset());
    EXPECT_EQ(volume->rangeLow(), volume->minLongValue());
    EXPECT_TRUE(volume->storedGraph().isEmpty());
}

// A new graph moves the volume at once, so undo has to restore the volume with the graph, but not
// if the volume has been changed in the meantime.
TEST_F(MappingInspector, undoOfAGraphTakesBackTheValueThatItGave)
{
    document.corvinaEngine()->mappingEngine().sendThroughMapping(volume, 1);
    const auto before = piano->longVolume();
    // Three changes without endAction() in between make one step, so a single undo must lead back
    // to the value before the first.
    for (const double top : {0.4, 0.3, 0.2})  // as during a drag
        inspector().editableGraphDidChange({{0, 0}, {1, top}});
    const auto after = piano->longVolume();
    EXPECT_LT(after, before);
    endAction();
    undo.undo();
    // The value arrives some time after the undo, so the test waits for it.
    EXPECT_TRUE(eventually([&] { return piano->longVolume() == before; }));
    undo.redo();
    EXPECT_TRUE(eventually([&] { return piano->longVolume() == after; }));

    // A fade to silence after the edit. Undoing the graph must not bring back the loud value from
    // before.
    document.corvinaEngine()->mappingEngine().sendThroughMapping(volume, 0);
    undo.undo();
    EXPECT_TRUE(staysTrue([&] { return piano->longVolume() == 0; })) << "it was faded out since";
    EXPECT_TRUE(volume->storedGraph().isEmpty());
}

// With the top at 0.5 the position 0.75 gives 0.375, with 0.2 it gives 0.15. If undo restored the
// graph and left pan at 0.15, the engine would read that as position 0.3 and move the control
// there.
TEST_F(MappingInspector, theControlStaysWhereItIsWhenTheGraphOfAFurtherTargetIsUndone)
{
    auto& engine = document.corvinaEngine()->mappingEngine();
    inspector().setCurrentMappingIndex(1);
    engine.sendThroughMapping(pan, 0.75F);
    // Each graph is a step of its own, so that undo leads from one graph to the other and not to
    // the default.
    for (const double top : {0.5, 0.2}) {
        inspector().editableGraphDidChange({{0, 0}, {1, top}});
        endAction();
    }
    const auto staysThere = [&] {
        return staysTrue([&] {
            // Lets the engine compare parameters with controls, which is when a wrong value would
            // move the control.
            document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary);
            engine.lookForChanges();
            return std::abs(pan->inputController()->objectValue() - 0.75F) < 0.02F;
        });
    };
    EXPECT_TRUE(staysThere());
    undo.undo();
    EXPECT_TRUE(staysThere()) << pan->inputController()->objectValue();
    undo.redo();
    EXPECT_TRUE(staysThere()) << pan->inputController()->objectValue();
}

// Both patches map the same knob, the second one to another strip. The panel stays open and must
// change its content with the patch, while the edit stays in the patch where it was made.
TEST_F(MappingInspector, theGraphPanelShowsThePatchThatIsPlayed)
{
    const auto next = addPatch("Organ");
    const auto organ = ConcertWithLayout::add(WsChannelType::Instrument, next);
    next->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(organ, BaseplateParameter::Volume), 0,
        knob->identity());
    const TransformGraph bent {{0, 0.5}, {1, 1}};
    inspector().openGraphPanel();
    inspector().editableGraphDidChange(bent);
    select(next);
    EXPECT_EQ(WsGraphPanelController::graph().graphPoints(), defaultTransformGraph());
    select(patch);
    EXPECT_EQ(WsGraphPanelController::graph().graphPoints(), bent);
}

// Choosing a relation computes the graph anew from the default line and the present values, not
// from the graph of the relation chosen before.
TEST_F(MappingInspector, aRelationThatTheUserChoosesIsTheOneUsed)
{
    inspector().setCurrentMappingIndex(1);
    inspector().setRelationType(int(Meeting));
    EXPECT_EQ(inspector().relationType(), int(Meeting));
    EXPECT_EQ(
        pan->storedGraph(), *relationGraph(Meeting, volume->floatValue(), pan->floatValue(), defaultTransformGraph()));
    endAction();
    inspector().setRelationType(int(Proportional));
    EXPECT_EQ(pan->storedGraph(),
        *relationGraph(Proportional, volume->floatValue(), pan->floatValue(), defaultTransformGraph()));
    endAction();
    // Two undos pass Meeting and end at Offset, the relation that held before the user chose one.
    for (const auto earlier : {Meeting, Offset}) {
        undo.undo();
        EXPECT_EQ(inspector().relationType(), int(earlier)) << "the menu goes back with the graph";
    }
    undo.redo();
    undo.redo();
    EXPECT_EQ(inspector().relationType(), int(Proportional));
}

// At position 0.25 an inverted volume stands at 0.75. The graph of pan has to use the position for
// x and the volume's real value for the relation, or pan would jump at the first move.
TEST_F(MappingInspector, aFurtherTargetStartsFromWhereItStandsAlsoIfTheFirstOneIsInverted)
{
    auto& engine = document.corvinaEngine()->mappingEngine();
    inspector().setRangeIsFlipped(true);
    constexpr float place = 0.25F;
    engine.sendThroughMapping(volume, place);
    ASSERT_NEAR(volume->floatValue(), 1 - place, 0.01);
    const auto before = pan->longValue();
    inspector().setCurrentMappingIndex(1);
    for (const auto relation : {Offset, Proportional, Meeting}) {
        inspector().setRelationType(int(relation));
        engine.sendThroughMapping(pan, place);
        EXPECT_NEAR(pan->longValue(), before, 1) << int(relation);
        // At 0.35 the volume would be lower, about 0.65, so pan has to fall as well.
        engine.sendThroughMapping(pan, place + 0.1F);
        EXPECT_LT(pan->longValue(), before) << "it follows the first target down";
        // Puts pan back, so that the next relation starts from the same place.
        engine.sendThroughMapping(pan, place);
    }
}

// At position 0.5 the first graph gives 0.1 and the second gives 0. In the second a volume of 0
// fits any position up to 0.8, so the position cannot be worked out from the value alone.
TEST_F(MappingInspector, aFurtherTargetStartsFromWhereItStandsAlsoIfTheFirstOneHasAGraph)
{
    auto& engine = document.corvinaEngine()->mappingEngine();
    const auto before = pan->longValue();
    for (const auto& graph : {TransformGraph {{0, 0}, {0.5, 0.1}, {1, 1}}, TransformGraph {{0, 0}, {0.8, 0}, {1, 1}}}) {
        // An edited graph goes to the current mapping, so volume is selected before it and pan
        // after it.
        inspector().setCurrentMappingIndex(0);
        inspector().editableGraphDidChange(graph);
        constexpr float place = 0.5F;
        engine.sendThroughMapping(volume, place);
        inspector().setCurrentMappingIndex(1);
        for (const auto relation : {Offset, Proportional, Meeting}) {
            inspector().setRelationType(int(relation));
            engine.sendThroughMapping(pan, place);
            EXPECT_NEAR(pan->longValue(), before, 1) << int(relation);
        }
    }
}

// Narrowing the range to 40 leaves the louder volume as it is. No position of the control gives
// that value any more, and pan must still start from where it stands at position 1.
TEST_F(MappingInspector, aFurtherTargetStartsFromWhereItStandsAlsoIfTheFirstOneIsBeyondItsRange)
{
    auto& engine = document.corvinaEngine()->mappingEngine();
    engine.sendThroughMapping(volume, 1);
    inspector().setRangeHigh(40);
    document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary);
    engine.lookForChanges();
    // The case exists only while the volume is above the new limit.
    ASSERT_GT(volume->longValue(), 40);
    const auto before = pan->longValue();
    inspector().setCurrentMappingIndex(1);
    for (const auto relation : {Offset, Proportional, Meeting}) {
        inspector().setRelationType(int(relation));
        engine.sendThroughMapping(pan, 1);
        EXPECT_NEAR(pan->longValue(), before, 1) << int(relation);
    }
}

// For a parameter with two states the match is made by inverting the range instead of by a graph.
// Here Solo is on and Mute is off, so one button could not hold both without it.
TEST_F(MappingInspector, aSwitchThatStandsOtherwiseIsInvertedAsOneStepOfUndo)
{
    const auto button = add("Button", {40, 40, 12, 17});
    const auto mute = mapToStrip(button, BaseplateParameter::Mute);
    patch->insertParameterMappingAtVirtualIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Solo), 1,
        button->identity());
    auto& ofButton = dynamic_cast<WsPMixerController&>(*button->controller());
    const auto solo = ofButton.parameterMappingAtIndex(1);
    piano->setSoloed(true);
    ASSERT_NE(mute->floatValue(), solo->floatValue());
    endAction();
    ofButton.makeGraphForMapping(*solo);
    EXPECT_TRUE(solo->rangeIsFlipped());
    endAction();
    undo.undo();
    EXPECT_FALSE(solo->rangeIsFlipped());

    // With Mute inverted, Mute off means that the button is on. That agrees with Solo on, so the
    // inversion goes away or stays away.
    mute->setRangeIsFlipped(true);
    ofButton.makeGraphForMapping(*solo);
    EXPECT_FALSE(solo->rangeIsFlipped()) << "the button is on, and so is Solo";
    // Now the button is on and Solo is off, which needs the inversion again.
    piano->setSoloed(false);
    ofButton.makeGraphForMapping(*solo);
    EXPECT_TRUE(solo->rangeIsFlipped());
}

// The states differ in both rounds; what decides is whether the target is a trigger, as a trigger
// has no state that could disagree.
TEST_F(MappingInspector, aTriggerIsNotInvertedAsItHasNoState)
{
    // A maximum of 1 makes the mapping binary, which is asserted below.
    struct Switch : ScriptedMapping {
        int32_t maxLongValue() const override { return 1; }
    };
    const auto button = add("Button", {40, 40, 12, 17});
    const auto mute = mapToStrip(button, BaseplateParameter::Mute);
    auto& ofButton = dynamic_cast<WsPMixerController&>(*button->controller());
    patch->insertParameterMappingAtVirtualIndexForPluginIdentity(make<Switch>(), 1, button->identity());
    const auto start = std::dynamic_pointer_cast<Switch>(ofButton.parameterMappingAtIndex(1));
    ASSERT_TRUE(start && start->isBinary());
    piano->setMuted(true);
    // The trigger comes first, while nothing has inverted the range yet.
    for (const bool isTrigger : {true, false}) {
        start->isTrigger = isTrigger;
        ofButton.makeGraphForMapping(*start);
        EXPECT_EQ(start->rangeIsFlipped(), !isTrigger);
    }
}

// The accepted tags are -1 and 2 to 9. Others are ignored and leave the choice as it was, here the
// 9 from the end of the first loop.
TEST_F(MappingInspector, theLabelsTextsAreChosenFromOneMenu)
{
    for (const int tag : {-1, 2, 3, 4, 5, 6, 7, 8, 9}) {
        inspector().setTextOptionsPopup(tag);
        EXPECT_EQ(inspector().textOptionsPopup(), tag);
    }
    for (const int nothing : {0, 1, 10}) {
        inspector().setTextOptionsPopup(nothing);
        EXPECT_EQ(inspector().textOptionsPopup(), 9);
    }
}

}  // namespace
