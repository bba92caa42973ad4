/*
 * Tests how a value is replaced while other threads read it. A reading thread registers a Reader
 * with the GracePeriod and does its reading within a Pass, and what it gets from Published stays
 * alive until its outermost pass ends. The writer publishes new values, and the grace period tells
 * when the passes that could still hold a former one are over. Passes may nest, and readers may
 * come and go meanwhile.
 */
#include "platform/base/Published.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "platform/base/Clock.h"
#include "platform/testing/Eventually.h"

namespace {

// A value that spoils itself when it is freed, so that a reader that still holds it notices.
struct Plan {
    explicit Plan(int number) : first(number), last(number) {}
    ~Plan() { first = -1; }
    // Equal to last while the plan lives. Plans are numbered from 0 up, so -1 fails both of the
    // reader's checks.
    int first;
    int last;
};

TEST(Published, NeverFreesWhatAReaderHoldsWhileReadersStartAndStop)
{
    GracePeriod gracePeriod;
    Published<Plan> plan(gracePeriod, std::make_unique<Plan>(0));
    std::atomic<bool> running = true;

    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // The number is captured by value because the loop goes on changing it while the thread
        // runs.
        threads.emplace_back([&, i] {
            int newest = 0;
            while (running) {
                // Made anew in each round, so that readers register and leave while plans are
                // published. The threads do 50, 100, 150 or 200 passes between, which keeps them
                // out of step.
                Reader reader(gracePeriod);
                for (int passes = 0; passes < 50 * (i + 1); ++passes) {
                    Pass pass(reader);
                    const Plan* now = plan.get();
                    // The numbers only rise, so a reader must not see an older plan after a newer
                    // one.
                    ASSERT_GE(now->first, newest);
                    newest = now->first;
                    {
                        // The end of the inner pass must not release the plan: the outer one still
                        // reads it below.
                        Pass inner(reader);
                    }
                    ASSERT_EQ(now->first, now->last);
                }
            }
        });
    }
    const auto end = microsecondsNow() + 500'000;
    int published = 0;
    while (microsecondsNow() < end)
        plan.publish(std::make_unique<Plan>(++published));
    running = false;
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(plan.get()->first, published);
}

TEST(GracePeriod, WaitsForPassesThatHadBegunAndForNoOthers)
{
    GracePeriod gracePeriod;
    Reader playing(gracePeriod);
    Reader idle(gracePeriod);
    // Held by a pointer so that it can be destroyed in the middle of its pass, which has to count
    // as the pass's end.
    auto stopped = std::make_unique<Reader>(gracePeriod);
    playing.begin();
    playing.begin();
    stopped->begin();
    EXPECT_FALSE(gracePeriod.waitFor(1'000));

    std::atomic<bool> hasBegun = false, passed = false;
    std::thread editor([&] {
        hasBegun = true;
        gracePeriod.wait();
        passed = true;
    });
    EXPECT_TRUE(eventually([&] { return hasBegun.load(); }));
    const auto waits = [&] { return !passed; };
    EXPECT_TRUE(staysTrue(waits));
    playing.end();
    EXPECT_TRUE(staysTrue(waits)) << "an inner pass is no end";
    playing.end();
    // This pass begins after the wait did, so it must not prolong it. From here on the editor
    // waits for stopped alone.
    playing.begin();
    EXPECT_TRUE(staysTrue(waits));
    stopped.reset();
    EXPECT_TRUE(eventually([&] { return passed.load(); })) << "though a new pass has begun";
    playing.end();
    editor.join();
    EXPECT_TRUE(gracePeriod.waitFor(0));
}

}  // namespace
