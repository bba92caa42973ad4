// Messages of the engine framework on the screen.
#include <gtest/gtest.h>

#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/testing/AlertAnswer.h"

TEST(Alerts, equalOnesAreCollectedAndShownOnce)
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
    EXPECT_EQ(answer.messages(),
        (QStringList { "The instrument \"Piano\" was not found.", "The instrument \"Organ\" was not found." }));
    collector.finishCollecting();
    EXPECT_EQ(answer.messages().size(), 2);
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
