/*
 * Drags and places the divider of a split view on screen and checks where it comes to rest. With
 * rows of buttons shown, it stops at certain heights and leaves the lower part its minimum height;
 * without them it stays where it is put.
 */
#include <gtest/gtest.h>

#include <QWidget>

#include "pelionloopbrowser/Browser/LBProSplitView.h"
#include "platform/testing/Screen.h"

namespace {

struct Divider : testing::Test {
    Divider()
    {
        for (int i = 0; i < 2; ++i)
            view.addWidget(new QWidget);
        view.resize(300, 600);
        showOnScreen(view);
    }

    void drag(int from, int to)
    {
        Mouse mouse {*view.handle(1)};
        const int middle = view.handle(1)->height() / 2;
        EXPECT_EQ(view.position(), from);
        mouse.press({150, middle});
        mouse.move({150, middle + to - from});
        mouse.release({150, middle});
        settle();
    }

    LBProSplitView view;
};

TEST_F(Divider, ShowsWholeRowsOfButtons)
{
    // Each drag first checks where the last one ended, so the final call only checks. The stops
    // lie multiples of 21 apart: 120 lands on 127, 20 on 43 and 500 on 295.
    EXPECT_EQ(view.position(), 295);
    drag(295, 120);
    drag(127, 20);
    drag(43, 500);
    drag(295, 295);
}

TEST_F(Divider, LeavesTheTableRoomInALowWindow)
{
    view.resize(300, 300);
    settle();
    EXPECT_EQ(view.position(), 190);  // one row more would be too much
    EXPECT_GE(view.sizes()[1], LBProSplitView::minimumTableHeight);
    view.resize(300, 600);
    settle();
    EXPECT_EQ(view.position(), 295) << "as high as before";
}

TEST_F(Divider, StandsAnywhereBetweenColumnsAndTable)
{
    view.setShowsButtonRows(false);
    view.setPosition(400);
    EXPECT_EQ(view.position(), 400);
    view.setPosition(590);
    EXPECT_EQ(view.position(), 600 - view.handleWidth() - LBProSplitView::minimumTableHeight);
}

}  // namespace
