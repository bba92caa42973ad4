/*
 * Posts typed notifications and checks who is told, in which order and on which thread. An
 * observation lasts as long as the Observation object that addObserver returns, so the tests hold
 * these in variables and end them by assignment or scope. Most observers write into one list,
 * which take() empties, so that an expectation covers just the posts since the one before. The
 * last tests post across threads, first to a plain center, then to one bound to a thread.
 */
#include "platform/model/observing/NotificationCenter.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <atomic>
#include <thread>

#include "platform/model/observing/AllNotifications.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

struct Change {
    int number = 0;
};
constexpr NotificationName<Change> changed {"Changed"};
constexpr NotificationName<> closed {"Closed"};

// Turns the question whether a call of post compiles into a constant, so that wrong arguments can
// be tested without breaking the build.
template <typename... Arguments>
constexpr bool canPost = requires(NotificationCenter center, Arguments... arguments) { center.post(arguments...); };
static_assert(canPost<decltype(closed)> && canPost<decltype(changed), QObject*, Change>);
static_assert(!canPost<const char*> && !canPost<QString>, "no string is a name");
// The details have to fit the name: closed is declared without any, and a map is not a Change.
static_assert(!canPost<decltype(closed), QObject*, Change> && !canPost<decltype(changed), QObject*, QVariantMap>);

struct Notifying : testing::Test {
    // A number of 0 is left out: for "any", {1} is written as "any1" and {} as "any".
    auto hear(const QString& name)
    {
        return [this, name](const Change& change) {
            heard.append(change.number ? name + QString::number(change.number) : name);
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
    // The order in this array is the order in which the observers are expected to be told. It also
    // keeps the observations alive until the end of the test.
    const Observation observations[] = {
        center.addObserver(changed, hear("any")),
        center.addObserver(changed, node, hear("node")),
        center.addObserver(changed, &document, hear("document")),
        center.addObserver(closed, [&] { heard.append("closed"); }),
        center.addObserver(changed, [&](const Change&, const NotificationSender& sender) {
            // The senders in this test are of type Object or missing, so asking for a QObject
            // gives null.
            EXPECT_EQ(sender.as<QObject>(), nullptr);
            heard.append(sender.as<Object>() == node.get() ? "is node" : "is not");
        }),
    };
    center.post(changed, node.get(), {1});
    EXPECT_EQ(take(), (QStringList {"any1", "node1", "is node"}));
    center.post(changed, other, {});
    EXPECT_EQ(take(), (QStringList {"any", "is not"}));
    center.post(changed, nullptr, {});
    EXPECT_EQ(take(), (QStringList {"any", "is not"}));
    center.post(closed);
    EXPECT_EQ(take(), QStringList {"closed"});
}

TEST_F(Notifying, tellsATracerOfAllBeforeTheirObservers)
{
    QObject document;
    const Observation observations[] = {
        center.addObserver(changed, hear("observer")),
        center.addObserver(allNotifications, [&](const Notification& posted) {
            EXPECT_EQ(posted.sender.as<QObject>(), &document);
            heard.append(QString::fromUtf8(posted.name.text()));
        }),
    };
    center.post(changed, &document, {1});
    center.post(closed, &document);
    EXPECT_EQ(take(), (QStringList {"Changed", "observer1", "Closed"}));
}

TEST_F(Notifying, refusesANameThatIsDeclaredAgainWithOtherDetails)
{
    const auto observation = center.addObserver(changed, hear("first"));
    const ExpectedRefusal refusal("declared once");
    // This name has the same text as changed but carries no details. Calling the observer would
    // leave it without the Change it expects, so the post is refused and nothing is heard.
    center.post(NotificationName<>("Changed"));
    EXPECT_EQ(take(), QStringList());
}

TEST_F(Notifying, takesNoOtherObjectForASenderThatHasGone)
{
    // The second object is made in the very place of the first.
    alignas(Object) std::byte place[sizeof(Object)];
    // Placement new puts both objects at one address, and the deleter only runs the destructor
    // because the memory belongs to the test. The first has to be gone before the second is made.
    // Comparing addresses alone would then mistake the second for the observed sender.
    const auto make = [&] {
        return std::shared_ptr<Object>(new (place) Object, [](Object* last) { last->~Object(); });
    };
    auto first = make();
    const auto observation = center.addObserver(changed, first, hear("first"));
    first.reset();
    const auto second = make();
    center.post(changed, second, {});
    EXPECT_EQ(take(), QStringList());
}

TEST_F(Notifying, observersMayComeAndGoWhilePosting)
{
    Observation first, second, third;
    first = center.addObserver(changed, [&](const auto&) {
        heard.append("first");
        // This ends the observation whose callback is running, yet the lines below still use its
        // captures, so the callback must outlive its own observation until it returns. The second
        // is dropped before its turn and stays silent, and the third is told from the next post
        // on.
        first = {};
        second = {};
        third = center.addObserver(changed, hear("third"));
    });
    second = center.addObserver(changed, hear("second"));
    center.post(changed, nullptr, {});
    EXPECT_EQ(take(), QStringList {"first"});
    center.post(changed, nullptr, {});
    EXPECT_EQ(take(), QStringList {"third"});
}

TEST_F(Notifying, noCallComesAfterAnObservationOnAnotherThreadHasEnded)
{
    std::atomic<bool> stop = false;
    std::thread poster([&] {
        while (!stop)
            center.post(changed, nullptr, {});
    });
    std::atomic<int> late = 0;
    for (int i = 0; i < 500; ++i) {
        // Made anew for each round and shared with the callback, so that even a call that came too
        // late would find valid memory.
        struct State {
            std::atomic<bool> isCalled = false, hasEnded = false;
        };
        const auto state = std::make_shared<State>();
        {
            const auto observation = center.addObserver(changed, [state, &late](const auto&) {
                state->isCalled = true;
                // Gives the other thread a chance to end the observation while this call is still
                // under way.
                std::this_thread::yield();
                // Adds 1 if the observation has already ended. The flag is set after the
                // observation's destructor has returned, so for this to stay 0 the destructor must
                // wait for a call in progress on the poster's thread.
                late += state->hasEnded;
            });
            // Ends the observation only after a first call, when the poster is known to reach it.
            while (!state->isCalled)
                std::this_thread::yield();
        }
        state->hasEnded = true;
    }
    stop = true;
    poster.join();
    EXPECT_EQ(late, 0);
}

TEST_F(Notifying, aBoundCenterCallsOnItsThreadWhoeverPosts)
{
    ThreadNotificationCenter bound;
    const auto thread = std::this_thread::get_id();
    const auto observation = bound.addObserver(changed, [&](const Change& change, const NotificationSender& sender) {
        EXPECT_EQ(std::this_thread::get_id(), thread);
        // The sender of number 2 is owned by nothing but the argument of post. That it is still
        // there on delivery means the waiting notification keeps it alive.
        EXPECT_EQ(sender.as<Object>() != nullptr, change.number == 2);
        heard.append(QString::number(change.number));
    });
    bound.post(changed, nullptr, {1});
    EXPECT_EQ(take(), QStringList()) << "bound to no thread yet";
    // What was posted before binding has waited and is delivered during this call, without an
    // event loop.
    bound.bindToCurrentThread();
    EXPECT_EQ(take(), QStringList {"1"});

    std::thread([&] {
        bound.post(changed, std::make_shared<Object>(), {2});
        bound.post(changed, nullptr, {3});
    }).join();
    // Number 4 overtakes 2 and 3, which still wait for the posted events of this thread.
    bound.post(changed, nullptr, {4});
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
    const auto observation = bound.addObserver(changed, [&](const auto&) { ++told; });
    // Binding, delivering and unbinding all happen on this one thread. The loop ends at 100 calls,
    // so a lost notification would keep the test from finishing.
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
        bound.post(changed, nullptr, {});
    ticking.join();
    EXPECT_EQ(told, 100);
}

}  // namespace
