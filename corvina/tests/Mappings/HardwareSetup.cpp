/*
 * Checks how a hardware setup assigns identities to MIDI controllers, for input and for output,
 * and how it numbers keyboards. An assignment shows up in a lookup by message once its identity
 * has also been added, so the tests of that lookup make both calls. A setup made with a document
 * registers undo actions with the document's undo manager; the other tests do without one. The
 * helpers build fresh objects at each call, so the expectations rest on comparison by content, not
 * by pointer.
 */
#include "corvina/Source/Mappings/WsHardwareSetup.h"

#include <gmock/gmock.h>

#include <QFile>
#include <thread>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/MainThread.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using Port = WsMIDIPortReference;

const Port port {Port::Hardware, 3};

Key identity(const char* name) { return std::make_shared<WsPluginIdentity>(name); }

// Controllers compare by the control that they stand for: a test below expects knob(7) to equal an
// assignment whose type has become ButtonMomentary.
WsController knob(int32_t number, int32_t value = 0) { return {port, 1, number, WsController::Absolute, value}; }

std::shared_ptr<WsHardwareSetup> archivedAndRead(const std::shared_ptr<WsHardwareSetup>& setup)
{
    return objectIn<WsHardwareSetup>(KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(variantOf(setup))));
}

}  // namespace

// Port::all() and channel 0 in an assignment match whatever port and channel a message has. It
// does not work the other way round: a message that itself carries Port::all() misses an
// assignment to a particular port, so the second case leaves out "other pad". Note number 0 is no
// wildcard either: "first note" answers to note 0 and not to note 60.
TEST(HardwareSetup, findsWhatAMessageDrives)
{
    const auto setup = make<WsHardwareSetup>();
    const auto note = [](Port from, int32_t channel, uint8_t number) {
        return WsController::controllerWithNote(from, channel, number, 100);
    };
    auto keyboard = WsController::keyboardType();
    keyboard.setPort(port);
    keyboard.setChannelID(3);
    const std::pair<const char*, WsController> assignments[] = {{"pad", note(Port::all(), 0, 60)},
        {"keyboard", keyboard}, {"all keyboards", WsController::keyboardType()}, {"other pad", note(port, 4, 60)},
        {"gone", note(port, 3, 60)}, {"first note", note(port, 3, 0)}, {"wheel", {Port::all(), 3, -1, 5, 0, 14}}};
    for (const auto& [name, controller] : assignments) {
        setup->setPluginIdentityForController(identity(name), controller);
        setup->addPluginIdentity(identity(name));
    }
    // Additions are counted. "pad" has been added twice and removed once, so it still takes part,
    // whereas "gone" was added once and drops out although its assignment stays among the seven
    // controllers.
    setup->addPluginIdentity(identity("pad"));
    setup->removePluginIdentity(identity("pad"));
    setup->removePluginIdentity(identity("gone"));

    const struct {
        WsController message;
        KeySet identities;
    } cases[] = {
        {note(port, 3, 60), {identity("pad"), identity("keyboard"), identity("all keyboards")}},
        {note(Port::all(), 4, 60), {identity("pad"), identity("all keyboards")}},
        {note(port, 3, 0), {identity("first note"), identity("keyboard"), identity("all keyboards")}},
        {{port, 3, -1, 5, 0, 14}, {identity("wheel")}},
        {{port, 2, -1, 5, 0, 14}, {}},
    };
    for (const auto& [message, identities] : cases)
        EXPECT_EQ(setup->effectivePluginElementIdentitiesForController(message), identities);
    // This lookup takes the controller as it was assigned and does no matching, so "all keyboards"
    // is missing although it would answer to the same notes.
    EXPECT_EQ(setup->pluginElementIdentitiesForController(keyboard), KeySet {identity("keyboard")});
    EXPECT_EQ(setup->controllers().size(), 7);
}

TEST(HardwareSetup, isReadByOtherThreadsWhileItChanges)
{
    const auto setup = make<WsHardwareSetup>();
    const auto pad = identity("pad");
    const WsController volume(Port::all(), 0, 7);
    setup->addPluginIdentity(pad);
    setup->setPluginIdentityForController(pad, volume);
    std::atomic<int> found = 0;
    std::thread stage([&] {
        // A lookup that finds the pad adds 1; one that met a half-changed mapping and missed it
        // would leave the sum below 1000.
        for (int message = 0; message < 1000; ++message)
            found += setup->effectivePluginElementIdentitiesForController(volume).contains(pad);
    });
    // Runs through numbers 0 to 127 repeatedly, so number 7, where the other thread is looking,
    // changes too, at 7, 135, 263 and so on. "knob" has not been added, so it does not join the
    // effective identities.
    for (int32_t number = 0; number < 1000; ++number)
        setup->setPluginIdentityForController(identity("knob"), WsController(Port::all(), 0, number % 128));
    stage.join();
    EXPECT_EQ(found, 1000);
}

TEST(HardwareSetup, takesAssignmentsBack)
{
    const ManualMainThread mainThread;
    WsDocument document;
    auto* undo = document.undoManager();
    const auto setup = make<WsHardwareSetup>(&document);
    const auto fader = identity("fader");
    std::vector<WsHardwareSetup::Change> posted;
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(WsHardwareSetup::assignmentChangedNotification, setup,
            [&posted](const auto& change) { posted.push_back(change); });
    const auto assigned = [&] { return setup->uncheckedControllerForPluginIdentity(fader); };

    setup->setPluginIdentityForController(fader, knob(7));
    EXPECT_EQ(posted.size(), 2);
    for (const auto& change : posted) {
        EXPECT_EQ(change.identity, fader);
        EXPECT_EQ(change.controller, knob(7));
        EXPECT_FALSE(change.oldController || change.outputController || change.oldOutputController);
    }
    EXPECT_EQ(undo->undoActionName(), "Assign Controller");
    undo->undo();
    EXPECT_FALSE(assigned());
    undo->redo();
    EXPECT_EQ(assigned(), knob(7));

    undo->removeAllActions();
    posted.clear();
    // A new value for the same control is stored without a notification or an undo action. A new
    // type, below, is posted twice but still leaves nothing to undo.
    setup->setPluginIdentityForController(fader, knob(7, 99));
    EXPECT_EQ(assigned()->value(), 99);
    EXPECT_TRUE(posted.empty());
    setup->setPluginIdentityForController(fader, WsController(port, 1, 7, WsController::ButtonMomentary));
    EXPECT_EQ(posted.size(), 2);
    EXPECT_FALSE(undo->canUndo()) << "the control is the same";

    setup->setPluginIdentityForOutputController(fader, knob(8));
    EXPECT_EQ(undo->undoActionName(), "Assign Output Controller");
    undo->undo();
    EXPECT_FALSE(setup->uncheckedOutputControllerForPluginIdentity(fader));
    undo->redo();

    undo->removeAllActions();
    setup->removePluginIdentityForController(fader, knob(9));
    EXPECT_TRUE(assigned());
    // The first pass removes the assignment, the second repeats the removal by redo. In both,
    // removing the input controller takes output controller 8 along, and a single undo brings the
    // two back.
    for (int i = 0; i < 2; ++i) {
        i == 0 ? setup->removePluginIdentityForController(fader, knob(7)) : undo->redo();
        EXPECT_FALSE(assigned());
        EXPECT_FALSE(setup->uncheckedOutputControllerForPluginIdentity(fader));
        EXPECT_EQ(undo->undoActionName(), "Unassign Controller");
        undo->undo();
        EXPECT_EQ(assigned(), knob(7));
        EXPECT_EQ(setup->uncheckedOutputControllerForPluginIdentity(fader), knob(8));
    }
}

TEST(HardwareSetup, registersChangesOfOtherThreadsOnTheMainThread)
{
    ManualMainThread mainThread;
    WsDocument document;
    const auto setup = make<WsHardwareSetup>(&document);
    // Joined at once, so the assignment is complete before the checks. The undo action still waits
    // in the main thread's queue until run().
    std::thread([&] { setup->setPluginIdentityForController(identity("fader"), knob(7)); }).join();
    EXPECT_FALSE(document.undoManager()->canUndo());
    mainThread.run();
    EXPECT_TRUE(document.undoManager()->canUndo());
}

TEST(HardwareSetup, survivesArchives)
{
    registerClasses();
    const auto setup = make<WsHardwareSetup>();
    setup->setPluginIdentityForController(identity("fader"), WsController(Port::all(), 0, 7));
    setup->setPluginIdentityForOutputController(identity("fader"), WsController(Port::all(), 2, 7));
    setup->setPluginIdentityForOutputController(identity("lamp"), WsController(Port::all(), 2, 8));
    setup->setGlobalSettingKeyWithValueAndIdentity("outputEnabled", true, identity("fader"));
    for (const char* name : {"upper", "middle", "lower"})
        setup->addKeyboardIdentity(identity(name));
    // Leaves an empty key in the middle instead of closing the gap, so "lower" keeps its number 2,
    // in the archive as well.
    setup->removeKeyboardIdentity(identity("middle"));

    const auto read = archivedAndRead(setup);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->uncheckedControllerForPluginIdentity(identity("fader")), WsController(Port::all(), 0, 7));
    EXPECT_EQ(read->uncheckedOutputControllerForPluginIdentity(identity("fader")), WsController(Port::all(), 2, 7));
    EXPECT_FALSE(read->uncheckedOutputControllerForPluginIdentity(identity("lamp"))) << "it has no input controller";
    EXPECT_EQ(read->globalSettingValueForKeyAndIdentity("outputEnabled", identity("fader")), true);
    EXPECT_EQ(read->keyboardIdentities(), (QList<Key> {identity("upper"), Key(), identity("lower")}));
    EXPECT_FALSE(read->pluginIdentityExists(identity("fader")));

    // Empty keys at the end are cut off: without "lower" the gap of "middle" would come last, so
    // the list shrinks from three entries to one.
    read->removeKeyboardIdentity(identity("lower"));
    EXPECT_EQ(read->keyboardIdentities(), QList<Key> {identity("upper")});

    const TemporaryFolder folder;
    QFile file(QString::fromStdString((folder.path() / "setup.plist").string()));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(KeyedArchiver::archivedData(variantOf(setup)));
    file.close();
    const auto text = outputOf("plistutil -i " + (folder.path() / "setup.plist").string());
    // Reading back with the same classes would succeed even if a key were renamed on both sides.
    // Looking for the names in the text that plistutil prints pins the format itself.
    for (const char* key : {"controllerMapping", "outputControllerAssignment", "globalSettings", "keyboardIdentities",
             "MIDIPort", "controllerID", "channelID", "isBaseplate"})
        EXPECT_THAT(text, testing::HasSubstr(std::string("<key>") + key + "</key>"));
}

TEST(HardwareSetup, givesKeyboardsThatComeBackTheNumbersThatTheyHad)
{
    const QList<Key> all {identity("upper"), identity("middle"), identity("lower")};
    const QList<QList<int>> orders {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    for (const auto& going : orders) {
        // Six orders of going times six of coming back make 36 setups. The list is empty in
        // between, so the numbers must be remembered apart from it.
        for (const auto& coming : orders) {
            const auto setup = make<WsHardwareSetup>();
            for (const auto& keyboard : all)
                setup->addKeyboardIdentity(keyboard);
            for (const int number : going)
                setup->removeKeyboardIdentity(all[number]);
            EXPECT_TRUE(setup->keyboardIdentities().isEmpty());
            for (const int number : coming)
                setup->addKeyboardIdentity(all[number]);
            EXPECT_EQ(setup->keyboardIdentities(), all);
        }
    }
    const auto setup = make<WsHardwareSetup>();
    for (const auto& keyboard : all)
        setup->addKeyboardIdentity(keyboard);
    // "new" fills the gap at 0, so the returning "upper" finds its number taken and goes to the
    // end, as number 3.
    setup->removeKeyboardIdentity(all[0]);
    setup->addKeyboardIdentity(identity("new"));
    setup->addKeyboardIdentity(all[0]);
    EXPECT_EQ(setup->keyboardIdentities(), (QList<Key> {identity("new"), all[1], all[2], all[0]}));
    setup->removeKeyboardIdentity(all[1]);
    // Renaming keeps the position: "lower" at 2 becomes "bass". The three additions that follow
    // name keyboards already in the list, so they change nothing and do not fill the gap at 1.
    setup->transformIdentitiesWithDictionary({{all[2], identity("bass")}});
    for (const auto& keyboard : {identity("bass"), all[0], identity("new")})
        setup->addKeyboardIdentity(keyboard);
    EXPECT_EQ(setup->keyboardIdentities(), (QList<Key> {identity("new"), Key(), identity("bass"), all[0]}));
}

TEST(HardwareSetup, renamesScreenControls)
{
    const auto setup = make<WsHardwareSetup>();
    for (const char* name : {"old", "other"}) {
        setup->setPluginIdentityForController(identity(name), knob(7));
        setup->addPluginIdentity(identity(name));
    }
    // Two identities share one knob and the dictionary names just one of them. "other" keeps its
    // assignment but, being absent from the dictionary, no longer exists as an added identity.
    setup->transformIdentitiesWithDictionary({{identity("old"), identity("new")}});
    EXPECT_EQ(setup->pluginElementIdentitiesForController(knob(7)), (KeySet {identity("new"), identity("other")}));
    EXPECT_FALSE(setup->pluginIdentityExists(identity("other")));
}
