#include "corvina/Source/Controllers/WsAppDelegate.h"

#include <gtest/gtest.h>

#include <QMenu>
#include <QTest>

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/model/UserSettings.h"
#include "platform/testing/AlertAnswer.h"

namespace {

// Notes the files that it would open, and can hand over another one meanwhile.
class Delegate : public WsAppDelegate {
public:
    using WsAppDelegate::WsAppDelegate;
    QStringList opened;
    QString arrivesMeanwhile;

protected:
    void openFile(const QString& path, FileKind) override
    {
        opened.append(path);
        if (!arrivesMeanwhile.isEmpty())
            applicationOpenFiles({std::exchange(arrivesMeanwhile, {})});
    }
};

struct AppDelegate : testing::Test {
    AppDelegate() { registerClasses(); }

    int count(NotificationName<> name, int milliseconds)
    {
        int count = 0;
        const auto observation = NotificationCenter::defaultCenter().addObserver(name, [&](const auto&) { ++count; });
        QTest::qWait(milliseconds);
        return count;
    }

    WsDocumentController documents;
    Delegate delegate {documents};
};

TEST_F(AppDelegate, opensConcertsBeforeTheFirstOneAndTheRestInIt)
{
    delegate.applicationOpenFiles({"/Solo.PATCH", "/Stage.layout", "/Live.concert", "/notes.unheardof", "/README"});
    EXPECT_EQ(delegate.opened, QStringList());
    delegate.openDeferredFiles(true);
    EXPECT_EQ(delegate.opened, QStringList("/Live.concert"));
    delegate.applicationDidFinishLaunching();
    EXPECT_EQ(delegate.opened, (QStringList {"/Live.concert", "/Solo.PATCH", "/Stage.layout"}));

    delegate.arrivesMeanwhile = "/Third.concert";
    delegate.applicationOpenFiles({"/First.concert", "/Second.concert"});
    EXPECT_EQ(delegate.opened.mid(3), (QStringList {"/First.concert", "/Second.concert", "/Third.concert"}));
}

TEST_F(AppDelegate, deliversWhenIdleUnlessAMenuIsOpen)
{
    EXPECT_EQ(count(WsDocument::idleCallNotification, 100), 0) << "without a concert";
    delegate.applicationDidFinishLaunching();
    auto* document = WsApplication::currentDocument();
    ASSERT_TRUE(document && document->isActive());
    EXPECT_FALSE(document->isDirty());
    EXPECT_GT(count(WsDocument::idleCallNotification, 300), 3);
    int withDialog = 0;
    auto observation =
        NotificationCenter::defaultCenter().addObserver(WsDocument::idleCallNotification, [&](const auto&) {
            if (++withDialog == 1)
                QTest::qWait(300);
        });
    QTest::qWait(100);
    EXPECT_GT(withDialog, 5) << "time goes on while something that came with a tick waits for the user";
    observation = {};

    QMenu menu;
    menu.addAction("Patch");
    menu.popup({});
    document->corvinaEngine()->updatedNodes();
    EXPECT_EQ(count(WsCorvinaEngine::nodesUpdatedNotification, 150), 0);
    menu.close();
    EXPECT_EQ(count(WsCorvinaEngine::nodesUpdatedNotification, 150), 1);

    delegate.stopIdleTimer();
    EXPECT_EQ(count(WsDocument::idleCallNotification, 100), 0);
    document->close();
    EXPECT_EQ(WsApplication::currentDocument(), nullptr);
    delegate.startIdleTimer();
    EXPECT_EQ(count(WsDocument::idleCallNotification, 100), 0);
}

TEST_F(AppDelegate, warnsOnceOfADeviceThatIsUnplugged)
{
    delegate.applicationDidFinishLaunching();
    const AlertAnswer answer("OK");
    for (int i = 0; i < 3; ++i)
        NotificationCenter::defaultCenter().post(MIDIObjectRemovedNotification);
    EXPECT_EQ(answer.messages(), QStringList());
    QTest::qWait(400);
    EXPECT_EQ(answer.messages(), QStringList("MIDI Input no longer available"));

    documents.currentDocument()->close();
    NotificationCenter::defaultCenter().post(MIDIObjectRemovedNotification);
    QTest::qWait(400);
    EXPECT_EQ(answer.messages().size(), 1) << "no concert misses it";
}

TEST_F(AppDelegate, asksWhatToDoAboutALoop)
{
    delegate.applicationDidFinishLaunching();
    const auto detect = [&](const char* button) {
        const AlertAnswer answer(button);
        const int panics = [&] {
            NotificationCenter::defaultCenter().post(
                MIDILoopDetectedNotification, nullptr, {WsMIDIPortReference::all()});
            return count(WsDocument::panicNotification, 100);
        }();
        EXPECT_EQ(answer.messages(), QStringList("MIDI Loop detected"));
        return panics;
    };
    EXPECT_EQ(detect("Keep offline"), 0);
    EXPECT_EQ(detect("Take online"), 0);
    EXPECT_EQ(detect("Trigger Panic"), 1);
}

TEST_F(AppDelegate, hasAReceiverForEveryCommand)
{
    delegate.launch({});
    auto commands = Commands::commandsThatNobodyTakes(*documents.currentDocument()->mainWindowController()->window());
    commands.removeIf([](const QString& command) {  // the tests' application is a plain one
        return WsApplication::staticMetaObject.indexOfSlot(qPrintable(command + "(QObject*)")) >= 0;
    });
    // Text fields take the first three while there is one. TODO(WsPreferencesController): it takes the last.
    for (const char* command : {"cut", "copy", "paste", "showPreferences"})
        commands.removeOne(command);
    EXPECT_EQ(commands.join(' ').toStdString(), "");
}

TEST_F(AppDelegate, refusesOldWidgets)
{
    const AlertAnswer answer("Quit");
    EXPECT_TRUE(WsAppDelegate::checkTesselVersion(883));
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_FALSE(WsAppDelegate::checkTesselVersion(882.9));
    EXPECT_EQ(answer.messages(), QStringList("Wrong Tessel Runtime version installed."));
}

TEST_F(AppDelegate, forgetsContentPacksThatAreNotShown)
{
    auto& settings = UserSettings::standard();
    for (const char* key : {"VLMDatabase9", "VLMVersion", "VLMKnownReceipts", "VLMNumKnownReceipts", "MyVLMDatabase"})
        settings.setValue(1, key);
    WsAppDelegate::forgetVelvoManager();
    EXPECT_EQ(settings.keysWithPrefix("VLM"), QStringList());
    EXPECT_EQ(settings.keysWithPrefix("MyVLM"), QStringList("MyVLMDatabase"));
}

}  // namespace
