/*
 * Checks the machinery beneath the controls: the order of work in a tick, the thread that makes
 * the ticks, the translation of Qt events, and the geometry between window and stage. For the
 * order of work, a control that records its calls is put on the stage, events are queued for it,
 * and the record is compared after ticks made by hand. The timing tests need no stage and give the
 * thread plain functions, with periods chosen so that an unwanted tick would show. The geometry
 * tests compare matrices and points with values that can be worked out from the size of the view.
 */
#include <gmock/gmock.h>

#include <QMouseEvent>
#include <future>
#include <shared_mutex>

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsEventQueue.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsGLMeshInstance.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/CalculateThread.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/WsThreadedNotificationObject.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/tests/Workspace/ShownStage.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/ui/GLContext.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using StageTicks = ShownStage;
using StageProjection = ShownStage;

// Writes down what the tick does with it.
class Witness : public WsPKBPlugin {
public:
    static std::shared_ptr<Witness> on(WsStandardWorkspace& stage)
    {
        registerClass<Witness>("Witness");  // a control that is removed is archived for undo
        const auto witness = pluginWithRectInShelfStandardWorkspace<Witness>(
            {0, 10, 86, 20}, stage.shelfManager()->backingShelf(), stage);
        stage.addViewItems({witness});
        return witness;
    }
    // Setting hasChanged makes needsCalculate() true, so the same tick that runs the event also
    // calculates this control.
    void invokeMouseAction(WsMouseEvent& event) override
    {
        calls.push_back("event " + std::to_string(int(event.type())));
        // An event may change the layout.
        standardWorkspace()->calcLock();
        // If the lock could not be taken while an event runs, the test would hang just above.
        standardWorkspace()->calcUnlock();
        hasChanged = true;
        standardWorkspace()->setNeedsCalculate();
    }
    bool needsCalculate() const override { return hasChanged; }
    // Clears hasChanged, so that one change leads to one calculation. The flag tells a full
    // regeneration from a plain one, and element 12 of the matrix, the shift along x, shows which
    // layout the regeneration used.
    void calculateDynamicsWithIntervalTransformMatrixRegenerate(double, const WsMatrix& matrix, bool all) override
    {
        calls.push_back(all ? "regenerate at " + std::to_string(int(matrix[12])) : "calculate");
        hasChanged = false;
    }
    std::vector<std::string> takeCalls() { return std::exchange(calls, {}); }

private:
    std::vector<std::string> calls;
    bool hasChanged = false;
};

// The target is set by hand, so no search under the mouse takes place and the location can stay at
// the origin.
std::shared_ptr<WsMouseEvent> eventFor(const WsEvent::Target& target, const WsInputEvent& input)
{
    const auto event = WsMouseEvent::mouseEventWithEventAtLocation(input, {});
    event->setTargetObject(target);
    return event;
}

// Adds up the distances along x and y, and the sum has to be below the tolerance. A failure prints
// the actual point.
testing::AssertionResult isNear(const QPointF& point, const QPointF& expected, qreal tolerance = 0.05)
{
    if ((point - expected).manhattanLength() < tolerance)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << point.x() << ", " << point.y();
}

}  // namespace

TEST_F(StageTicks, runsEventsInOrderThenCalculatesOnlyWhatHasChanged)
{
    stage().pauseCalculate();
    const auto touched = Witness::on(stage());
    const auto other = Witness::on(stage());
    const auto removed = Witness::on(stage());
    stage().setViewSize({1500, 900});
    stage().calculate();
    // The stage has 4/3 units for each point of the view: a width of 1500 makes 2000 units, and
    // half of them lies left of the middle.
    EXPECT_THAT(other->takeCalls(), ElementsAre("regenerate at -1000"));
    // Empties the records of the regeneration, so that later only the effects of the events are
    // left.
    touched->takeCalls();
    removed->takeCalls();

    using enum WsEventType;
    // The Meta key turns the left button into the right one, so the last event is recorded as type
    // 4. The one without a target must be passed over without stopping those behind it.
    for (const auto& event : {eventFor(touched, {LeftMouseDown}), eventFor(nullptr, {LeftMouseDown}),
             eventFor(removed, {LeftMouseDown}), eventFor(touched, {LeftMouseUp, Qt::MetaModifier})})
        stage().eventQueue().addEvent(event);
    // Its event is already queued and must be dropped, not delivered to a control that has left
    // the stage.
    stage().removeViewItems({removed});
    stage().calculate();
    // A second tick without new events must add nothing: two events and one calculation remain in
    // the record.
    stage().calculate();
    EXPECT_THAT(touched->takeCalls(), ElementsAre("event 1", "event 4", "calculate"));
    EXPECT_THAT(other->takeCalls(), IsEmpty());
    EXPECT_THAT(removed->takeCalls(), IsEmpty());
}

TEST_F(StageTicks, notifierCallsEachObserverOnceOnTheCalculateThread)
{
    static constexpr NotificationName<int> counted {"Counted"};
    std::vector<int> fromAny, fromDocument;
    std::atomic<bool> hasHeardLast = false;
    const auto main = std::this_thread::get_id();
    auto& notifier = stage().calculateThreadNotifier();
    auto& center = NotificationCenter::defaultCenter();
    // An observer lasts as long as the returned object is kept. This one is let go before anything
    // is posted, so a call would be a failure.
    auto removed = notifier.addObserver(counted, nullptr, [] { ADD_FAILURE(); });
    const auto first = notifier.addObserver(counted, &document, [&](int count) { fromDocument.push_back(count); });
    const auto second = notifier.addObserver(counted, nullptr, [&](int count) {
        EXPECT_NE(std::this_thread::get_id(), main);
        // The inner post is delivered at once, as it comes from the calculate thread itself. So 10
        // is written down before 1, and since it has no sender, the observer of the document does
        // not hear it.
        if (count == 1)
            center.post(counted, nullptr, 10);  // heard before this call goes on
        fromAny.push_back(count);
        hasHeardLast = count == 3;
    });
    removed = {};

    center.post(counted, &document, 1);
    center.post(counted, &view, 2);
    // This tick runs on the test's thread. It must not deliver the waiting notifications here, or
    // the comparison of thread ids above would fail.
    stage().calculate();  // as in a resize
    center.post(counted, &document, 3);
    ASSERT_TRUE(eventually([&] { return hasHeardLast.load(); }));
    EXPECT_THAT(fromAny, ElementsAre(10, 1, 2, 3));
    EXPECT_THAT(fromDocument, ElementsAre(1, 3));
}

TEST(StageThreads, timerDoesNotCatchUp)
{
    using namespace std::chrono;
    constexpr milliseconds period(20);
    std::vector<steady_clock::time_point> ticks;
    std::promise<void> enough;
    {
        const auto tick = [&] {
            // The first tick takes ten periods. A timer that made up for them would run the next
            // ticks without a pause.
            if (ticks.empty())
                std::this_thread::sleep_for(10 * period);
            ticks.push_back(steady_clock::now());
            // The comparison is for equality because further ticks may follow, and a promise that
            // is set twice throws.
            if (ticks.size() == 5)
                enough.set_value();
        };
        // The thread is destroyed at the end of the inner scope, before ticks is read.
        const CalculateThread thread(period, {[] {}, tick, [] {}});
        enough.get_future().wait();
    }
    // Four intervals would take 80 ms; 60 ms leaves room for one that is cut short.
    EXPECT_GE(ticks[4] - ticks[0], 3 * period);
}

TEST(StageThreads, hurriedTickComesAtOnceButNotTwiceInARow)
{
    std::atomic<int> ticks = 0;
    // With a period of an hour, the first tick comes by itself and a second one within the test
    // can only come from hurry().
    CalculateThread thread(std::chrono::hours(1), {[] {}, [&] { ++ticks; }, [] {}});
    ASSERT_TRUE(eventually([&] { return ticks == 1; }));
    thread.hurry();
    EXPECT_TRUE(eventually([&] { return ticks == 2; }));
    // This comes right after a hurried tick and must not bring on another at once.
    thread.hurry();
    EXPECT_TRUE(staysTrue([&] { return ticks == 2; }));
}

TEST(StageThreads, ticksAreRarerAtRestAndItsEndHurries)
{
    using namespace std::chrono;
    constexpr milliseconds period(20);
    std::atomic<bool> isAtRest = false;
    std::vector<steady_clock::time_point> ticks;
    std::promise<void> enough;
    const auto tick = [&] {
        // Ticks count only from when the test has set the thread at rest. After the sixth, the
        // vector is left alone, since the test reads it while the thread still runs.
        if (!isAtRest || ticks.size() == 6)
            return;
        ticks.push_back(steady_clock::now());
        if (ticks.size() == 6)
            enough.set_value();
    };
    CalculateThread resting(period, {[] {}, tick, [] {}});
    resting.setAtRest(true);
    isAtRest = true;
    enough.get_future().wait();
    // Four intervals at the usual pace would take 4 periods; at rest they must take at least 9.
    EXPECT_GE(ticks[5] - ticks[1], 9 * period);

    std::atomic<int> count = 0;
    CalculateThread waking(hours(1), {[] {}, [&] { ++count; }, [] {}});
    waking.setAtRest(true);
    ASSERT_TRUE(eventually([&] { return count == 1; }));
    // The hour is not over, so the second tick can only come from the end of the rest.
    waking.setAtRest(false);
    EXPECT_TRUE(eventually([&] { return count == 2; }));
}

TEST(StageThreads, viewItemsLockAdmitsItsHoldersAgainWhileAWriterWaits)
{
    ReentrantSharedMutex mutex;
    std::atomic<bool> hasWritten = false;
    std::shared_lock reading(mutex);
    std::jthread writer([&] {
        const std::unique_lock writing(mutex);
        // The thread that has the lock for writing may take it again, shared or exclusive, without
        // waiting for itself.
        const std::shared_lock readingToo(mutex);
        const std::unique_lock writingAgain(mutex);
        hasWritten = true;
    });
    // The writer is waiting by now, and this thread already reads. It must still be let in again:
    // if waiting writers went first here, both threads would wait for each other.
    EXPECT_TRUE(staysTrue([&] { return std::shared_lock(mutex) && !hasWritten; }));
    reading.unlock();
    EXPECT_TRUE(eventually([&] { return hasWritten.load(); }));
}

TEST(StageEvents, qtEventsBecomeThoseOfTheStage)
{
    using enum WsEventType;
    // Each row has the kind of event, the button that caused it, the buttons held, the modifier
    // keys and the expected type. A move has no button of its own, so the held ones decide; a
    // release goes by the released button, even if another is still down. Meta turns left into
    // right, Control does not.
    const std::tuple<QEvent::Type, Qt::MouseButton, Qt::MouseButtons, Qt::KeyboardModifiers, WsEventType> cases[] = {
        {QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, Qt::ControlModifier, LeftMouseDown},
        {QEvent::MouseButtonDblClick, Qt::LeftButton, Qt::LeftButton, Qt::MetaModifier, RightMouseDown},
        {QEvent::MouseMove, Qt::NoButton, Qt::LeftButton, Qt::MetaModifier, RightMouseDragged},
        {QEvent::MouseMove, Qt::NoButton, Qt::NoButton, Qt::MetaModifier, MouseMoved},
        {QEvent::MouseButtonRelease, Qt::RightButton, Qt::LeftButton, {}, RightMouseUp},
        {QEvent::MouseButtonRelease, Qt::MiddleButton, Qt::NoButton, {}, OtherMouseUp},
    };
    for (const auto& [kind, button, buttons, keys, type] : cases)
        EXPECT_EQ(eventFor({}, WsInputEvent::from(QMouseEvent(kind, {}, {}, button, buttons, keys)))->type(), type);

    // Qt reports 120 for one notch of the wheel, so 240 makes 2.
    const auto wheel = eventFor({}, WsInputEvent::from(QWheelEvent({}, {}, {}, {0, 240}, {}, {}, {}, false)));
    EXPECT_EQ(wheel->type(), ScrollWheel);
    EXPECT_EQ(wheel->deltaY(), 2);

    const auto click = eventFor({}, {LeftMouseDown, Qt::MetaModifier});
    // The type follows the flags as they are now, so without Meta the click is a left one again.
    // The true flags keep what was pressed at first.
    click->setModifierFlags({});
    EXPECT_EQ(click->type(), LeftMouseDown);
    EXPECT_EQ(click->trueModifierFlags(), Qt::MetaModifier);

    UserSettings::standard().setValue(100, "defaultMIDIVelocity");
    // Without pressure from a tablet, the default velocity is used: 100 / 127 = 0.787.
    EXPECT_NEAR(click->pressure(), 0.787, 0.001);
    EXPECT_EQ(eventFor({}, {.type = LeftMouseDown, .tabletPressure = 0.25F})->pressure(), 0.25F);
    UserSettings::standard().remove("defaultMIDIVelocity");
}

TEST_F(StageProjection, openGLGetsTheFrustumOfTheShownPart)
{
    UserSettings::standard().setValue(0.8, "ViewingDistance");
    stage().viewState()->updatePrefValues();
    // The value was taken over in the line before, so the setting can go again and does not reach
    // other tests.
    UserSettings::standard().remove("ViewingDistance");
    show();
    const auto expectProjection = [&](const std::function<void(GLContext&)>& reference) {
        settle();
        // The matrices belong to the GL context, so they are read on the thread that draws with
        // it.
        stage().runOnDrawThread([&] {
            auto& gl = stage().cgl_ctx();
            WsMatrix ours, theirs;
            gl.glGetFloatv(GL_PROJECTION_MATRIX, ours.elements.data());
            // The reference is built in the modelview matrix, from where it is read back, so the
            // projection under test stays as it was.
            gl.glLoadIdentity();
            reference(gl);
            gl.glGetFloatv(GL_MODELVIEW_MATRIX, theirs.elements.data());
            for (size_t i = 0; i < 16; ++i)
                EXPECT_NEAR(ours[i], theirs[i], 1e-5 * std::max(1.0F, std::abs(theirs[i]))) << i;
        });
    };
    // The stage is 2240 by 1400 units, seen from 8400 away. The near plane is at half that
    // distance, where half the width, 1120, shrinks to 560 and half the height, 700, to 350.
    expectProjection([](GLContext& gl) { gl.glFrustum(-560, 560, -350, 350, 4200, 16800); });
    EXPECT_EQ(stage().calcDisplayMatrix(), WsMatrix::translation(-1120, -700, -8400));
    stage().setPercentRect({0.5, 0.5, 0.5, 0.5});
    expectProjection([](GLContext& gl) { gl.glFrustum(0, 560, 0, 350, 4200, 16800); });

    // A square stage keeps its proportions on the screen.
    stage().setPercentRect({0, 0, 1, 1});
    stage().viewState()->setViewSize({900, 900});
    setMode(WsWindowMode::FullScreen);
    // 900 points make 1200 units, so the half of 600 becomes 300 at the near plane. The factor for
    // x undoes the stretching to the screen: at 1920 by 1080 it would be 0.5625.
    expectProjection([screen = stage().viewDisplaySize()](GLContext& gl) {
        gl.glFrustum(-300, 300, -300, 300, 4200, 16800);
        gl.glScaled(screen.height() / screen.width(), 1, 1);
    });
}

TEST_F(StageProjection, pointsGoBetweenWindowAndStage)
{
    stage().calculateAndReshapeWithSize({840, 525});
    const auto plane = stage().calcDisplayMatrix();
    // The right edge at half height. The window has 840 pixels for 2240 units, 0.375 for each,
    // which also makes the 160 units below 60 pixels wide.
    EXPECT_TRUE(isNear(stage().projectPointToWindowWithMatrix({2240, 700, 0}, plane), {840, 262.5}));
    EXPECT_NEAR(stage().projectSizeToWindowWithSizeWithMatrix({160, 80}, plane).width(), 60, 0.01);
    // Half way to the eye, a point covers what is twice as far from the middle.
    const float depth = stage().viewState()->depth();
    // The point lies 100 to the right of the middle and 50 below it, at 1120, 700. Doubled, this
    // is 200 and 100, hence 1320, 600.
    EXPECT_TRUE(isNear(stage().reprojectPointToBackgroundWithMatrix({1220, 650, depth / 2}, plane), {1320, 600}));

    stage().setPercentRect({0.5, 0.5, 0.5, 0.5});
    stage().calculate();
    EXPECT_FLOAT_EQ(stage().scaling(), 1);
    // The shown quarter begins at the middle of the 1680 by 1050 view, at 840, 525, and the point
    // is added to that.
    EXPECT_TRUE(isNear(stage().convertedPointWithPoint({10, 20}), {850, 545}));
    WsMouseEvent event({}, {420, 0});
    stage().setAdjustLocationInEvent(event);
    // Half way across a window that shows the right half is three quarters of the stage: 0.75 *
    // 2240 = 1680.
    EXPECT_TRUE(isNear(event.adjustedLocation(), {1680, 700}));
}

TEST_F(StageProjection, emptySizeComputesNothingButMakesTheNextReshapeCount)
{
    stage().calculateAndReshapeWithSize({840, 525});
    stage().viewState()->setViewSize({840, 525});
    stage().reshapeWithSize({840, 525});
    // The scaling is the size of the view over that of the window, still the old 1680 / 840. A
    // reshape to an unchanged window size does not look at the new view size.
    EXPECT_FLOAT_EQ(stage().scaling(), 2) << "the same size";
    stage().reshapeWithSize({0, 0});
    EXPECT_FLOAT_EQ(stage().scaling(), 2);
    // The empty size was remembered although nothing was computed from it, so this one counts as a
    // change and the scaling becomes 840 / 840.
    stage().reshapeWithSize({840, 525});
    EXPECT_FLOAT_EQ(stage().scaling(), 1);
}

TEST_F(StageProjection, mouseHitsAMeshWhereItIsDrawn)
{
    stage().calculateAndReshapeWithSize({1120, 700});
    const auto mesh = WsGLMesh::meshForPath(stage().meshPathInCurrentThemeForKey("Drum Pad"));
    const auto pad = WsGLMeshInstance::createTestedObjectNamedWithMesh("Button", mesh);
    const auto isHit = [&](const QPointF& location) {
        WsMouseEvent event({}, location);
        // Called for what it leaves in the event, as its result is dropped; the test of the pad
        // comes after it.
        event.targetObjectInStandardWorkspace(stage());
        return pad->isPointInEvent(event);
    };
    EXPECT_FALSE(isHit({200, 500})) << "it has no matrix yet";
    // The window has one pixel for two units, so the pad at 400, 1000 is drawn around pixel 200,
    // 500. It is about 30 pixels wide: 5 beside the middle is a hit, 30 beside it is a miss.
    pad->setDrawMatrix(stage().calcDisplayMatrix() * WsMatrix::translation(400, 1000) * WsMatrix::scale(3200));
    EXPECT_TRUE(isHit({205, 495}));
    EXPECT_FALSE(isHit({230, 500}));
    const auto bounds = pad->viewBoundsRectInWorkspace(stage());
    EXPECT_TRUE(isNear(bounds.center(), {200, 500}, 4));
    EXPECT_NEAR(bounds.width(), 30, 4);
}

TEST_F(StageProjection, outlinesShowInLayoutModeAndInEditModeWithoutAHalo)
{
    for (const auto mode : {WsWindowMode::Layout, WsWindowMode::Edit, WsWindowMode::Perform}) {
        setMode(mode);
        EXPECT_EQ(stage().showOutlineSelection(), mode != WsWindowMode::Perform);
    }
    // Once the stage is shown, the halo is enabled and takes the place of the outline in Edit
    // mode. The loop above therefore has to run before this.
    show();
    setMode(WsWindowMode::Edit);
    EXPECT_TRUE(stage().blurIsEnabled());
    EXPECT_FALSE(stage().showOutlineSelection());
}
