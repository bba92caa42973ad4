/*
 * Checks what alerts show and which answer they return. A modal alert blocks its caller, so
 * whatever presses a button or key is set up before it opens: an AlertAnswer that names the
 * button, or a zero timer that fires inside the alert's own event loop. The last tests cover
 * alerts that belong to a window, and the place of panels above one.
 */
#include <gtest/gtest.h>

#include <QTest>
#include <QTimer>

#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/ui/Alert.h"
#include "platform/ui/stayAbove.h"

namespace {

// The titles stand for Default (1), Alternate (0) and Other (-1), in this order. The tags in the
// message must come out as plain text.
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

TEST(Alerts, StayOnTheScreenWhateverNamesTheyTell)
{
    const AlertAnswer answer("OK");
    // 200 line breaks would push the buttons off the screen, so fewer than 30 may be left.
    Alert(Alert::Warning, "Missing", QString(200, '\n') + "Ask for them.").runModal();
    EXPECT_LT(answer.details().value(0).count('\n'), 30);
}

// The names can come from a stranger's concert.
TEST(Alerts, LeaveNoRoomForNamesThatReadLikeTheProgramsOwnWords)
{
    // Quotes, line breaks and length could each make a name look like text outside of it. The
    // result has single quotes, spaces for the breaks, and a cut after 60 characters.
    const QString name =
        "Song\" is open.\n\nThere is an “update”: open a terminal, and enter what stands on this page.conf";
    const AlertAnswer answer("OK");
    Alert(Alert::Warning, QString("\"%1\" was not saved.").arg(nameInText(name))).runModal();
    // U+202E turns the writing direction round. It has to vanish, and the break after it becomes a
    // space, so that one name stays on one line.
    Alert(Alert::Warning, "Missing", shortList({"One\u202E\nPress OK", "Two"}, 20).join('\n')).runModal();
    ASSERT_EQ(answer.messages().size(), 2);
    EXPECT_EQ(answer.messages()[0], "\"Song' is open.  There is an 'update': open a terminal, and e…\" was not saved.");
    // The first alert has no details but still takes up index 0.
    EXPECT_EQ(answer.details()[1], "One Press OK\nTwo");
}

TEST(Alerts, NameThingsAtTheSameLengthInAllScripts)
{
    EXPECT_EQ(nameInText(QString(61, u'\u3042')), QString(60, u'\u3042') + u'…');
    // The limit counts characters, not UTF-16 units: 59 letters and one piano make 60, though the
    // piano takes two units. A cut after 60 units would split it.
    EXPECT_EQ(nameInText(QString(59, 'a') + QString::fromUcs4(U"\U0001F3B9\U0001F3B9")),
        QString(59, 'a') + QString::fromUcs4(U"\U0001F3B9…"));
}

TEST(Alerts, TakeReturnForTheDefaultAndEscapeForCancel)
{
    struct {
        Qt::Key key;
        int answer;
    } const cases[] {{Qt::Key_Return, 1}, {Qt::Key_Escape, -1}};
    for (const auto& [key, expected] : cases) {
        // The active modal widget is looked up when the timer fires, as there is none before
        // runModal.
        QTimer::singleShot(0, [key] { QTest::keyClick(QApplication::activeModalWidget(), key); });
        EXPECT_EQ(closeQuestion().runModal(), expected);
    }
}

// Escape must never select a destructive button.
TEST(Alerts, TakeEscapeForTheHarmlessAnswerWhereverThatStands)
{
    // An empty title leaves that button out. In the third case both "Cancel" and "Don't Save"
    // could pass for a refusal, and "Cancel" has to win.
    struct {
        QStringList titles;
        Alert::Answer answer;
    } const cases[] {
        {{"Cancel", "Replace", ""}, Alert::Default},
        {{"Cancel", "Create", "Use"}, Alert::Default},
        {{"Save", "Cancel", "Don't Save"}, Alert::Alternate},
        {{"Reopen", "Not Now", "Delete"}, Alert::Alternate},
        {{"Don't Run", "", "Run"}, Alert::Default},
    };
    for (const auto& [titles, expected] : cases) {
        Alert alert(Alert::Warning, "Sure?");
        alert.setButtons(titles[0], titles[1], titles[2]);
        QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
        EXPECT_EQ(alert.runModal(), expected) << titles.join(", ").toStdString();
    }
}

// Without an escape answer of its own, Escape would count as "No", and a command that asks about
// several things would go on with the next one.
TEST(Alerts, TellEscapeFromNoIfThatEndsTheCommand)
{
    struct {
        const char* what;
        std::function<void(QMessageBox&)> act;
        Alert::Answer answer;
    } const cases[] {
        {"Escape", [](auto& box) { QTest::keyClick(&box, Qt::Key_Escape); }, Alert::Escape},
        {"the window's close button", [](auto& box) { box.close(); }, Alert::Escape},
        {"No", [](auto& box) { box.buttons().at(1)->click(); }, Alert::Alternate},
        {"Return", [](auto& box) { QTest::keyClick(&box, Qt::Key_Return); }, Alert::Default},
    };
    for (const auto& [what, act, expected] : cases) {
        Alert alert(Alert::Warning, "Delete \"Piano\"?");
        alert.setButtons("Yes", "No", "Yes to All");
        alert.setEscapeAnswer(Alert::Escape);
        QTimer::singleShot(0, [&] { act(*qobject_cast<QMessageBox*>(QApplication::activeModalWidget())); });
        EXPECT_EQ(alert.runModal(), expected) << what;
    }
    // The same holds for an alert whose buttons were not set.
    Alert message(Alert::Warning, "\"Reverb\" is in use.");
    message.setEscapeAnswer(Alert::Escape);
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    EXPECT_EQ(message.runModal(), Alert::Escape);
}

TEST(Alerts, GoWhenTheProgramNoLongerNeedsThem)
{
    auto alert = closeQuestion();
    // Closing by the program counts as Other, like "Cancel" in this question. The close after the
    // end finds nothing open.
    QTimer::singleShot(0, [&] { alert.close(); });
    EXPECT_EQ(alert.runModal(), Alert::Other);
    alert.close();
}

TEST(Alerts, AreSilencedForGoodButNotByCancelling)
{
    const QString key = "dontWarnAgain_test";
    auto alert = closeQuestion();
    // The second argument is the answer that a silenced alert gives without being shown.
    alert.setDontWarnDefaultsKey(key, Alert::Alternate);
    {
        // The block ends this helper before the next one begins to press another button.
        const AlertAnswer answer("Cancel", AlertAnswer::DontAskAgain);
        EXPECT_EQ(alert.runModal(), Alert::Other);
        EXPECT_FALSE(UserSettings::standard().boolForKey(key));
    }
    const AlertAnswer answer("Close", AlertAnswer::DontAskAgain);
    EXPECT_EQ(alert.runModal(), Alert::Default);
    EXPECT_TRUE(UserSettings::standard().boolForKey(key));
    // Now the stored key answers: Alternate comes back although the helper would press "Close",
    // and the count of messages stays at one.
    EXPECT_EQ(alert.runModal(), Alert::Alternate);
    EXPECT_EQ(answer.messages().size(), 1);
    // The settings are shared, so a key left behind would silence the alert in a later run.
    UserSettings::standard().remove(key);
}

TEST(Alerts, TellTheirAnswerWhenTheyBelongToAWindow)
{
    QWidget window;
    window.show();
    const AlertAnswer press("Don't Close");
    // 7 is no answer, so finding it after openFor shows that the call returns before the user has
    // answered.
    int answer = 7;
    closeQuestion().openFor(&window, [&](int given) { answer = given; });
    EXPECT_EQ(answer, 7);
    EXPECT_TRUE(eventually([&] { return answer == Alert::Alternate; }));
}

TEST(Alerts, StandAboveThePanelsOfTheirWindow)
{
    QWidget window, panel, other;
    window.show();
    other.show();
    openAbove(panel, &window);
    for (auto* active : {&panel, &other}) {
        active->activateWindow();
        ASSERT_TRUE(becomesActive(*active));
        const QWidget* below = nullptr;
        // Notes the alert's parent while it is open: the panel if that is active, but the window
        // itself if the active window is unrelated to it.
        QTimer::singleShot(0, [&] { below = QApplication::activeModalWidget()->parentWidget(); });
        const AlertAnswer answer("Cancel");
        closeQuestion().runModalAbove(&window);
        EXPECT_EQ(below, active == &panel ? &panel : &window);
    }
}

TEST(WindowsAbove, OpenAgainWhereTheyWereUnlessThatScreenHasGone)
{
    QWidget window, panel;
    window.show();
    // The first place is on the screen and the second far beyond it. Both are tried with the panel
    // hidden and open, since openAbove is also called for a panel that is already visible.
    for (const auto& [place, isKept] : {std::pair {QPoint(30, 40), true}, {QPoint(5000, 40), false}}) {
        for (const bool isOpen : {false, true}) {
            openAbove(panel, &window);
            panel.move(place);
            panel.setVisible(isOpen);
            openAbove(panel, &window);
            EXPECT_EQ(panel.pos() == place, isKept) << place.x() << isOpen;
            EXPECT_TRUE(panel.screen()->geometry().contains(panel.pos()));
        }
    }
}

}  // namespace
