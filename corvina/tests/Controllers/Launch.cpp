// What is open when the program has started, and before another concert opens.
#include <gtest/gtest.h>

#include <QCloseEvent>
#include <QDialog>
#include <QDir>
#include <QScopeGuard>
#include <QTimer>

#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Alert.h"

namespace {

// Drives a document controller through starting, opening, closing and coming to the front, and
// checks which concerts are open, whether the template chooser is shown and what the user is
// asked. Concerts on disk are copies of the keyboard template in a temporary folder, which also
// serves as the data home. What a start does depends on user settings, which tests write
// beforehand and the fixture removes afterwards. An AlertAnswer has to exist before the call that
// asks, and its messages tell how often that happened. Some effects come only when events run,
// hence the waiting with eventually() and staysTrue().
struct Launch : testing::Test {
    Launch()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    ~Launch() override
    {
        // Settings outlive a test. A StartupAction left behind, for example, would let the next
        // test's start reopen a concert.
        for (const char* key : {"StartupAction", "RecoveringFromCrash", "ReopenedConcertIsUntried", "RecentConcerts"})
            UserSettings::standard().remove(key);
    }

    // Copies the template to the path, creating only the folders above it: for
    // "Trash/files/Old.concert" these are "Trash/files". Returns the path so that calls can be
    // nested.
    QString makeConcert(const QString& path) const
    {
        EXPECT_TRUE(QDir().mkpath(QFileInfo(path).path()));
        std::error_code error;
        EXPECT_FALSE(FileWrapper::read(documents.templatePath(), error)->write(path));
        return path;
    }

    // The template chooser, while it is shown.
    static QDialog* shownChooser()
    {
        // The list has hidden windows too, hence the check for visibility. A message box is also a
        // QDialog and would be found here while it is open.
        for (auto* window : QApplication::topLevelWidgets()) {
            if (auto* dialog = qobject_cast<QDialog*>(window); dialog && dialog->isVisible())
                return dialog;
        }
        return nullptr;
    }

    const TemporaryFolder folder;
    // Stands between the folder, whose path it needs, and the documents, which are thus made when
    // the variable is already set.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    WsDocumentController documents;
};

TEST_F(Launch, makesAConcertOfTheTemplateThatIsChosen)
{
    documents.applicationDidFinishLaunching();
    EXPECT_EQ(documents.currentDocument(), nullptr);
    ASSERT_TRUE(shownChooser());
    // Has to be there before the key is pressed, as opening the concert brings up a message.
    const AlertAnswer answer("OK");
    QTest::keyClick(shownChooser()->windowHandle(), Qt::Key_Return);
    ASSERT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
    EXPECT_EQ(answer.messages().size(), 1) << "its effects are missing, as tests know no plug-ins";
    // An empty path: the new concert is untitled and not the template itself.
    EXPECT_EQ(documents.currentDocument()->filePath(), "");
    EXPECT_EQ(shownChooser(), nullptr);
}

TEST_F(Launch, hasNothingMoreToChooseWhenAConcertOpens)
{
    documents.newDocument();
    ASSERT_TRUE(shownChooser());
    const auto concert = makeConcert(QString::fromStdString((folder.path() / "Show.concert").string()));
    EXPECT_TRUE(documents.openDocumentWithContentsOfURLDisplay(concert, true));
    EXPECT_EQ(shownChooser(), nullptr);

    documents.newDocument();
    ASSERT_TRUE(shownChooser());
    // The concert is not loaded a second time, yet the chooser must go all the same.
    EXPECT_TRUE(documents.openDocumentWithContentsOfURLDisplay(concert, true)) << "it is open";
    EXPECT_EQ(shownChooser(), nullptr);
}

TEST_F(Launch, offersTemplatesWhenTheLastConcertIsClosedWithTheButtonOfItsWindow)
{
    // Becomes null by itself when closing deletes the window.
    const QPointer window = documents.openUntitledDocumentAndDisplay(true)->mainWindowController()->window();
    ASSERT_TRUE(becomesVisible(*window));
    // Runs once exec() below handles events, so the window closes inside the event loop as in the
    // real program.
    QTimer::singleShot(0, window, [&] {
        QCloseEvent button;  // as the window system sends it, without QWidget::close()
        QCoreApplication::sendEvent(window->windowHandle(), &button);
    });
    // Any number but 0 will do, as exec() returns 0 when the program quits in the ordinary way.
    constexpr int offered = 7;
    QTimer looks;
    looks.callOnTimeout([] {
        if (shownChooser())
            QCoreApplication::exit(offered);
    });
    // Looks every 10 ms and ends the loop as soon as the chooser is there. If the program quits
    // first, exec() returns 0 in place of 7.
    looks.start(std::chrono::milliseconds(10));
    EXPECT_EQ(QCoreApplication::exec(), offered) << "the program quits";
}

TEST_F(Launch, offersNoSecondChoiceWhenTheUserClosesTheChooserThatReplacedTheLastConcert)
{
    documents.openUntitledDocumentAndDisplay(true)->close();
    // The concert has to be gone before the chooser opens, so that the chooser is all that is left
    // to close.
    ASSERT_TRUE(eventually([&] { return documents.documents().empty(); }));
    documents.newDocument();
    ASSERT_TRUE(shownChooser());
    shownChooser()->close();
    // A second offer would come from a later event, so the absence is watched for a second.
    EXPECT_TRUE(staysTrue([] { return shownChooser() == nullptr; }, std::chrono::milliseconds(1000)));
}

TEST_F(Launch, offersTheChoiceAgainWhenAConcertCannotBeOpened)
{
    const auto path = makeConcert(QString::fromStdString((folder.path() / "Damaged.concert").string()));
    // Without this file the concert cannot be opened, though its folder is still there.
    ASSERT_TRUE(QFile::remove(path + "/Nodes/base.plist"));
    addRecentConcert(path);
    // Makes the damaged concert the selected choice, so that Return takes it and not a working
    // template.
    UserSettings::standard().setValue(path, "selectedTemplatePath");
    documents.newDocument();
    const AlertAnswer answer("OK");
    QTest::keyClick(shownChooser()->windowHandle(), Qt::Key_Return);
    ASSERT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    ASSERT_TRUE(eventually([&] { return shownChooser() != nullptr; }));
    // The fixture does not remove this key.
    UserSettings::standard().remove("selectedTemplatePath");
}

TEST_F(Launch, reopensTheLastConcertUnlessThatHasFailedBefore)
{
    // With 1, a start opens the first of the recent concerts again.
    UserSettings::standard().setValue(1, "StartupAction");
    const auto path = makeConcert(QString::fromStdString((folder.path() / "Damaged.concert").string()));
    ASSERT_TRUE(QFile::remove(path + "/Nodes/base.plist"));
    addRecentConcert(path);
    {
        // Ends with the block, so that the answer for the second start begins with no messages.
        const AlertAnswer answer("OK");
        documents.applicationDidFinishLaunching();
        EXPECT_EQ(answer.messages().size(), 1);
    }
    ASSERT_TRUE(shownChooser()) << "a program without a window is of no use";
    shownChooser()->close();
    // The failed attempt leaves this set. The next start finds it, does not try the concert, and
    // clears it.
    EXPECT_TRUE(UserSettings::standard().boolForKey("RecoveringFromCrash"));

    const AlertAnswer answer("OK");
    documents.applicationDidFinishLaunching();
    // No message means no attempt, as opening this concert would fail with one.
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_FALSE(UserSettings::standard().boolForKey("RecoveringFromCrash"));
    ASSERT_TRUE(shownChooser());
    shownChooser()->close();
}

// As one that freezes the program when it is drawn. Ending once can be a power cut, after which nobody may be there to
// answer the choice.
TEST_F(Launch, reopensNoConcertWithWhichTheProgramHasEndedAtOnceTwice)
{
    UserSettings::standard().setValue(1, "StartupAction");
    addRecentConcert(makeConcert(QString::fromStdString((folder.path() / "Show.concert").string())));
    // Stands for a start of the program and returns how many concerts are open after it: 1 if the
    // last one was reopened, otherwise 0.
    const auto start = [&] {
        documents.applicationDidFinishLaunching();
        return documents.documents().size();
    };
    ASSERT_EQ(start(), 1U);
    // Read while the concert is open, this is what the settings would hold if the program ended at
    // this moment.
    const int ended = UserSettings::standard().intForKey("ReopenedConcertIsUntried");
    documents.documents().front()->close();
    EXPECT_EQ(start(), 1U) << "it was closed in order";
    documents.documents().front()->close();

    // Closing in order has changed the setting. Putting the value back makes the next start
    // believe that the program ended with the concert open.
    UserSettings::standard().setValue(ended, "ReopenedConcertIsUntried");
    ASSERT_EQ(start(), 1U) << "it has ended so once";
    // Read after a start that already knew of one such end, so this value stands for the second.
    const int endedAgain = UserSettings::standard().intForKey("ReopenedConcertIsUntried");
    documents.documents().front()->close();

    UserSettings::standard().setValue(endedAgain, "ReopenedConcertIsUntried");
    // Twice, as a start that opens nothing must not make the following one try the concert again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(start(), 0U);
        ASSERT_TRUE(shownChooser());
        shownChooser()->close();
    }
    // Opening it by hand succeeds and lifts the refusal, so the next start reopens it.
    ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(recentConcerts().first(), true));
    documents.documents().front()->close();
    EXPECT_EQ(start(), 1U) << "the user has tried it";
}

// As in an installation, where a device can be missing and nobody is there to answer.
TEST_F(Launch, playsTheLastConcertBeforeItTellsWhatIsMissing)
{
    // With 2, the last concert is reopened too, but in Perform mode, as checked below.
    UserSettings::standard().setValue(2, "StartupAction");
    addRecentConcert(makeConcert(QString::fromStdString((folder.path() / "Show.concert").string())));
    auto& messages = PnAlertCollector::sharedInstance();
    // The collector is shared, and its show function refers to locals of this test. The guard
    // releases it on every way out, even after a failed assertion.
    const auto end = qScopeGuard([] { PnAlertCollector::releaseSharedInstance(); });
    // The message comes up while the concert is only about to load, which is when it could be
    // shown too early.
    const auto loading = NotificationCenter::defaultCenter().addObserver(
        WsDocument::willLoadNotification, nullptr, [&](const auto&) { messages.add("The buttons are missing."); });
    int numTold = 0;
    // Takes the place of the real display, so the state is checked at the very moment when the
    // user would be told.
    messages.show = [&](const Alert&, const auto& close) {
        ++numTold;
        ASSERT_FALSE(documents.documents().empty());
        EXPECT_EQ(documents.documents().front()->mainWindowController()->windowMode(), WsWindowMode::Perform);
        close();
    };
    documents.applicationDidFinishLaunching();
    // Also shows that the checks above have run at all.
    EXPECT_EQ(numTold, 1);
}

TEST_F(Launch, offersTheChangesOfTheNextCrashThoughReopeningHadFailed)
{
    // As a failed reopening leaves it. Any concert that opens has to clear it, or the next crash
    // would be taken for an old one.
    UserSettings::standard().setValue(true, "RecoveringFromCrash");
    const auto concert = makeConcert(QString::fromStdString((folder.path() / "Show.concert").string()));
    ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(concert, true));
    EXPECT_FALSE(UserSettings::standard().boolForKey("RecoveringFromCrash"));
}

TEST_F(Launch, opensNothingWhenTheUserCancelsTheClosing)
{
    for (const char* name : {"First", "Second"}) {
        const auto path = makeConcert(QString::fromStdString((folder.path() / name).string()) + ".concert");
        ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(path, true));
    }
    // Only the second concert has changes, so closing raises one question.
    documents.documents().back()->setDirty(true);
    auto& settings = UserSettings::standard();
    // The remembered answer replaces the question whether to close, so the single message is the
    // one about unsaved changes.
    settings.setValue(true, "dontWarnAgain_closeDocumentBeforeOpen");
    settings.setValue(int(Alert::Default), "DefaultCloseDocumentBehavior");
    const AlertAnswer answer("Cancel");
    EXPECT_FALSE(documents.checkToCloseCurrentDocument());
    EXPECT_EQ(answer.messages().size(), 1);
    // Cancelling keeps the unchanged concert open as well, not just the one asked about.
    EXPECT_EQ(documents.documents().size(), 2U);
    settings.remove("dontWarnAgain_closeDocumentBeforeOpen");
    settings.remove("DefaultCloseDocumentBehavior");
}

TEST_F(Launch, countsTheConcertAsTheLastOneThatWasInFrontLast)
{
    const auto played = makeConcert(QString::fromStdString((folder.path() / "Played.concert").string()));
    const auto lookedInto = makeConcert(QString::fromStdString((folder.path() / "Looked into.concert").string()));
    auto* mine = documents.openDocumentWithContentsOfURLDisplay(played, true);
    // Opened later and closed at once, this one would be first if the order of opening decided.
    documents.openDocumentWithContentsOfURLDisplay(lookedInto, true)->close();
    ASSERT_TRUE(becomesActive(*mine->mainWindowController()->window()));
    EXPECT_EQ(recentConcerts().first(), played);
}

TEST_F(Launch, forgetsConcertsThatHaveGone)
{
    const auto kept = makeConcert(QString::fromStdString((folder.path() / "Kept.concert").string()));
    // The data home is the temporary folder, so its Trash/files is the user's trash. The concert
    // exists on disk and still counts as gone.
    addRecentConcert(makeConcert(QString::fromStdString((folder.path() / "Trash/files/Old.concert").string())));
    addRecentConcert(kept);
    addRecentConcert("/nowhere/Gone.concert");
    EXPECT_EQ(recentConcerts(), QStringList(kept));
}

TEST_F(Launch, tellsRecentConcertsOfOneNameApart)
{
    // The folder is added only where a name occurs more than once: "Show" does twice, "Solo" does
    // not. The order stays that of the paths.
    EXPECT_EQ(titlesOfConcerts({"/gigs/May/Show.concert", "/gigs/Solo.concert", "/gigs/June/Show.concert"}),
        QStringList({"Show (/gigs/May)", "Solo", "Show (/gigs/June)"}));
}

TEST_F(Launch, bringsTheConcertToTheFrontThatItAsksAbout)
{
    auto* behind = documents.openUntitledDocumentAndDisplay(true);
    auto* inFront = documents.openUntitledDocumentAndDisplay(true);
    ASSERT_TRUE(becomesActive(*inFront->mainWindowController()->window()));
    // Only the concert behind has changes, so the question must be about that one.
    behind->setDirty(true);
    const AlertAnswer answer("Cancel");
    // A window manager raises the window to which the question belongs.
    const QWidget* below = nullptr;
    // closeAllDocuments() returns only when the question is answered, so a timer set beforehand
    // looks at it while it is open.
    QTimer::singleShot(0, [&] {
        if (const auto* question = QApplication::activeModalWidget())
            below = question->parentWidget();
    });
    EXPECT_FALSE(documents.closeAllDocuments());
    EXPECT_EQ(below, behind->mainWindowController()->window());
    EXPECT_TRUE(becomesActive(*behind->mainWindowController()->window()));
    // Clears the unsaved state that brings up the question, before the documents go.
    behind->updateChangeCount(Document::ChangeKind::Cleared);
}

TEST_F(Launch, aConcertBehindThatWhichIsPlayedRestsAsAPicture)
{
    // isHidden() tells whether the view itself was hidden, whatever the state of its window, which
    // isVisible() would mix in.
    const auto stageOf = [](const WsDocument& document) {
        return document.mainWindowController()->standardWorkspaceController()->insertView()->performanceView();
    };
    auto* first = documents.openUntitledDocumentAndDisplay(true);
    EXPECT_FALSE(stageOf(*first)->isHidden());
    auto* second = documents.openUntitledDocumentAndDisplay(true);
    ASSERT_TRUE(becomesActive(*second->mainWindowController()->window()));
    EXPECT_TRUE(stageOf(*first)->isHidden());
    EXPECT_FALSE(stageOf(*second)->isHidden());

    // A change that is asked for during another one waits, and the window in front has the last word.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::didBecomeMainNotification, first, [&](const auto&) { documents.setCurrentDocument(second); });
    // The observer asks for the second concert in the middle of this call. That request is carried
    // out before the call returns, so the checks need no waiting.
    documents.setCurrentDocument(first);
    EXPECT_EQ(documents.currentDocument(), second);
    EXPECT_TRUE(second->isActive());
    EXPECT_FALSE(first->isActive());
}

TEST_F(Launch, asksNothingBeforeAConcertThatIsOpenComesToTheFront)
{
    const auto open = makeConcert(QString::fromStdString((folder.path() / "Show.concert").string()));
    const auto other = makeConcert(QString::fromStdString((folder.path() / "Other.concert").string()));
    ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(open, true));
    const AlertAnswer answer("Cancel");
    // The slash at the end must not make it another concert: the path still counts as the open
    // one, and the answer is yes without a question.
    EXPECT_TRUE(documents.checkToCloseCurrentDocument({open + '/'}));
    EXPECT_EQ(answer.messages(), QStringList());
    // One path that is not open yet is enough to bring up the question.
    EXPECT_FALSE(documents.checkToCloseCurrentDocument({open, other}));
    EXPECT_EQ(answer.messages().size(), 1);
}

TEST_F(Launch, keepsTheConcertThatIsPlayedWhenAWrongFileIsOpened)
{
    const auto path = [&](const char* name) { return QString::fromStdString((folder.path() / name).string()); };
    ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(makeConcert(path("Show.concert")), true));
    QDir().mkpath(path("Empty.concert"));
    folder.write("Text.concert", "lyrics");
    WsKeyedArchiver newer;
    // A version far above that of the template's copy, so the concert counts as one from a newer
    // program.
    newer.encodeIntForKey(1'000'000, "Version");
    // Comes before the next line, which replaces one file in the finished copy.
    makeConcert(path("Newer.concert"));
    folder.write("Newer.concert/base.plist", newer.finishEncoding().toStdString());

    // If the question did come up, this answer would close the concert, and the count below would
    // be 0.
    const AlertAnswer answer("Close");
    for (const char* wrong : {"Missing.concert", "Empty.concert", "Text.concert", "Newer.concert"}) {
        // True lets the opening go on to fail by itself. The point is that nothing has been closed
        // for it.
        EXPECT_TRUE(documents.checkToCloseCurrentDocument({path(wrong)})) << wrong;
        EXPECT_EQ(documents.documents().size(), 1U) << wrong;
    }
    EXPECT_EQ(answer.messages(), QStringList());
    // One file in the list that can be opened is enough: now the question comes, and "Close"
    // leaves nothing open.
    EXPECT_TRUE(documents.checkToCloseCurrentDocument({path("Missing.concert"), makeConcert(path("Next.concert"))}));
    EXPECT_TRUE(documents.documents().empty());
}

TEST_F(Launch, asksBeforeAnotherConcertOpens)
{
    EXPECT_TRUE(documents.checkToCloseCurrentDocument()) << "nothing is open";
    documents.openUntitledDocumentAndDisplay(true);
    // Each call has an AlertAnswer of its own, so the comparison covers exactly one question.
    const auto ask = [&](const char* button) {
        const AlertAnswer answer(button);
        const bool goesOn = documents.checkToCloseCurrentDocument();
        EXPECT_EQ(
            answer.messages(), QStringList("Do you want to close the current concert before opening a new concert?"));
        return goesOn;
    };
    EXPECT_FALSE(ask("Cancel"));
    // Goes on like "Close" does, but the concert stays: the count is 1 here and 0 after "Close".
    EXPECT_TRUE(ask("Don't Close"));
    EXPECT_EQ(documents.documents().size(), 1u);
    EXPECT_TRUE(ask("Close"));
    EXPECT_EQ(documents.documents().size(), 0u);

    for (int count = 0; count < 2; ++count)
        documents.openUntitledDocumentAndDisplay(true);
    QString advice;
    const AlertAnswer answer("Cancel");
    // The check blocks while its question is open, so the text is read from a timer that fires
    // meanwhile. With two concerts open it speaks of "them".
    QTimer::singleShot(0, qApp, [&] {
        advice = dynamic_cast<QMessageBox&>(*QApplication::activeModalWidget()).informativeText();
    });
    EXPECT_FALSE(documents.checkToCloseCurrentDocument());
    EXPECT_EQ(advice, "Closing them is recommended, unless you wish to copy data between concerts.");
}

}  // namespace
