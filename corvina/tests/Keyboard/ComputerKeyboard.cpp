// The computer's keyboard as an instrument, and the window that it shares with the piano.
#include <QDialog>
#include <QLineEdit>
#include <QProcess>
#include <QTimer>
#include <QWindow>

#include "corvina/Source/Keyboard/ComputerKeycaps.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardDetailsView.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardView.h"
#include "corvina/Source/UI/Views/WsSwitchControl.h"
#include "corvina/tests/Keyboard/KeyboardWindowFixture.h"
#include "frameworks/KxCore/ui/KeyRepeatDetector.h"
#include "platform/ui/Alert.h"

namespace {

using enum KeyCode;

// Opens the window in its computer keyboard form before each test. The tests read what was played
// as text: "+48/100" begins note 48 with velocity 100, "-48" ends it, "c64=127" sets a controller
// and "b8192" the pitch wheel, here at its centre.
struct ComputerKeyboard : keyboardTests::KeyboardWindowFixture {
    ComputerKeyboard() { open(WsKeyboardViewMode::ComputerKeyboard); }

    // Only for keys that have a keycap, since the result of the search is used unchecked.
    static QPoint pointOf(KeyCode key)
    {
        return std::ranges::find(computerKeys::keycaps(), key, &computerKeys::Keycap::key)->label.center().toPoint();
    }

    // What is heard until the wheel has arrived there.
    std::string glideTo(const std::string& end)
    {
        // heard() hands out each event once, so the pieces are collected over the polls. The
        // caller gets the whole glide and can look at its start too.
        std::string all;
        EXPECT_TRUE(eventually([&] { return (all += heard()).ends_with(end); })) << all;
        return all;
    }

    WsNewCapsLockKeyboardView& picture = keys.keyboardView();
};

TEST_F(ComputerKeyboard, playsTheKeysAtTheirPlaces)
{
    std::string expected;
    int note = 48;
    // The codes follow the semitones upwards from A, so each gives the next note: 48 for A, 49 for
    // W, up to 65.
    for (const int code : {30, 17, 31, 18, 32, 33, 20, 34, 21, 35, 22, 36, 37, 24, 38, 25, 39, 40}) {
        down(KeyCode(code));
        expected += "+" + std::to_string(note++) + "/100 ";
    }
    EXPECT_TRUE(isUpToDate(picture));
    tap(Tab);
    tap(Digit5);
    // The notes are still held, so none of them ends in this text.
    EXPECT_EQ(heard(), expected + "c64=127 c64=0 c1=54");
    EXPECT_TRUE(isUpToDate(picture));
}

TEST_F(ComputerKeyboard, endsTheNoteThatAKeyBegan)
{
    down(A);
    // Release and press marked as repeats must neither end the note nor begin another.
    send(QEvent::KeyRelease, A, {}, true);
    send(QEvent::KeyPress, A, {}, true);
    tap(X);
    // A second press without a release ends the old note 48 before it begins 60, which is A after
    // the octave went up.
    keys.handleKeyCodeDown(A, false);
    // The octave stops at its highest: the apostrophe plays 17 above A, so 125 means that A stands
    // at 108, four octaves further and not nine. The release of A still ends 60, the note it
    // began.
    tap(X, 9);
    up(A);
    up(S);  // was never down
    tap(Apostrophe);
    EXPECT_EQ(heard(), "+48/100 -48 +60/100 -60 +125/100 -125");
    EXPECT_EQ(picker.keyRange().location, 63);
    EXPECT_TRUE(isUpToDate(picture));
}

TEST_F(ComputerKeyboard, holdsANoteWhileTheRealKeyRepeats)
{
    struct Dispatcher : QObject {
        // Passes the controller the corrected event where the detector has one, and otherwise the
        // original. Returning true keeps the event from going further.
        bool eventFilter(QObject*, QEvent* event) override
        {
            const auto repeat = detector.correctionOf(*event);
            repeats += repeat != nullptr;
            auto* key = repeat ? repeat.get() : dynamic_cast<QKeyEvent*>(event);
            return key && controller->handleKeyEvent(*key);
        }
        KeyRepeatDetector detector;
        WsNewKeyboardWindowController* controller = nullptr;
        int repeats = 0;
    } dispatcher;
    dispatcher.controller = &controller;
    window.windowHandle()->installEventFilter(&dispatcher);
    ASSERT_EQ(QProcess::execute("xdotool", {"keydown", "g"}), 0);
    EXPECT_TRUE(eventually([&] { return dispatcher.repeats > 5; }));
    // Gaining the focus in the middle of a repeat must not make the detector take the next repeat
    // for a new press.
    dispatcher.detector.correctionOf(QFocusEvent(QEvent::FocusIn));
    EXPECT_TRUE(eventually([&] { return dispatcher.repeats > 10; }));
    // Lets go of the key in the X server, where it would otherwise stay down for whatever runs
    // next.
    QProcess::execute("xdotool", {"keyup", "g"});
    EXPECT_TRUE(eventually([&] { return !picture.isKeyPressed(G); }));
    EXPECT_EQ(heard(), "+55/100 -55");
}

// The X server sends the release to a plug-in's own window if the pointer is there.
TEST_F(ComputerKeyboard, endsANoteWhoseReleaseGoesToAnotherWindow)
{
    ASSERT_EQ(QProcess::execute("xdotool", {"keydown", "g"}), 0);
    ASSERT_TRUE(eventually([] { return isHeld(G); }));
    // The key is down in the X server as well, because the note is to last as long as the key is
    // really held. No up() follows: the end must come from that state alone.
    down(G);
    EXPECT_TRUE(staysTrue([&] { return picture.isKeyPressed(G); }, std::chrono::milliseconds(200)));
    QProcess::execute("xdotool", {"keyup", "g"});
    EXPECT_TRUE(eventually([&] { return !picture.isKeyPressed(G); }));
    EXPECT_EQ(heard(), "+55/100 -55");
}

TEST_F(ComputerKeyboard, playsAlsoOverAPlugInsOwnWindowUntilItIsClosed)
{
    for (const auto key : {A, Apostrophe, W, X, C, Digit1, Digit8, Tab})
        EXPECT_TRUE(NeededKeys::all().contains(key)) << int(key);
    EXPECT_FALSE(NeededKeys::all().contains(Space));
    // Changing to the piano only changes the picture, so the keys stay needed until the window
    // closes.
    open(WsKeyboardViewMode::Piano);
    EXPECT_TRUE(NeededKeys::all().contains(A)) << "it still plays";
    window.close();
    EXPECT_TRUE(NeededKeys::all().empty());
}

TEST_F(ComputerKeyboard, stepsTheVelocityToItsLimits)
{
    // Repeats of this key count as steps, unlike those of a note. Nine steps up from 100 end at
    // 127 and thirty down end at 0.
    down(V);
    for (int i = 0; i < 8; ++i)
        send(QEvent::KeyPress, V, {}, true);
    tap(A);
    tap(C, 30);
    EXPECT_EQ(heard(), "+48/127 -48");
    EXPECT_EQ(keys.velocity(), 0);
    EXPECT_TRUE(isUpToDate(picture));
}

TEST_F(ComputerKeyboard, glidesThePitchAndComesToRest)
{
    down(Digit2);
    // The first step goes about 0.3 of the way from the centre: 8192 + 0.3 * 8191 is about 10650.
    EXPECT_TRUE(glideTo("b16383").starts_with("b10650"));
    EXPECT_TRUE(isUpToDate(picture));
    // With both keys held the wheel returns to its centre, and releasing one lets the other pull
    // it all the way.
    down(Digit1);
    glideTo("b8192");
    up(Digit2);
    glideTo("b0");
    up(Digit1);
    glideTo("b8192");
    // Once the wheel has arrived, no more events may be sent.
    EXPECT_TRUE(staysTrue([&] { return heard().empty(); }));
}

TEST_F(ComputerKeyboard, letsGoTheLowestNoteAndTheWheelsWhenItCloses)
{
    // Four octaves down from 48 reach 0 and the fifth tap does nothing. Note 0 is a real note and
    // must be ended like the others.
    tap(Z, 5);
    down(Digit1);
    glideTo("b0");
    down(A);
    tap(Digit8);
    window.close();
    // Closing lets go of the pedal, the note, the pitch and the modulation, each only because it
    // may still be in effect. The glide itself was already taken by glideTo.
    EXPECT_EQ(heard(), "+0/100 c1=127 c64=0 -0 b8192 c1=0");
}

TEST_F(ComputerKeyboard, letsGoWhenAnotherProgramGetsTheKeyboard)
{
    down(A);
    // Emitted by hand, so the test needs no other program to take the focus.
    emit qGuiApp->applicationStateChanged(Qt::ApplicationInactive);
    EXPECT_EQ(heard(), "+48/100 c64=0 -48 b8192");
    up(A);
    EXPECT_EQ(heard(), "") << "the note has ended already";
}

TEST_F(ComputerKeyboard, leavesKeysToTextFieldsAndShortcuts)
{
    // The result tells whether the keyboard has taken the key. Q is taken although it plays
    // nothing.
    EXPECT_TRUE(down(Q));
    EXPECT_FALSE(down(Space) || down(Up) || down(Escape) || send(QEvent::ShortcutOverride, F6));
    EXPECT_FALSE(
        send(QEvent::KeyPress, S, Qt::ControlModifier) || send(QEvent::ShortcutOverride, S, Qt::ControlModifier));
    // Accepting the override has Qt deliver the letter as a key press instead of running a
    // shortcut on it.
    EXPECT_TRUE(send(QEvent::ShortcutOverride, P));
    down(D);

    QLineEdit field(&mainWindow);
    field.show();
    mainWindow.activateWindow();
    field.setFocus();
    ASSERT_TRUE(eventually([&] { return QApplication::focusWidget() == &field; }));
    EXPECT_FALSE(down(A));
    // A release is still heeded while a text field has the focus, or the note begun before would
    // go on.
    up(D);
    EXPECT_EQ(heard(), "+52/100 -52");

    window.activateWindow();
    ASSERT_TRUE(eventually([&] { return QApplication::activeWindow() == &window; }));
    EXPECT_TRUE(down(A));
    QTest::keyClick(window.windowHandle(), Qt::Key_Space);
    EXPECT_EQ(field.text(), " ") << "other keys go to where the user worked";
}

TEST_F(ComputerKeyboard, isPlayedWithTheMouse)
{
    // The gap belongs to the white key that lies behind it.
    EXPECT_EQ(computerKeys::keyAt({300, 90}), F) << "in the gap between two black keys";
    Mouse mouse {picture};
    mouse.press(pointOf(A));
    // Dragging with the button down ends the note of A and begins that of W, which is slot 1.
    mouse.move(pointOf(W));
    EXPECT_TRUE(keys.detailsView().isHighlightedForSlot(1));
    EXPECT_FALSE(keys.detailsView().isHighlightedForSlot(0));
    // Leaving the keys ends the note, and coming back onto S without a new press stays silent.
    mouse.move({5, 5});
    mouse.move(pointOf(S));
    mouse.release(pointOf(S));
    mouse.click(pointOf(Tab));
    EXPECT_EQ(heard(), "+48/100 -48 +49/100 -49 c64=127 c64=0");
}

TEST_F(ComputerKeyboard, labelsTheKeysAsTheLayoutDoes)
{
    EXPECT_EQ(picture.keyboardStrings()[Y], "y");
    // Changes the layout of the whole X server, hence the return to "us" at the end. The keycaps
    // are found by place, so Y now bears a "z".
    ASSERT_EQ(QProcess::execute("setxkbmap", {"de"}), 0);
    keys.updateKeyboardLayout();
    EXPECT_EQ(picture.keyboardStrings()[Y], "z");
    EXPECT_EQ(picture.keyboardStrings()[Semicolon], "ö");
    QProcess::execute("setxkbmap", {"us"});
}

// ---- The window ----

TEST_F(ComputerKeyboard, changesPlacesWithThePiano)
{
    const auto corner = window.pos();
    Mouse {keys.completeView()}.click(keys.completeView().findChild<QAbstractButton*>()->geometry().center());
    // The size may take a moment to arrive, so it is waited for. After that the user cannot change
    // it.
    EXPECT_TRUE(eventually([&] { return window.size() == QSize(706, 438); }));
    static_cast<JxTexturedWindow&>(window).resizeForUser({900, 900});
    EXPECT_EQ(window.size(), QSize(706, 438));

    tap(Z);
    down(A);
    Mouse {*window.findChild<WsSwitchControl*>()}.click({10, 10});
    // The octave was one lower, so A plays 36, and changing the view ends it.
    EXPECT_EQ(heard(), "+36/100 c64=0 -36 b8192");
    EXPECT_TRUE(eventually([&] { return window.size() == QSize(486, 111); }));
    EXPECT_EQ(window.pos(), corner);
    EXPECT_EQ(window.windowTitle(), "Keyboard");
    EXPECT_EQ(pianoArea.range(), WhiteKeyRange({21, 35}));
}

TEST_F(ComputerKeyboard, stepsAsideForASheet)
{
    down(A);
    // A dialog with the main window as its parent, opened with open(), blocks only that window.
    // The keyboard hides, lets go of its notes and refuses keys until it closes.
    QDialog sheet(&mainWindow);
    sheet.open();
    EXPECT_FALSE(window.isVisible());
    EXPECT_FALSE(controller.handleKeyCodeDown(S, false));
    EXPECT_EQ(heard(), "+48/100 c64=0 -48 b8192");
    sheet.close();
    EXPECT_TRUE(window.isVisible());

    // Only a window that the sheet has hidden may come back, not one that the user closed before.
    window.close();
    sheet.open();
    sheet.close();
    EXPECT_FALSE(window.isVisible());
}

TEST_F(ComputerKeyboard, takesTheMouseButNoKeysBesideAModalDialog)
{
    down(A);
    QDialog dialog;
    dialog.setModal(true);
    dialog.show();
    EXPECT_FALSE(down(S));
    // New keys are refused beside the dialog, but the release of one pressed earlier still ends
    // its note.
    up(A);
    Mouse {picture}.click(pointOf(D));
    EXPECT_EQ(heard(), "+48/100 -48 +52/100 -52");
}

TEST_F(ComputerKeyboard, returnsWithTheMainWindow)
{
    window.setWindowState(Qt::WindowMinimized);  // as a window manager does with the main window's children
    mainWindow.setWindowState(Qt::WindowMinimized);
    // Restoring the main window must bring back the keyboard too, although that was minimized by
    // itself.
    mainWindow.setWindowState(Qt::WindowNoState);
    EXPECT_TRUE(window.isVisible() && !window.isMinimized());
}

TEST_F(ComputerKeyboard, playsWhenOpenedAgainWhileTheMainWindowIsMinimized)
{
    mainWindow.setWindowState(Qt::WindowMinimized);
    EXPECT_FALSE(window.isVisible());
    // Opening it explicitly must work even though the main window stays minimized.
    controller.openCapsLockKeyboardAndCenter(true);
    EXPECT_TRUE(controller.handleKeyCodeDown(A, false));
}

// Qt follows the windows above a window to the last one, so there has to be one.
TEST_F(ComputerKeyboard, isNeverAboveAndBelowAQuestion)
{
    bool hasEnd = false;
    // runModal() returns only when the question is closed, so the check runs from a timer inside
    // its event loop and closes it at the end.
    QTimer::singleShot(0, &window, [&] {
        auto* question = QApplication::activeModalWidget();
        const auto* above = question->windowHandle();
        // The limit of ten ends the walk if the windows form a circle; then the pointer is not
        // null and the check fails.
        for (int i = 0; above && i < 10; ++i)
            above = above->transientParent();
        hasEnd = !above;
        question->close();
    });
    Alert(Alert::Warning, "Do you want to save the changes?").runModal();
    EXPECT_TRUE(hasEnd);
}

TEST_F(ComputerKeyboard, leavesThePageKeysOfPedalsToThePatches)
{
    for (const auto key : {PageUp, PageDown, Space})
        EXPECT_FALSE(down(key));
}

TEST_F(ComputerKeyboard, closesWithTheMainWindowAndNoOther)
{
    mainWindow.close();
    EXPECT_FALSE(window.isVisible());

    // Without a main window the keyboard stands alone, and closing the former one must leave it
    // open.
    controller.setMainWindow(nullptr);
    controller.openKeyboardAndCenter(false);
    mainWindow.show();
    mainWindow.close();
    EXPECT_TRUE(window.isVisible());

    window.close();
    auto other = std::make_unique<QWidget>();
    controller.setMainWindow(other.get());
    controller.openKeyboardAndCenter(false);
    // Destroying the main window has to close the keyboard just as closing it does.
    other.reset();
    EXPECT_FALSE(window.isVisible());
}

TEST_F(ComputerKeyboard, handsItsStatesToAnotherWindow)
{
    tap(X);
    tap(Digit4);
    controller.setDetailsAreaVisible(true);
    auto states = controller.states();
    WsNewKeyboardWindowController other;
    // States without a version are ignored as a whole, so the details area stays hidden.
    states.remove("kStateVersionKey");
    other.setStates(states);
    EXPECT_FALSE(other.isDetailsAreaVisible());
    other.setStates(controller.states());
    other.openCapsLockKeyboardAndCenter(false);
    EXPECT_EQ(other.states(), controller.states());

    other.window()->move(30, 40);
    other.window()->close();
    WsNewKeyboardWindowController next;
    next.setStates(other.states());
    // Opened without centring, which would override the stored position.
    next.openCapsLockKeyboardAndCenter(false);
    EXPECT_EQ(next.window()->pos(), QPoint(30, 40)) << "where the user has dragged it";
}

}  // namespace
