/*
 * Tests how the application's delegate opens files, delivers idle ticks, warns about devices,
 * scripts and loops, and starts up. Most tests use a fixture whose delegate notes paths in place
 * of opening them. They launch it, choose a template to get a concert, post the notifications that
 * the engine would post, and look at the alerts and counts that follow. Much of this arrives later
 * through the event loop, so a test waits for what must happen, and watches for a while that
 * something does not.
 */
#include "corvina/Source/Controllers/WsAppDelegate.h"

#include <gtest/gtest.h>

#include <QDeadlineTimer>
#include <QDialog>
#include <QFileInfo>
#include <QMenu>
#include <optional>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/PollTimer.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using namespace std::chrono_literals;

// Notes the files that it would open, and can hand over another one meanwhile.
class Delegate : public WsAppDelegate {
public:
    using WsAppDelegate::WsAppDelegate;
    // Paths in the order in which openFile() got them, with those of unknown kind kept apart.
    QStringList opened, refused;
    QString arrivesMeanwhile;

protected:
    void openFile(const QString& path, FileKind kind) override
    {
        (kind == FileKind::Unknown ? refused : opened).append(path);
        // The exchange empties the member before the nested call. Otherwise each file opened would
        // hand over the same path again.
        if (!arrivesMeanwhile.isEmpty())
            applicationOpenFiles({std::exchange(arrivesMeanwhile, {})});
    }
};

// Counts the notifications of one name.
struct Counter {
    // Counts from its construction on. The observer holds `this`, so a Counter must stay where it
    // was made.
    explicit Counter(NotificationName<> name)
        : observation(NotificationCenter::defaultCenter().addObserver(name, [this](const auto&) { ++count; }))
    {
    }
    bool reaches(int number) const
    {
        return eventually([&] { return count >= number; });
    }
    // Compares with the count at the time of the call, not with zero, so it can be used after
    // earlier notifications.
    bool stays() const
    {
        return staysTrue([this, before = count] { return count == before; }, 150ms);
    }

    // Declared before `observation`: it is zero before the first notification can arrive, and is
    // still there when the observation ends.
    int count = 0;
    Observation observation;
};

// GoogleTest makes a new fixture for each test, so paths noted in one are not seen in another.
struct AppDelegate : testing::Test {
    AppDelegate() { registerClasses(); }

    // The delegate is constructed with this, so it must be declared first.
    WsDocumentController documents;
    Delegate delegate {documents};
};

TEST_F(AppDelegate, opensConcertsBeforeTheFirstOneAndTheRestInIt)
{
    // One path for each case: an extension in capitals, a layout, a folder with a slash at its
    // end, an unknown extension and none. Before the launch they are merely remembered.
    delegate.applicationOpenFiles({"/Solo.PATCH", "/Stage.layout", "/Live.concert/", "/notes.unheardof", "/README"});
    EXPECT_EQ(delegate.opened, QStringList());
    // Opens the concert, without its slash, and turns away the two unknown files. The patch and
    // the layout keep waiting.
    delegate.openDeferredFiles(true);
    EXPECT_EQ(delegate.opened, QStringList("/Live.concert"));
    EXPECT_EQ(delegate.refused, (QStringList {"/notes.unheardof", "/README"}));
    delegate.applicationDidFinishLaunching();
    EXPECT_EQ(delegate.opened, QStringList("/Live.concert")) << "there is no concert for the others yet";

    // Handed over while the first concert is being opened, it still comes after the second. Files
    // that arrive meanwhile join the end of the queue and do not interrupt it.
    delegate.arrivesMeanwhile = "/Third.concert";
    delegate.applicationOpenFiles({"/First.concert", "/Second.concert"});
    EXPECT_EQ(delegate.opened.mid(1), (QStringList {"/First.concert", "/Second.concert", "/Third.concert"}));

    // Now there is a concert to take the patch and the layout. They follow the four concerts noted
    // so far, hence mid(4).
    chooseTemplate(documents);
    EXPECT_TRUE(eventually([&] { return delegate.opened.mid(4) == QStringList {"/Solo.PATCH", "/Stage.layout"}; }));
}

// Before it is opened, it is read to see whether the current one may close.
TEST_F(AppDelegate, readsAConcertOnlyOnce)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Live.concert");
    ASSERT_TRUE(documents.currentDocument()->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo));
    // Keeps the current concert open if the delegate asks about closing it.
    const AlertAnswer answer("Don't Close");
    delegate.applicationOpenFiles({path + '/'});
    ASSERT_EQ(delegate.opened, QStringList(path));
    // With this folder gone from the disk, a second reading could not find the nodes. That the
    // package still has them shows that it comes from the first.
    std::filesystem::remove_all(folder.path() / "Live.concert/Nodes");
    std::error_code error;
    const auto package = concertPackage::readToOpen(path, error);
    ASSERT_TRUE(package);
    EXPECT_TRUE(package->member("Nodes"));
}

// Code that waits for a dialog continues with the current concert, so this must not change meanwhile.
TEST_F(AppDelegate, opensNothingWhileADialogOrMenuIsOpen)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    const AlertAnswer answer("Don't Close");
    QDialog panel;
    panel.setModal(true);
    QMenu menu;
    menu.addAction("Patch");
    panel.show();
    // Stands for the later start of the program, which waits as long as someone holds this. A use
    // count above 1 means that the delegate still does.
    auto waiting = std::make_shared<int>();
    delegate.applicationWasStartedAgain({"/Next.concert"}, waiting);
    EXPECT_TRUE(staysTrue([&] { return delegate.opened.isEmpty() && answer.messages().isEmpty(); }, 700ms));
    // The menu opens before the dialog closes, so there is no moment without either in which the
    // file could be opened.
    menu.popup({});
    panel.close();
    EXPECT_TRUE(staysTrue([&] { return delegate.opened.isEmpty() && answer.messages().isEmpty(); }, 700ms));
    EXPECT_GT(waiting.use_count(), 1) << "the later start would open it if this program quit now";
    menu.close();
    EXPECT_TRUE(eventually([&] { return delegate.opened == QStringList("/Next.concert"); }));
    // The delegate has let go of the token, now that the file is open.
    EXPECT_EQ(waiting.use_count(), 1);
}

TEST_F(AppDelegate, deliversWhenIdleUnlessAMenuIsOpen)
{
    const Counter ticks(WsDocument::idleCallNotification);
    EXPECT_TRUE(ticks.stays()) << "without a concert";
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    auto* document = WsApplication::currentDocument();
    ASSERT_TRUE(document && document->isActive());
    EXPECT_FALSE(document->isDirty());
    EXPECT_TRUE(ticks.reaches(3));
    bool hasWaited = false;
    auto observation =
        NotificationCenter::defaultCenter().addObserver(WsDocument::idleCallNotification, [&](const auto&) {
            // Waits inside the observer for five more ticks, which can only come if delivery goes
            // on before the observer returns. Those ticks call this same observer again, and the
            // exchange keeps them from waiting too.
            if (!std::exchange(hasWaited, true)) {
                EXPECT_TRUE(ticks.reaches(ticks.count + 5))
                    << "time goes on while something that came with a tick waits";
            }
        });
    EXPECT_TRUE(eventually([&] { return hasWaited; }));
    // Ends the observation here, so that later ticks no longer reach the lambda.
    observation = {};

    const Counter updates(WsCorvinaEngine::nodesUpdatedNotification);
    QMenu menu;
    menu.addAction("Patch");
    menu.popup({});
    // Asked for while the menu is open, the notification is held back until it closes.
    document->corvinaEngine()->updatedNodes();
    EXPECT_TRUE(updates.stays());
    menu.close();
    // Two further ticks leave time for a second delivery to show itself. The count must still be 1
    // after them.
    EXPECT_TRUE(updates.reaches(1) && ticks.reaches(ticks.count + 2));
    EXPECT_EQ(updates.count, 1);

    delegate.stopIdleTimer();
    EXPECT_TRUE(ticks.stays());
    document->close();
    EXPECT_EQ(WsApplication::currentDocument(), nullptr);
    // Starting the timer does not suffice: with the document closed there is nothing to deliver
    // to.
    delegate.startIdleTimer();
    EXPECT_TRUE(ticks.stays());
}

TEST_F(AppDelegate, wakesAtOnceWhenAMessageArrivesAtRest)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    delegate.stopIdleTimer();  // which would end the rest, too, but later
    activity::setAtRest(false);  // on a slow machine it may have begun
    bool isAtRest = false;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        activity::restNotification, [&](const activity::Rest& rest) { isAtRest = rest.begins; });
    // From here on, work for the main thread runs when the test calls run(), which the wait below
    // does between its checks.
    ManualMainThread mainThread;
    int polls = 0;
    PollTimer timer([&] { ++polls; });
    timer.start();
    // Begins the rest and requires it to last 150 ms. The caller repeats this until it succeeds.
    const auto rests = [&] {
        activity::setAtRest(true);
        return staysTrue([&] { return isAtRest; }, 150ms);
    };
    EXPECT_TRUE(eventually(rests)) << "what the new concert has set going may end it at first";
    // Forgets the polls from before, so that the check at the end counts those since the message.
    polls = 0;
    documents.currentDocument()->corvinaEngine()->addMidiActivityInputObject({.mb0 = 0xC0});
    EXPECT_TRUE(eventually([&] { return !isAtRest; }, [&] { mainThread.run(1ms); }));
    EXPECT_GE(polls, 1) << "meters show a short peak before it falls";
}

// The concert hears one of these inputs.
const WsMIDIPortReference keyboard {WsMIDIPortReference::Hardware, 1}, other {WsMIDIPortReference::Hardware, 2};

// Posts the notification for a removed port, so that no real device is needed.
void unplug(WsMIDIPortReference port)
{
    NotificationCenter::defaultCenter().post(MIDIObjectRemovedNotification, nullptr, {{port}});
}

// Assigns the port `keyboard` to every keyboard of the concert's setup. After this the concert
// listens to that port and not to `other`.
void chooseKeyboard(const WsDocument& document)
{
    const auto& setup = *document.hardwareSetup();
    for (const Key& identity : setup.keyboardIdentities())
        document.hardwareSetup()->setPluginIdentityForController(
            identity, WsController(keyboard, 1, 0, WsController::KeyboardRange));
}

TEST_F(AppDelegate, warnsOnceOfADeviceThatIsUnplugged)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    chooseKeyboard(*documents.currentDocument());
    const AlertAnswer answer("OK");
    unplug(other);
    EXPECT_TRUE(staysTrue([&] { return answer.messages().isEmpty(); }, 400ms)) << "the concert does not hear it";
    // The order is other, keyboard, other. The port that matters is neither first nor last, so a
    // delegate that remembered a single one of the two ends would miss it.
    for (int i = 0; i < 3; ++i)
        unplug(i == 1 ? keyboard : other);
    // Nothing is shown during the posting itself. The warning comes later, once for all three.
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    EXPECT_EQ(answer.messages(), QStringList("MIDI Input no longer available"));

    // The same port would have caused a warning a moment ago, but the concert that used it is
    // closed.
    documents.currentDocument()->close();
    unplug(keyboard);
    EXPECT_TRUE(staysTrue([&] { return answer.messages().size() == 1; }, 400ms)) << "no concert misses it";
}

// A loose plug goes again while the user reads.
TEST_F(AppDelegate, pilesUpNoWarnings)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    chooseKeyboard(*documents.currentDocument());
    qsizetype most = 0;
    std::optional<QDeadlineTimer> endOfReading;
    QTimer reader;
    // Plays the user. The timer also fires in the event loop of an open dialog, so it can look at
    // the warnings while the delegate waits for an answer.
    QObject::connect(&reader, &QTimer::timeout, [&] {
        QList<QMessageBox*> warnings;
        for (auto* window : QApplication::topLevelWidgets()) {
            if (auto* box = qobject_cast<QMessageBox*>(window); box && box->isVisible())
                warnings.append(box);
        }
        // Keeps the largest number of warnings seen at one time, which the test requires to be 1.
        most = std::max(most, warnings.size());
        if (warnings.isEmpty())
            return;
        if (!endOfReading) {
            // At the first sight of a warning, 600 ms of reading begin and the device goes again.
            // A second box would have that time to appear before the first is answered.
            endOfReading.emplace(600);
            unplug(keyboard);
        } else if (endOfReading->hasExpired()) {
            warnings.last()->buttons().first()->click();
        }
    });
    reader.start(10);
    unplug(keyboard);
    // Done when a warning has been seen and no modal window is left.
    EXPECT_TRUE(eventually([&] { return endOfReading && !QApplication::activeModalWidget(); }));
    EXPECT_EQ(most, 1);
}

// One that has come with a stranger's library could silence a keyboard.
TEST_F(AppDelegate, tellsOnceOfAScriptThatChangesWhatAControllerPlays)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    const AlertAnswer answer("OK");
    const auto begin = [](const std::string& script) {
        NotificationCenter::defaultCenter().post(
            controllerScriptStartedNotification, nullptr, {"Keys", QString::fromStdString(script)});
    };
    QStringList messages;
    // Each script begins twice but adds one message. `messages` grows over the rounds, so the
    // comparison also shows that the earlier message did not come again.
    for (const char* script : {"/library/Quiet.lua", "/library/Desk.lua"}) {
        begin(script);
        begin(script);
        messages << QString("\"Keys\" is played through the script \"%1\".").arg(QFileInfo(script).fileName());
        EXPECT_TRUE(eventually([&] { return answer.messages() == messages; }));
    }
    // Neither may add a message: the first has been told of already, even though another script
    // came between, and the second belongs to the program's own resources.
    begin("/library/Quiet.lua");
    begin((resourceFolder() / "Controller Scripts/Nimbus 25.lua").string());
    EXPECT_TRUE(staysTrue([&] { return answer.messages() == messages; }, 400ms));
}

TEST_F(AppDelegate, warnsNotOfSettingsThatHaveBeenSavedSince)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    const AlertAnswer answer("OK");
    // Nothing has failed to be saved here, so the notification is out of date when the delegate
    // handles it.
    NotificationCenter::defaultCenter().post(UserSettings::notSavedNotification, &UserSettings::standard());
    QCoreApplication::processEvents();
    EXPECT_EQ(answer.messages(), QStringList());
}

void detectLoop()
{
    NotificationCenter::defaultCenter().post(MIDILoopDetectedNotification, nullptr, {WsMIDIPortReference::all()});
}

TEST_F(AppDelegate, asksWhatToDoAboutALoop)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    // Makes a new answer and a new counter for each button, so that the numbers of panics do not
    // add up.
    const auto detect = [&](const char* button) {
        const AlertAnswer answer(button);
        const Counter panics(WsDocument::panicNotification);
        detectLoop();
        EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
        EXPECT_EQ(answer.messages(), QStringList("MIDI Loop detected"));
        return panics.count;
    };
    EXPECT_EQ(detect("Keep offline"), 0);
    EXPECT_EQ(detect("Take online"), 0);
    EXPECT_EQ(detect("Trigger Panic"), 1);
}

TEST_F(AppDelegate, leavesAPerformerTheKeyboardWhileItAsksAboutALoop)
{
    delegate.applicationDidFinishLaunching();
    chooseTemplate(documents);
    auto* controller = documents.currentDocument()->mainWindowController();
    // In this mode the question must not block the window, whereas the test above lets an alert be
    // answered in the usual way.
    controller->setWindowMode(WsWindowMode::Perform);
    const Counter panics(WsDocument::panicNotification);
    detectLoop();
    // Looks for the box anew each time, because it is gone after closing and a kept pointer would
    // dangle.
    const auto question = [&] { return controller->window()->findChild<QMessageBox*>(); };
    ASSERT_TRUE(eventually([&] { return question() && question()->isVisible(); }));
    EXPECT_FALSE(question()->isModal());
    detectLoop();  // which lasts: the same question would come again and again
    QCoreApplication::processEvents();
    question()->close();
    // That no box is left also shows that the second detection did not put another one behind the
    // first.
    EXPECT_TRUE(eventually([&] { return !question(); }));
    EXPECT_TRUE(panics.stays()) << "to close it is no answer";

    // Closing the question does not silence the matter for good: a loop detected later asks again,
    // and this time the answer has its effect.
    const AlertAnswer answer("Trigger Panic");
    detectLoop();
    EXPECT_TRUE(panics.reaches(1));
}

TEST_F(AppDelegate, hasAReceiverForEveryCommand)
{
    // Set before the launch, so that the commands of the debug menu are checked as well, and
    // removed again because the settings are shared.
    UserSettings::standard().setValue(true, "debugMenu");
    delegate.launch({});
    chooseTemplate(documents);
    UserSettings::standard().remove("debugMenu");
    auto commands = Commands::commandsThatNobodyTakes(*documents.currentDocument()->mainWindowController()->window());
    commands.removeIf([](const QString& command) {  // the tests' application is a plain one
        // A command counts as taken if WsApplication has a slot of that name with a QObject*
        // parameter. indexOfSlot() returns -1 for one that it does not know.
        return WsApplication::staticMetaObject.indexOfSlot(qPrintable(command + "(QObject*)")) >= 0;
    });
    // Compares text and not a number, so that a failure prints the names of the commands.
    EXPECT_EQ(commands.join(' ').toStdString(), "");
}

// Who finds the start slow double-clicks again.
TEST(Launching, goesOnWhenTheProgramIsStartedAgainMeanwhile)
{
    registerClasses();
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    // Differs from 0, which exec() returns if the application quits because its last window has
    // closed.
    constexpr int wentOn = 7;
    QTimer::singleShot(0, qApp, [&] {
        // The splash panel handles events while it appears.
        const auto startAgain = [&] {
            delegate.applicationWasStartedAgain({}, nullptr);
            QCoreApplication::processEvents();
        };
        // Queued before launch(), so that it runs as soon as launch() handles events, in the
        // middle of the start.
        QMetaObject::invokeMethod(qApp, startAgain, Qt::QueuedConnection);
        delegate.launch({});
        QTimer::singleShot(100, qApp, [] { QCoreApplication::exit(wentOn); });
    });
    EXPECT_EQ(QCoreApplication::exec(), wentOn) << "the program has ended by itself";
    // Needs the choice of templates to be there still, so the second start has not taken it away.
    chooseTemplate(documents);
}

// Its last window is hidden while the concert is read.
TEST(Templates, areOfferedAgainWhenAConcertThatIsHandedOverCannotBeOpened)
{
    registerClasses();
    // The real delegate and not the one that takes notes, because here the file has to be opened
    // and fail.
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    delegate.applicationDidFinishLaunching();
    const AlertAnswer answer("OK");
    constexpr int wentOn = 7;
    QTimer::singleShot(0, qApp, [&] {
        // No such file exists, so opening it ends with an alert, which is answered above. The
        // application must survive the time in which no window is visible.
        delegate.applicationOpenFiles({"/nowhere/Gone.concert"});
        QTimer::singleShot(100, qApp, [] { QCoreApplication::exit(wentOn); });
    });
    EXPECT_EQ(QCoreApplication::exec(), wentOn) << "the program has ended by itself";
    EXPECT_EQ(answer.messages().size(), 1);
    chooseTemplate(documents);
}

TEST_F(AppDelegate, refusesOldWidgets)
{
    const AlertAnswer answer("Quit");
    // The limit itself is accepted without a message, and a version just below it is refused with
    // one.
    EXPECT_TRUE(WsAppDelegate::checkTesselVersion(883));
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_FALSE(WsAppDelegate::checkTesselVersion(882.9));
    EXPECT_EQ(answer.messages(), QStringList("Wrong Tessel Runtime version installed."));
}

TEST_F(AppDelegate, forgetsContentPacksThatAreNotShown)
{
    auto& settings = UserSettings::standard();
    // The last key has the same letters, but not at its start. It must survive, as only keys that
    // begin with them are removed.
    for (const char* key : {"QVDDatabase9", "QVDVersion", "QVDKnownReceipts", "QVDNumKnownReceipts", "MyQVDDatabase"})
        settings.setValue(1, key);
    WsAppDelegate::forgetVelvoManager();
    EXPECT_EQ(settings.keysWithPrefix("QVD"), QStringList());
    EXPECT_EQ(settings.keysWithPrefix("MyQVD"), QStringList("MyQVDDatabase"));
}

}  // namespace
