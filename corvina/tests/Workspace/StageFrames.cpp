/*
 * Checks what the stage draws and how often, by reading pixels back from the screen or from
 * snapshots and by counting frames. Drawing has a thread of its own, so most tests change
 * something and then wait for the pixels or the counter. A small render item with a shared counter
 * shows whether its node has been drawn, whether it got the further frames it asked for, and
 * whether its clones have been freed.
 */
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"
#include "corvina/tests/Workspace/ShownStage.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/GLContext.h"

namespace {

using StageFrames = ShownStage;
const QColor layoutGrey(16, 16, 16);

// Both pictures have the same format when they are compared, so differences in format or alpha do
// not count. A null picture is never of one colour, though an empty one would equal its empty
// counterpart.
bool isAll(const QImage& image, const QColor& color)
{
    QImage flat(image.size(), QImage::Format_RGB32);
    flat.fill(color);
    return !image.isNull() && image.convertToFormat(QImage::Format_RGB32) == flat;
}

// The background picture is a dark blue that is lighter at the bottom.
bool isBackground(const QImage& image)
{
    // Both points lie two pixels from the right edge, away from the corner where the close box
    // shows in full screen.
    const auto top = image.pixelColor(image.width() - 2, 2);
    const auto bottom = image.pixelColor(image.width() - 2, image.height() - 2);
    // With a blue of 20 at the top, for example, the bottom has to lie between 26 and 49.
    return top.blue() > top.red() && bottom.blue() > top.blue() + 5 && bottom.blue() < 50;
}

// QRect's bottom and right are the last pixels inside, hence the <=: a height of 20 from 0 reads
// the rows 0 to 19. The part has to lie within the picture; an empty part gives 0.
int brightestIn(const QImage& image, const QRect& part)
{
    int brightest = 0;
    for (int y = part.top(); y <= part.bottom(); ++y)
        for (int x = part.left(); x <= part.right(); ++x)
            brightest = std::max(brightest, qGray(image.pixel(x, y)));
    return brightest;
}

// Asks for further frames, as a pad does that is drawn lit for the last time.
struct FadingItem : WsRTItem {
    // A clone counts down its own frames but shares the counter, so a test can read from its own
    // item what has happened to the clone.
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<FadingItem>(*this); }
    int framesLeft = 3;
    // The use count of this pointer also tells how many clones are still alive.
    std::shared_ptr<std::atomic<int>> drawn = std::make_shared<std::atomic<int>>();
};
struct FadingNode : WsRenderNode {
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace)
    {
        return std::make_unique<FadingNode>(workspace);
    }
    using WsRenderNode::WsRenderNode;
    void drawItems(GLContext&, WsGLRenderer& renderer) override
    {
        for (auto& item : glItems().rtItems<FadingItem>()) {
            // Starting from 3, the item asks for another frame at 2 and at 1 and stops at 0, so it
            // is drawn three times. The |= keeps a request that another node has made in the same
            // frame.
            renderer.needsDraw |= --item.framesLeft > 0;
            ++*item.drawn;
        }
    }
};

}  // namespace

TEST_F(StageFrames, appearInASnapshotOfTheirWidget)
{
    show();
    setMode(WsWindowMode::Edit);
    EXPECT_TRUE(isBackground(snapshotOf(view).toImage()));
    EXPECT_FALSE(isBackground(view.grab().toImage())) << "Qt alone does not see the stage";
}

TEST_F(StageFrames, backgroundIsThePictureExceptInLayoutMode)
{
    show();
    EXPECT_TRUE(eventually([&] { return isBackground(screen()); }));
    setMode(WsWindowMode::Layout);
    EXPECT_TRUE(eventually([&] { return isAll(screen(), layoutGrey); }));
    setMode(WsWindowMode::Perform);
    EXPECT_TRUE(eventually([&] { return isBackground(screen()); }));
    // OpenGL reports errors for the context of the calling thread, so the question has to be put
    // on the drawing thread.
    stage().runOnDrawThread([&] { EXPECT_EQ(stage().cgl_ctx().glGetError(), GLenum(GL_NO_ERROR)); });
}

TEST_F(StageFrames, fillsTheViewAtEverySizeAndAfterItWasHidden)
{
    show();
    setMode(WsWindowMode::Layout);
    for (const QSize size : {QSize(700, 420), QSize(201, 333), QSize(640, 400)}) {
        view.resize(size);
        ASSERT_TRUE(eventually([&] { return stage().viewBoundsRect().size() == size; }));
        EXPECT_TRUE(eventually([&] { return isAll(screen(), layoutGrey); })) << size.width();
    }
    view.hide();
    deliverEvents();
    const int frames = stage().frameCount();
    // Even a forced drawing must not count a frame while the view is hidden.
    stage().drawFromResize(true);
    EXPECT_EQ(stage().frameCount(), frames);
    // The size is the same as before hiding, so the picture must return without the help of a
    // resize.
    show({640, 400});
    EXPECT_TRUE(eventually([&] { return isAll(screen(), layoutGrey); }));
}

TEST_F(StageFrames, drawsOnlyWhenSomethingHasChanged)
{
    show();
    // Set by isIdle to the count at the start of its wait; the checks after it compare with this
    // number.
    int frames = 0;
    const auto isIdle = [&] {
        frames = stage().frameCount();
        return staysTrue([&] { return stage().frameCount() == frames; }, std::chrono::milliseconds(200));
    };
    // A busy machine may still owe a frame from the start.
    const auto drawsNothing = [&] {
        if (!isIdle())
            return false;
        stage().setNeedsCalculate();
        settle();
        return stage().frameCount() == frames;
    };
    EXPECT_TRUE(eventually(drawsNothing)) << "no control has queued anything";

    stage().pauseDrawing();
    // Pauses do not add up: after two of them a single unpause is enough, and the command queued
    // meanwhile leads to exactly one frame.
    stage().pauseDrawing();
    stage().enqueueRenderCommand(RIS_REDRAW);
    EXPECT_TRUE(isIdle());
    stage().unpauseDrawing();
    EXPECT_TRUE(eventually([&] { return stage().frameCount() == frames + 1; }));

    ASSERT_TRUE(eventually(isIdle));
    NotificationCenter::defaultCenter().post(WsAppDelegate::didWakeNotification);
    EXPECT_TRUE(eventually([&] { return stage().frameCount() > frames; }));
}

TEST_F(StageFrames, rendererThatAsksForAnotherFrameGetsIt)
{
    show();
    FadingItem item;
    stage().addRenderDrawItemOfClassParentClassInBoundsRect(item, WsRenderClass::of<FadingNode>(), {}, {});
    // There was one command for the item, so the second and third frame can come only from its own
    // requests.
    EXPECT_TRUE(eventually([&] { return *item.drawn >= 3; }));
}

TEST_F(StageFrames, groupIsDrawnWholeOrNotAtAll)
{
    show();
    FadingItem item;
    stage().beginRenderGroup();
    stage().beginRenderGroup();
    stage().addRenderDrawItemOfClassParentClassInBoundsRect(item, WsRenderClass::of<FadingNode>(), {}, {});
    // Groups nest: after two beginnings the first end leaves the group open, and even a forced
    // drawing shows nothing of it.
    stage().endRenderGroup();
    stage().drawFromResize(true);
    EXPECT_EQ(*item.drawn, 0);
    stage().endRenderGroup();
    EXPECT_TRUE(eventually([&] { return *item.drawn > 0; }));
}

TEST_F(StageFrames, snapshotHasTheStagesProportionsAndNoHelpers)
{
    EXPECT_TRUE(stage().snapshot().isNull());
    show({500, 350});
    setMode(WsWindowMode::Layout);
    stage().setPercentRect({0, 0, 0.5, 0.5});
    // The width and height are negative, as in a drag towards smaller coordinates: the band spans
    // 60 to 560 and 50 to 350.
    stage().setDragShowRect(QRectF(560, 350, -500, -300));
    settle();
    const auto showsBand = [&] {
        const auto shown = screen();
        // Inside the band the grey is lighter, outside it is unchanged, and its bright edge lies
        // between the two points.
        return shown.pixelColor(150, 250) == QColor(29, 29, 29) && shown.pixelColor(400, 250) == layoutGrey
            && brightestIn(shown, {245, 250, 10, 1}) > 100;
    };
    EXPECT_TRUE(eventually(showsBand));

    // The snapshot has to be drawn while the caller holds the calculation lock, so the drawing
    // thread must not wait for that lock.
    stage().calcLock();  // an editor may take one
    const auto snapshot = stage().snapshot();
    stage().calcUnlock();
    // The stage is 1680 by 1050, a proportion of 1.6, so a width of 500 gives 312 and not the 350
    // of the view.
    EXPECT_EQ(snapshot.size(), QSize(500, 312));
    EXPECT_TRUE(isAll(snapshot, layoutGrey));
    // Zoom and band are missing in the snapshot but have to be on the screen afterwards as before.
    stage().drawFromResize(true);
    EXPECT_TRUE(eventually(showsBand));

    view.hide();
    setMode(WsWindowMode::Edit);
    EXPECT_TRUE(isBackground(stage().snapshot()));
}

TEST_F(StageFrames, closeBoxShowsInFullScreenOnly)
{
    show();
    const QRect corner(0, 0, 20, 20);
    EXPECT_TRUE(eventually([&] { return isBackground(screen()) && brightestIn(screen(), corner) < 30; }));
    setMode(WsWindowMode::FullScreen);
    EXPECT_TRUE(eventually([&] { return brightestIn(screen(), corner) > 60; }));
    EXPECT_LT(brightestIn(stage().snapshot(), corner), 30);
}

TEST_F(StageFrames, frameRateMeterShowsInTheLowerRightCornerOfSnapshotsToo)
{
    show();
    UserSettings::standard().setValue(true, "fpsMeter");
    EXPECT_TRUE(eventually([&] { return brightestIn(stage().snapshot(), {535, 325, 25, 25}) > 100; }));
    // The settings outlive the test, so the meter has to be switched off for the next one.
    UserSettings::standard().remove("fpsMeter");
}

TEST_F(StageFrames, inputGoesToTheViewAndNotToItsWindow)
{
    view.setFocusPolicy(Qt::ClickFocus);
    show();
    view.activateWindow();
    view.clearFocus();
    Mouse {view}.click({100, 100});
    EXPECT_EQ(view.focusWidget(), &view);
    // Pixels of the stage count from the bottom: in a view 350 high, 100 from the top is 250.
    EXPECT_EQ(view.pixelAt({100, 100}), QPointF(100, 250));
}

TEST_F(StageFrames, eachNewLayoutIsShownAndTheOldOneLeavesNothingBehind)
{
    show({160, 100});
    LogCapture log;
    // The variable allows many more rounds, in which a small leak adds up.
    const int rounds = qEnvironmentVariableIsSet("STAGE_ROUNDS") ? qEnvironmentVariableIntValue("STAGE_ROUNDS") : 5;
    for (int round = 0; round < rounds; ++round) {
        const auto key = stage().contextKey();
        const std::weak_ptr<WsStandardWorkspace> old = manager().standardWorkspace();
        FadingItem item;
        // Keeps asking for frames, so the layout is replaced while the stage is drawing.
        item.framesLeft = 1000;
        stage().addRenderDrawItemOfClassParentClassInBoundsRect(item, WsRenderClass::of<FadingNode>(), {}, {});
        // Odd rounds leave a command waiting on a paused stage, which has to be freed without
        // having been drawn.
        if (round % 2) {
            stage().pauseDrawing();
            stage().pauseCalculate();
            stage().addRenderDrawItemOfClassParentClassInBoundsRect(item, WsRenderClass::of<FadingNode>(), {}, {});
        }
        ASSERT_TRUE(manager().loadData(manager().saveData()));
        EXPECT_TRUE(old.expired());
        // The one pointer left is that of the test's own item.
        EXPECT_EQ(item.drawn.use_count(), 1) << "no clone is left";
        EXPECT_TRUE(WsGLAllocHelper::allObjectsForKey(key).empty());
        ASSERT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
    }
    EXPECT_TRUE(eventually([&] { return isBackground(screen()); }));
    EXPECT_EQ(log.take(), "");
}

TEST_F(StageFrames, withoutOpenGLItSaysSoOnceAndGoesOnTicking)
{
    const WsForcedGraphics noShaders({.level = 0});
    LogCapture log;
    view.show();
    WsStageView second(&document);
    second.show();
    const auto said = log.take();
    EXPECT_EQ(std::ranges::count(said, '\n'), 1) << said;
    EXPECT_TRUE(view.accessibleDescription().contains("OpenGL"));

    FadingItem item;
    stage().addRenderDrawItemOfClassParentClassInBoundsRect(item, WsRenderClass::of<FadingNode>(), {}, {});
    // Nothing will ever draw this command, so it must not be kept.
    EXPECT_EQ(item.drawn.use_count(), 1) << "commands do not pile up";
    stage().calculateAndReshapeWithSize({840, 525});
    // Half of 1680 by 1050 gives a scaling of 2: the calculation goes on without any drawing.
    EXPECT_FLOAT_EQ(stage().scaling(), 2);
    EXPECT_TRUE(stage().snapshot().isNull());
}
