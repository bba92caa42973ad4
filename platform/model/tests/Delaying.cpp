/*
 * Queues calls with DelayedCalls under a name and a delay, and lets each one add a word to a list
 * when it runs. The list then shows which calls ran and in what order.
 */
#include "platform/model/application/DelayedCalls.h"

#include <gtest/gtest.h>

#include <QEventLoop>
#include <QStringList>
#include <optional>

#include "platform/testing/Eventually.h"

namespace {

TEST(Delaying, callsRunOnceInTheirOrderAlsoWithinAnotherLoop)
{
    DelayedCalls calls;
    QStringList run;
    // This call stays in its own event loop until "close" quits it after 0.02. So "next", "again"
    // and "later" (0.01) have to run inside that loop, ahead of "dialog closed".
    calls.perform("dialog", 0, [&] {
        run.append("dialog opens");
        QEventLoop dialog;
        calls.perform("close", 0.02, [&] { dialog.quit(); });
        dialog.exec();
        run.append("dialog closed");
    });
    calls.perform("next", 0, [&] { run.append("next"); });
    // A second call under the same name is added and does not replace the first: both "next" and
    // "again" are expected.
    calls.perform("next", 0, [&] { run.append("again"); });
    calls.perform("later", 0.01, [&] { run.append("later"); });
    EXPECT_EQ(run, QStringList()) << "0 is the next turn, not at once";
    EXPECT_TRUE(eventually([&] { return run.contains("dialog closed"); }));
    EXPECT_TRUE(staysTrue([&] { return run.size() == 5; }));
    EXPECT_EQ(run, (QStringList {"dialog opens", "next", "again", "later", "dialog closed"}));
}

TEST(Delaying, cancelledCallsAndThoseOfAnObjectThatHasGoneNeverRun)
{
    // The optional lets the test destroy one DelayedCalls while its calls still wait.
    std::optional<DelayedCalls> calls(std::in_place), gone(std::in_place);
    QStringList run;
    calls->perform("a", 0, [&] { run.append("a"); });
    calls->perform("b", 0, [&] {
        run.append("b");
        calls->cancelAll();  // this call is under way and drops those that wait
    });
    calls->perform("c", 0, [&] { run.append("c"); });
    gone->perform("d", 0, [&] { run.append("d"); });
    gone->perform("e", 0.01, [&] { run.append("e"); });
    calls->cancel("a");
    gone.reset();
    EXPECT_TRUE(eventually([&] { return !run.isEmpty(); }));
    EXPECT_TRUE(staysTrue([&] { return run.size() == 1; }));
    EXPECT_EQ(run, QStringList {"b"});
}

}  // namespace
