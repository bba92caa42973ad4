// The regions of the main window: their sizes, their dividers, and where the keyboard goes.
#include <gtest/gtest.h>

#include <QToolButton>

#include "corvina/Source/Controllers/Focus/WsLayoutController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/testing/Screen.h"
#include "platform/ui/ToolBar.h"

namespace {

// Checks how the main window's layout view shares its area among a left pane, a right pane and two
// centre panes, by driving the mouse and comparing the geometry in pixels. The fixture opens a
// concert window of 1280 by 800; the tests drag dividers, switch modes or resize, then read the
// panes' rectangles or the sizes kept in the document. The sums rest on gaps of 6 pixels around
// and between the panes, 24 across the whole width, and on smallest widths of 277, 610 and 224
// from left to right.
struct Regions : testing::Test {
    Regions()
    {
        // Written before the windows are shown, because the sums below need the right pane to be
        // visible.
        UserSettings::standard().setValue(false, "Hide Channel Strips");
        concert.document.showWindows();
        controller = concert.document.mainWindowController();
        EXPECT_TRUE(becomesActive(*controller->window()));
        view = controller->window()->findChild<WsLayoutView*>();
        resizeTo(1280, 800);
    }
    // The settings outlive the fixture, so a value left here would reach the next test.
    ~Regions() override { UserSettings::standard().remove("Hide Channel Strips"); }

    void resizeTo(int width, int height)
    {
        controller->window()->setWindowState(Qt::WindowNoState);
        controller->window()->resize(width, height);
        settle();
    }
    QRect left() const { return view->leftView()->geometry(); }
    QRect center() const { return view->topCenterView()->geometry(); }
    QRect right() const { return view->rightView()->geometry(); }
    double stored(const QString& key) const { return concert.document.docValueForKey(key).toDouble(); }
    // Only the distance counts, not where in the gap the divider is taken: from 285 to 325 widens
    // the left pane by 40.
    void drag(int from, int to)
    {
        Mouse mouse {*view};
        mouse.press({from, 100});
        mouse.move({to, 100});
        mouse.release({to, 100});
    }

    OpenConcert concert;
    WsMainWindowController* controller = nullptr;
    WsLayoutView* view = nullptr;
};

TEST_F(Regions, fillTheWindowButForTheGaps)
{
    EXPECT_EQ(left(), QRect(6, 6, 277, view->height() - 12));
    EXPECT_EQ(right(), QRect(1280 - 230, 6, 224, view->height() - 12));
    // The centre starts at 6 + 277 + 6 = 289 and ends 6 + 224 + 6 = 236 before the right edge,
    // which leaves 755. Its height gives up three gaps and the 271 of the lower pane.
    EXPECT_EQ(center(), QRect(289, 6, 1280 - 289 - 236, view->height() - 18 - 271));
    EXPECT_EQ(view->bottomCenterView()->geometry(), QRect(289, view->height() - 6 - 271, center().width(), 271));
}

TEST_F(Regions, areDraggedWithinTheirLimitsAndKeptInTheConcert)
{
    drag(285, 325);
    EXPECT_EQ(left().width(), 317);
    EXPECT_EQ(center().left(), 329);
    EXPECT_EQ(stored("left view size"), 317);
    drag(325, 10);
    EXPECT_EQ(left().width(), 277) << "the patch list needs that much";
    // With the left pane back at 277, the right one can grow to 1280 - 24 - 277 - 610 = 369 and no
    // further.
    drag(right().left() - 3, 100);
    EXPECT_EQ(center().width(), 610) << "so does the workspace";
    EXPECT_EQ(stored("right view size"), right().width());
    // The layout mode keeps its width under a key of its own, which these drags must not write. An
    // unset value reads as 0.
    EXPECT_EQ(stored("left view size layout"), 0);
    resizeTo(1920, 800);
    // The pointer asks for 277 + 615 = 892, and the window has room for it, so 500 is a limit of
    // the pane itself.
    drag(285, 900);
    EXPECT_EQ(left().width(), 500);
}

TEST_F(Regions, showByThePointerWhichWayADividerCanGo)
{
    // Tells an arrow's direction from its picture: the point at three quarters of the width is
    // opaque only if the head is on the right. Without a picture, the plain two-way cursor means
    // that both ways are open.
    const auto wayAt = [&](int x) {
        Mouse {*view}.move({x, 100});
        const QImage arrow = view->cursor().pixmap().toImage();
        if (arrow.isNull())
            return view->cursor().shape() == Qt::SizeHorCursor ? "both" : "none";
        return arrow.pixelColor(arrow.width() * 3 / 4, arrow.height() / 2).alpha() > 0 ? "right" : "left";
    };
    EXPECT_STREQ(wayAt(285), "right");
    EXPECT_STREQ(wayAt(right().left() - 3), "left");
    drag(285, 325);
    EXPECT_STREQ(wayAt(326), "both");
    // The left pane gets 1280 - 24 - 610 - 224 = 422, less than its limit of 500, so here it is
    // the centre that stops it.
    drag(325, 900);
    EXPECT_STREQ(wayAt(center().left() - 3), "left") << "the workspace is at its smallest";
}

TEST_F(Regions, leaveAnExpandedBottomWhereItIs)
{
    view->showRegion(WsLayoutRegionBottomCenter, true, false);
    const QRect bottom = view->bottomCenterView()->geometry();
    view->setBottomViewIsExpanded(true);
    for (const bool isShown : {false, true}) {
        view->showRegion(WsLayoutRegionLeft, isShown, false);
        EXPECT_EQ(view->bottomCenterView()->geometry(), bottom);
    }
    // Once it is no longer expanded, the lower pane follows its neighbours again and moves to the
    // window's margin when the left pane goes.
    view->setBottomViewIsExpanded(false);
    view->showRegion(WsLayoutRegionLeft, false, false);
    EXPECT_EQ(view->bottomCenterView()->x(), 6);
}

TEST_F(Regions, giveWayInASmallerWindowTheWiderFirst)
{
    resizeTo(1600, 800);
    drag(285, 500);
    drag(right().left() - 3, right().left() - 53);
    const int rightWidth = right().width();
    EXPECT_EQ(left().width(), 492);
    // The right pane keeps its 274, and the left one gives up 100 of its 492: 1300 - 24 - 610 -
    // 274 = 392.
    resizeTo(1300, 800);
    EXPECT_EQ(right().width(), rightWidth);
    EXPECT_EQ(left().width(), 1300 - 24 - 610 - rightWidth);
    // Far too small on purpose: the window stops at the sum of the smallest widths and the gaps,
    // 1135.
    resizeTo(600, 200);
    EXPECT_EQ(controller->window()->width(), 277 + 610 + 224 + 24);
    EXPECT_GE(center().height(), 281);
}

TEST_F(Regions, areCoveredByTheSecondRowOfTheToolBarInANarrowWindow)
{
    resizeTo(0, 800);
    auto& toolBar = *controller->window()->findChild<ToolBar*>();
    auto* more = toolBar.findChild<QToolButton*>("qt_toolbar_ext_button");
    ASSERT_TRUE(more && more->isVisible());
    // Taken in the window's coordinates but used in the picture of the tool bar, so the bar has to
    // start at the window's left edge.
    const int stage = view->topCenterView()->mapTo(controller->window(), QPoint(center().width() / 2, 0)).x();
    more->click();
    EXPECT_TRUE(eventually([&] {
        settle();
        const auto bar = screenOf(toolBar);
        const auto lowest = [&](int x) { return bar.pixel(x, bar.height() - 3); };
        // The same colour above the centre pane and near the right end shows that the second row
        // is painted over its whole width.
        return toolBar.geometry().bottom() > view->y() + 30 && lowest(stage) == lowest(bar.width() - 50);
    }));
}

TEST_F(Regions, comeBackAsTheyWereAfterPerforming)
{
    drag(285, 325);
    auto& focus = controller->focusController();
    const auto* patchList = focus.currentBox();
    EXPECT_TRUE(patchList->isAncestorOf(controller->window()->focusWidget()));
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_EQ(center(), view->rect().adjusted(6, 6, -6, -6));
    EXPECT_NE(focus.currentBox(), patchList);
    EXPECT_TRUE(qobject_cast<WsPerformanceView*>(controller->window()->focusWidget()))
        << "its parts would keep the arrow keys, which step through patches";
    // At the edge of the view, where a double click would otherwise bring back a hidden pane.
    Mouse {*view}.doubleClick({3, 100});
    EXPECT_EQ(center(), view->rect().adjusted(6, 6, -6, -6)) << "the hidden panes are locked";
    controller->setWindowMode(WsWindowMode::Edit);
    EXPECT_EQ(left().width(), 317);
    EXPECT_EQ(focus.currentBox(), patchList);
}

TEST_F(Regions, hideTheChannelStripsOnADoubleClick)
{
    drag(right().left() - 3, right().left() - 33);
    Mouse {*view}.doubleClick({right().left() - 3, 100});
    EXPECT_TRUE(view->rightView()->isHidden());
    // QRect::right() is the last pixel inside, so a gap of 6 ends at the width less 7.
    EXPECT_EQ(center().right(), view->width() - 7);
    EXPECT_TRUE(UserSettings::standard().boolForKey("Hide Channel Strips"));
    // The hidden pane has no divider, so the margin stands in for it. The pane returns with its
    // dragged width, 224 + 30 = 254.
    Mouse {*view}.doubleClick({view->width() - 3, 100});
    EXPECT_EQ(right().width(), 254);
}

TEST_F(Regions, areHiddenAtOnceAfterAnotherConcertHasHiddenItsOwn)
{
    const std::tuple<const char*, const char*, const QWidget*> commands[] = {
        {"toggleChannelStrips", "Hide Channel Strips", view->rightView()},
        {"toggleInspector", "Hide Edit Inspector", view->bottomCenterView()},
    };
    for (const auto& [command, setting, region] : commands) {
        // The setting already says hidden while this window still shows the region. The first
        // command has to go by the window and hide it, or it would seem to do nothing.
        UserSettings::standard().setValue(true, setting);
        for (const bool isHidden : {true, false}) {
            EXPECT_TRUE(Commands::send(command, controller->window()));
            EXPECT_EQ(region->isHidden(), isHidden) << command;
        }
        UserSettings::standard().remove(setting);
    }
}

TEST_F(Regions, showTheInspectorOfTheLayoutWithRoomForItsTexts)
{
    controller->setWindowMode(WsWindowMode::Layout);
    EXPECT_EQ(left().width(), 330);
    drag(left().right() + 3, 100);
    EXPECT_EQ(left().width(), 277);
    controller->setWindowMode(WsWindowMode::Edit);
    controller->setWindowMode(WsWindowMode::Layout);
    EXPECT_EQ(left().width(), 277) << "as the user wants it";
}

TEST_F(Regions, keepTheirSizesWhenPerformingComesBetweenLayoutAndEdit)
{
    // Performing hides the side panes, so neither its own sizes nor those of the mode before it
    // may end up as the sizes of the next.
    controller->setWindowMode(WsWindowMode::Layout);
    controller->setWindowMode(WsWindowMode::Perform);
    controller->setWindowMode(WsWindowMode::Edit);
    EXPECT_EQ(left().width(), 277);
    controller->setWindowMode(WsWindowMode::Perform);
    controller->setWindowMode(WsWindowMode::Layout);
    EXPECT_EQ(left().width(), 330);
}

TEST_F(Regions, endWithinASmallScreen)
{
    const QSize screen = view->screen()->availableGeometry().size();
    // With the centre, the right pane and the gaps, this asks for 358 pixels more than the screen
    // is wide, and for 100 more than it is high.
    view->leftView()->setMinSize({screen.width() - 500, screen.height() + 100});
    view->correctViewFrames();
    settle();
    EXPECT_LE(controller->window()->minimumSizeHint().height(), screen.height());
    EXPECT_LE(controller->window()->minimumSizeHint().width(), screen.width());
    resizeTo(screen.width(), 800);
    EXPECT_EQ(right().right(), view->width() - 7);
    EXPECT_EQ(center().right(), right().left() - 7);
}

TEST_F(Regions, leaveSpaceForTheToolBarAfterFullScreen)
{
    const int screen = view->screen()->availableGeometry().height();
    view->topCenterView()->setMinSize({0, screen});
    controller->setWindowMode(WsWindowMode::FullScreen);
    // The view is as high as the window only when no tool bar takes space. Back in the edit mode,
    // the bar's height has to come off the panes' smallest height again.
    EXPECT_TRUE(eventually([&] { return view->height() == view->window()->height(); }));
    controller->setWindowMode(WsWindowMode::Edit);
    EXPECT_LE(controller->window()->minimumSizeHint().height(), screen);
}

TEST_F(Regions, areRecalledWhenTheConcertIsShownAgain)
{
    concert.document.setDocValueForKey(300.0, "left view size");
    // Far beyond the range of an int, so it has to be limited before it becomes a width. What
    // remains is 1280 - 24 - 300 - 610 = 346.
    concert.document.setDocValueForKey(1e300, "right view size");
    view->recallSizesForWindowMode(WsWindowMode::Edit);
    view->correctViewFrames();
    EXPECT_EQ(left().width(), 300);
    EXPECT_EQ(center().width(), 610) << "a size from a larger screen, or a damaged one, leaves room for the others";
}

}  // namespace
