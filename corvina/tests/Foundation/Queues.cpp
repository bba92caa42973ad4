/*
 * Runs the same checks of order and ownership on three kinds of queue, then has two threads fill
 * the non-blocking one while a third empties it. An empty queue answers with an empty optional and
 * stays usable.
 */
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "corvina/Offered/UI/WsLockingQueue.h"
#include "corvina/Offered/UI/WsQueue.h"
#include "corvina/Source/Foundation/WsNonBlockingQueue.h"

namespace {

using Shared = std::shared_ptr<int>;

template <typename Queue>
class Queues : public testing::Test {
};
using AllQueues = testing::Types<WsQueue<Shared>, WsLockingQueue<Shared>, WsNonBlockingQueue<Shared>>;
TYPED_TEST_SUITE(Queues, AllQueues);

TYPED_TEST(Queues, HandOutObjectsInOrderAndHoldThemMeanwhile)
{
    TypeParam queue;
    EXPECT_FALSE(queue.dequeueObject());
    EXPECT_FALSE(queue.dequeueObject());

    // Observes the object without owning it: it must live while only the queue holds it and die
    // once the taken copy is gone, so the queue may keep no leftover reference.
    std::weak_ptr<int> first;
    {
        const auto object = std::make_shared<int>(1);
        first = object;
        queue.addObject(object);
    }
    queue.addObject(std::make_shared<int>(2));
    {
        const auto taken = queue.dequeueObject();
        ASSERT_TRUE(taken);
        EXPECT_EQ(*taken, first.lock());
        EXPECT_EQ(**taken, 1);
    }
    EXPECT_TRUE(first.expired());
    EXPECT_EQ(**queue.dequeueObject(), 2);
    EXPECT_FALSE(queue.dequeueObject());
    queue.addObject(std::make_shared<int>(3));
    EXPECT_EQ(**queue.dequeueObject(), 3);
}

TEST(WsNonBlockingQueue, LosesNothingBetweenPlayingAndOtherThreads)
{
    struct Item {
        int sender = 0;
        int number = 0;
    };
    constexpr int each = 50'000;
    WsNonBlockingQueue<Item> queue(each);
    std::thread midi([&] {
        for (int i = 0; i < each; ++i)
            ASSERT_TRUE(queue.addObjectWhilePlaying({0, i}));
    });
    std::thread editor([&] {
        for (int i = 0; i < each; ++i)
            queue.addObject({1, i});
    });
    int next[2] = {};
    // Keeps asking until all 100,000 items have come, passing over empty answers.
    while (next[0] + next[1] < 2 * each) {
        if (const auto item = queue.dequeueObject()) {
            // Order is promised for each sender, not between the two, so every sender has its own
            // counter.
            ASSERT_EQ(item->number, next[item->sender]++);
        }
    }
    midi.join();
    editor.join();
}

}  // namespace
