/*
 * Measures in a real browser window how long it takes to show the loops of a keyword among 20000
 * and to sort them. The index is filled, the keywords reloaded and the window activated before any
 * timing starts. Each time includes settle() after the action and is reported with 100
 * milliseconds.
 */
#include "pelionloopbrowser/Browser/LoopBrowserView.h"
#include "pelionloopbrowser/Browser/LoopBrowserWindowController.h"
#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"
#include "pelionloopbrowser/LBPelionFunctions.h"
#include "pelionloopbrowser/tests/LoopLibrary.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

TEST(Speed, OfAKeywordAmong20000Loops)
{
    constexpr int loops = 20000;
    // 7919 shares no factor with 20000, so each number names one loop, in mixed order. The largest
    // product is about 158 million and fits an int.
    LoopLibrary library;
    for (int i = 0; i < loops; ++i)
        library.add(QString("Loop %1.wav").arg(i * 7919 % loops),
            {i % 2 ? "Drums" : "Bass", i % 3 ? "Single" : "Ensemble", i % 5 ? "Clean" : "Distorted"},
            {.tempo = float(60 + i % 100), .isOnDisk = false});
    sharedSEWrapper().reloadKeywords();
    const auto browser = LoopBrowserController::createLoopBrowserWindowController({});
    browser->showWindow();
    ASSERT_TRUE(becomesActive(*browser->window()));
    auto& view = *browser->window()->findChild<LoopBrowserView*>();

    const auto press = [&](const char* what, const char* title, int found) {
        for (const auto& button : view.matrix->buttons())
            if (button->title() == title)
                reportTime(what, timeOf([&] {
                    button->click();
                    settle();
                }),
                    Milliseconds(100));
        EXPECT_EQ(view.results.rowCount(), found) << title;
    };
    press("Pressing a keyword that half of the loops have", "Drums", loops / 2);
    // Narrows the first choice: of the 10000 odd numbers four fifths are no multiples of 5, which
    // leaves 8000.
    press("Pressing a second one", "Clean", loops * 2 / 5);
    press("Showing all loops", "All", loops);
    reportTime("Sorting them", timeOf([&] {
        view.results.sort(LoopResults::Tempo, Qt::DescendingOrder);
        settle();
    }),
        Milliseconds(100));
}
