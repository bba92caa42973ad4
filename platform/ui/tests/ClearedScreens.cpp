// While a stage fills the screen, no other window covers it.
#include <gtest/gtest.h>

#include <QMessageBox>

#include "platform/testing/Screen.h"
#include "platform/ui/Alert.h"
#include "platform/ui/ClearedScreen.h"

namespace {

// Holds the clearing in an optional, so that a test can end it with reset and begin another. It is
// declared after the windows and thus ends before they are destroyed.
struct ClearedScreens : testing::Test {
    ClearedScreens() { showOnScreen(stage); }
    void clear()
    {
        // The keyboard is the one window that may stay above the stage.
        cleared.emplace(stage, [this](const QWidget& other) { return &other == &keyboard; });
    }

    QWidget stage, browser, keyboard;
    std::optional<ClearedScreen> cleared;
};

TEST_F(ClearedScreens, HideOtherWindowsMeanwhile)
{
    browser.move(50, 60);
    for (auto* other : {&browser, &keyboard})
        other->show();
    clear();
    EXPECT_FALSE(browser.isVisible());
    EXPECT_TRUE(keyboard.isVisible());
    cleared.reset();
    EXPECT_TRUE(browser.isVisible());
    EXPECT_EQ(browser.pos(), QPoint(50, 60));
}

TEST_F(ClearedScreens, DelayWindowsThatOpenByThemselvesUnlessTheyAreOverByThen)
{
    QWidget progress, finished;
    clear();
    ClearedScreen::show(progress);
    ClearedScreen::show(finished);
    // Taking back a delayed window must cancel the delay, or it would appear after its work is
    // done.
    ClearedScreen::hide(finished);
    EXPECT_FALSE(progress.isVisible());
    cleared.reset();
    EXPECT_TRUE(progress.isVisible());
    EXPECT_FALSE(finished.isVisible());

    clear();
    // This time the window was visible before the clearing, which would bring it back at the end
    // if it were not hidden meanwhile.
    ClearedScreen::hide(progress);
    cleared.reset();
    EXPECT_FALSE(progress.isVisible());
    ClearedScreen::show(progress);
    EXPECT_TRUE(progress.isVisible());
}

TEST_F(ClearedScreens, DelayWindowsOnlyUntilTheStageInFrontIsOver)
{
    QWidget otherStage, progress;
    showOnScreen(otherStage);
    // Stays in force to the end of the test. The window appears all the same once the later
    // clearing is over.
    const ClearedScreen other(otherStage, [](const QWidget&) { return true; });
    clear();
    ClearedScreen::show(progress);
    cleared.reset();
    EXPECT_TRUE(progress.isVisible());
}

TEST_F(ClearedScreens, KeepQuestionsWithoutWhichSomethingStaysSilent)
{
    Alert loop(Alert::Critical, "MIDI Loop detected"), overload(Alert::Warning, "System Overload.");
    // Marks the one alert that has to remain when the screen is cleared. Both are already open by
    // then, so this tests hiding, not delaying.
    loop.setIsWaitedFor();
    for (auto* alert : {&loop, &overload})
        alert->showBeside(&stage, [](auto) {});
    clear();
    QStringList visible;
    for (const auto* box : stage.findChildren<QMessageBox*>())
        if (box->isVisible())
            visible.append(box->text());
    EXPECT_EQ(visible, QStringList("MIDI Loop detected"));
}

TEST_F(ClearedScreens, DelayMessages)
{
    clear();
    int numAnswers = 0;
    Alert(Alert::Warning, "System Overload.").showBeside(&stage, [&](auto) { ++numAnswers; });
    const QPointer<QMessageBox> message = stage.findChild<QMessageBox*>();
    ASSERT_TRUE(message);
    EXPECT_TRUE(staysTrue([&] { return !message->isVisible(); }, std::chrono::milliseconds(100)));
    cleared.reset();
    EXPECT_TRUE(message->isVisible());
    // Being delayed and then shown is not an answer; the callback runs once, after the message is
    // closed.
    EXPECT_EQ(numAnswers, 0);
    message->close();
    EXPECT_TRUE(eventually([&] { return numAnswers == 1; }));
}

TEST(Messages, WaitUntilADialogIsClosed)
{
    QWidget stage;
    showOnScreen(stage);
    QDialog saving(&stage);
    // Each dialog is the child of the one before, and they are ended from the innermost outwards,
    // so one is still open after each of the first two steps.
    auto* asking = new QDialog(&saving);
    auto* replacing = new QDialog(asking);
    for (auto* dialog : {&saving, asking, replacing})
        dialog->open();
    Alert(Alert::Warning, "System Overload.").showBeside(&stage, [](auto) {});
    const auto* message = stage.findChild<QMessageBox*>();
    ASSERT_TRUE(message);
    // A dialog can end by being rejected, deleted or merely hidden, and the waiting message has to
    // notice each of these.
    const std::function<void()> ends[] {[&] { replacing->reject(); }, [&] { delete asking; }, [&] { saving.hide(); }};
    for (const auto& end : ends) {
        // Twice the pause of showBeside in stayAbove.cpp, so a message that ignored the remaining
        // dialog would have time to appear.
        EXPECT_TRUE(staysTrue([&] { return !message->isVisible(); }, std::chrono::milliseconds(200)))
            << "it would cover the dialog, and take no clicks";
        end();
    }
    EXPECT_TRUE(eventually([&] { return message->isVisible(); }));
}

}  // namespace
