// Messages of the engine framework on the screen.
#include <gtest/gtest.h>

#include <QApplication>
#include <QTimer>

#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"

TEST(Alerts, areShownTogetherAndEqualOnesOnce)
{
    auto& collector = PnAlertCollector::sharedInstance();
    const AlertAnswer answer("OK");
    collector.startCollecting();
    collector.startCollecting();
    for (const char* name : { "Piano", "Organ", "Piano" })
        showAlert("The instrument \"%@\" was not found.", { name });
    collector.finishCollecting();
    EXPECT_TRUE(answer.messages().isEmpty());
    collector.finishCollecting();
    const QString both = "The instrument \"Piano\" was not found.\nThe instrument \"Organ\" was not found.";
    EXPECT_EQ(answer.messages(), QStringList(both));
    collector.finishCollecting();
    EXPECT_EQ(answer.messages().size(), 1);

    for (const char* name : { "Piano", "Organ" })
        showAlert("The instrument \"%@\" was not found.", { name });
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList({both, both}); }));
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, waitForTheEndOfLiveModeUnlessTheUserAskedForIt)
{
    PnAlertCollector::sharedInstance();
    const AlertAnswer answer("OK");
    PnApplicationSetLiveMode(true);
    showAlert("The instrument \"%@\" was not found.", {"Piano"});
    PnApplicationIdle(nullptr);
    showAlertAtOnce("\"%@\" is missing from the project.", {"Organ"});
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList("\"Organ\" is missing from the project."); }));
    PnApplicationSetLiveMode(false);
    PnApplicationIdle(nullptr);
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 2; }));
    EXPECT_EQ(answer.messages().last(), "The instrument \"Piano\" was not found.");
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, closeOnceNothingThatTheySayHolds)
{
    auto& collector = PnAlertCollector::sharedInstance();
    bool isKeyboardMissing = true, isPedalMissing = true;
    collector.add("The keyboard is not connected.", [&] { return isKeyboardMissing; });
    collector.add("The pedal is not connected.", [&] { return isPedalMissing; });
    const auto isOpen = [] { return QApplication::activeModalWidget() != nullptr; };
    bool staysOpen = false;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (!isOpen())
            return;
        timer.stop();
        isKeyboardMissing = false;
        collector.checkAgain();
        staysOpen = isOpen();
        isPedalMissing = false;
        collector.checkAgain();
    });
    timer.start(10);
    EXPECT_TRUE(eventually([&] { return !timer.isActive() && !isOpen(); }));
    EXPECT_TRUE(staysOpen) << "the pedal is still missing";
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, questionsAreAskedUnlessNothingMayWait)
{
    PnAlertCollector::sharedInstance();
    PnApplicationRegisterAlertCallback([](const std::string& key) { return key == "Yes" ? "Ja" : key; });
    const AlertAnswer answer("Ja");
    EXPECT_TRUE(showAlert("Really?", {}, "No", "Yes"));
    PnApplicationSetLiveMode(true);
    EXPECT_FALSE(showAlert("Really?", {}, "No", "Yes"));
    EXPECT_EQ(answer.messages().size(), 1);
    PnApplicationSetLiveMode(false);
    PnApplicationRegisterAlertCallback(nullptr);
    PnAlertCollector::releaseSharedInstance();
}
