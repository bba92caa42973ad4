/*
 * Checks that a stage of controls survives being saved, loaded, edited and played. Most tests put
 * keyboards on the stage of a concert, feed the bytes of saveData() back into loadData() and
 * compare the result. Some unpack those bytes as a property list in between and alter entries
 * under $top or $objects, to get archives with odd rows, versions or classes. Two tests send notes
 * instead and poll for the answer of the engine or the lamp. Objects held from before a successful
 * load belong to the replaced stage, so controls are looked up again by identity.
 */
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBController.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using Concert = ConcertWithLayout;
class Layout : public WithTwoPorts {};

}  // namespace

// The first keyboard leaves an undo step above "Earlier", and undoing the second leaves a redo
// step. Both stacks thus hold a step of the stage before it is replaced.
TEST_F(Layout, undoStepsOfAStageGoWithIt)
{
    Concert concert;
    concert.undo.registerUndo([] {});
    concert.undo.setActionName("Earlier");
    concert.endAction();
    concert.addKeyboard();
    concert.endAction();
    concert.addKeyboard({0, 50, 60, 20});
    concert.undo.undo();
    ASSERT_TRUE(concert.undo.canRedo());
    ASSERT_NE(concert.undo.undoActionName(), "Earlier");

    ASSERT_TRUE(concert.manager.loadData(concert.manager.saveData()));
    // Both steps of the stage are gone, but "Earlier" is still there. Loading therefore may not
    // simply clear the whole undo history.
    EXPECT_FALSE(concert.undo.canRedo());
    EXPECT_EQ(concert.undo.undoActionName(), "Earlier");
}

TEST_F(Layout, comesBackAsItWasSaved)
{
    Concert concert;
    const auto all = concert.addKeyboard();
    const auto second = concert.addKeyboard({0, 50, 60, 20});
    // The second keyboard gets its own values while the first keeps those it was added with, so
    // both kinds pass through the archive.
    second->setStartKey(21);
    second->setKeyboardSize(88);
    second->setName("Piano");
    second->setKeyboardSensitivity(100);
    concert.assign(*second, upper, 3);
    EXPECT_EQ(all->name(), "Keyboard 1");
    EXPECT_EQ(all->unitRect(), QRectF(20, 1, 86, 20)) << "it stands on a shelf of its own";
    EXPECT_EQ(all->shelf()->row(), 20);

    const auto data = concert.manager.saveData();
    Concert reopened;
    ASSERT_TRUE(reopened.manager.loadData(data));
    // Equal bytes demand more than equal values: the identities and the order of the archived
    // objects must also come out the same on each save.
    EXPECT_EQ(reopened.manager.saveData(), data);
    ASSERT_EQ(reopened.manager.standardWorkspace()->viewObjects().size(), 2);
    for (const auto& saved : {all, second}) {
        // The identity is the link between a saved control and the one read from it, since loading
        // builds other objects in another concert.
        const auto read = reopened.keyboard(saved->identity());
        ASSERT_TRUE(read);
        EXPECT_EQ(read->unitRect(), saved->unitRect());
        EXPECT_EQ(read->name(), saved->name());
        EXPECT_EQ(read->startKey(), saved->startKey());
        EXPECT_EQ(read->keyboardSize(), saved->keyboardSize());
        EXPECT_EQ(read->keyboardSensitivity(), saved->keyboardSensitivity());
        EXPECT_EQ(read->indexNumber(), saved->indexNumber());
        EXPECT_EQ(read->controller()->controller(), saved->controller()->controller());
        EXPECT_EQ(read->shelf()->row(), saved->shelf()->row());
        EXPECT_EQ(read->shelf()->rotationAngle(), saved->shelf()->rotationAngle());
        EXPECT_TRUE(reopened.manager.hardwareSetup()->pluginIdentityExists(read->identity()));
    }

    const TemporaryFolder folder;
    const auto layout = concert.manager.wrapperForLayout(false);
    const auto path = folder.path() / "workspace.layout";
    // A result that converts to false means success here, as the next step reads the written file.
    ASSERT_FALSE(layout->write(QString::fromStdString(path)));
    // The wrapper is written as a folder with the archive in setup.layout. plistutil prints the
    // archive as XML, so that its keys and values can be searched as text; the tool has to be
    // installed where the tests run.
    const auto xml = outputOf("plistutil -i '" + path.string() + "/setup.layout'");
    for (const char* part : {"HardwareVersion", "WsPKBModel", "RenderLocation", "{20, 1}", "Piano", "ShelfManager",
             "PluginObjects", "pluginGroups"})
        EXPECT_NE(xml.find(part), std::string::npos) << part;
    // Loading without data succeeds and gives an empty stage. The wrapper opened next therefore
    // can't profit from keyboards that were already there.
    EXPECT_TRUE(reopened.manager.loadData());
    EXPECT_TRUE(reopened.manager.hardwareSetup()->keyboardIdentities().isEmpty());
    EXPECT_TRUE(reopened.manager.openLayoutWithFileWrapper(*layout));
    EXPECT_EQ(reopened.document.currentNode(), reopened.document.layoutProxyNode());
}

// A shelf may be archived at a fractional row and with an angle of its own. Reading must take it
// as it is, not move its controls to a shelf on a whole row.
TEST_F(Layout, aShelfBetweenTwoRowsKeepsItsControls)
{
    Concert concert;
    const auto keyboard = concert.addKeyboard();
    const auto uuid = keyboard->shelf()->uuidString();
    auto archive = readPropertyList(concert.manager.saveData()).toMap();
    auto objects = archive["$objects"].toList();
    // A keyed archive keeps its objects in one flat table. The shelf of the keyboard is recognized
    // by its row, 20; the entry of the other shelf stays as it was.
    for (auto& object : objects) {
        auto fields = object.toMap();
        if (fields.contains("rowFloat") && fields["rowFloat"].toFloat() == 20) {
            fields["rowFloat"] = 20.5F;
            fields["trueRotationAngle"] = -1.0F;
            object = fields;
        }
    }
    // toMap() and toList() hand out copies, so an edit has to be stored back at every level: the
    // fields in the object, the list in the archive.
    archive["$objects"] = objects;
    ASSERT_TRUE(concert.manager.loadData(writePropertyList(archive, PropertyListFormat::Binary)));
    const auto read = concert.keyboard(keyboard->identity());
    ASSERT_TRUE(read);
    // The same uuid shows that the control stands on the shelf that was read, not on a new one
    // made for it.
    EXPECT_EQ(read->shelf()->uuidString(), uuid);
    EXPECT_EQ(read->shelf()->row(), 20.5F);
    EXPECT_EQ(concert.manager.standardWorkspace()->shelfManager()->shelves().size(), 2);
    // Removing the last control of a shelf takes the shelf with it, so two shelves become one, and
    // the keyboard also disappears from the hardware setup.
    concert.manager.standardWorkspace()->removeViewItems({read});
    EXPECT_EQ(concert.manager.standardWorkspace()->shelfManager()->shelves().size(), 1);
    EXPECT_EQ(concert.manager.hardwareSetup()->keyboardIdentities().size(), 0);
}

TEST_F(Layout, notesReachTheLayersOfTheirKeyboard)
{
    Concert concert;
    // Names the document that injected events go to. It is a local of this test, so it is
    // withdrawn at the end, before the concert is destroyed.
    WsMIDISetActiveDocument(&concert.document);
    const auto keyboard = concert.addKeyboard();
    concert.add(WsChannelType::Instrument, concert.patch);
    const auto& engine = concert.document.corvinaEngine();
    engine->beginProcessing();

    // Presses a key repeatedly until a part plays it, then releases it.
    const auto plays = [&](Port port, std::chrono::milliseconds limit = patience) {
        const auto isHolding = [&] { return engine->partPlayer().isHolding(); };
        // The status bytes 0x82 and 0x92 are note-off and note-on of the third channel, the one
        // that the keyboard is assigned to later. The release comes first because the strike is
        // repeated, and each press should find the key up.
        const auto strike = [&] {
            WsMIDIInjectEvent(port, 0x82, 60, 0);
            WsMIDIInjectEvent(port, 0x92, 60, 100);
        };
        const bool isHeld = within(limit, isHolding, strike);
        // Releases the key and waits until no part has held a note for a while. Otherwise a late
        // event of this call could count as a hit for the next one.
        WsMIDIInjectEvent(port, 0x82, 60, 0);
        EXPECT_TRUE(eventually([&] { return staysTrue([&] { return !isHolding(); }); }));
        return isHeld;
    };
    // Loading replaces the stage, so the patch has to be selected again before its layers can
    // play.
    const auto reopen = [&] {
        EXPECT_TRUE(concert.manager.loadData(concert.manager.saveData()));
        concert.select(concert.patch);
    };
    reopen();
    EXPECT_TRUE(plays(upper)) << "all ports";
    EXPECT_TRUE(plays(lower));
    // The pointer from before the reload serves just for its identity; the assignment must go to
    // the keyboard now on the stage.
    concert.assign(*concert.keyboard(keyboard->identity()), upper, 3);
    reopen();
    EXPECT_TRUE(plays(upper)) << "this port";
    // Silence can be told only by waiting out the limit, hence 200 milliseconds instead of the
    // usual patience. The attempt is repeated because the new assignment may take a moment to
    // reach the engine.
    EXPECT_TRUE(eventually([&] { return !plays(lower, std::chrono::milliseconds(200)); }));
    WsMIDISetActiveDocument(nullptr);
}

TEST_F(Layout, aPlayedNoteTeachesTheKeyboardAndLightsTheLampOfItsChannel)
{
    Concert concert;
    const auto keyboard = concert.addKeyboard();
    const auto lamp = concert.addControl<WsPActivityPlugin>({10, 40, 8, 8});
    concert.assign(*lamp, lower, 5);
    concert.select(concert.patch);
    concert.document.documentDidBecomeMain();
    concert.document.corvinaEngine()->beginProcessing();
    // Sends note 48 with velocity 100 and then 0, which in MIDI amounts to a release, and delivers
    // both to the document at once.
    const auto strike = [&](Port port, int channel) {
        for (const uint8_t velocity : {uint8_t(100), uint8_t(0)})
            WsWorkspaceManager::sendNoteMessage(WsController::controllerWithNote(port, channel, 48, velocity));
        concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document);
    };
    // The stage's calculation is paused while the colour is copied, so that it can't change
    // halfway through the read. Dark means opaque black, with an alpha of 1.
    const auto isDark = [&] {
        concert.stage().pauseCalculate();
        const auto color = lamp->activityItem().activityColor;
        concert.stage().unpauseCalculate();
        return color == glColor {0, 0, 0, 1};
    };
    // The lamp must have settled before any note is sent, or a later change of colour would prove
    // nothing.
    ASSERT_TRUE(eventually([&] { return staysTrue(isDark); }));

    auto& inspector = dynamic_cast<WsPKBController&>(*keyboard->controller());
    const auto view = inspector.layoutInspectorView();
    inspector.setLearnKeyboard(true);
    // Strikes until learning ends by itself. The keyboard must then have taken the port and the
    // channel of the note, upper and 10.
    ASSERT_TRUE(eventually([&] { return !inspector.isLearning(); }, [&] { strike(upper, 10); }));
    EXPECT_EQ(std::pair(inspector.midiPort(), inspector.midiChannel()), std::pair(upper, 10));
    // The second kind of learning takes the note number: the strike plays 48, which becomes the
    // start key.
    inspector.setLearnLowestKey(true);
    EXPECT_TRUE(eventually([&] { return keyboard->startKey() == 48; }, [&] { strike(upper, 10); }));
    inspector.destroyViews();

    // Right port but wrong channel: the lamp listens to channel 5 of the lower port, so channel 4
    // must leave it dark.
    strike(lower, 4);
    EXPECT_TRUE(staysTrue(isDark));
    EXPECT_TRUE(eventually([&] { return !isDark(); }, [&] { strike(lower, 5); }));
    concert.document.documentDidResignMain();
}

TEST_F(Layout, staysWhenAnotherCannotBeRead)
{
    Concert concert;
    const auto keyboard = concert.addKeyboard();
    const auto good = concert.manager.saveData();
    // Rewrites the version number under $top and leaves the rest of the good archive alone, so a
    // refusal can come from the number alone.
    const auto withVersion = [&](int version) {
        auto archive = readPropertyList(good).toMap();
        auto top = archive["$top"].toMap();
        top["HardwareVersion"] = version;
        archive["$top"] = top;
        return writePropertyList(archive, PropertyListFormat::Binary);
    };
    auto withoutStage = readPropertyList(good).toMap();
    auto top = withoutStage["$top"].toMap();
    top.remove("OnScreenObjects");
    withoutStage["$top"] = top;

    const auto setup = concert.manager.hardwareSetup();
    const auto node = concert.document.currentNode();
    // A failed load must change nothing. The setup and the keyboard are compared as pointers, so a
    // rebuilt stage with equal contents would fail too. Damaged data is reported through the error
    // string; a refused version leaves it empty, since an alert has already told the user.
    const auto stays = [&](const QByteArray& data, bool hasError) {
        QString error;
        EXPECT_FALSE(concert.manager.loadData(data, &error));
        EXPECT_EQ(error.isEmpty(), !hasError);
        EXPECT_EQ(concert.manager.hardwareSetup(), setup);
        EXPECT_EQ(concert.document.currentNode(), node);
        EXPECT_EQ(concert.keyboard(keyboard->identity()), keyboard);
        EXPECT_EQ(concert.manager.saveData(), good);
    };
    stays("damaged", true);
    stays(good.first(good.size() / 2), true);
    stays(writePropertyList(withoutStage, PropertyListFormat::Binary), true);
    {
        const AlertAnswer answer("OK");
        // 5500 is turned down with a plain message, while 5499 further down can still be opened
        // after a question.
        stays(withVersion(5500), false);
        EXPECT_EQ(answer.messages(), QStringList("Can't open Layout"));
    }
    {
        const AlertAnswer answer("Cancel");
        stays(withVersion(1500), false);
        EXPECT_EQ(answer.messages(), QStringList("Layout created with newer version of Corvina."));
    }

    // The layout of a concert that is being opened is not lost with the next save.
    OpenConcert opening;
    auto& manager = *opening.document.workspaceManager();
    const auto newer = withVersion(5499);
    {
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(manager.loadData(newer));
        EXPECT_FALSE(manager.didLoadWorkspace());
    }
    // After the refusal the concert goes on with an empty stage, but saveData() still returns the
    // refused bytes unchanged, until a layout is really loaded.
    EXPECT_TRUE(manager.loadData());
    EXPECT_TRUE(manager.objectsTypesAndPositions().isEmpty());
    EXPECT_EQ(manager.saveData(), newer);
    const AlertAnswer answer("Open");
    EXPECT_TRUE(manager.loadData(newer));
    // Once the user agrees, the layout is read and written anew, so the altered version number is
    // gone from the saved data.
    EXPECT_EQ(manager.saveData(), good);
}

TEST_F(Layout, leavesOutControlsOfUnknownClasses)
{
    Concert concert;
    const auto keyboard = concert.addKeyboard();
    concert.addKeyboard({0, 50, 60, 20});
    auto archive = readPropertyList(concert.manager.saveData()).toMap();
    auto objects = archive["$objects"].toList();
    // A class entry in the form of a keyed archive, with the name and the chain of superclasses.
    // It is appended because objects of one class share one entry: renaming the existing one would
    // change both keyboards.
    QVariantMap unknown {{"$classname", "WsPFuture"}, {"$classes", QStringList {"WsPFuture", "NSObject"}}};
    objects.append(unknown);
    // Objects refer to each other by their index in the table, and the entry just appended has the
    // last one.
    const auto unknownClass = QVariant::fromValue(ArchiveUid {quint32(objects.size() - 1)});
    for (auto& object : objects) {
        auto fields = object.toMap();
        // Changes the first control found and stops, so one of the two keyboards remains readable.
        if (fields.contains("pluginModel")) {
            fields["$class"] = unknownClass;
            object = fields;
            break;
        }
    }
    archive["$objects"] = objects;
    // Must exist before the load, which is when the name of the unknown class is logged.
    LogCapture log;
    ASSERT_TRUE(concert.manager.loadData(writePropertyList(archive, PropertyListFormat::Binary)));
    EXPECT_EQ(concert.manager.standardWorkspace()->viewObjects().size(), 1);
    EXPECT_NE(log.take().find("WsPFuture"), std::string::npos);
}

TEST_F(Layout, controlsThatTradePlacesKeepTheirMappings)
{
    Concert concert;
    const auto left = concert.addKeyboard({0, 10, 40, 10});
    const auto right = concert.addKeyboard({50, 10, 40, 10});
    const auto a = left->identity(), b = right->identity();
    // The two mappings differ in the controller number, so it can be told which one ended up under
    // which identity.
    const auto mapping = [](int number) {
        return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController(Port::all(), 0, number, WsController::Absolute, 0, 7));
    };
    const auto first = mapping(1), second = mapping(2);
    concert.manager.parameterMappingMap()->addObjectForKey(first, a);
    concert.manager.parameterMappingMap()->addObjectForKey(second, b);
    concert.assign(*left, lower, 1);

    // Both renames have to happen in one step. Done one after the other, a to b and then b to a,
    // the two controls would end up with the same identity.
    concert.manager.transformIdentitiesWithDictionary({{a, b}, {b, a}});
    EXPECT_EQ(left->identity(), b);
    EXPECT_EQ(right->identity(), a);
    const auto map = concert.manager.parameterMappingMap();
    // The mapping stored under a now stands under b, the new identity of the left keyboard, and
    // stands there alone. The port assignment has moved along in the same way.
    EXPECT_EQ(map->objectsForKey(b), QVariantList {variantOf(first)});
    EXPECT_EQ(map->objectsForKey(a), QVariantList {variantOf(second)});
    EXPECT_EQ(left->controller()->midiPort(), lower);
    EXPECT_EQ(right->controller()->midiPort(), Port::all());
    EXPECT_EQ(left->indexNumber(), 0);
}

TEST_F(Layout, keyboardsAreNamedAndChangedWithUndo)
{
    Concert concert;
    const auto keyboard = concert.addKeyboard();
    concert.assign(*keyboard, upper, -1);
    EXPECT_EQ(keyboard->name(), "");
    // At x = 60 a width of 86 would reach to 146. The keyboard is pushed back to 20, where its
    // right edge lies at 106, instead of being made narrower.
    keyboard->setUnitRect({60, 1, 86, 20});
    EXPECT_EQ(keyboard->renderLocation(), QPointF(20, 1)) << "it would leave the stage";
    // A width of 0.5 comes out as 1, while the position and the height are taken as given.
    keyboard->setUnitRect({10, 2, 0.5, 20});
    EXPECT_EQ(keyboard->unitRect(), QRectF(10, 2, 1, 20));

    // Lets the event loop run, which separates the changes above from the undo step that follows.
    QCoreApplication::processEvents();
    keyboard->setStartKey(48);
    // Two changes in a row form one step: a single undo leads from 60 past 48 back to 36.
    keyboard->setStartKey(60);
    EXPECT_EQ(concert.undo.undoActionName(), "Set Start Key");
    concert.undo.undo();
    EXPECT_EQ(keyboard->startKey(), 36);
    concert.undo.redo();
    EXPECT_EQ(keyboard->startKey(), 60);
}
