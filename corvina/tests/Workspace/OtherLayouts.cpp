// Layouts of older forms, damaged ones, and those that replace another.

#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Standard/Layout/ControlPairing.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "corvina/tests/Workspace/RecordingControl.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// The fixture is itself a concert with a layout: manager, document and stage() without a prefix
// belong to it. Tests that need a second layout make a local ConcertWithLayout and carry archives
// between the two with saveData() and loadData().
class OtherLayouts : public WithTwoPorts, protected ConcertWithLayout {
protected:
    // The number becomes the controller number, so a test can tell by controllerID() which mapping
    // it has found again after loading.
    static std::shared_ptr<WsMapping> newMapping(int number)
    {
        return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController(Port::all(), 0, number, WsController::Absolute, 0, 7));
    }
    // Only x varies. The place is archived as a text such as "{10, 40}", which lets a test move
    // one lamp by replacing that text, as long as no two lamps share an x.
    std::shared_ptr<WsPActivityPlugin> addLamp(double x) { return addControl<WsPActivityPlugin>({x, 40, 8, 8}); }
};

// The same archive with each text or class name that is a key replaced.
QByteArray withTextsReplaced(const QByteArray& data, const QMap<QString, QString>& texts)
{
    // A keyed archive holds its objects in one flat list and refers to them by index. Entries are
    // therefore replaced where they stand and none is added or removed, or the references would
    // lead to other objects.
    auto archive = readPropertyList(data).toMap();
    auto objects = archive["$objects"].toList();
    for (auto& object : objects) {
        auto fields = object.toMap();
        // For a name that is not a key, value() returns an empty text and the class entry stays as
        // it was. A replaced one names just itself and NSObject as its classes. Plain texts are
        // compared as a whole, so "{10, 40}" does not touch "{110, 40}".
        if (const auto name = texts.value(fields["$classname"].toString()); !name.isEmpty())
            object = QVariantMap {{"$classname", name}, {"$classes", QStringList {name, "NSObject"}}};
        else if (object.typeId() == QMetaType::QString)
            object = texts.value(object.toString(), object.toString());
    }
    // toList() gave a copy, so the changed list has to be put back before the archive is written.
    archive["$objects"] = objects;
    return writePropertyList(archive, PropertyListFormat::Binary);
}

}  // namespace

// The old form is put together by hand from the parts of a present layout and then read into a
// fresh concert, which has to show the same lamp with its colour and its mapping.
TEST_F(OtherLayouts, theOldestFormIsRead)
{
    const auto lamp = addLamp(10);
    // The colour is set while the layout's node is selected, and further down it is read in the
    // same way: select the node, reload the attributes, then ask the lamp.
    select(document.layoutProxyNode());
    lamp->reloadAttributeDictionary();
    lamp->setObjectColor(Qt::red);
    manager.parameterMappingMap()->addObjectForKey(newMapping(1), lamp->identity());
    // One archive lies within another: the inner one has the layout's parts and its version, and
    // the outer one has it as bytes under "liveModePlacement". Only the inner version varies
    // between calls, so a different result can come from nothing else.
    const auto oldForm = [&](int version) {
        KeyedArchiver inner;
        inner.encodeIntForKey(version, "HardwareVersion");
        inner.encodeObjectForKey(manager.hardwareSetup(), "HardwareSetup");
        inner.encodeObjectForKey(manager.parameterMappingMap(), "parameterMappingMap");
        inner.encodeObjectForKey(QSizeF(1280, 1024), "TargetScreenSize");
        inner.encodeFloatForKey(12, "BuildingBlockSize");
        inner.encodeObjectForKey(
            QVariant::fromValue(manager.proxyEngineNode()->uiPluginDataDictionary()), "PluginStateData");
        inner.encodeObjectForKey(manager.standardWorkspace(), "OnScreenObjects");
        KeyedArchiver outer;
        outer.encodeIntForKey(1, "VersionLayout");
        // The names are replaced in the finished inner bytes, before these go into the outer
        // archive. There they are just a block of data, which withTextsReplaced would not look
        // into.
        outer.encodeObjectForKey(withTextsReplaced(inner.finishEncoding(),
                                     {{"WsStandardWorkspace", "WsGLPlacement"}, {"WsPActivityModel", "WsPluginModel"},
                                         {"WsTranslatingMIDIParameterMapping", "WsDirectMIDIParameterMapping"}}),
            "liveModePlacement");
        return outer.finishEncoding();
    };

    ConcertWithLayout opened;
    QString error;
    EXPECT_FALSE(opened.manager.loadData(oldForm(3), &error)) << "that version has no such mappings";
    // The same manager has just refused version 3, so this also shows that a refused layout does
    // not keep the next one from being read.
    ASSERT_TRUE(opened.manager.loadData(oldForm(2), &error)) << qPrintable(error);
    EXPECT_EQ(opened.manager.viewState()->viewSize(), QSizeF(1280, 1024));
    EXPECT_EQ(opened.manager.viewState()->buildingBlockSize(), 12);
    opened.select(opened.document.layoutProxyNode());
    // The archive calls the lamp's model WsPluginModel, yet an activity control has to come out of
    // it. The cast gives null for any other kind.
    const auto read = std::dynamic_pointer_cast<WsPActivityPlugin>(opened.stage().pluginForIdentity(lamp->identity()));
    ASSERT_TRUE(read);
    read->reloadAttributeDictionary();
    EXPECT_EQ(read->objectColor(), QColor(Qt::red));
    EXPECT_EQ(opened.manager.effectiveParameterMappingsForPluginIdentity(read->identity()).size(), 1);
}

// 2100 by 1312.5 is 8:5 and is scaled by 0.8 to 1680 by 1050. 1680 by 1260 is 4:3 and has to stay
// as it is, though the setting asks for conversion. With the factor 0.8 the keyboard's right edge
// goes from 106 to 84.8 and its shelf from row 20 to row 16.
TEST_F(OtherLayouts, onlyThoseOfTheStandardProportionsAreConverted)
{
    const auto identity = addKeyboard()->identity();
    UserSettings::standard().setValue(true, "attemptConversionToStandardResolution");
    for (const auto& [size, factor] : {std::pair(QSizeF(2100, 1312.5), 0.8), std::pair(QSizeF(1680, 1260), 1.0)}) {
        // Only the view size differs between the two rounds. The keyboard is the same, so whatever
        // is scaled in the opened concert was scaled while loading.
        manager.viewState()->setViewSize(size);
        ConcertWithLayout opened;
        ASSERT_TRUE(opened.manager.loadData(manager.saveData()));
        EXPECT_EQ(opened.manager.viewState()->viewSize(), size * factor);
        // The factor is kept in the view state too, so that texts can follow the controls. Where
        // nothing is converted it has to be 1.
        EXPECT_NEAR(opened.manager.viewState()->rescaleTextFactor(), factor, 1e-6);
        EXPECT_NEAR(opened.keyboard(identity)->unitRect().right(), 106 * factor, 1e-4);
        EXPECT_NEAR(opened.keyboard(identity)->shelf()->row(), 20 * factor, 1e-4);
    }
    UserSettings::standard().remove("attemptConversionToStandardResolution");
}

// One control in a bad place must not cost the user the whole layout: loading succeeds, the other
// lamp stays, and the log tells what was dropped.
TEST_F(OtherLayouts, aControlWithoutAPlaceOnTheStageIsLeftOut)
{
    addLamp(10);
    const auto kept = addLamp(30)->identity();
    // A lamp is 8 wide, so at x = -9 it ends at -1, just outside the left edge. The last place is
    // a finite number, which a test for infinity alone would let through.
    for (const char* place : {"{500, 40}", "{-9, 40}", "{10, 1e30}"}) {
        ConcertWithLayout opened;
        LogCapture log;
        // Only the first lamp is moved, since the second one is archived as "{30, 40}".
        ASSERT_TRUE(opened.manager.loadData(withTextsReplaced(manager.saveData(), {{"{10, 40}", place}})));
        ASSERT_EQ(opened.stage().viewObjects().size(), 1) << place;
        EXPECT_EQ(opened.stage().viewObjects()[0]->identity(), kept);
        EXPECT_NE(log.take().find("left out"), std::string::npos);
    }
}

TEST_F(OtherLayouts, aControlThatWasThereBeforeStaysTheSame)
{
    // In the other layout the only lamp has got a neighbour on its left, which comes first.
    const auto right = addLamp(30);
    const auto identity = right->identity();
    // Saved with the right lamp alone. The second archive, taken below, has both lamps and a
    // mapping for each.
    const auto before = manager.saveData();
    const auto left = addLamp(10);
    manager.parameterMappingMap()->addObjectForKey(newMapping(1), left->identity());
    manager.parameterMappingMap()->addObjectForKey(newMapping(2), identity);
    const auto other = manager.saveData();

    ConcertWithLayout opened;
    ASSERT_TRUE(opened.manager.loadData(before));
    // The second load replaces the first in the same concert. Pairing by order alone would give
    // the identity of the only lamp to the left one, as that is now the first.
    ASSERT_TRUE(opened.manager.loadData(other));
    const auto controls = opened.manager.objectsTypesAndPositions();
    ASSERT_EQ(controls.size(), 2);
    for (const int index : {0, 1}) {
        const auto now = Key::fromVariant(controls[index].type[WsPluginObjectIdentityKey]);
        // Index 1 is the right lamp, which must keep its identity. The left one must not have it.
        EXPECT_EQ(now == identity, index == 1);
        const auto mappings = objectsIn<WsParameterMapping>(opened.manager.parameterMappingMap()->objectsForKey(now));
        ASSERT_EQ(mappings.size(), 1);
        // The left lamp was given controller 1 and the right one controller 2, so each mapping has
        // to be found under the identity that its own control has after loading.
        EXPECT_EQ(mappings[0]->controller()->controllerID(), index + 1);
        EXPECT_TRUE(opened.manager.hardwareSetup()->pluginIdentityExists(now));
    }
    EXPECT_TRUE(opened.document.isDirty());
}

// The function returns, for the identities in the new layout, those they are to be replaced with.
// Identities found in both stay with their controls, and what remains is paired in order within a
// kind.
TEST_F(OtherLayouts, newControlsTakeOverTheIdentitiesOfThoseBefore)
{
    // "knob a": its kind and its identity, in reading order.
    const auto controls = [](const QStringList& names) {
        // The list's size before each append gives the place, so the names stand at x = 0, 10, 20
        // in one row and their order is the reading order.
        QList<WsTypeAndPosition> list;
        for (const auto& name : names)
            list.append({{10.0 * double(list.size()), 40},
                {{WsPluginObjectNameKey, name.section(' ', 0, 0)}, {WsPluginObjectIdentityKey, name.section(' ', 1)}}});
        return list;
    };
    // In the first case c is left over and does not appear. In the second, b has no partner and so
    // no entry. In the third, b stays itself although it moved from first to second, and x gets a,
    // the one still to be had.
    const struct {
        QStringList before;
        QStringList after;
        QHash<Key, Key> identities;
    } cases[] = {
        {{"knob a", "knob b", "knob c"}, {"knob x", "knob y"}, {{"x", "a"}, {"y", "b"}}},
        {{"knob a", "knob c"}, {"knob a", "knob b", "knob c"}, {{"a", "a"}, {"c", "c"}}},
        {{"knob b", "knob a"}, {"knob x", "knob b"}, {{"x", "a"}, {"b", "b"}}},
    };
    for (const auto& [before, after, identities] : cases)
        EXPECT_EQ(transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(controls(before), controls(after)),
            identities)
            << after.join(", ").toStdString();
    // Here the new knob has the identity that the fader had before. The new fader is of the same
    // kind as the old one and takes over a, so the knob must get something else, or two controls
    // would share one identity.
    const auto taken = transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(
        controls({"fader a"}), controls({"fader x", "knob a"}));
    EXPECT_EQ(taken["x"], Key("a"));
    EXPECT_NE(taken["a"], Key("a")) << "another has that now";
}

TEST_F(OtherLayouts, controlsALittleOutOfLineArePairedAsOneRow)
{
    const auto left = addLamp(10)->identity();
    const auto right = addLamp(30)->identity();
    ConcertWithLayout other;
    other.addControl<WsPActivityPlugin>({10, 40, 8, 8});
    other.addControl<WsPActivityPlugin>({30, 42, 8, 8});
    // This lamp is further left and 4 higher. Going by reading order alone, it would be the first
    // and get the identity of the left lamp. Instead the two lamps at heights 40 and 42 have to be
    // matched with the former row of two.
    other.addControl<WsPActivityPlugin>({0, 36, 8, 8});
    ASSERT_TRUE(manager.loadData(other.manager.saveData()));
    EXPECT_EQ(stage().pluginForIdentity(left)->renderLocation(), QPointF(10, 40));
    EXPECT_EQ(stage().pluginForIdentity(right)->renderLocation(), QPointF(30, 42));
}

// The test follows the identities, under which the mapping map keeps its entries. An identity
// without a place has to be remembered over several loads, even over a layout with no lamps at
// all, and be handed out again once there are enough controls.
TEST_F(OtherLayouts, mappingsComeBackWithTheNextLayoutThatHasAPlaceForTheirControls)
{
    const std::array identities {addLamp(10)->identity(), addLamp(30)->identity(), addLamp(50)->identity()};
    const auto own = manager.saveData();
    const auto withLamps = [](int count) {
        ConcertWithLayout other;
        for (int i = 0; i < count; ++i)
            other.addControl<WsPActivityPlugin>({60.0 + 10 * i, 20, 8, 8});
        return other.manager.saveData();
    };
    // The order matters, as each layout is loaded over the one before. After one lamp and then
    // none, two lamps must bring back the first two identities, and four bring back all three.
    for (const auto& layout : {withLamps(1), withLamps(0), withLamps(2), withLamps(4), own}) {
        ASSERT_TRUE(manager.loadData(layout));
        const auto controls = stage().viewObjects();
        for (size_t i = 0; i < identities.size(); ++i) {
            const auto control = stage().pluginForIdentity(identities[i]);
            ASSERT_EQ(control != nullptr, i < controls.size());
            // Lamps of the foreign layouts stand at 60, 70, 80 and the manager's own at 10, 30,
            // 50. The place tells that the control is from the layout just loaded, while the
            // identity is the old one.
            if (control)
                EXPECT_EQ(control->renderLocation().x(), layout == own ? 10.0 + 20 * double(i) : 60.0 + 10 * double(i));
        }
    }
}

// So patches from the concert of this layout find their controls.
TEST_F(OtherLayouts, keepTheirIdentitiesOnAnEmptiedStage)
{
    addLamp(10);
    addLamp(30);
    ConcertWithLayout other;
    const auto identity = other.addControl<WsPActivityPlugin>({60, 20, 8, 8})->identity();
    const auto layout = other.manager.saveData();
    ASSERT_TRUE(manager.loadData(layout));
    EXPECT_FALSE(stage().pluginForIdentity(identity)) << "it takes over the first one of the former lamps";
    // The controls are taken off the stage itself here. That differs from loading a layout without
    // any, after which the former identities still wait for new controls: now nothing is handed
    // on, and the lamp comes with its own.
    stage().removeViewItems(stage().viewObjects());
    ASSERT_TRUE(manager.loadData(layout));
    EXPECT_TRUE(stage().pluginForIdentity(identity));
}

// Layers of all patches refer to keyboards by number.
TEST_F(OtherLayouts, asManyKeyboardsAsBeforeKeepTheirNumbers)
{
    using Places = std::vector<int>;  // from the left, by number
    // In the second case number 0 was the rightmost keyboard, 1 the leftmost and 2 the middle one.
    // Among 5, 35 and 65 these are 65, 5 and 35. In the third case the counts differ, and the
    // single keyboard simply gets number 0.
    const struct {
        Places before;
        Places after;
        Places numbered;
    } cases[] = {
        {{0, 60}, {60, 0}, {0, 60}},
        {{60, 0, 30}, {5, 35, 65}, {65, 5, 35}},
        {{60, 0}, {30}, {30}},
    };
    for (const auto& [before, after, numbered] : cases) {
        ConcertWithLayout concert;
        ConcertWithLayout other;
        for (const int place : before)
            concert.addKeyboard({double(place), 10, 25, 10});
        for (const int place : after) {
            const auto keyboard = other.addKeyboard({double(place), 10, 25, 10});
            // The controller number is the keyboard's place, which marks the mapping, and the
            // index is the keyboard's number in the layout it comes from. When loading changes
            // that number, the index has to change with it: in the first case the keyboard at 60
            // goes from 0 to 1.
            other.manager.parameterMappingMap()->addObjectForKey(
                WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(uint32_t(keyboard->indexNumber()),
                    WsController(Port::all(), 0, place, WsController::Absolute, 0, 7)),
                keyboard->identity());
        }
        ASSERT_TRUE(concert.manager.loadData(other.manager.saveData()));
        Places present;
        // The identities come in the order of the keyboards' numbers. So the size of present is
        // the number of the keyboard at hand, until its place is appended at the end of the round.
        for (const auto& identity : concert.manager.hardwareSetup()->keyboardIdentities()) {
            const int place = int(concert.keyboard(identity)->unitRect().x());
            const auto mappings =
                objectsIn<WsParameterMapping>(concert.manager.parameterMappingMap()->objectsForKey(identity));
            ASSERT_EQ(mappings.size(), 1);
            EXPECT_EQ(mappings[0]->controller()->controllerID(), place);
            EXPECT_EQ(mappings[0]->index(), int(present.size())) << "it sends to another keyboard";
            present.push_back(place);
        }
        EXPECT_EQ(present, numbered);
    }

    // Back from a layout with a single keyboard, which has taken over the identity of the second.
    addKeyboard({60, 10, 25, 10});
    addKeyboard({0, 10, 25, 10});
    // Number 0 is on the right and number 1 on the left, so numbering anew from the left would
    // give another order and be noticed.
    const auto numbers = manager.hardwareSetup()->keyboardIdentities();
    const auto own = manager.saveData();
    ConcertWithLayout single;
    single.addKeyboard();
    ASSERT_TRUE(manager.loadData(single.manager.saveData()));
    ASSERT_TRUE(manager.loadData(own));
    EXPECT_EQ(manager.hardwareSetup()->keyboardIdentities(), numbers);
}

TEST_F(OtherLayouts, aSelectorWithoutAMappingListsThePatches)
{
    struct Selector : RecordingControl {
        QVariantMap objectType() const override { return {{WsPluginObjectNameKey, "Selector"}}; }
    };
    // Making one instance gets the base class registered, which has to come before a class derived
    // from it is registered below.
    const RecordingControl itsBaseIsRegistered;
    registerClass<Selector, RecordingControl>("SelectorOfTests");
    const auto lamp = addLamp(10)->identity();
    const auto bare = addControl<Selector>({30, 40, 8, 8})->identity();
    const auto mapped = addControl<Selector>({50, 40, 8, 8})->identity();
    manager.parameterMappingMap()->addObjectForKey(newMapping(1), mapped);

    ConcertWithLayout opened;
    ASSERT_TRUE(opened.manager.loadData(manager.saveData()));
    const auto& mappings = *opened.manager.parameterMappingMap();
    // Nobody gave this selector a mapping, so the list mapping was made while loading. It has to
    // work on the engine of the opened concert.
    const auto lists = objectsIn<WsConcertListMapping>(mappings.objectsForKey(bare));
    ASSERT_EQ(lists.size(), 1);
    EXPECT_EQ(lists[0]->corvinaEngine(), opened.document.corvinaEngine());
    // The selector that has a mapping gets no second one, and the lamp, which is no selector, gets
    // none.
    EXPECT_EQ(mappings.objectsForKey(mapped).size(), 1);
    EXPECT_TRUE(mappings.objectsForKey(lamp).isEmpty());
}

// Data that can't be read is kept: as long as the stage is untouched, saving returns the same
// bytes, so opening and saving a concert does not destroy them. Once a control has been added,
// saveData() gives a real archive, which another concert can load.
TEST_F(OtherLayouts, anUnreadOneGivesWayToTheFirstPlate)
{
    OpenConcert opening;
    auto& unread = *opening.document.workspaceManager();
    EXPECT_FALSE(unread.loadData("damaged"));
    ASSERT_TRUE(unread.loadData());
    EXPECT_EQ(unread.saveData(), "damaged");
    auto& empty = *unread.standardWorkspace();
    empty.addViewItems({WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPBackgroundPlugin>(
        {10, 10, 20, 20}, empty.shelfManager()->backingShelf(), empty)});
    ASSERT_TRUE(manager.loadData(unread.saveData()));
    EXPECT_EQ(stage().backgroundObjects().size(), 1);
}

TEST_F(OtherLayouts, thoseOfTemplatesHaveTheSameIdentitiesInEachBuild)
{
    // The third group of this text begins with 5, the version of a UUID that is made from a name
    // with SHA-1. Random ones have version 4, which is how the loop below tells them apart.
    const Key firstKnob = std::make_shared<WsPluginIdentity>("51E68093-5A3B-5C70-A65B-54248DC98A48");
    KeySet identities;
    for (const auto* name : {"Keyboards/Stage Keys", "Playing Along/Backing", "Starting Points/Keyboard"}) {
        SCOPED_TRACE(name);
        const auto layout =
            resourceFolder() / "Corvina Concerts" / (name + std::string(".concert/workspace.layout/setup.layout"));
        ASSERT_TRUE(manager.loadData(writePropertyList(readPropertyListFile(layout), PropertyListFormat::Binary)));
        auto controls = stage().viewObjects();
        std::ranges::copy(stage().backgroundObjects(), std::back_inserter(controls));
        for (const auto& control : controls) {
            identities.insert(control->identity());
            const QUuid uuid(control->identity().identity<WsPluginIdentity>()->uuidString());
            EXPECT_EQ(uuid.version(), QUuid::Sha1) << "made from its place, not at random";
        }
    }
    EXPECT_TRUE(identities.contains(firstKnob)) << "patches of older concerts look for it";
}

// The others may have been read by then, and outlive the stage that they came to.
TEST_F(OtherLayouts, oneWithADamagedControlIsRefused)
{
    const auto layout =
        resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert/workspace.layout/setup.layout";
    auto archive = readPropertyListFile(layout).toMap();
    auto objects = archive["$objects"].toList();
    // In a keyed archive the entry 0 stands for null, so this is a control whose identity reads as
    // nothing.
    const auto none = QVariant::fromValue(ArchiveUid {0});
    for (const auto& [key, value] : {std::pair("mixerItem", QVariant(0)), std::pair("pluginIdentity", none)}) {
        int numRefused = 0;
        // One object is damaged at a time and put back afterwards, so each refusal is due to a
        // single bad value among good ones.
        for (auto& object : objects) {
            const auto whole = object.toMap();
            if (!whole.contains(key))
                continue;
            auto damaged = whole;
            damaged[key] = value;
            object = damaged;
            archive["$objects"] = objects;
            numRefused += !manager.loadData(writePropertyList(archive, PropertyListFormat::Binary));
            object = whole;
        }
        // Not every object with such a key has to make loading fail, so at least one refusal is
        // asked for.
        EXPECT_GT(numRefused, 0) << key;
    }
}

// So may shelves. And a stage may stand where none can be.
TEST_F(OtherLayouts, oneWithADamagedBackgroundIsRefused)
{
    // Makes sure that the archive has a shelf with a row to be damaged.
    const auto shelf = stage().shelfManager()->createShelfAtRow(20);
    auto archive = readPropertyList(manager.saveData()).toMap();
    const auto whole = archive["$objects"].toList();
    // Takes a value that is valid elsewhere in the same archive. The result of the search is used
    // at once, so some object must have the neighbouring key.
    const auto valueWith = [&](const char* neighbour, const char* key) {
        const auto hasIt = [&](const QVariant& object) { return object.toMap().contains(neighbour); };
        return std::ranges::find_if(whole, hasIt)->toMap()[key];
    };
    const auto shelves = valueWith("shelfSet", "shelfSet");
    const auto stageClass = valueWith("ShelfManager", "$class");
    // Both references lead to existing objects of the wrong type: first the backing shelf is the
    // set of shelves, then each object with a row claims to be of the stage's class. Checking just
    // that something was read would not notice either.
    for (const auto& [owner, key, value] :
        {std::tuple("backingShelf", "backingShelf", shelves), std::tuple("rowFloat", "$class", stageClass)}) {
        auto objects = whole;
        for (auto& object : objects) {
            if (auto fields = object.toMap(); fields.contains(owner)) {
                fields[key] = value;
                object = fields;
            }
        }
        archive["$objects"] = objects;
        EXPECT_FALSE(manager.loadData(writePropertyList(archive, PropertyListFormat::Binary))) << owner;
    }
}

TEST_F(OtherLayouts, aConcertReopensWithPlacesAssignmentsMappingsAndTheSettingsOfItsPatches)
{
    const auto lamp = addLamp(10);
    const auto keyboard = addKeyboard();
    assign(*lamp, lower, 5);
    lamp->setName("Pads");
    const auto organ = addPatch("Organ");
    organ->setMappingAtIndexForPluginIdentity(newMapping(11), 0, keyboard->identity());
    // Each patch gets its own colour for the same lamp. The override has to be on, and the
    // attributes reloaded after selecting, so that the colour goes to the patch at hand.
    for (const auto& [node, color] : {std::pair(patch, Qt::red), std::pair(organ, Qt::green)}) {
        select(node);
        lamp->reloadAttributeDictionary();
        lamp->setOverrideObjectColor(true);
        lamp->setObjectColor(color);
    }
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Live.concert");
    ASSERT_TRUE(document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo));

    WsDocument opened;
    const AlertAnswer missing("OK");  // the assigned controllers are not connected
    ASSERT_TRUE(opened.readFromURL(path));
    auto& readStage = *opened.workspaceManager()->standardWorkspace();
    const auto read = std::dynamic_pointer_cast<WsPActivityPlugin>(readStage.pluginForIdentity(lamp->identity()));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->unitRect(), lamp->unitRect());
    EXPECT_TRUE(read->shelf()->isBackgroundShelf());
    EXPECT_EQ(read->name(), "Pads");
    EXPECT_EQ(read->controller()->controller(), lamp->controller()->controller());
    EXPECT_EQ(readStage.pluginForIdentity(keyboard->identity())->shelf()->row(), 20);
    const auto patches = opened.concert()->patches();
    for (const int index : {0, 1}) {
        // The colour is waited for, as it need not have changed by the time setCurrentNode()
        // returns.
        opened.setCurrentNode(patches[index]);
        EXPECT_TRUE(eventually([&] { return read->objectColor() == QColor(index == 0 ? Qt::red : Qt::green); }))
            << index;
        // The first patch has no mapping for the keyboard and Organ has one, so the count equals
        // the index.
        EXPECT_EQ(patches[index]->parameterMappingsForPluginIdentity(keyboard->identity()).size(), index);
    }
}

TEST_F(OtherLayouts, aLargeOneIsReadQuickly)
{
    // Twenty columns and ten rows at a distance of 6, with controls of 5, so none overlap. The row
    // is a whole-number division: index 39 gives column 19 and row 1, that is x = 114 and y = 6.
    for (int index = 0; index < 200; ++index)
        addControl<WsPActivityPlugin>({index % 20 * 6.0, index / 20 * 6.0, 5, 5});
    const auto data = manager.saveData();
    ConcertWithLayout opened;
    reportTime("Reading 200 controls", timeOf([&] { EXPECT_TRUE(opened.manager.loadData(data)); }), Milliseconds(300));
    EXPECT_EQ(opened.stage().viewObjects().size(), 200);
}
