// Messages of the engine framework on the screen.
#include <gtest/gtest.h>

#include <QApplication>
#include <QMessageBox>
#include <QTest>
#include <QTimer>

#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"

// Checks nested collecting first, then messages that arrive without any start call. Releasing the
// shared instance at the end of each test removes its queue and its alert handler, so the next
// test starts afresh.
TEST(Alerts, areShownTogetherAndEqualOnesOnce)
{
    auto& collector = PnAlertCollector::sharedInstance();
    const AlertAnswer answer("OK");
    collector.startCollecting();
    collector.startCollecting();
    for (const char* name : { "Piano", "Organ", "Piano" })
        showAlert("The instrument \"%@\" was not found.", { name });
    // Ends the inner start call only, so nothing may appear yet.
    collector.finishCollecting();
    EXPECT_TRUE(answer.messages().isEmpty());
    collector.finishCollecting();
    // Three messages make two lines: the second "Piano" is dropped and the order of arrival stays.
    const QString both = "The instrument \"Piano\" was not found.\nThe instrument \"Organ\" was not found.";
    EXPECT_EQ(answer.messages(), QStringList(both));
    // One finish call too many must have no effect.
    collector.finishCollecting();
    EXPECT_EQ(answer.messages().size(), 1);

    for (const char* name : { "Piano", "Organ" })
        showAlert("The instrument \"%@\" was not found.", { name });
    // Without a start call, the alert comes from the event loop, so the test has to wait. Both
    // messages were queued before that and share one alert. Its text equals the first one's, which
    // has closed and so does not suppress it.
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList({both, both}); }));
    PnAlertCollector::releaseSharedInstance();
}

// In live mode, showAlert() holds its message back while showAlertAtOnce() does not. The message
// about the piano comes after live mode has ended and the program has been idle with a document.
TEST(Alerts, waitForTheEndOfLiveModeUnlessTheUserAskedForIt)
{
    PnAlertCollector::sharedInstance();
    const AlertAnswer answer("OK");
    PnApplicationSetLiveMode(true);
    showAlert("The instrument \"%@\" was not found.", {"Piano"});
    // Idling during live mode must not release the message; otherwise "Piano" would be in the list
    // that is checked next.
    PnApplicationIdle(nullptr);
    showAlertAtOnce("\"%@\" is missing from the project.", {"Organ"});
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList("\"Organ\" is missing from the project."); }));
    PnApplicationSetLiveMode(false);
    const auto document = PnDocumentCreate();
    PnDocumentSetActiveDocument(document);
    PnApplicationIdle(document);
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 2; }));
    EXPECT_EQ(answer.messages().last(), "The instrument \"Piano\" was not found.");
    PnDocumentDelete(document);
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, takeEscapeForNoWhereTheyAskWhetherToShareAPrivateFile)
{
    PnAlertCollector::sharedInstance();
    // Set up beforehand, as showAlert() blocks until the question is answered. The timer fires in
    // the event loop of the modal alert, when that is the active window.
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    EXPECT_FALSE(showAlert("Do you want to copy %@?", {"Diary.wav"}, "Don't Copy", "Copy"));
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, closeOnceNothingThatTheySayIsTrue)
{
    auto& collector = PnAlertCollector::sharedInstance();
    QWidget stage;
    stage.show();
    // Returns while the alert is still open, unlike the modal default, so that several can be open
    // at once and withdraw() can change them.
    collector.show = [&](Alert alert, const auto& end) { alert.showBeside(&stage, [end](auto) { end(); }); };
    const auto areOpen = [](const QStringList& expected) {
        return eventually([&] {
            QStringList texts;
            for (const auto* window : QApplication::topLevelWidgets())
                if (const auto* box = qobject_cast<const QMessageBox*>(window); box && box->isVisible())
                    texts << box->text();
            // Qt promises no order for its top-level widgets, so the texts are sorted, and the
            // expected lists must be in alphabetical order too.
            texts.sort();
            return texts == expected;
        });
    };
    const auto withdraw = [&](const QString& untrue) {
        collector.withdraw([&](const QString& message) { return message == untrue; });
    };
    const QString keyboard = "Keyboard lost.", output = "Output lost.", pedal = "Pedal lost.";
    const auto both = keyboard + '\n' + pedal;
    collector.add(keyboard);
    collector.add(pedal);
    // The first alert must be open before the next message is added, or all three would be
    // combined.
    ASSERT_TRUE(areOpen({both}));
    collector.add(output);
    ASSERT_TRUE(areOpen({both, output}));
    // Shortens the first alert to "Pedal lost." and leaves the other as it is.
    withdraw(keyboard);
    EXPECT_TRUE(areOpen({output, pedal})) << "the keyboard is back";
    withdraw(pedal);
    EXPECT_TRUE(areOpen({output})) << "closed, though another alert came after it";
    // Gives the same text as the alert that has closed, which must not prevent a new one.
    collector.add(keyboard);
    collector.add(pedal);
    EXPECT_TRUE(areOpen({both, output})) << "lost again";
    PnAlertCollector::releaseSharedInstance();
}

// Such as about a concert that the user did not want to wait for.
TEST(Alerts, dropOnlyWhatBelongsToSomethingCancelled)
{
    auto& collector = PnAlertCollector::sharedInstance();
    const AlertAnswer answer("OK");
    collector.startCollecting();
    collector.add("Keyboard lost.");
    collector.startCollecting();
    collector.add("Piano lost.");
    collector.cancelCollecting();
    collector.add("Pedal lost.");
    EXPECT_TRUE(answer.messages().isEmpty());
    collector.finishCollecting();
    EXPECT_EQ(answer.messages(), QStringList("Keyboard lost.\nPedal lost."));
    PnAlertCollector::releaseSharedInstance();
}

TEST(Alerts, questionsAreAskedUnlessNothingMayWait)
{
    PnAlertCollector::sharedInstance();
    // Translates the button, so the answer has to look for "Ja", while the call still names it
    // "Yes".
    PnApplicationRegisterAlertCallback([](const std::string& key) { return key == "Yes" ? "Ja" : key; });
    const AlertAnswer answer("Ja");
    EXPECT_TRUE(showAlert("Really?", {}, "No", "Yes"));
    PnApplicationSetLiveMode(true);
    // In live mode the question counts as declined and no alert appears, so the number of messages
    // stays at 1.
    EXPECT_FALSE(showAlert("Really?", {}, "No", "Yes"));
    EXPECT_EQ(answer.messages().size(), 1);
    PnApplicationSetLiveMode(false);
    // The callback is not part of the collector, so releasing that would not remove it for later
    // tests.
    PnApplicationRegisterAlertCallback(nullptr);
    PnAlertCollector::releaseSharedInstance();
}
