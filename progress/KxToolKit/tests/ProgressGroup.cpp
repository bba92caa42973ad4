/*
 * Drives a KxTkProgressGroup through its public calls and checks what its getters, its widgets and
 * its client report. Values are tested without showing anything; the layout is read from the
 * labels of a window on the screen, after settle() has let pending updates happen. The remaining
 * tests cover a removal that finishes later than its call, a view that is destroyed before its
 * group, and the notification that an abort button sends.
 */
#include <gtest/gtest.h>

#include <QLabel>
#include <QProgressBar>
#include <QToolButton>
#include <QVBoxLayout>

#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Screen.h"
#include "progress/KxToolKit/KxTkProgressGroup.h"

namespace {

// Records the callbacks of a group. numChanging goes up before a size change and down after it, so
// 0 at the end shows that the calls came in pairs; size keeps the last size announced.
struct Client : KxTkProgressGroupClient {
    void willChangeGroupViewSize() override { ++numChanging; }
    void didChangeGroupViewSizeFromTo(QSize, QSize to) override { --numChanging, size = to; }
    void didRemoveProgressBar(KxTkPBarID bar) override { removed.push_back(bar); }
    void didChangeProgressBarVisibility(KxTkPBarID bar) override { changed.push_back(bar); }

    int numChanging = 0;
    QSize size;
    std::vector<KxTkPBarID> removed;
    std::vector<KxTkPBarID> changed;
};

TEST(ProgressGroup, KeepsValuesInTheirRange)
{
    KxTkProgressGroup group;
    const auto expect = [&](KxTkPBarID bar, double minimum, double value, double maximum) {
        EXPECT_EQ(group.getMinValueForProgressBar(bar), minimum);
        EXPECT_EQ(group.getProgressForProgressBar(bar), value);
        EXPECT_EQ(group.getMaxValueForProgressBar(bar), maximum);
    };
    const auto bar = group.createProgressBar();
    expect(bar, 0, 0, 1);
    group.setProgressForProgressBar(2, bar);
    expect(bar, 0, 1, 1);
    // Lowering the maximum below the value takes the value along.
    group.setMaxValueForProgressBar(0.5, bar);
    expect(bar, 0, 0.5, 0.5);
    // A maximum below the minimum moves the minimum too, so that the range becomes empty instead
    // of inverted.
    group.setMaxValueForProgressBar(-1, bar);
    expect(bar, -1, -1, -1);
    // In an empty range the fraction would be 0 / 0; the group has to answer 0 instead.
    EXPECT_EQ(group.getFractionalProgressForProgressBar(bar), 0);
    group.setMinValueForProgressBar(4, bar);
    expect(bar, 4, 4, 4);
    group.setMaxValueForProgressBar(8, bar);
    group.setProgressForProgressBar(5, bar);
    // (5 - 4) / (8 - 4) = 0.25: the fraction counts from the minimum, not from 0.
    EXPECT_EQ(group.getFractionalProgressForProgressBar(bar), 0.25);
}

TEST(ProgressGroup, ShowsTheVisibleBarsInOrder)
{
    Client client;
    KxTkProgressGroup group(KxTkToolkit::Pro);
    group.setClient(&client);
    QWidget window;
    (new QVBoxLayout(&window))->addWidget(group.progressGroupView());
    const auto first = group.createProgressBar(), second = group.createProgressBar(), third = group.createProgressBar();
    showOnScreen(window);
    const auto texts = [&] {
        // The map sorts by the y coordinate in the window, so the texts come out from top to
        // bottom, in whatever order the labels are found.
        QMap<int, QString> byHeight;
        for (const auto* label : group.progressGroupView()->findChildren<QLabel*>())
            if (label->isVisible() && !label->text().isEmpty())
                byHeight[label->mapTo(&window, QPoint()).y()] = label->text();
        return QStringList(byHeight.values());
    };
    // The labels arrive in another order than the bars were created in, so the order expected
    // below can only come from the creation.
    for (const auto& [bar, label] : {std::pair(third, "third"), {first, "first"}, {second, "second"}}) {
        group.setLabelForProgressBar(label, bar);
        group.setVisibilityForProgressBar(bar != second, bar);
    }
    settle();
    EXPECT_EQ(texts(), QStringList({"first", "third"}));
    EXPECT_EQ(group.getVisibleProgressBars(), (std::vector {first, third}));
    const int heightOfTwo = client.size.height();

    group.setProgressBarVisibleOnNextUpdate(second);
    group.setProgressForProgressBar(0.5, second);
    settle();
    EXPECT_EQ(texts(), QStringList({"first", "second", "third"}));
    EXPECT_GT(client.size.height(), heightOfTwo);

    EXPECT_TRUE(group.removeProgressBar(first));
    settle();
    EXPECT_EQ(texts(), QStringList({"second", "third"}));
    // Exactly the earlier height: a removed bar must not leave any spacing behind.
    EXPECT_EQ(client.size.height(), heightOfTwo);
    EXPECT_EQ(client.removed, std::vector {first});
    // The loop above accounts for third, first and second, in the order of its calls; second comes
    // again when its progress update makes it visible.
    EXPECT_EQ(client.changed, (std::vector {third, first, second, second}));
    EXPECT_EQ(client.numChanging, 0);

    EXPECT_FALSE(group.setLabelForProgressBar("gone", first));
    EXPECT_FALSE(group.getProgressForProgressBar(first));
    group.removeAllProgressBars();
    EXPECT_EQ(group.countProgressBars(), 0u);
}

TEST(ProgressGroup, LeavesABarOnTheScreenLongEnoughWithoutWaiting)
{
    Client client;
    KxTkProgressGroup group;
    group.setClient(&client);
    group.setMinimumDisplayTime(0.05);
    const auto bar = group.createProgressBar();
    group.setVisibilityForProgressBar(true, bar);
    // The removal succeeds at once and the bar no longer exists for callers, but it still counts
    // as visible until its minimum display time is over. The client hears of the removal only
    // then.
    EXPECT_TRUE(group.removeProgressBar(bar));
    EXPECT_FALSE(group.progressBarExists(bar));
    EXPECT_FALSE(group.removeProgressBar(bar));
    EXPECT_EQ(group.countVisibleProgressBars(), 1u);
    EXPECT_TRUE(eventually([&] { return client.removed == std::vector {bar}; }));
    EXPECT_EQ(group.countVisibleProgressBars(), 0u);
}

TEST(ProgressGroup, OutlivesTheWindowThatShowsIt)
{
    KxTkProgressGroup group;
    auto window = std::make_unique<QWidget>();
    (new QVBoxLayout(window.get()))->addWidget(group.progressGroupView());
    const auto bar = group.createProgressBar();
    group.setVisibilityForProgressBar(true, bar);
    // The layout has made the view a child of the window, so Qt deletes it here. From now on the
    // group has to refuse calls instead of using the deleted widgets.
    window = nullptr;
    EXPECT_FALSE(group.setProgressForProgressBar(0.5, bar));
    EXPECT_FALSE(group.removeProgressBar(bar));
    EXPECT_EQ(group.countVisibleProgressBars(), 0u);
    EXPECT_EQ(group.createProgressBar(), KxTkPBarInvalidID);
}

TEST(ProgressGroup, TellsWhichBarTheUserAborts)
{
    KxTkProgressGroup::showAbortButtons(true);
    KxTkProgressGroup group;
    const auto bar = group.createProgressBar();
    // The setting is shared by all groups, so it is reset for the other tests. The bar created
    // above keeps its button.
    KxTkProgressGroup::showAbortButtons(false);
    std::optional<KxTkPBarID> aborted;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        KxTkProgressAbortNotification, [&](const KxTkProgressAbort& abort) { aborted = abort.progressID; });

    auto* button = group.progressGroupView()->findChild<QToolButton*>();
    button->click();
    // Qt ignores click() on a disabled button, so no notification may have arrived.
    EXPECT_FALSE(aborted) << "it is not enabled yet";
    group.setAbortButtonEnabledForProgressBar(true, bar);
    button->click();
    EXPECT_EQ(aborted, bar);
    EXPECT_EQ(group.getAbortedForProgressBar(bar), true);
    group.cancelAbortForProgressBar(bar);
    EXPECT_EQ(group.getAbortedForProgressBar(bar), false);
}

}  // namespace
