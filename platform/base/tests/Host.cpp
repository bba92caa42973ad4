// What engine code gets from its host: settings, notices, and calls on the main thread.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/MainThread.h"
#include "platform/base/Notices.h"
#include "platform/base/Settings.h"

using std::chrono::milliseconds;

namespace {

// Each row names a setting and what its four readers give, with true, 7, 7.5 and "none" as the
// defaults they are passed. A default comes back where the value can't be read as the type asked
// for: "Built-in Output" is no number, so toInt gives 7, but toString gives the text itself.
TEST(Settings, ReadEachValueAsItsReadersExpect)
{
    const struct {
        Setting setting;
        bool flag;
        int whole;
        double number;
        std::string text;
    } cases[] = {
        {Setting(), true, 7, 7.5, "none"},
        {true, true, 1, 1, "1"},
        {12, true, 12, 12, "12"},
        {0.25, true, 0, 0.25, "0.25"},
        {"-3", true, -3, -3, "-3"},
        {"NO", false, 0, 0, "NO"},
        {"Built-in Output", true, 7, 7.5, "Built-in Output"},
        {1e300, true, 7, 1e300, "1e+300"},
        {int64_t(1) << 40, true, 7, 1099511627776.0, "1099511627776"},
        {Setting::List {1, 2}, true, 7, 7.5, "none"},
    };
    for (const auto& example : cases) {
        SCOPED_TRACE(example.text);
        EXPECT_EQ(example.setting.toBool(true), example.flag);
        EXPECT_EQ(example.setting.toInt(7), example.whole);
        EXPECT_EQ(example.setting.toDouble(7.5), example.number);
        EXPECT_EQ(example.setting.toString("none"), example.text);
    }
}

TEST(Settings, StandInTheInstalledSource)
{
    // The test keeps a pointer of its own, so that it can ask the source directly whether setValue
    // has reached it.
    const auto source = std::make_shared<settings::MemorySource>();
    settings::install(source);
    EXPECT_TRUE(settings::value("AudioHardwarePreferences").isNone());

    // A missing value gives an empty dictionary to fill. This is a copy, and the source learns of
    // the changes when setValue hands it back.
    auto devices = settings::value("AudioHardwarePreferences").dictionary();
    devices["output"] = "Built-in Output";
    devices["rates"] = Setting::List {44100, 48000};
    settings::setValue("AudioHardwarePreferences", devices);
    EXPECT_EQ(source->value("AudioHardwarePreferences")["output"].toString(), "Built-in Output");
    EXPECT_EQ(settings::value("AudioHardwarePreferences")["rates"].list().at(1).toInt(), 48000);

    settings::setValue("AudioHardwarePreferences", {});
    EXPECT_TRUE(source->value("AudioHardwarePreferences").isNone());
    settings::install(nullptr);
}

TEST(Notices, ReachListenersOnThePostingThreadUntilTheyGo)
{
    std::vector<std::string> heard;
    std::thread::id heardOn;
    const notices::Listener first([&](const Notice& notice) {
        heard.push_back("first " + std::string(notice.name.text()));
        heardOn = std::this_thread::get_id();
    });
    std::unique_ptr<notices::Listener> second;
    // The pointer is declared before the listener is made, so that the callback can reach it and
    // destroy the very listener that is being called.
    second = std::make_unique<notices::Listener>([&](const Notice& notice) {
        heard.push_back("second " + std::any_cast<std::string>(notice.details));
        second.reset();  // goes while it is called
    });
    int sender = 0;
    std::thread engine([&] {
        const auto self = std::this_thread::get_id();
        notices::post(NotificationName<std::string>("Changed"), &sender, "Built-in Output");
        EXPECT_EQ(heardOn, self);
        // This notice carries no details, so the any_cast in the second listener would throw if it
        // were still called.
        notices::post(NotificationName<>("Gone"));
    });
    // The listeners write to heard on the engine thread. Joining it first lets this thread read
    // the list without a lock.
    engine.join();
    EXPECT_EQ(heard, (std::vector<std::string> {"first Changed", "second Built-in Output", "first Gone"}));
}

TEST(MainThread, RunsCallsInTheOrderInWhichTheyFallDue)
{
    ManualMainThread mainThread;
    std::string done;
    MainThreadTimer timer(milliseconds(100), [&] { done += "t"; });
    timer.start();
    // A second start must not add a second series of calls, or 350 ms would give six instead of
    // three.
    timer.start();
    std::thread engine([&] { callOnMainThread([&] { done += "a"; }); });
    engine.join();
    callOnMainThread([&] { done += "b"; });
    EXPECT_EQ(done, "");
    mainThread.run();
    EXPECT_EQ(done, "ab");
    // The timer falls due at 100, 200 and 300 ms, which makes three calls. The run before this one
    // let no time pass, so it gave none.
    mainThread.run(milliseconds(350));
    EXPECT_EQ(done, "abttt");

    timer.stop();
    mainThread.run(milliseconds(1000));
    // The interval counts anew from here, and what fell due while the timer was stopped is not
    // made up for: 100 ms bring one call.
    timer.start();
    mainThread.run(milliseconds(100));
    EXPECT_EQ(done, "abtttt");
}

TEST(MainThread, ATimerMayStopItselfAndEndWhileItFires)
{
    ManualMainThread mainThread;
    int fired = 0;
    std::unique_ptr<MainThreadTimer> timer;
    timer = std::make_unique<MainThreadTimer>(milliseconds(1), [&] {
        // Ten intervals would fit into the run, but the count has to stay at 3. The reset comes
        // last because the callback's captures may go with the timer.
        if (++fired == 3)
            timer.reset();
    });
    timer->start();
    mainThread.run(milliseconds(10));
    EXPECT_EQ(fired, 3);
}

}  // namespace
