// A transform graph under the mouse and the keyboard.
#include <gtest/gtest.h>

#include <QToolButton>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/registerClasses.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/testing/Screen.h"

namespace {

// Drives an editable transform graph with simulated mouse and key events and compares the points
// it then holds, written as text. GraphEditing works on a bare view of fixed size, where at()
// turns numbers into pixels; GraphPanel works on the graph inside the shared panel. In both, an
// Inspector is the delegate: it receives finished changes, counts them, stores the points and
// sends them straight back through show(). A test can therefore compare what the view shows with
// what it has reported, and some tests reset the count once their points are prepared.
constexpr int pixelsPerStep = 3;
// 36 pixels lie above the plot, and a margin of 2 runs around it. The view's fixed size and at()
// both count on these numbers, so they have to change together.
constexpr int top = 36 + 2;

// Like an inspector, it puts the graph back into the view as soon as it is told of a change.
struct Inspector : WsEditableGraphDelegate {
    // The view keeps a pointer to this object as its delegate, so constructing a second Inspector
    // on the same view takes the changes away from the first.
    explicit Inspector(WsEditableGraph& view) : view(view) { view.setDelegate(this); }

    void editableGraphDidChange(const TransformGraph& points) override
    {
        // The points are stored before show(), because show() sends the stored graph; in the other
        // order the view would get its old points back.
        ++changes;
        graph = points;
        show();
    }
    void presetSelectedWithGraph(const QString&, const TransformGraph&) override {}
    TransformGraph defaultGraph() const override { return fallback; }
    // Sends points and range together. In the range, top() is the lowest output and bottom() the
    // highest, the reverse of how they lie on the screen.
    void show() { view.setGraphXminXmaxYminYmax(graph, range.left(), range.right(), range.top(), range.bottom()); }

    WsEditableGraph& view;
    TransformGraph graph = defaultTransformGraph();
    TransformGraph fallback;
    // Made from two corner points, so right() and bottom() are exactly 127. A QRect made from a
    // width and height of 127 would end at 126.
    QRect range {QPoint(0, 0), QPoint(127, 127)};
    int changes = 0;
};

// Shows the view at three pixels per step, with the labels hidden so that the plot fills a known
// rectangle. The classes are registered first, and the view gets the focus because some tests send
// it keys.
struct GraphEditing : testing::Test {
    GraphEditing()
    {
        registerClasses();
        view.setHideXLabels(true);
        view.setHideYLabels(true);
        // 127 steps of 3 pixels and two margins of 2 give 385 pixels; the height has another 36
        // for the strip above the plot, which makes 421.
        view.setFixedSize(127 * pixelsPerStep + 4, 127 * pixelsPerStep + 4 + 36);
        inspector.show();
        showOnScreen(view);
        view.setFocus();
    }

    // The pixel that stands for these numbers from 0 to 127.
    static QPoint at(int input, int output)
    {
        // Outputs grow upwards and pixels downwards, hence 127 - output. For 40,100 this gives x =
        // 2 + 120 = 122 and y = 38 + 81 - 1 = 118.
        return {2 + input * pixelsPerStep, top + (127 - output) * pixelsPerStep - 1};
    }
    // What the graph's points stand for, and whether they are selected: "0,0 64,64* 127,127".
    static QString textOf(const TransformGraph& graph)
    {
        // Coordinates are stored from 0 to 1 and rounded to steps of 127, so 0.5 reads as 64. A
        // "c" marks a point whose segment on the left is a curve, and it comes before the star.
        QStringList texts;
        for (const auto& point : graph)
            texts << QStringLiteral("%1,%2%3%4")
                         .arg(qRound(point.x * 127))
                         .arg(qRound(point.y * 127))
                         .arg(point.isCurve ? "c" : "")
                         .arg(point.isSelected ? "*" : "");
        return texts.join(' ');
    }
    QString shown() const { return textOf(view.graphPoints()); }
    void drag(QPoint from, QPoint to)
    {
        mouse.press(from);
        mouse.move(to);
        mouse.release(to);
    }

    // The order of these members matters: the inspector and the mouse are both constructed with
    // the view.
    WsEditableGraph view;
    Inspector inspector {view};
    Mouse mouse {view};
};

TEST_F(GraphEditing, aClickSetsAPointAndTheNextOneInItsColumnItsHeight)
{
    // The click adds a point and leaves it selected. The second click is in the same column, 40,
    // so it changes that point's height instead of adding another.
    mouse.click(at(40, 100));
    EXPECT_EQ(shown(), "0,0 40,100* 127,127");
    mouse.click(at(40, 20));
    EXPECT_EQ(shown(), "0,0 40,20* 127,127");
    EXPECT_EQ(inspector.changes, 2);
    EXPECT_EQ(textOf(inspector.graph), shown());
    EXPECT_TRUE(isUpToDate(view));
}

TEST_F(GraphEditing, aDragSweepsNeighboursAwayUntilItReturns)
{
    mouse.click(at(40, 100));
    mouse.click(at(60, 100));
    inspector.changes = 0;
    mouse.press(at(40, 100));
    // The point passes 60 on its way to 80, so the neighbour there disappears from the view.
    // Turning back to 50 brings it back, because the sweep depends on where the drag is now and
    // not on where it has been.
    mouse.move(at(80, 90));
    EXPECT_EQ(shown(), "0,0 80,90* 127,127");
    mouse.move(at(50, 90));
    EXPECT_EQ(shown(), "0,0 50,90* 60,100 127,127");
    EXPECT_EQ(inspector.changes, 0) << "only the release counts";
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(shown(), "0,0 40,100* 60,100 127,127");
    // The button is still down after Escape, but the drag has ended: neither this move nor the
    // release may change or report anything.
    mouse.move(at(80, 90));
    mouse.release(at(80, 90));
    EXPECT_EQ(inspector.changes, 0) << "cancelled";

    drag(at(40, 100), at(80, 90));
    EXPECT_EQ(textOf(inspector.graph), "0,0 80,90* 127,127");
    EXPECT_EQ(inspector.changes, 1);
}

TEST_F(GraphEditing, aDraggedPointLeavesTheOneInTheColumnWhereItLands)
{
    constexpr double keys = 49;  // 27 / 49.0 * 49 is less than 27
    inspector.range = QRect(QPoint(48, 0), QPoint(48 + int(keys), 127));
    // Starts every drag from the same four points, moves the one at key 10 and returns how many
    // points remain: 4 if the one at key 27 survives, 3 if it was swept away.
    const auto pointsAfterDragTo = [&](double key) {
        inspector.graph = {{0, 0}, {10 / keys, 0.5}, {27 / keys, 0.8}, {1, 1}};
        inspector.show();
        const auto place = [](double atKey) {
            // Truncates to a whole pixel of the 381 in the plot: key 10 is at 77, and 26.5, 27.5
            // and 28.5 are at 206, 213 and 221. The height of 190 pixels is about the 0.5 of the
            // dragged point.
            return at(0, 0) + QPoint(int(atKey / keys * 127 * pixelsPerStep), -190);
        };
        drag(place(10), place(key));
        return inspector.graph.size();
    };
    EXPECT_EQ(pointsAfterDragTo(26.5), 4);
    // Pixel 213 is about key 27.4, in the column of the other point, and both stay. Pixel 221 is
    // about key 28.4, past that column, so the point at 27 goes.
    EXPECT_EQ(pointsAfterDragTo(27.5), 4);
    EXPECT_EQ(pointsAfterDragTo(28.5), 3);
}

TEST_F(GraphEditing, selectedPointsMoveTogetherAndStopTogether)
{
    mouse.click(at(40, 100));
    mouse.click(at(60, 100));
    inspector.changes = 0;
    // Begins away from the line, so it draws a selection rectangle, and both inner points lie
    // within it.
    drag(at(30, 90), at(70, 110));
    EXPECT_EQ(shown(), "0,0 40,100* 60,100* 127,127");
    EXPECT_EQ(inspector.changes, 0) << "a selection is no change";
    // Dragging one selected point moves both by -10 and +27, so 40 and 60 become 30 and 50, at
    // height 127.
    drag(at(60, 100), at(50, 127));
    EXPECT_EQ(shown(), "0,0 30,127* 50,127* 127,127");
    // The mouse moves 50 to the left, but the first point has only 30 to go. Both stop after 30,
    // which keeps the 20 between them.
    drag(at(50, 127), at(0, 100));
    EXPECT_EQ(shown(), "0,0 0,100* 20,100* 127,127") << "the first one is at the edge";
}

TEST_F(GraphEditing, aSegmentMovesWithBothItsEnds)
{
    mouse.click(at(40, 100));
    mouse.click(at(80, 100));
    mouse.click({3, 3});  // beside the graph, which selects nothing
    // The press hits the line between the two points and not a point, so both ends go down by 40.
    drag(at(60, 100), at(60, 60));
    EXPECT_EQ(shown(), "0,0 40,60 80,60 127,127");
    mouse.click(at(60, 60));
    EXPECT_EQ(shown(), "0,0 40,60 60,60 80,60 127,127") << "nothing stays selected";
}

TEST_F(GraphEditing, anAlternateClickMakesASegmentACurveAndBack)
{
    for (const auto modifier : {Qt::AltModifier, Qt::ShiftModifier}) {
        // The curve flag belongs to the point at the right end of the segment, which is why
        // graph[1] is examined. Both ends become selected.
        mouse.click(at(64, 64), modifier);
        EXPECT_EQ(shown(), "0,0* 127,127c*");
        EXPECT_EQ(inspector.graph[1].cpx, 0.5);
        EXPECT_EQ(inspector.graph[1].cpy, 0.5) << "it still looks straight";

        drag(at(64, 64), at(64, 90));
        // convertGraph samples the graph at 128 inputs, and entry 64 is the height under the
        // mouse. The tolerance of one step allows for pixels and sampling.
        EXPECT_NEAR(convertGraph(inspector.graph, 128)[64] * 127, 90, 1) << "it passes the mouse";
        mouse.click(at(64, 90), modifier);
        EXPECT_EQ(shown(), "0,0 127,127*");
    }
    // Three changes for each modifier: the curve is made, bent and made straight again. The second
    // round starts from the straight line that the first one leaves.
    EXPECT_EQ(inspector.changes, 6);
}

TEST_F(GraphEditing, aPressBendsACurveAtOnce)
{
    mouse.click(at(64, 64), Qt::ShiftModifier);
    inspector.changes = 0;
    mouse.press(at(64, 67));
    // The press is 3 above the line, near enough to take hold of the curve, and bends it before
    // any move. The view shows this, while the delegate hears nothing until the release.
    EXPECT_NEAR(convertGraph(view.graphPoints(), 128)[64] * 127, 67, 0.7);
    EXPECT_EQ(inspector.changes, 0);
    mouse.release(at(64, 67));
    EXPECT_EQ(inspector.changes, 1);
    // A release without a move counts as a click, which sets a point on the curve. The right part
    // keeps its curve flag.
    EXPECT_EQ(shown(), "0,0 64,67* 127,127c");
}

TEST_F(GraphEditing, allPointsCanBeDeleted)
{
    inspector.fallback = {{0, 0.5}, {1, 0.5}};
    // This press is far from the flat line at 0.5. Delete has no effect while the button is down,
    // and Escape ends the gesture before the release.
    mouse.press(at(64, 10));
    QTest::keyClick(&view, Qt::Key_Delete);
    EXPECT_EQ(inspector.changes, 0) << "not while the mouse is down";
    QTest::keyClick(&view, Qt::Key_Escape);
    mouse.release(at(64, 10));

    // A rectangle from corner to corner selects both end points, so Backspace leaves no point at
    // all.
    drag({1, 1}, {view.width() - 1, view.height() - 1});
    QTest::keyClick(&view, Qt::Key_Backspace);
    EXPECT_EQ(inspector.changes, 1);
    EXPECT_TRUE(inspector.graph.isEmpty());
    settle();
    // The delegate has stored an empty graph and the view shows defaultGraph() in its place: 0.5 *
    // 127 = 63.5, which rounds to 64. Standing in is not an edit, so the count stays at 1.
    EXPECT_EQ(shown(), "0,64 127,64") << "the default graph stands in for none";
    EXPECT_EQ(inspector.changes, 1);
}

TEST_F(GraphEditing, keysOfTheProgramPassAndEditingKeysDoNot)
{
    const auto takesOverride = [&](Qt::Key key, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::ShortcutOverride, key, modifiers);
        // Qt creates events as accepted, so without this line the answer would be true even for a
        // key that the view does not want. An accepted ShortcutOverride keeps the key from the
        // program's shortcuts.
        event.ignore();
        QApplication::sendEvent(&view, &event);
        return event.isAccepted();
    };
    EXPECT_TRUE(takesOverride(Qt::Key_Delete, {}));
    EXPECT_FALSE(takesOverride(Qt::Key_Up, Qt::ControlModifier)) << "the previous patch";
}

TEST_F(GraphEditing, typedNumbersAreThoseOfTheLabels)
{
    struct Case {
        QRect range;
        QPoint typed;
        QPointF point;
    };
    const auto rangeOf = [](int xmin, int xmax, int ymin, int ymax) {
        return QRect(QPoint(xmin, ymin), QPoint(xmax, ymax));
    };
    // Typed numbers are placed within the range: in 36 to 96, 66 is (66 - 36) / 60 = 0.5, and in
    // -127 to 127, 0 is 127 / 254 = 0.5. The last case lies outside on both axes and is clamped to
    // the corner 0,127.
    const Case cases[] {
        {rangeOf(0, 127, 0, 127), {64, 127}, {64 / 127.0, 1}},
        {rangeOf(36, 96, -127, 127), {66, 0}, {0.5, 0.5}},
        {rangeOf(0, 22, 200, 300), {15, 250}, {15 / 22.0, 0.5}},
        {rangeOf(0, 127, 0, 127), {-5, 500}, {0, 1}},
    };
    for (const auto& [range, typed, point] : cases) {
        inspector.range = range;
        inspector.graph = {{0, 0}, {0.4, 0.4}, {1, 1}};
        inspector.graph[1].isSelected = true;
        inspector.show();
        EXPECT_EQ(view.ymin(), range.top());
        view.setSelectedPointXY(typed.x(), typed.y());
        // Looks for the selected point instead of index 1. It relies on the point still being
        // selected after the number is entered.
        const auto moved = *std::ranges::find_if(inspector.graph, [](const auto& p) { return p.isSelected; });
        EXPECT_EQ(QPointF(moved.x, moved.y), point) << typed.x();
        const auto low = range.topLeft(), high = range.bottomRight();
        const QPoint expected(std::clamp(typed.x(), low.x(), high.x()), std::clamp(typed.y(), low.y(), high.y()));
        EXPECT_EQ(view.selectedPointValues(), expected);
    }
}

TEST_F(GraphEditing, aPointTypedOntoAnotherReplacesIt)
{
    mouse.click(at(40, 100));
    mouse.click(at(60, 90));
    // The selected point is the one at 60. Typing 40 puts it exactly on the other one, which gives
    // way; a drag into an occupied column leaves both.
    view.setSelectedPointXY(40, 20);
    EXPECT_EQ(shown(), "0,0 40,20* 127,127");
}

TEST_F(GraphEditing, aRangeHasAtLeastOneStep)
{
    // Equal or reversed ends become the lower one plus a step: 60 to 61, and 5 to 6. The click is
    // taken in this small range, after which the inspector puts 0 to 127 back.
    view.setXminXmaxYminYmax(60, 60, 5, 3);
    EXPECT_EQ(view.xmin(), 60);
    EXPECT_EQ(view.xmax(), 61);
    EXPECT_EQ(view.ymax(), 6);
    mouse.click(at(64, 64));
    EXPECT_TRUE(isUpToDate(view));
}

TEST_F(GraphEditing, aDoubleClickAsksForThePointsNumbers)
{
    QPoint values;
    QObject::connect(&view, &WsEditableGraph::editorWanted, [&](QPoint, QPoint wanted) { values = wanted; });
    mouse.click(at(40, 100));
    EXPECT_EQ(values, QPoint());
    mouse.doubleClick(at(40, 100));
    EXPECT_EQ(values, QPoint(40, 100)) << "although the change was put back into the view meanwhile";
}

TEST_F(GraphEditing, theHandIsToldWhatIsUnderIt)
{
    inspector.range = QRect(QPoint(36, -127), QPoint(96, 127));
    inspector.show();
    view.setXFormatter(std::make_shared<SegmentedNoteFormatter>());
    view.setXAxisLabel("Key");
    const auto* readout = view.findChild<QLabel*>();
    mouse.move(at(64, 64));
    ASSERT_TRUE(eventually([&] { return readout->isVisible(); }));
    // Input 64 of 127 lies at 36 + 30.2, which is key 66 or F#3. The output is that of the line at
    // this key, half way and so 0; the mouse's own height would give 1.
    EXPECT_EQ(readout->text(), "<b>Key: </b>F#3<br><b>Output: </b>0");
    view.setYAxisLabel("Offset");  // as after undo
    EXPECT_EQ(readout->text(), "<b>Key: </b>F#3<br><b>Offset: </b>0");
    mouse.press(at(64, 64));
    EXPECT_FALSE(readout->isVisible());
    mouse.release(at(64, 64));
    mouse.move(at(64, 10));
    EXPECT_FALSE(readout->isVisible()) << "away from the graph";
}

TEST_F(GraphEditing, aFlatLineIsFoundAndReadsTheSameForAnyNumberOfKeys)
{
    const auto* readout = view.findChild<QLabel*>();
    for (const int keys : {2, 5, 12, 128}) {
        inspector.range = QRect(QPoint(0, -127), QPoint(keys - 1, 127));
        inspector.graph = {{0, 0.5}, {1, 0.5}};
        inspector.show();
        // Leaves the graph first, so that the readout has to appear anew for each number of keys.
        mouse.move({3, 3});
        settle();
        mouse.move(at(40, 64));
        ASSERT_TRUE(eventually([&] { return readout->isVisible(); })) << keys;
        // Half of the range from -127 to 127 is 0, also where a few keys are spread over the whole
        // width and the mouse is between two of them.
        EXPECT_TRUE(readout->text().endsWith("</b>0")) << keys << ' ' << readout->text().toStdString();
    }
}

TEST_F(GraphEditing, aViewThatHidesInADragKeepsNothingOfIt)
{
    mouse.click(at(40, 100));
    inspector.changes = 0;
    mouse.press(at(40, 100));
    mouse.move(at(80, 90));
    view.hide();
    EXPECT_EQ(shown(), "0,0 40,100* 127,127");
    EXPECT_EQ(textOf(inspector.graph), shown());
    EXPECT_EQ(inspector.changes, 0);
    view.show();
    settle();
}

TEST_F(GraphEditing, aCopyGoesIntoAnotherGraph)
{
    mouse.click(at(40, 100));
    view.copy();
    WsEditableGraph other;
    // Emptied first, so that the points found below come from the clipboard. The selection of the
    // copied point does not come along.
    other.setGraphPoints({});
    other.paste();
    EXPECT_EQ(textOf(other.graphPoints()), "0,0 40,100 127,127");
}

// ---- The panel -----------------------------------------------------------------------------------------------------

struct GraphPanel : testing::Test {
    // Registers the classes before the shared panel is first asked for. The initializer of the
    // panel member calls it, ahead of the inspector, which needs the panel's graph.
    static WsGraphPanelController& newPanel()
    {
        registerClasses();
        return WsGraphPanelController::sharedInstance();
    }
    GraphPanel()
    {
        panel.openGraphPanel();
        // The typing tests need an active window, since they send their keys to the widget that
        // has the focus.
        EXPECT_TRUE(becomesActive(*panel.graphPanel()));
        inspector.show();
    }
    // The panel is shared by the whole process, so it is released here and the next test begins
    // with a new one.
    ~GraphPanel() override { WsGraphPanelController::releaseSharedInstance(); }

    WsGraphPanelController& panel = newPanel();
    Inspector inspector {WsGraphPanelController::graph()};
};

TEST_F(GraphPanel, numbersAreTakenByReturnAndByAClickElsewhereAndDroppedByEscape)
{
    auto& graph = WsGraphPanelController::graph();
    inspector.graph = {{0, 0}, {0.5, 0.5}, {1, 1}};
    inspector.graph[1].isSelected = true;
    inspector.show();
    // Opens the editor with 63,63, types over both numbers and leaves it open, so that the caller
    // decides how it ends. The focus widget is asked for again after Tab, because the second field
    // has it then.
    const auto type = [&](const char* input, const char* output) {
        panel.openPopUpEditorAtPointWithXY(graph.mapToGlobal(QPoint(50, 200)), 63, 63);
        EXPECT_TRUE(eventually([] { return QApplication::activePopupWidget() != nullptr; }));
        settle();
        auto* popUp = QApplication::activePopupWidget();
        QTest::keyClicks(popUp->focusWidget(), input);
        QTest::keyClick(popUp->focusWidget(), Qt::Key_Tab);
        QTest::keyClicks(popUp->focusWidget(), output);
        return popUp;
    };
    const auto selected = [&] { return graph.selectedPointValues().value_or(QPoint()); };

    QTest::keyClick(type("20", "100")->focusWidget(), Qt::Key_Return);
    EXPECT_EQ(selected(), QPoint(20, 100));
    EXPECT_EQ(inspector.changes, 1);
    QTest::keyClick(type("40", "50")->focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(selected(), QPoint(20, 100));
    // Escape closes the editor and not the panel behind it.
    EXPECT_TRUE(panel.graphPanel()->isVisible());
    // Closing the pop-up from outside stands for a click elsewhere, and takes the numbers as
    // Return does.
    type("30", "60")->close();
    EXPECT_EQ(selected(), QPoint(30, 60));
    EXPECT_EQ(inspector.changes, 2);
}

TEST_F(GraphPanel, stepsAsideWithTheProgram)
{
    emit qGuiApp->applicationStateChanged(Qt::ApplicationInactive);
    EXPECT_FALSE(panel.graphPanel()->isVisible());
    emit qGuiApp->applicationStateChanged(Qt::ApplicationActive);
    EXPECT_TRUE(panel.graphPanel()->isVisible());
    // A panel that was closed on purpose stays closed when the program becomes active again.
    panel.closeGraphPanel();
    emit qGuiApp->applicationStateChanged(Qt::ApplicationInactive);
    emit qGuiApp->applicationStateChanged(Qt::ApplicationActive);
    EXPECT_FALSE(panel.graphPanel()->isVisible());
}

TEST_F(GraphPanel, itsButtonsGiveSixGraphs)
{
    QList<TransformGraph> graphs;
    for (int button = 0; button <= 7; ++button) {
        inspector.changes = 0;
        panel.graphPresetButtonPressed(button);
        // Buttons 0 and 7 lie just outside the valid numbers and must change nothing. As only
        // graphs not yet seen are collected, six of them means that no two buttons give the same
        // one.
        EXPECT_EQ(inspector.changes, button >= 1 && button <= 6) << button;
        if (inspector.changes == 1 && !graphs.contains(inspector.graph))
            graphs << inspector.graph;
    }
    EXPECT_EQ(graphs.size(), 6);
    panel.clearGraph();
    panel.graphPresetButtonPressed(1);
    EXPECT_EQ(inspector.changes, 0);
}

TEST_F(GraphPanel, itsOtherButtonsInvertAndResetTheGraph)
{
    const auto press = [&](const QString& name, Qt::KeyboardModifiers keys = {}) {
        for (auto* button : panel.graphPanel()->findChildren<QToolButton*>())
            if (button->accessibleName() == name)
                QTest::mouseClick(button, Qt::LeftButton, keys);
        return WsGraphPanelController::graph().graphPoints();
    };
    const TransformGraph bent {{0, 0.25}, {0.5, 0.5}, {1, 1}};
    WsGraphPanelController::graph().setGraphPoints(bent);
    EXPECT_EQ(press("Invert Graph"), xInvert(bent));
    EXPECT_EQ(press("Reset Graph"), defaultTransformGraph());
    // One change for each button; setGraphPoints above is not reported. After clearGraph the count
    // no longer rises.
    EXPECT_EQ(inspector.changes, 2);
    panel.clearGraph();
    press("Reset Graph");
    EXPECT_EQ(inspector.changes, 2);
}

TEST_F(GraphPanel, itsRangeFieldsAskTheDelegate)
{
    struct Ranged : Inspector {
        using Inspector::Inspector;
        bool canEditYRange() const override { return isAllowed; }
        std::optional<int> maxRange() const override { return 1000; }
        void setYMax(int value) override
        {
            range.setBottom(value);
            show();
        }
        bool isAllowed = false;
    };
    // Takes the fixture's inspector's place as the graph's delegate.
    Ranged ranged(WsGraphPanelController::graph());
    ranged.show();
    panel.setYhigh(500);
    // The delegate refuses the edit, so the old limit stays. Once it is allowed, setYMax stores
    // the 500 and shows it, while the panel's own ymax() is the 1000 from maxRange().
    EXPECT_EQ(WsGraphPanelController::graph().ymax(), 127);
    ranged.isAllowed = true;
    panel.setYhigh(500);
    EXPECT_EQ(WsGraphPanelController::graph().ymax(), 500);
    EXPECT_EQ(panel.ymax(), 1000);
}

}  // namespace
