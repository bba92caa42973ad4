/*
 * Checks a pane's header that is divided into segments: a title, a button with an action and a
 * button with a menu. The fixture puts the header above the pane it belongs to and shows both in
 * one window, so that focus can really move between them. The tests then cover the layout, the
 * order in which focus, typed text and actions follow a press and its release, the drawing, and
 * the use by keyboard and screen readers.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QMenu>

#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "platform/testing/Screen.h"
#include "platform/ui/TextField.h"

namespace {

struct PaneHeaders : testing::Test {
    void SetUp() override
    {
        header.setSegmentCount(3);
        header.segment(0).setLabel("Patch List");
        header.segment(1).setImage(Picture::named("plus"));
        header.segment(1).toolTip = "Add a new patch";
        header.segment(1).action = [this](Click) { ++added; };
        header.segment(2).setImage(Picture::named("action"));
        header.segment(2).setMenu(&menu);
        menu.addAction("Paste");
        window.resize(300, 60);
        header.resize(300, 24);
        pane.setGeometry(0, 24, 300, 36);
        pane.setFocusPolicy(Qt::StrongFocus);
        header.setPrimaryPaneView(&pane);
        showOnScreen(window);
    }

    // The window comes first so that it is destroyed last. The others are its children but not on
    // the heap, and it would delete them if it went before them.
    QWidget window;
    SegmentedProjectHeader header {&window};
    QWidget pane {&window};
    QMenu menu {&window};
    Mouse mouse {header};
    int added = 0;
};

TEST_F(PaneHeaders, giveTheTitleTheRoomThatTheButtonsLeave)
{
    EXPECT_EQ(header.segment(0).width(), 251);
    EXPECT_EQ(header.segment(1).width(), 23);
    EXPECT_EQ(header.segment(2).width(), 25);
    // One unit lies between segments: 251 + 1 + 23 + 1 is 276. The point at x 251 falls into such
    // a gap and counts as part of the segment to its left.
    EXPECT_EQ(header.offsetOfSegment(2), 276);
    EXPECT_EQ(header.segmentAtPoint({251, 5}), 0);
    EXPECT_EQ(header.segmentAtPoint({252, 5}), 1);
    EXPECT_EQ(header.segmentAtPoint({300, 5}), -1);
    header.resize(200, 24);
    EXPECT_TRUE(isUpToDate(header));
    // The header lost 100 and the title gave all of it; the buttons keep their widths.
    EXPECT_EQ(header.segment(0).width(), 151);
    // From here on the title no longer makes up for changes, so it stays at 151 while the button
    // grows to 40.
    header.setHandleResize(false);
    header.segment(1).setWidth(40);
    EXPECT_TRUE(isUpToDate(header));
    EXPECT_EQ(header.segment(0).width(), 151);
    EXPECT_EQ(header.segment(1).width(), 40);
}

TEST_F(PaneHeaders, actOpenMenusAndHandOnTheFocus)
{
    mouse.click({262, 8});
    EXPECT_EQ(added, 1);
    EXPECT_FALSE(pane.hasFocus());
    mouse.click({20, 8});
    EXPECT_TRUE(pane.hasFocus());
    EXPECT_EQ(header.selectedSegment(), -1);

    pane.clearFocus();
    bool hadFocus = false;
    // The focus is noted at the moment the menu is about to show, because it has to reach the pane
    // before the menu's commands are prepared. It was cleared above, so only the press can have
    // brought it back.
    QObject::connect(&menu, &QMenu::aboutToShow, &menu, [&] { hadFocus = pane.hasFocus(); });
    mouse.press({285, 8});
    EXPECT_TRUE(menu.isVisible());
    EXPECT_TRUE(hadFocus) << "its commands are this pane's, also when another one was worked in";
    EXPECT_TRUE(header.segment(2).isPressed());
    mouse.release({285, 8});
    EXPECT_TRUE(menu.isVisible()) << "it stays open after a short click";
    menu.close();
    EXPECT_FALSE(header.segment(2).isPressed());
    EXPECT_TRUE(isUpToDate(header));
    header.setShowsFocus(true);
    EXPECT_TRUE(isUpToDate(header));
}

// Undo then takes back what the button did, and leaves the name.
TEST_F(PaneHeaders, takeWhatIsBeingTypedBeforeAButtonActs)
{
    QStringList done;
    TextField name(&pane);
    QObject::connect(&name, &TextField::taken, [&] { done << name.text(); });
    header.segment(1).action = [&](Click) { done << "added"; };
    name.show();
    name.setFocus();
    QTest::keyClick(window.windowHandle(), Qt::Key_X);
    // The press alone takes the typed text and the release runs the action, which fixes the order
    // of the two.
    mouse.press({262, 8});
    EXPECT_EQ(done, QStringList("x"));
    mouse.release({262, 8});
    EXPECT_EQ(done, (QStringList {"x", "added"}));
}

TEST_F(PaneHeaders, drawTheMenuTriangleInItsOwnSegment)
{
    const auto before = header.grab().toImage();
    header.setShowMenuIndicator(true);
    const auto after = header.grab().toImage();
    // Everything to the left of the menu's segment must stay the same, pixel for pixel.
    const QRect others(0, 0, header.offsetOfSegment(2), header.height());
    EXPECT_NE(after, before);
    EXPECT_EQ(after.copy(others), before.copy(others));
}

TEST_F(PaneHeaders, areATextAndButtonsToScreenReaders)
{
    const auto* accessible = QAccessible::queryAccessibleInterface(&header);
    EXPECT_EQ(accessible->child(0)->role(), QAccessible::StaticText);
    EXPECT_EQ(accessible->child(1)->role(), QAccessible::Button);
    // This segment has a picture and no label, so its tool tip serves as the name.
    EXPECT_EQ(accessible->child(1)->text(QAccessible::Name), "Add a new patch");
}

TEST_F(PaneHeaders, canBeUsedWithTheKeyboard)
{
    header.setFocus();
    QTest::keyClick(window.windowHandle(), Qt::Key_Space);
    EXPECT_EQ(added, 1) << "the first button has the keys, not the title";
    // From the second of three segments, two steps to the right must stop at the last one; going
    // round would leave it and the menu would not open.
    for (const auto key : {Qt::Key_Right, Qt::Key_Right, Qt::Key_Space})
        QTest::keyClick(window.windowHandle(), key);
    EXPECT_TRUE(menu.isVisible());
    EXPECT_TRUE(pane.hasFocus()) << "its commands are this pane's";
}

}  // namespace
