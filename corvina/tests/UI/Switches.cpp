// Buttons and switches that consist of pictures.
#include <gtest/gtest.h>

#include "corvina/Source/UI/Views/WsButtonControl.h"
#include "corvina/Source/UI/Views/WsSwitchControl.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

using enum WsImageSet;

// The control has two picture buttons with a divider between them, and the single button lies
// below it. Clicks and actions are recorded separately, so tests can tell a report from a change
// of state.
struct Switches : testing::Test {
    Switches()
    {
        window.resize(220, 60);
        control.resize(200, 20);
        control.setAcceptsFirstMouse(true);
        control.configForButtonCells({PianoSegment, ComputerKeyboardSegment}, SegmentDivider);
        QObject::connect(&control, &WsSwitchControl::clicked, [this](int index) { clicks << index; });
        button.setGeometry(0, 30, 20, 20);
        cell.setImageID(OctaveUp);
        cell.action = [this](Click) { ++actions; };
        showOnScreen(window);
    }

    QWidget window;
    WsSwitchControl control {&window};
    WsButtonControl button {&window};
    // Refers into button, so it has to be declared after it.
    WsSwitchButtonCell& cell = button.cell();
    QList<int> clicks;
    int actions = 0;
};

TEST_F(Switches, keepOneButtonOnAndReportEveryClick)
{
    Mouse mouse {control};
    // The first button is 34 wide and the divider 1, so the second begins at 35.
    EXPECT_EQ(control.buttonCell(1).frame(), QRectF(35, 0, 34, 20));
    mouse.click({50, 10});
    mouse.press({50, 10});
    // The divider follows the button beside it that is on, also while that one is pressed.
    EXPECT_EQ(control.dividerCell(0).dfDisplayState(), JxState::OnPressed);
    mouse.release({50, 10});
    EXPECT_EQ(control.dividerCell(0).dfDisplayState(), JxState::On);
    EXPECT_TRUE(control.buttonCell(1).isOn() && !control.buttonCell(0).isOn());

    // A release away from the button that was pressed reports nothing, and neither does a click on
    // a disabled one. The two entries come from the clicks on button 1, the second of which found
    // it already on.
    mouse.press({10, 10});
    mouse.move({150, 10});
    mouse.release({150, 10});
    control.buttonCell(0).setEnabled(false);
    mouse.click({10, 10});
    EXPECT_EQ(clicks, QList({1, 1}));
    // There are only the buttons 0 and 1, so index 2 turns everything off, the divider included.
    control.setSelectedIndex(2);
    EXPECT_FALSE(control.buttonCell(1).isOn() || control.dividerCell(0).isOn());
    EXPECT_TRUE(isUpToDate(window));
}

TEST_F(Switches, shareTheirWidthAmongTextSegments)
{
    control.configureAsSegmentedTextButtonSwitch(
        PianoSegment, ComputerKeyboardSegment, SegmentDivider, SegmentDivider, 3);
    Mouse {control}.click({199, 10});
    EXPECT_EQ(clicks, QList({2}));
    // 200 / 3 gives 66 for a segment with its divider, so this one starts at 66 and has 65 left.
    // The last takes the remainder, 200 - 132 = 68.
    EXPECT_EQ(control.buttonCell(1).frame(), QRectF(66, 0, 65, 20));
    EXPECT_EQ(control.buttonCell(2).frame(), QRectF(132, 0, 68, 20));
    control.resize(215, 20);
    EXPECT_TRUE(isUpToDate(window));
    EXPECT_NE(screenOf(control).pixel(210, 10), screenOf(window).pixel(210, 50)) << "the pictures grow, too";
}

TEST_F(Switches, lookDisabledInAnInactiveWindow)
{
    QWidget other;
    other.move(400, 0);
    other.show();
    other.activateWindow();
    ASSERT_TRUE(eventually([&] { return other.isActiveWindow(); }));
    // The first button is on from the start, so it shows as on but disabled, while the single
    // button shows as off.
    EXPECT_EQ(control.buttonCell(0).dfDisplayState(), JxState::OnDisabled);
    EXPECT_EQ(cell.dfDisplayState(), JxState::OffDisabled);
    EXPECT_TRUE(isUpToDate(window));
    control.setShowsDisabledWhenNotMainWindow(false);
    EXPECT_EQ(control.buttonCell(0).dfDisplayState(), JxState::On);
}

TEST_F(Switches, momentaryButtonsShowOnlyWhetherTheyArePressed)
{
    Mouse mouse {button};
    // The state still changes with each click, but the picture does not show it: after a release
    // it is off both times.
    for (const bool becomesOn : {true, false}) {
        mouse.press({5, 5});
        EXPECT_EQ(cell.dfDisplayState(), JxState::OnPressed);
        mouse.release({5, 5});
        EXPECT_EQ(cell.isOn(), becomesOn);
        EXPECT_EQ(cell.dfDisplayState(), JxState::Off);
    }
    EXPECT_EQ(actions, 2);
}

TEST_F(Switches, actOnAReleaseOutsideOnlyIfContinuous)
{
    Mouse mouse {button};
    // A delay of an hour keeps the repeats from firing during the test, so each action counted
    // comes from the mouse alone.
    cell.periodicDelay = std::chrono::hours(1);
    for (const bool isContinuous : {false, true}) {
        cell.isContinuous = isContinuous;
        mouse.press({5, 5});
        mouse.move({100, 5});
        mouse.release({100, 5});
        EXPECT_FALSE(cell.isOn());
        EXPECT_EQ(actions, int(isContinuous));
    }
    // In this mode the press itself acts, and the release adds nothing: the count is still 2
    // further down.
    cell.popUpMode = true;
    mouse.press({5, 5});
    EXPECT_EQ(actions, 2);
    mouse.release({5, 5});
    cell.ignoresControlClick = true;
    // On macOS Qt reports the Control key as MetaModifier, so this is a control click there.
    mouse.click({5, 5}, Qt::MetaModifier);
    EXPECT_EQ(actions, 2);
    EXPECT_FALSE(cell.isOn());
}

}  // namespace
