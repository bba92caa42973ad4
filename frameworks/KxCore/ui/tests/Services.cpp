/*
 * Tests that a repeating timer can be stopped from its own callback and started again, and that a
 * shared instance is made on demand, once, until it is released.
 */
#include <gtest/gtest.h>

#include <QTest>
#include <memory>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "frameworks/KxCore/ui/JxTimer.h"
#include "platform/testing/Eventually.h"

namespace {

TEST(JxTimer, GoesOnAfterAStop)
{
    int fired = 0;
    // Declared before it is made, because the callback refers to the timer that contains it.
    std::unique_ptr<JxTimer> timer;
    timer = std::make_unique<JxTimer>(std::chrono::milliseconds(1), [&] {
        // Stops at the third and the sixth call. staysTrue() then checks that no further call
        // follows a stop.
        if (++fired % 3 == 0)
            timer->stop();
    });
    for (const int expected : {3, 6}) {
        timer->start();
        EXPECT_TRUE(eventually([&] { return !timer->isActive(); }));
        EXPECT_TRUE(staysTrue([&] { return fired == expected; })) << fired;
    }
}

struct Panel : JxSingleton<Panel> {
    Panel() { ++made; }
    ~Panel() { ++gone; }
    // The counters are static, so they outlast the instances that they count.
    static inline int made = 0;
    static inline int gone = 0;
};

TEST(JxSingleton, MakesOneInstanceUntilItIsReleased)
{
    EXPECT_EQ(&Panel::sharedInstance(), &Panel::sharedInstance());
    EXPECT_EQ(Panel::made, 1);
    Panel::releaseSharedInstance();
    // A second release without an instance must do nothing, so `gone` stays at 1.
    Panel::releaseSharedInstance();
    EXPECT_EQ(Panel::gone, 1);
    Panel::sharedInstance();
    EXPECT_EQ(Panel::made, 2);
}

}  // namespace
