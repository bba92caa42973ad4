// Which window has the keyboard after dialogs and keys that close windows.
#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QVBoxLayout>

#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Screen.h"
#include "platform/testing/WindowManager.h"
#include "platform/ui/Alert.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/leaveSpaceToWindow.h"
#include "platform/ui/returnKeyboard.h"
#include "platform/ui/stayAbove.h"

namespace {

struct KeyboardFocus : testing::Test {
    // GoogleTest calls this once before the first test of the suite, so all tests below share one
    // call on the application object, which has to exist by then.
    static void SetUpTestSuite() { returnKeyboardAfterDialogs(*qGuiApp); }
};

TEST_F(KeyboardFocus, returnsToAToolWindowWhenItsDialogHasClosed)
{
    const WindowManager desktop;
    QWidget main;
    main.resize(400, 300);
    showOnScreen(main);
    QWidget tool(&main, Qt::Tool);
    tool.resize(200, 100);
    showOnScreen(tool);
    // The second round shows that the keyboard also comes back after it has been returned once.
    for (int question = 0; question < 2; ++question) {
        // The answer has to be in place before runModal(), since the next statement runs only
        // after that has returned.
        const AlertAnswer answer("OK");
        Alert(Alert::Warning, "Sure?").runModal();
        EXPECT_TRUE(becomesActive(tool)) << question;
    }
    // The user's own choice stays.
    main.activateWindow();
    EXPECT_TRUE(becomesActive(main));
    // A late return to the tool window could still come after becomesActive() has succeeded, so
    // main has to stay active for a while.
    EXPECT_TRUE(staysTrue([&] { return main.isActiveWindow(); }, std::chrono::milliseconds(200)));
}

TEST_F(KeyboardFocus, returnsToTheStageWhenADialogClosesBelowAMessage)
{
    const WindowManager desktop;
    QWidget stage;
    stage.resize(400, 300);
    showOnScreen(stage);
    QWidget preferences;
    preferences.resize(200, 100);
    showOnScreen(preferences);
    EXPECT_TRUE(becomesActive(preferences));
    Alert(Alert::Warning, "System Overload.").showBeside(&stage, [](auto) {});
    auto* message = stage.findChild<QMessageBox*>();
    ASSERT_TRUE(message);
    // The message has to be on the screen before preferences closes. Otherwise the stage would get
    // the keyboard merely because nothing else was there.
    EXPECT_TRUE(eventually([&] { return message->windowHandle()->isExposed(); }));
    preferences.close();
    EXPECT_TRUE(becomesActive(stage));
    // The keyboard gets into the message only by this call. It returns true while there is a
    // message to enter and false at the end of the test, when Return has closed it.
    EXPECT_TRUE(enterMessage());
    EXPECT_TRUE(becomesActive(*message));
    QTest::keyClick(message->windowHandle(), Qt::Key_Return);
    EXPECT_TRUE(becomesActive(stage));
    EXPECT_FALSE(enterMessage());
}

// On a busy machine, its focus comes so late that the keyboard counts as lost.
TEST_F(KeyboardFocus, goesToAConcertThatWasAskedForJustAfterADialog)
{
    const WindowManager desktop;
    QWidget lastWeek, tonight, preferences;
    for (auto* window : {&lastWeek, &tonight, &preferences}) {
        window->resize(400, 300);
        showOnScreen(*window);
    }
    Alert(Alert::Warning, "System Overload.").showBeside(&tonight, [](auto) {});
    const auto* message = tonight.findChild<QMessageBox*>();
    ASSERT_TRUE(message);
    EXPECT_TRUE(eventually([&] { return message->windowHandle()->isExposed(); }));
    preferences.close();
    // Nothing waits between close() and raise(), so the request for lastWeek comes while the
    // keyboard is still on its way back from preferences. It has to win over tonight, which was
    // shown later and has the message.
    lastWeek.raise();
    EXPECT_TRUE(becomesActive(lastWeek));
}

TEST_F(KeyboardFocus, returnsThoughAListOfTheDialogClosesLater)
{
    const WindowManager desktop;
    QWidget main;
    main.resize(400, 300);
    showOnScreen(main);
    QDialog dialog(&main);
    dialog.resize(200, 100);
    showOnScreen(dialog);
    QWidget suggestions(nullptr, Qt::Popup);
    suggestions.show();
    EXPECT_TRUE(eventually([&] { return suggestions.windowHandle()->isExposed(); }));
    dialog.hide();
    // While the popup is open, only the focus window of QGuiApplication is compared. Whether the
    // widget is active too is asked after the popup has gone, because QApplication does not change
    // its active window during a popup.
    EXPECT_TRUE(eventually([&] { return QGuiApplication::focusWindow() == main.windowHandle(); }));
    suggestions.hide();
    EXPECT_TRUE(eventually([&] { return main.isActiveWindow(); }));
}

TEST_F(KeyboardFocus, movesToAWindowThatComesToTheFrontWhileAMenuIsOpen)
{
    const WindowManager desktop;
    QWidget tonight, lastWeek;
    for (auto* concert : {&lastWeek, &tonight}) {
        concert->resize(400, 300);
        showOnScreen(*concert);
    }
    // The menu belongs first to the window that loses the keyboard, and has to close. Then it
    // belongs to the window that comes to the front, and has to stay open.
    for (auto* owner : {&tonight, &lastWeek}) {
        // The first round ends with lastWeek active, so each round has to start from tonight
        // again.
        tonight.activateWindow();
        ASSERT_TRUE(becomesActive(tonight));
        QMenu menu(owner);
        menu.addAction("New Patch");
        menu.popup(owner->mapToGlobal(QPoint(10, 10)));
        ASSERT_TRUE(eventually([&] { return menu.windowHandle()->isExposed(); }));
        lastWeek.activateWindow();
        ASSERT_TRUE(becomesActive(lastWeek));
        EXPECT_EQ(QApplication::activeWindow(), &lastWeek) << "shortcuts would change the concert behind";
        EXPECT_EQ(menu.isVisible(), owner == &lastWeek)
            << "a right-click can open the menu before its window has the focus";
    }
}

TEST_F(KeyboardFocus, aClickedButtonOrMenuLeavesSpaceToTheWindow)
{
    struct Window : QWidget {
        // Counts the spaces that reach the window itself: the comparison adds 1 for a space and 0
        // for another key.
        void keyPressEvent(QKeyEvent* event) override { spaces += event->key() == Qt::Key_Space; }
        int spaces = 0;
    } window;
    // The window has no children yet, so the parts added below have to be covered as well.
    leaveSpaceToWindow(window);
    auto* column = new QVBoxLayout(&window);
    auto* box = new QCheckBox("Sustain");
    auto* menu = new QComboBox;
    menu->addItems({"Keyboard 1", "Keyboard 2"});
    auto* name = new QLineEdit;
    // The list names its type because the three pointers differ in theirs. The layout makes the
    // parts children of the window, which deletes them.
    for (auto* part : std::initializer_list<QWidget*> {box, menu, name})
        column->addWidget(part);
    showOnScreen(window);
    const auto pressSpace = [&] { QTest::keyClick(window.windowHandle(), Qt::Key_Space); };
    const auto click = [](QWidget& part) { Mouse {part}.click({8, part.height() / 2}); };

    // The line edit has the focus first. After the click on the box, a space could therefore be
    // typed as text, uncheck the box or reach the window; only the last is right, so the box stays
    // checked and spaces goes from 0 to 1.
    click(*name);
    click(*box);
    pressSpace();
    EXPECT_TRUE(box->isChecked());
    EXPECT_EQ(window.spaces, 1);

    click(*menu);
    ASSERT_TRUE(eventually([&] { return menu->view()->isVisible(); }));
    menu->hidePopup();
    // Closing the list gives the focus back to the combo box, where a space would normally open
    // the list again.
    EXPECT_TRUE(eventually([&] { return menu->hasFocus(); }));
    pressSpace();
    EXPECT_FALSE(menu->view()->isVisible());
    EXPECT_EQ(window.spaces, 2);

    // Shift+Tab goes from the combo box back to the check box. A part chosen by key keeps its
    // space, so the box is unchecked and spaces stays at 2.
    QTest::keyClick(window.windowHandle(), Qt::Key_Backtab, Qt::ShiftModifier);
    pressSpace();
    EXPECT_FALSE(box->isChecked()) << "Tab has chosen it";
    click(*name);
    pressSpace();
    EXPECT_EQ(name->text(), " ");
    EXPECT_EQ(window.spaces, 2);
}

TEST_F(KeyboardFocus, returnsToADialogFromAWindowThatItBlocks)
{
    const WindowManager desktop;
    QWidget main;
    main.resize(400, 300);
    showOnScreen(main);
    for (const auto modality : {Qt::WindowModal, Qt::ApplicationModal}) {
        QDialog dialog(&main);
        dialog.setWindowModality(modality);
        showOnScreen(dialog);
        // As a child of the dialog, this window can be used in spite of the dialog's modality, so
        // it may keep the keyboard. Only main is blocked.
        QDialog ownWindow(&dialog);
        showOnScreen(ownWindow);
        const auto hasKeyboard = [](const QWidget& window) {
            return eventually([&] { return QGuiApplication::focusWindow() == window.windowHandle(); });
        };
        EXPECT_TRUE(hasKeyboard(ownWindow)) << "the dialog does not block it";
        // As after a click on the stage. Qt returns the focus by itself from simpler windows.
        emit qGuiApp->focusWindowChanged(main.windowHandle());
        EXPECT_TRUE(hasKeyboard(dialog)) << modality;
    }
}

TEST_F(KeyboardFocus, aWindowClosesByItsKeysThoughAPopUpHasTheKeyboard)
{
    for (const auto& key : {QKeySequence(QKeySequence::Close), QKeySequence(Qt::Key_Escape)}) {
        QWidget window;
        closeByKey(window);
        closeByEscape(window);
        // The layout and the combo box are declared after the window, so they are destroyed before
        // it and leave it by themselves. In the other order, the window would delete objects that
        // live on the stack.
        QVBoxLayout layout(&window);
        QComboBox channel;
        channel.addItems({"1", "2"});
        layout.addWidget(&channel);
        showOnScreen(window);
        channel.setFocus();
        // Sent to the window, the key goes first to the combo box, which has the focus, and still
        // has to close the window. Only the first combination of the sequence is pressed.
        QTest::keyClick(window.windowHandle(), Qt::Key(key[0].key()), key[0].keyboardModifiers());
        EXPECT_TRUE(eventually([&] { return !window.isVisible(); })) << key.toString().toStdString();
    }
}

}  // namespace
