/*
 * Tests progress display in two forms: bars that a child process draws for ProgressBarManager, and
 * the panel of DfProgressPanelController inside the test program. The bar tests take a picture of
 * the screen before they show a bar and compare later pictures with it: a difference means that a
 * bar is seen, equality that it has gone. So nothing else may change on the screen while such a
 * test runs. The panel tests query the widgets directly and simulate keys or closed windows
 * instead.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <QTimer>
#include <optional>

#include "frameworks/KxCore/ui/DfProgressPanelController.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "platform/testing/Command.h"
#include "platform/testing/Screen.h"
#include "platform/ui/ClearedScreen.h"

namespace {

// The bars are another program's, so the tests look at the screen.
class Progress : public testing::Test {
protected:
    // Some tests never remove their bars and rely on this release: a bar that was still on the
    // screen would get into the `empty` picture of the next test.
    ~Progress() override { ProgressBarManager::releaseSharedInstance(); }

    // The fixed pixel format makes two pictures comparable with == and leaves out transparency.
    static QImage screen()
    {
        return QGuiApplication::primaryScreen()->grabWindow(0).toImage().convertToFormat(QImage::Format_RGB32);
    }

    // Like eventually(), but the program is busy meanwhile: no event is handled.
    static bool happensWhileBusy(const std::function<bool()>& condition)
    {
        for (const auto start = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() - start < patience;) {
            if (condition())
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }

    // With a maximum of 100, the values that the tests set are percentages.
    uint32_t showBar(const QString& label)
    {
        const auto bar = progress.createProgressBar();
        progress.setMaxValueForProgressBar(100, bar);
        progress.setLabelForProgressBarUpdateWindow(label, bar, true);
        return bar;
    }

    // The process IDs of this program's own children named exactly "tallyman", one per line; empty
    // if there are none. Those of other programs don't count.
    static std::string processes()
    {
        return outputOf("pgrep -x tallyman -P " + std::to_string(getpid()));
    }

    ProgressBarManager& progress = ProgressBarManager::sharedManager();
    // Taken when the fixture is constructed, thus before the test body can show a bar.
    const QImage empty = screen();
};

TEST_F(Progress, IsShownWhileTheProgramIsBusy)
{
    const auto bar = showBar("Loading Concert...");
    ASSERT_TRUE(happensWhileBusy([&] { return screen() != empty; }));
    // Each step must change the picture by itself. `last` is therefore taken before the new value
    // is sent; taken afterwards, it could already show that value and the wait would fail.
    for (const double value : {20, 40, 60, 80}) {
        const auto last = screen();
        progress.setProgressForProgressBarUpdateWindow(value, bar, true);
        EXPECT_TRUE(happensWhileBusy([&] { return screen() != last; })) << value;
    }

    // The second bar is created while the first still exists, so their numbers must differ, and
    // removing one must leave the other.
    const auto second = showBar("Loading Patch...");
    EXPECT_NE(second, bar);
    progress.removeProgressBar(bar);
    EXPECT_FALSE(progress.progressBarExists(bar));
    EXPECT_TRUE(progress.progressBarExists(second));
    progress.removeProgressBar(second);
    EXPECT_TRUE(happensWhileBusy([&] { return screen() == empty; }));
    // The process must end too once no bar is left, not just hide its window.
    EXPECT_TRUE(eventually([] { return processes().empty(); }));
}

TEST_F(Progress, GivesWayToAQuestion)
{
    const auto bar = showBar("Loading Concert...");
    ASSERT_TRUE(eventually([&] { return screen() != empty; }));
    QDialog question;
    // The dialog must not be in the picture itself, or the screen could not equal `empty` while it
    // is open. So it is placed far outside.
    question.move(5000, 5000);
    // open() returns at once, unlike exec(), so the test can go on while the question is there.
    question.open();
    EXPECT_TRUE(eventually([&] { return screen() == empty; }));
    question.close();
    progress.setProgressForProgressBarUpdateWindow(50, bar, true);
    EXPECT_TRUE(eventually([&] { return screen() != empty; }));
}

TEST_F(Progress, GoesOnWithoutTallyman)
{
    showBar("Loading Concert...");
    ASSERT_TRUE(eventually([&] { return screen() != empty; }));
    // Remembered as text, such as "1234" and a line break; atoi() stops at the break. Comparing
    // the text again at the end shows that the first process was not the one that drew the second
    // bar.
    const auto former = processes();
    ASSERT_EQ(kill(std::atoi(former.c_str()), SIGKILL), 0);
    EXPECT_TRUE(eventually([&] { return screen() == empty; }));
    showBar("Loading Patch...");
    EXPECT_TRUE(eventually([&] { return screen() != empty; }));
    EXPECT_NE(processes(), former);
}

TEST_F(Progress, TellsThatTheUserWantsTheEnd)
{
    const auto bar = showBar("Copying...");
    EXPECT_FALSE(progress.isProgressBarAborted(bar));
    ASSERT_TRUE(eventually([&] { return screen() != empty; }));
    // The key must reach a window of the other process, which QTest cannot do. xdotool finds the
    // window by its exact title and waits until it has the focus before it sends Escape.
    EXPECT_TRUE(eventually([&] { return progress.isProgressBarAborted(bar); }, [] {
        outputOf("xdotool search --onlyvisible --name '^Progress$' windowfocus --sync key Escape 2>&1");
    }));
}

TEST(ProgressPanel, LetsTheUserCancelAndStaysUntilTheTaskEnds)
{
    QWidget window;
    showOnScreen(window);
    DfProgressPanelController panel;
    panel.openProgressSheetForWindow(&window);
    auto* sheet = QApplication::activeModalWidget();
    ASSERT_TRUE(sheet);
    // The lower value comes second and must not move the bar back: 40, then 30, leaves 40.
    panel.setIncreasedValueForNumber(40);
    panel.setIncreasedValueForNumber(30);
    EXPECT_EQ(panel.doubleValue(), 40);

    // Escape acts as the cancel button, so it must have no effect while that is disabled.
    panel.setCancelButtonDisabled(true);
    QTest::keyClick(sheet, Qt::Key_Escape);
    EXPECT_FALSE(panel.canceled());
    panel.setCancelButtonDisabled(false);
    QTest::keyClick(sheet, Qt::Key_Escape);
    EXPECT_TRUE(panel.canceled());
    // Canceling is only a request that the task can query; the sheet stays until
    // closeProgressSheet().
    EXPECT_TRUE(sheet->isVisible());

    panel.closeProgressSheet();
    EXPECT_FALSE(sheet->isVisible());
    // Opening again starts a new task: the cancellation and the value of 40 must be forgotten.
    // Without a window to belong to, the panel is not modal either.
    panel.openProgressPanel();
    EXPECT_FALSE(panel.canceled());
    EXPECT_EQ(panel.doubleValue(), 0);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(ProgressPanel, StaysOffAStageThatFillsTheScreen)
{
    QWidget stage;
    showOnScreen(stage);
    DfProgressPanelController panel;
    panel.openProgressPanel();
    EXPECT_TRUE(panel.isVisible());
    // Optional, so that the test decides when the screen is cleared and when it is given back:
    // emplace() begins it, reset() ends it.
    std::optional<ClearedScreen> cleared;
    cleared.emplace(stage, [](const QWidget&) { return false; });
    panel.closeProgressSheet();
    panel.openProgressPanel();  // for the next task
    EXPECT_FALSE(panel.isVisible());
    cleared.reset();
    EXPECT_TRUE(panel.isVisible());

    // The reverse case: the task ends while the screen is cleared, so giving the screen back must
    // not bring the panel up again.
    cleared.emplace(stage, [](const QWidget&) { return false; });
    panel.closeProgressSheet();
    cleared.reset();
    EXPECT_FALSE(panel.isVisible()) << "its task has ended";
}

TEST(ProgressPanel, DoesNotKeepAProgramWhoseLastWindowIsClosed)
{
    QWidget window;
    showOnScreen(window);
    DfProgressPanelController panel;
    panel.openProgressPanel();
    // With `window` as the context, this connection and the timers end with the test and cannot
    // stop the event loop of a later one.
    QObject::connect(qApp, &QGuiApplication::lastWindowClosed, &window, [] { QCoreApplication::exit(0); });
    QTimer::singleShot(0, &window, &QWidget::close);
    // If the open panel kept the signal from coming, exec() would return 1 after five seconds
    // instead of waiting forever.
    QTimer::singleShot(std::chrono::seconds(5), &window, [] { QCoreApplication::exit(1); });
    EXPECT_EQ(QApplication::exec(), 0);
}

}  // namespace
