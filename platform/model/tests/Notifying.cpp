#include "platform/model/NotificationCenter.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <atomic>
#include <thread>

namespace {

struct Notifying : testing::Test {
    auto hear(const QString& name)
    {
        return [this, name](const Notification& notification) {
            heard.append(name + notification.userInfo["n"].toString());
        };
    }
    QStringList take() { return std::exchange(heard, {}); }

    NotificationCenter center;
    QStringList heard;
};

TEST_F(Notifying, callsThoseWhoAskedForNameAndSenderInTheirOrder)
{
    const auto node = std::make_shared<Object>(), other = std::make_shared<Object>();
    QObject document;
    const Observation observations[] = {
        center.addObserver("Changed", hear("any")),
        center.addObserver("Changed", node, hear("node")),
        center.addObserver("Changed", &document, hear("document")),
        center.addObserver("Other", hear("other")),
        center.addObserver("Changed", [&](const auto& notification) {
            EXPECT_EQ(notification.sender.template as<QObject>(), nullptr);
            heard.append(notification.sender.template as<Object>() == node.get() ? "is node" : "is not");
        }),
    };
    center.post("Changed", node.get(), {{"n", 1}});
    EXPECT_EQ(take(), (QStringList {"any1", "node1", "is node"}));
    center.post("Changed", other);
    EXPECT_EQ(take(), (QStringList {"any", "is not"}));
    center.post("Changed");
    EXPECT_EQ(take(), (QStringList {"any", "is not"}));
}

TEST_F(Notifying, takesNoOtherObjectForASenderThatHasGone)
{
    // The second object is made in the very place of the first.
    alignas(Object) std::byte place[sizeof(Object)];
    const auto make = [&] {
        return std::shared_ptr<Object>(new (place) Object, [](Object* last) { last->~Object(); });
    };
    auto first = make();
    const auto observation = center.addObserver("Changed", first, hear("first"));
    first.reset();
    const auto second = make();
    center.post("Changed", second);
    EXPECT_EQ(take(), QStringList());
}

TEST_F(Notifying, observersMayComeAndGoWhilePosting)
{
    Observation first, second, third;
    first = center.addObserver("Changed", [&](const auto&) {
        heard.append("first");
        first = {};
        second = {};
        third = center.addObserver("Changed", hear("third"));
    });
    second = center.addObserver("Changed", hear("second"));
    center.post("Changed");
    EXPECT_EQ(take(), QStringList {"first"});
    center.post("Changed");
    EXPECT_EQ(take(), QStringList {"third"});
}

TEST_F(Notifying, noCallComesAfterAnObservationOnAnotherThreadHasEnded)
{
    std::atomic<bool> stop = false;
    std::thread poster([&] {
        while (!stop)
            center.post("Changed");
    });
    for (int i = 0; i < 500; ++i) {
        const auto alive = std::make_unique<std::atomic<int>>(0);
        const auto observation = center.addObserver("Changed", [state = alive.get()](const auto&) { ++*state; });
        while (*alive == 0)
            std::this_thread::yield();
    }
    stop = true;
    poster.join();
}

TEST_F(Notifying, aBoundCenterCallsOnItsThreadWhoeverPosts)
{
    ThreadNotificationCenter bound;
    const auto thread = std::this_thread::get_id();
    const auto observation = bound.addObserver("Changed", [&](const Notification& notification) {
        EXPECT_EQ(std::this_thread::get_id(), thread);
        EXPECT_EQ(notification.sender.as<Object>() != nullptr, notification.userInfo["n"] == 2);
        heard.append(notification.userInfo["n"].toString());
    });
    bound.post("Changed", nullptr, {{"n", 1}});
    EXPECT_EQ(take(), QStringList()) << "bound to no thread yet";
    bound.bindToCurrentThread();
    EXPECT_EQ(take(), QStringList {"1"});

    std::thread([&] {
        bound.post("Changed", std::make_shared<Object>(), {{"n", 2}});
        bound.post("Changed", nullptr, {{"n", 3}});
    }).join();
    bound.post("Changed", nullptr, {{"n", 4}});
    EXPECT_EQ(take(), QStringList {"4"}) << "told at once on the thread itself";
    QCoreApplication::sendPostedEvents();
    EXPECT_EQ(take(), (QStringList {"2", "3"}));
    bound.unbind();
}

TEST_F(Notifying, aThreadWithoutAnEventLoopFetchesWhatWaits)
{
    ThreadNotificationCenter bound;
    std::atomic<int> told = 0;
    std::atomic<bool> isBound = false;
    const auto observation = bound.addObserver("Changed", [&](const auto&) { ++told; });
    std::thread ticking([&] {
        bound.bindToCurrentThread();
        isBound = true;
        while (told < 100)
            bound.deliver();
        bound.unbind();
    });
    while (!isBound)
        std::this_thread::yield();
    for (int i = 0; i < 100; ++i)
        bound.post("Changed");
    ticking.join();
    EXPECT_EQ(told, 100);
}

}  // namespace
