/*
 * Items go from several threads to a single one through a queue with a fixed room. add may
 * allocate when it needs more, while tryAdd refuses the item instead, which suits threads that
 * must not wait for memory. The tests check the order, the room kept for tryAdd, and who owns an
 * item before, during and after its stay.
 */
#include "platform/base/HandoffQueue.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>


namespace {

struct Message {
    int sender = -1;
    int number = -1;
    int check = 0;  // shows a message that was read half written
};

// Half of the senders may allocate, half may not; the small room is exhausted all the time.
TEST(HandoffQueue, HandsAMillionRecordsFromManyThreadsToOne)
{
    constexpr int senders = 8;
    constexpr int each = 125'000;
    HandoffQueue<Message> queue(64);

    std::vector<std::thread> threads;
    for (int sender = 0; sender < senders; ++sender) {
        threads.emplace_back([&queue, sender] {
            for (int number = 0; number < each; ++number) {
                // The check combines both other fields, for example 5 ^ 3 = 6, so a record with
                // parts of two messages is very likely to be noticed.
                const Message message {sender, number, sender ^ number};
                if (sender % 2 == 0)
                    queue.add(message);
                else
                    while (!queue.tryAdd(message))
                        std::this_thread::yield();
            }
        });
    }

    int next[senders] = {};
    for (int received = 0; received < senders * each;) {
        // An empty result only means that nothing is there at the moment. The loop ends by the
        // count of received messages.
        const auto message = queue.take();
        if (!message) {
            std::this_thread::yield();
            continue;
        }
        ASSERT_EQ(message->check, message->sender ^ message->number);
        // Messages of different senders may mix, but those of one sender must arrive in their
        // order, without a gap or a repetition.
        ASSERT_EQ(message->number, next[message->sender]);
        ++next[message->sender];
        ++received;
    }
    for (auto& thread : threads)
        thread.join();
    EXPECT_FALSE(queue.take());
}

TEST(HandoffQueue, KeepsRoomForPlayingThreadsHoweverMuchOthersAdd)
{
    HandoffQueue<int> queue(100);
    // A hundred times as many items as the room holds. They must not use up the 100 places that
    // the next loop needs.
    for (int i = 0; i < 10'000; ++i)
        queue.add(i);
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(queue.tryAdd(10'000 + i));
    for (int i = 0; i < 10'100; ++i)
        ASSERT_EQ(queue.take(), i);
    EXPECT_FALSE(queue.take());
}

TEST(HandoffQueue, LeavesARefusedItemWithItsOwner)
{
    HandoffQueue<std::unique_ptr<int>> queue(2);
    int made = 0;
    auto item = std::make_unique<int>(made);
    // std::move alone moves nothing, so a refused pointer has to be still in item. With room for
    // exactly two, 0 and 1 go in and 2 stays here.
    while (queue.tryAdd(std::move(item)))
        item = std::make_unique<int>(++made);
    ASSERT_TRUE(item);
    EXPECT_EQ(*item, made);
    EXPECT_GE(made, 2);

    EXPECT_EQ(*queue.take().value(), 0);
    EXPECT_TRUE(queue.tryAdd(std::move(item)));
}

TEST(HandoffQueue, LetsGoOfWhatWasTakenAndOfWhatIsLeft)
{
    const auto taken = std::make_shared<int>(1);
    const auto left = std::make_shared<int>(2);
    {
        HandoffQueue<std::shared_ptr<int>> queue(4);
        queue.add(taken);
        queue.add(left);
        EXPECT_EQ(queue.take(), taken);
        // The temporary result is gone by now, so a count of 1 shows that the queue keeps no copy
        // in the place it has emptied.
        EXPECT_EQ(taken.use_count(), 1);
        EXPECT_EQ(left.use_count(), 2);
    }
    EXPECT_EQ(left.use_count(), 1);
}

}  // namespace
