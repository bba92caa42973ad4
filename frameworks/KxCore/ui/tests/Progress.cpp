#include <gtest/gtest.h>

#include <QApplication>
#include <QLabel>
#include <QProgressBar>
#include <QScreen>
#include <QTimer>

#include "frameworks/KxCore/ui/DfProgressPanelController.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "platform/testing/Screen.h"

namespace {

QWidget* progressWindow()
{
    for (auto* window : QApplication::topLevelWidgets())
        if (window->findChild<QProgressBar*>())
            return window;
    return nullptr;
}

// What the X server shows, whatever Qt believes to be there.
QImage screen()
{
    return QGuiApplication::primaryScreen()->grabWindow(0).toImage().convertToFormat(QImage::Format_RGB32);
}

TEST(Progress, IsShownAtOnceWithoutATurnOfTheEventLoop)
{
    bool isEventHandled = false;
    QTimer::singleShot(0, [&] { isEventHandled = true; });
    auto& progress = ProgressBarManager::sharedManager();
    const auto before = screen();
    const auto bar = progress.createProgressBar();
    progress.setMaxValueForProgressBar(100, bar);
    EXPECT_EQ(screen(), before);
    progress.setLabelForProgressBarUpdateWindow("Loading Concert...", bar, true);
    const auto empty = screen();
    EXPECT_NE(empty, before);
    progress.setProgressForProgressBarUpdateWindow(50, bar, true);
    const auto half = screen();
    EXPECT_NE(half, empty);

    auto* window = progressWindow();
    ASSERT_TRUE(window);
    QImage drawn(window->size(), QImage::Format_RGB32);
    window->render(&drawn);
    EXPECT_EQ(half.copy(window->geometry()), drawn);
    EXPECT_EQ(window->findChild<QProgressBar*>()->value(), 500);
    EXPECT_FALSE(isEventHandled);

    progress.removeProgressBar(bar);
    EXPECT_FALSE(progress.progressBarExists(bar));
    EXPECT_FALSE(window->isVisible());
    QApplication::processEvents();
}

TEST(Progress, KeepsBarsApart)
{
    auto& progress = ProgressBarManager::sharedManager();
    const auto first = progress.createProgressBar();
    const auto second = progress.createProgressBar();
    EXPECT_NE(first, 0u);
    EXPECT_NE(first, second);
    progress.setIndeterminateForProgressBar(true, first);
    progress.setProgressForProgressBarUpdateWindow(2, second, true);
    auto* window = progressWindow();
    const auto bars = window->findChildren<QProgressBar*>();
    ASSERT_EQ(bars.size(), 2);
    EXPECT_EQ(bars[0]->maximum(), 0);
    EXPECT_EQ(bars[1]->value(), bars[1]->maximum());

    progress.hideWindow();
    EXPECT_FALSE(window->isVisible());
    progress.removeProgressBar(first);
    EXPECT_FALSE(window->isVisible());
    progress.setLabelForProgressBarUpdateWindow("gone", first, true);
    EXPECT_FALSE(window->isVisible());
    progress.removeProgressBar(second);
}

TEST(ProgressPanel, LetsTheUserCancelAndStaysUntilTheTaskEnds)
{
    QWidget window;
    showOnScreen(window);
    DfProgressPanelController panel;
    panel.openProgressSheetForWindow(&window);
    auto* sheet = QApplication::activeModalWidget();
    ASSERT_TRUE(sheet);
    panel.setIncreasedValueForNumber(40);
    panel.setIncreasedValueForNumber(30);
    EXPECT_EQ(panel.doubleValue(), 40);

    panel.setCancelButtonDisabled(true);
    QTest::keyClick(sheet, Qt::Key_Escape);
    EXPECT_FALSE(panel.canceled());
    panel.setCancelButtonDisabled(false);
    QTest::keyClick(sheet, Qt::Key_Escape);
    EXPECT_TRUE(panel.canceled());
    EXPECT_TRUE(sheet->isVisible());

    panel.closeProgressSheet();
    EXPECT_FALSE(sheet->isVisible());
    panel.openProgressPanel();
    EXPECT_FALSE(panel.canceled());
    EXPECT_EQ(panel.doubleValue(), 0);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

}  // namespace
