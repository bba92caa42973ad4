#include <gtest/gtest.h>

#include <QTest>

#include "platform/model/application/UserSettings.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/ui/Alert.h"

namespace {

Alert closeQuestion()
{
    Alert alert(Alert::Warning, "Close \"<b>Tour</b>\"?", "It is playing.");
    alert.setButtons("Close", "Don't Close", "Cancel");
    return alert;
}

TEST(Alerts, AnswerTheButtonThatWasPressed)
{
    struct {
        const char* button;
        int answer;
    } const cases[] {{"Close", 1}, {"Don't Close", 0}, {"Cancel", -1}};
    for (const auto& [button, expected] : cases) {
        const AlertAnswer answer(button);
        EXPECT_EQ(closeQuestion().runModal(), expected) << button;
        EXPECT_EQ(answer.messages(), QStringList("Close \"<b>Tour</b>\"?"));
    }
}

TEST(Alerts, TakeReturnForTheDefaultAndEscapeForCancel)
{
    struct {
        Qt::Key key;
        int answer;
    } const cases[] {{Qt::Key_Return, 1}, {Qt::Key_Escape, -1}};
    for (const auto& [key, expected] : cases) {
        QTimer::singleShot(0, [key] { QTest::keyClick(QApplication::activeModalWidget(), key); });
        EXPECT_EQ(closeQuestion().runModal(), expected);
    }
}

TEST(Alerts, GoWhenTheProgramNoLongerNeedsThem)
{
    auto alert = closeQuestion();
    QTimer::singleShot(0, [&] { alert.close(); });
    EXPECT_EQ(alert.runModal(), Alert::Alternate);
    alert.close();
}

TEST(Alerts, AreSilencedForGoodButNotByCancelling)
{
    const QString key = "dontWarnAgain_test";
    auto alert = closeQuestion();
    alert.setDontWarnDefaultsKey(key, Alert::Alternate);
    {
        const AlertAnswer answer("Cancel", AlertAnswer::DontAskAgain);
        EXPECT_EQ(alert.runModal(), Alert::Other);
        EXPECT_FALSE(UserSettings::standard().boolForKey(key));
    }
    const AlertAnswer answer("Close", AlertAnswer::DontAskAgain);
    EXPECT_EQ(alert.runModal(), Alert::Default);
    EXPECT_TRUE(UserSettings::standard().boolForKey(key));
    EXPECT_EQ(alert.runModal(), Alert::Alternate);
    EXPECT_EQ(answer.messages().size(), 1);
    UserSettings::standard().remove(key);
}

TEST(Alerts, TellTheirAnswerWhenTheyBelongToAWindow)
{
    QWidget window;
    window.show();
    const AlertAnswer press("Don't Close");
    int answer = 7;
    closeQuestion().openFor(&window, [&](int given) { answer = given; });
    EXPECT_EQ(answer, 7);
    EXPECT_TRUE(eventually([&] { return answer == Alert::Alternate; }));
}

}  // namespace
