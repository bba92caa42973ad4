// Panes that collapse, and the overlay that hides a window's change.
#include <gtest/gtest.h>

#include <QPushButton>

#include "corvina/Offered/UI/WsAnimatingSplitView.h"
#include "corvina/Source/UI/Transitions/WsSnapshot.h"
#include "corvina/Source/UI/Transitions/WsTransitionController.h"
#include "corvina/Source/UI/Transitions/WsTransitionWindow.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

// Lets a test choose the pane that may collapse. Until it sets collapsible, the view is told that
// there is none.
struct SplitView : WsAnimatingSplitView {
    using WsAnimatingSplitView::WsAnimatingSplitView;
    QWidget* viewToCollapse() const override { return collapsible; }
    QWidget* collapsible = nullptr;
};

// The negative splitter position counts from the far end: in a view 400 wide, -100 puts the second
// pane at 300. The first is 297 wide, which leaves 3 for the divider.
struct SplitViews : testing::Test {
    SplitViews()
    {
        window.resize(500, 100);
        view.resize(400, 100);
        view.setPanes(first, second);
        view.setSplitterPosition(-100, false);
        QObject::connect(second, &QPushButton::clicked, [this] { ++clicks; });
        showOnScreen(window);
    }

    bool comesToRest()
    {
        return eventually([&] { return !view.isAnimating(); });
    }

    QWidget window;
    // Declared after its parent window, so it is destroyed first and the window does not delete a
    // member.
    SplitView view {Qt::Horizontal, &window};
    QPushButton* first = new QPushButton("First");
    QPushButton* second = new QPushButton("Second");
    Mouse mouse {view};
    int clicks = 0;
};

TEST_F(SplitViews, keepTheWidthOfThePaneThatCanCollapse)
{
    EXPECT_EQ(second->geometry(), QRect(300, 0, 100, 100));
    view.resize(450, 100);
    EXPECT_EQ(view.splitterPosition(), -100);
    // The second pane keeps its 100, so the first gets 450 - 100 - 3 = 347. Once the first is the
    // collapsible one, it keeps 347 and the second takes the rest, 500 - 350 = 150.
    EXPECT_EQ(first->width(), 347);
    view.collapsible = first;
    view.resize(500, 100);
    EXPECT_EQ(view.splitterPosition(), 347);
    EXPECT_EQ(second->geometry(), QRect(350, 0, 150, 100));
}

TEST_F(SplitViews, areDraggedUnlessLocked)
{
    for (const bool isLocked : {true, false}) {
        view.setLocked(isLocked);
        // 298 lies on the divider, which covers 297 to 299. The locked round comes first and must
        // leave it there for the second to grab.
        mouse.press({298, 50});
        mouse.move({198, 50});
        mouse.release({198, 50});
        EXPECT_EQ(first->width(), isLocked ? 297 : 197);
    }
}

TEST_F(SplitViews, bringACollapsedPaneBackAlive)
{
    view.collapsible = second;
    mouse.doubleClick({298, 50});
    EXPECT_FALSE(second->isVisible());
    ASSERT_TRUE(comesToRest());
    EXPECT_EQ(first->width(), 397);
    EXPECT_TRUE(view.isSubviewCollapsed(second));

    // With the second pane collapsed the first is 400 - 3 = 397 wide, so the divider is now found
    // at 398.
    mouse.doubleClick({398, 50});
    ASSERT_TRUE(comesToRest());
    mouse.click({350, 50});
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(second->geometry(), QRect(300, 0, 100, 100));
    EXPECT_TRUE(isUpToDate(window));
}

// Each call arrives while the move before it may still be running. The position to return to must
// stay the -100 from before the first call, not a place passed on the way.
TEST_F(SplitViews, loseNoPaneToMovesThatOvertakeEachOther)
{
    view.collapseViewAtIndex(true, 1, {});
    view.collapseViewAtIndex(true, 1, {});
    view.collapseViewAtIndex(true, 0, {.lock = true});
    ASSERT_TRUE(comesToRest());
    view.resize(450, 100);
    EXPECT_EQ(second->geometry(), QRect(0, 0, 450, 100));
    view.collapseViewAtIndex(false, 0, {});
    ASSERT_TRUE(comesToRest());
    EXPECT_TRUE(first->isVisible() && second->isVisible());
    EXPECT_EQ(view.splitterPosition(), -100);
}

// Its picture is red whatever the widget paints, so red in an overlay proves that the snapshot was
// used.
struct Stage : QWidget, WsSnapshotSource {
    using QWidget::QWidget;
    QImage snapshot() override
    {
        QImage image(size(), QImage::Format_RGB32);
        image.fill(Qt::red);
        return image;
    }
};

struct Overlays : testing::Test {
    Overlays()
    {
        window.resize(200, 100);
        stage.setGeometry(100, 0, 100, 100);
        showOnScreen(window);
    }

    QWidget window;
    Stage stage {&window};
};

TEST_F(Overlays, showTheWindowAsItWasAndMoveWithIt)
{
    auto& transition = WsTransitionController::sharedInstanceWithWindow(&window);
    transition.show();
    // Hidden only after show(), so the overlay has to hold the earlier picture. The stage covers
    // the right half: 150 is red and 50 is the window's own background.
    stage.hide();
    auto* overlay = transition.transitionWindow();
    EXPECT_EQ(overlay->grab().toImage().pixelColor(150, 50), QColor(Qt::red));
    EXPECT_EQ(overlay->grab().toImage().pixelColor(50, 50), window.palette().color(QPalette::Window));
    window.move(40, 30);
    EXPECT_TRUE(eventually([&] { return overlay->geometry() == QRect(40, 30, 200, 100); }));

    transition.fadeOut();
    // Takes the steps of the fade by hand. The overlay must be there before each of the four and
    // gone after the last, so the pointer must not be used after the loop.
    for (int step = 0; step < 4; ++step) {
        ASSERT_EQ(transition.transitionWindow(), overlay) << step;
        overlay->updateFade();
    }
    EXPECT_EQ(transition.transitionWindow(), nullptr);
    transition.show();
    transition.abort();
}

TEST_F(Overlays, neverStayBehind)
{
    WsTransitionController::sharedInstanceWithWindow(&window).show();
    auto& transition = WsTransitionController::sharedInstanceWithWindow(&window);
    transition.show();
    EXPECT_EQ(window.findChildren<WsTransitionWindow*>().size(), 1);
    transition.fadeOut();
    EXPECT_TRUE(eventually([&] { return !window.findChild<WsTransitionWindow*>(); }));
    EXPECT_EQ(WsTransitionController::sharedInstanceWithWindow(nullptr).transitionWindow(), nullptr);
}

}  // namespace
