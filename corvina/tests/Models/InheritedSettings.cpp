/*
 * Checks how a patch gets the mappings and settings of a screen control from its set, its concert
 * and finally the layout, and how these are archived. Each node keeps a map from controls to lists
 * of mappings, with an override flag for each control, and a dictionary of settings for each
 * control. Which settings are in force depends on which node supplies the mappings, so many tests
 * change the mappings and then look at a label. The layout is no ancestor but the engine's
 * defaults node, asked last and left out by some queries. Further tests cover the reverse lookup
 * from a mapping to its controls, and reading during edits.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Like a parameter mapping: equal by its target, which can change while it stands in a list.
class Mapping : public Object {
public:
    Mapping() = default;
    explicit Mapping(const QString& target) : target(target) {}
    QString target;

    // Equality by target makes two separately created mappings interchangeable in lookups, which
    // the tests use to search with a fresh object.
    bool isEqual(const Object& other) const override
    {
        const auto* mapping = dynamic_cast<const Mapping*>(&other);
        return mapping && mapping->target == target;
    }
    // The same for all, so that it stays right when a target changes while the mapping is in a
    // hash table. A hash of the target would leave the object in the wrong bucket; this way
    // isEqual alone tells mappings apart.
    size_t hash() const override { return 0; }
    QString description() const override { return target; }
    void encodeWithCoder(Coder& coder) const override { coder.encodeObjectForKey(target, "target"); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        target = coder.decodeObjectForKey("target").toString();
        return self(this);
    }
};

// Reduces a list to names, in order, so that a failed comparison can be read.
QStringList targets(const QVariantList& mappings)
{
    QStringList all;
    for (const auto& mapping : objectsIn<Mapping>(mappings))
        all.append(mapping->target);
    return all;
}

// A patch in a set in a concert, a layout, and a screen control, a fader.
class InheritedSettings : public testing::Test {
protected:
    InheritedSettings()
    {
        registerClasses();
        registerClass<Mapping>("Mapping");
        // The layout is connected only through the engine. It is never inserted as a parent, so
        // queries can tell defaults from what the concert contains.
        engine->setDefaultsNode(layout);
        for (const auto& node : std::initializer_list<std::shared_ptr<WsNodeEngine>> {layout, concert, set, patch})
            node->setCorvinaEngine(engine);
        concert->insertChildrenAtIndex({set}, 0);
        set->insertChildrenAtIndex({patch}, 0);
    }

    // Gives a null pointer if the node keeps another kind of dictionary for the control.
    static std::shared_ptr<WsPluginHierarchicalDictionary> settingsOf(
        const std::shared_ptr<WsNodeEngine>& node, const Key& identity)
    {
        return std::dynamic_pointer_cast<WsPluginHierarchicalDictionary>(node->dictForIdentity(identity));
    }
    auto settingsOf(const std::shared_ptr<WsNodeEngine>& node) { return settingsOf(node, fader); }
    // Creates a new object each time, so equal targets on two nodes are equal but not the same
    // mapping.
    static void add(const std::shared_ptr<WsNodeEngine>& node, const Key& identity, const QString& target)
    {
        node->parameterMappingMap()->addObjectForKey(std::make_shared<Mapping>(target), identity);
    }

    // Declared before the nodes and therefore destroyed after them.
    const std::shared_ptr<WsCorvinaEngine> engine = make<WsCorvinaEngine>();
    const std::shared_ptr<WsLayoutProxyEngine> layout = make<WsLayoutProxyEngine>();
    const std::shared_ptr<WsFolderEngine> concert = make<WsFolderEngine>();
    const std::shared_ptr<WsFolderEngine> set = make<WsFolderEngine>();
    const std::shared_ptr<WsNodeEngine> patch = make<WsNodeEngine>();
    const Key fader = std::make_shared<WsPluginIdentity>("fader");
    const Key knob = std::make_shared<WsPluginIdentity>("knob");
};

}  // namespace

// A node that overrides and has mappings of its own uses them. Otherwise it takes what its parent
// has in force, then its own, and the layout's last. With mappings on concert, set and patch and
// an override on the set, the patch asks the set, which answers with its own; without that
// override the question goes on up to the concert.
TEST_F(InheritedSettings, theOverrideFlagDecidesBetweenOwnAndInheritedMappings)
{
    struct Case {
        const char* name;
        QStringList nodes;  // that have mappings of the fader, each called after itself; "+" also overrides
        const char* expected;
        std::shared_ptr<WsNodeEngine> owner;
    };
    const Case cases[] = {
        {"nothing anywhere", {}, "", nullptr},
        {"the layout ends the search", {"layout"}, "layout", layout},
        {"an ancestor beats the own value", {"concert", "set", "patch"}, "concert", concert},
        {"an own value without ancestors'", {"layout", "patch"}, "patch", patch},
        {"an own value that overrides", {"layout", "concert", "patch+"}, "patch", patch},
        {"a set that overrides", {"concert", "set+", "patch"}, "set", set},
    };
    const std::pair<QString, std::shared_ptr<WsNodeEngine>> nodes[] = {
        {"layout", layout}, {"concert", concert}, {"set", set}, {"patch", patch}};
    for (const auto& [name, filled, expected, owner] : cases) {
        SCOPED_TRACE(name);
        // All nodes are cleared and filled anew, since they are shared by the cases and a flag
        // left over would change the next result.
        for (const auto& [node, twin] : nodes) {
            const auto map = twin->parameterMappingMap();
            map->removeObjectsForKey(fader);
            map->setOverrideForKey(filled.contains(node + "+"), fader);
            if (filled.contains(node) || filled.contains(node + "+"))
                add(twin, fader, node);
        }
        const auto map = patch->parameterMappingMap();
        EXPECT_EQ(targets(map->effectiveObjectsForKey(fader)).join(","), expected);
        EXPECT_EQ(map->ownerForEffectiveObjectForKey(fader), owner);
        // The following two queries look only at the tree, so a layout as owner counts as nothing
        // found.
        const bool isFromConcert = owner && owner != layout;
        EXPECT_EQ(map->effectiveObjectExistsForKey(fader), isFromConcert) << "the layout's defaults do not count here";
        // Filled by the call, with a null pointer if no node of the tree has mappings.
        std::shared_ptr<WsNodeEngine> chainOwner;
        EXPECT_EQ(map->effectiveObjectsForKeyReturnedOwner(fader, chainOwner).isEmpty(), !isFromConcert);
        EXPECT_EQ(chainOwner, isFromConcert ? owner : nullptr);
    }
}

TEST_F(InheritedSettings, anOverrideWithoutAnOwnValueInherits)
{
    const auto map = patch->parameterMappingMap();
    add(layout, fader, "layout");
    add(patch, fader, "patch");
    map->setOverrideForKey(true, fader);
    // Removes the last mapping but not the flag. The flag alone must not cut the node off, or the
    // control would be left without any mapping.
    map->removeObjectAtIndexForKey(0, fader);
    EXPECT_EQ(map->count(), 0);
    EXPECT_TRUE(map->overrideForKey(fader));
    EXPECT_EQ(targets(map->effectiveObjectsForKey(fader)), QStringList("layout"));
    // The set comes before the layout, so the patch follows it at once although its own flag is
    // still on.
    add(set, fader, "set");
    EXPECT_EQ(map->ownerForEffectiveObjectForKey(fader), set);
}

TEST_F(InheritedSettings, aPlainDictionaryAnswersWhatItContains)
{
    // Value, contains flag and override flag are stored separately. objectForKey returns the value
    // in any case, while the active and effective queries need the contains flag as well.
    WsMaskedDictionary settings;
    settings.setObjectForKey("red", "color");
    EXPECT_EQ(settings.objectForKey("color"), "red");
    EXPECT_FALSE(settings.activeObjectForKey("color").isValid());
    EXPECT_FALSE(settings.effectiveObjectExistsForKey("color"));
    settings.setContainsForKey(true, "color");
    EXPECT_EQ(settings.effectiveObjectForKey("color"), "red");
    // A plain dictionary belongs to no node and so has no owner to name.
    EXPECT_FALSE(settings.ownerForEffectiveObjectForKey("color"));

    settings.setOverrideForKey(true, "color");
    // The copy takes the value and the contains flag but not the override, and later changes to
    // the original do not reach it.
    const auto copy = settings.copy();
    EXPECT_EQ(copy->effectiveObjectForKey("color"), "red");
    EXPECT_FALSE(copy->overrideForKey("color"));
    // An invalid value removes the entry; both flags outlive it.
    settings.setObjectForKey({}, "color");
    EXPECT_EQ(settings.count(), 0);
    EXPECT_TRUE(settings.containsForKey("color") && settings.overrideForKey("color"));
    EXPECT_EQ(copy->count(), 1);
}

TEST_F(InheritedSettings, mappingsAreFoundFromBothSides)
{
    const auto map = patch->parameterMappingMap();
    const auto volume = std::make_shared<Mapping>("volume");
    const auto sameVolume = std::make_shared<Mapping>("volume");
    // An index past the end appends, so pan becomes the first entry of the empty list and volume
    // is then inserted before it.
    map->setObjectAtIndexForKey(std::make_shared<Mapping>("pan"), 7, fader);
    map->insertObjectAtIndexForKey(volume, 0, fader);
    // Ignored, because the list already holds an equal mapping. In the list of the other control
    // it is accepted.
    map->addObjectForKey(sameVolume, fader);
    map->addObjectForKey(sameVolume, knob);
    // A null mapping is not stored, which the count of two in objectEnumerator below confirms.
    map->addObjectForKey(std::shared_ptr<Mapping>(), knob);
    EXPECT_EQ(targets(map->objectsForKey(fader)), QStringList({"volume", "pan"})) << "no list holds equal mappings";
    // Two controls: the fader through volume and the knob through sameVolume, which are equal and
    // share one entry.
    EXPECT_EQ(map->reverseMapObjectForKey(sameVolume).size(), 2);

    // There is no index 5, so nothing happens; index 0 then removes volume.
    map->removeObjectAtIndexForKey(5, fader);
    map->removeObjectAtIndexForKey(0, fader);
    // The reverse lookup must not go on using the removed object for the shared entry. If it did,
    // this change would make the knob impossible to find.
    volume->target = "changed after it was removed";
    EXPECT_EQ(map->allReverseKeysForObject(sameVolume), KeySet({knob}));
    sameVolume->target = "mute";
    EXPECT_EQ(map->allReverseKeysForObject(sameVolume), KeySet({knob})) << "a mapping may change in its list";
    // Replacing has to take the old mapping out of the reverse lookup and put the new one in.
    map->setObjectAtIndexForKey(std::make_shared<Mapping>("solo"), 0, knob);
    EXPECT_TRUE(map->reverseMapObjectForKey(sameVolume).isEmpty());
    // Left are pan on the fader and solo on the knob.
    EXPECT_EQ(map->objectEnumerator().size(), 2);
    map->removeObjectForKey(knob);
    EXPECT_TRUE(map->allReverseKeysForObject(std::make_shared<Mapping>("solo")).isEmpty());
}

TEST_F(InheritedSettings, aMappingThatStandsTwiceInAListIsFoundUntilBothAreGone)
{
    const auto map = patch->parameterMappingMap();
    const auto mapping = std::make_shared<Mapping>("volume");
    map->addObjectForKey(mapping, fader);
    // In this mode a list accepts an equal mapping a second time.
    map->setOptimizingNode(true);
    map->addObjectForKey(mapping, fader);
    map->setOptimizingNode(false);
    // The reverse lookup counts how often the mapping stands in each list. If it only noted that
    // the mapping is there, the first removal would lose the control while one entry remains.
    EXPECT_EQ(map->reverseMapObjectForKey(mapping).value(fader), 2);
    map->removeObjectAtIndexForKey(0, fader);
    EXPECT_EQ(map->reverseMapObjectForKey(mapping).value(fader), 1);
    map->removeObjectAtIndexForKey(0, fader);
    EXPECT_TRUE(map->allReverseKeysForObject(mapping).isEmpty());
}

TEST_F(InheritedSettings, controlsOfAMappingFollowWhatIsInForce)
{
    const auto volume = std::make_shared<Mapping>("volume");
    const auto map = patch->parameterMappingMap();
    add(concert, fader, "volume");
    add(layout, knob, "volume");
    // This query and the one for nonDefaultEffectiveMappedKeys leave out the layout, so the knob
    // is missing from both.
    EXPECT_EQ(map->allReverseKeysForObject(volume), KeySet({fader}));
    EXPECT_EQ(map->effectiveReverseKeysForObject(volume), KeySet({fader, knob}));
    EXPECT_EQ(map->nonDefaultEffectiveMappedKeys(), KeySet({fader}));
    EXPECT_EQ(map->effectiveMappedKeys(), KeySet({fader, knob}));

    add(patch, fader, "pan");
    map->setOverrideForKey(true, fader);
    // The concert still has volume on the fader, which is enough for this query. The effective one
    // also asks whether that mapping is in force, and the patch has replaced it with pan.
    EXPECT_EQ(map->allReverseKeysForObject(volume), KeySet({fader}));
    EXPECT_EQ(map->effectiveReverseKeysForObject(volume), KeySet({knob}));
}

TEST_F(InheritedSettings, aMapRefusesSingleValues)
{
    LogCapture log;
    const auto map = patch->parameterMappingMap();
    // Each control has a list here, so the calls for single values inherited from the dictionary
    // store nothing, return an invalid value and log a line.
    map->setObjectForKey(1, fader);
    EXPECT_FALSE(map->objectForKey(fader).isValid());
    EXPECT_EQ(log.take(), "Not supported for this object type. (setObject:forKey:)\n"
                          "Not supported for this object type. (objectForKey:)\n");
}

TEST_F(InheritedSettings, settingsOfAControlFollowItsMappings)
{
    // Both calls are needed, as a value without its contains flag is not in force.
    const auto store = [](const auto& settings, const char* value) {
        settings->setObjectForKey(value, "label");
        settings->setContainsForKey(true, "label");
    };
    const auto label = [&](const auto& node) { return settingsOf(node)->effectiveObjectForKey("label").toString(); };
    const auto patchMap = patch->parameterMappingMap();

    store(layout->dictForIdentity(fader), "layout");
    EXPECT_EQ(label(patch), "layout");
    // Shown, but it comes from the layout, which does not count as existing.
    EXPECT_FALSE(settingsOf(patch)->effectiveObjectExistsForKey("label"));

    store(settingsOf(patch), "patch");
    // On unless changed: a setting made for a mapping counts only together with that mapping.
    EXPECT_TRUE(settingsOf(patch)->containsBasedOnMappingForKey("label"));
    EXPECT_EQ(label(patch), "layout") << "the patch does not supply the mappings";
    // Freed from the mappings, the patch's label now beats the layout's.
    settingsOf(patch)->setContainsBasedOnExistenceOfMappingForKey(false, "label");
    EXPECT_EQ(label(patch), "patch");

    add(set, fader, "volume");
    store(settingsOf(set), "set");
    // The set now supplies both mapping and label. Without an override the patch follows it, even
    // though its own label no longer depends on mappings.
    EXPECT_EQ(label(patch), "set") << "the patch does not override";
    EXPECT_EQ(settingsOf(patch)->ownerForEffectiveObjectForKey("label"), set);

    add(patch, fader, "pan");
    patchMap->setOverrideForKey(true, fader);
    // Settings have no override of their own here; the answer comes from the flag of the control
    // in the mapping map, whatever the key.
    EXPECT_TRUE(settingsOf(patch)->overrideForKey("any key"));
    EXPECT_EQ(label(patch), "patch");
    // The labels of set and concert go with mappings that the patch has replaced, so the search
    // goes straight to the layout.
    settingsOf(patch)->setContainsForKey(false, "label");
    EXPECT_EQ(label(patch), "layout") << "past set and concert";
    layout->dictForIdentity(fader)->setContainsForKey(false, "label");
    EXPECT_EQ(label(patch), "") << "even when the layout has none";
    EXPECT_EQ(settingsOf(patch)->ownerForEffectiveObjectForKey("label"), nullptr);
}

TEST_F(InheritedSettings, settingsOfAControlEndWhereItsMappingsAreReplaced)
{
    add(concert, fader, "master volume");
    const auto settings = settingsOf(concert);
    settings->setObjectForKey("Master", "label");
    settings->setContainsForKey(true, "label");
    const auto label = [&](const auto& node) { return settingsOf(node)->effectiveObjectForKey("label").toString(); };
    // The set has no mapping of its own yet, so the flag has no effect and the concert's label
    // still comes through.
    set->parameterMappingMap()->setOverrideForKey(true, fader);
    EXPECT_EQ(label(patch), "Master") << "the set overrides, but keeps the concert's mapping";

    // From here on the set's own mapping is in force, and the label Master would describe
    // something the control no longer does.
    add(set, fader, "drums");
    EXPECT_EQ(label(set), "");
    EXPECT_EQ(label(patch), "") << "a patch of the set shows what the set shows";
    EXPECT_FALSE(settingsOf(set)->effectiveObjectExistsForKey("label"));

    settingsOf(patch)->setObjectForKey("Patch", "label");
    settingsOf(patch)->setContainsForKey(true, "label");
    // Without this the label would count only with a mapping of the patch, which has none.
    settingsOf(patch)->setContainsBasedOnExistenceOfMappingForKey(false, "label");
    EXPECT_EQ(label(patch), "Patch") << "the patch's label does not depend on mappings";
}

TEST_F(InheritedSettings, settingsOfAControlThatDoesWhatTheLayoutSaysCountOnEachNode)
{
    const auto label = [&](const auto& node) { return settingsOf(node)->effectiveObjectForKey("label").toString(); };
    // No node of the tree has a mapping, so the control does the same on each of them and the
    // nearest label applies.
    add(layout, fader, "same as input");
    for (const auto& [node, text] :
        {std::pair<std::shared_ptr<WsNodeEngine>, const char*> {concert, "concert"}, {patch, "patch"}}) {
        settingsOf(node)->setObjectForKey(text, "label");
        settingsOf(node)->setContainsForKey(true, "label");
    }
    EXPECT_EQ(label(set), "concert");
    EXPECT_EQ(label(patch), "patch");
    // The search goes on past the set, which has no label, to the concert.
    settingsOf(patch)->setContainsForKey(false, "label");
    EXPECT_EQ(label(patch), "concert");

    settingsOf(patch)->setContainsForKey(true, "label");
    // Needs no override, since no ancestor has mappings that could come first.
    add(patch, fader, "volume");
    EXPECT_EQ(label(patch), "patch");
    // The patch now has a mapping of its own while the concert's label was made for the layout's.
    // The layout has no label either, so none is left.
    settingsOf(patch)->setContainsForKey(false, "label");
    EXPECT_EQ(label(patch), "") << "the concert's label is none for the patch's mapping";
}

TEST_F(InheritedSettings, whatIsChosenWhileANodeOverridesIsShownWithInheritedMappings)
{
    const auto settings = settingsOf(patch);
    const auto label = [&] { return settings->effectiveObjectForKey("label").toString(); };
    // Changes nothing but the flag; the order of these calls and of setObjectForKey is what this
    // test is about.
    const auto overrideMappings = [&](bool overrides) {
        patch->parameterMappingMap()->setOverrideForKey(overrides, fader);
    };
    add(concert, fader, "volume");
    settings->setObjectForKey("stored", "label");
    settings->setContainsForKey(true, "label");
    // The label was set before the override and the mappings still come from the concert, so it
    // stays hidden, although its contains flag is on.
    overrideMappings(true);
    EXPECT_EQ(label(), "") << "a stored concert looks as before";

    // The same call as before, but made while the node overrides, which brings the label into
    // force. The contains flag is still on from above.
    settings->setObjectForKey("chosen", "label");
    EXPECT_EQ(label(), "chosen");
    // Without the override the concert is in charge again, and it has no label.
    overrideMappings(false);
    EXPECT_EQ(label(), "");

    // With a mapping of its own the patch supplies both, the ordinary case.
    add(patch, fader, "pan");
    overrideMappings(true);
    settings->setObjectForKey("pan", "label");
    EXPECT_EQ(label(), "pan");
}

TEST_F(InheritedSettings, mergingKeepsWhatIsThere)
{
    const auto settings = settingsOf(patch);
    const auto other = std::make_shared<WsPluginHierarchicalDictionary>();
    // Four cases: own is active on both sides, inactive only in the other, hidden in neither, and
    // new is missing here. A value that is active here is kept, an active one from the other side
    // replaces one that is not, and a hidden one is not brought over.
    for (const auto* key : {"own", "inactive", "hidden", "new"})
        other->setObjectForKey("other", key);
    for (const auto* key : {"own", "inactive", "new"})
        other->setContainsForKey(true, key);
    other->setContainsBasedOnExistenceOfMappingForKey(false, "new");
    for (const auto* key : {"own", "inactive", "hidden"})
        settings->setObjectForKey("mine", key);
    settings->setContainsForKey(true, "own");
    settings->setContainsBasedOnExistenceOfMappingForKey(false, "own");

    settings->addMaskedDictionary(*other);
    // Merging a dictionary with itself must change nothing, though it is read and written at once.
    settings->addMaskedDictionary(*settings);
    EXPECT_EQ(settings->objectForKey("own"), "mine");
    EXPECT_EQ(settings->objectForKey("inactive"), "other");
    EXPECT_EQ(settings->objectForKey("hidden"), "mine");
    // In force although no node has a mapping, which shows that the flag set above came along with
    // the value.
    EXPECT_EQ(settings->effectiveObjectForKey("new"), "other");

    // A copy keeps the link to its node as well, so it can still name the patch as owner.
    const auto copy = std::dynamic_pointer_cast<WsPluginHierarchicalDictionary>(settings->copy());
    EXPECT_FALSE(copy->containsBasedOnMappingForKey("new"));
    EXPECT_EQ(copy->ownerForEffectiveObjectForKey("new"), patch);
}

TEST_F(InheritedSettings, readBackEqualFromAPackage)
{
    add(patch, fader, "volume");
    add(patch, fader, "pan");
    patch->parameterMappingMap()->setOverrideForKey(true, fader);
    settingsOf(patch)->setObjectForKey("red", "color");
    settingsOf(patch)->setContainsForKey(true, "color");
    settingsOf(patch)->setContainsBasedOnExistenceOfMappingForKey(false, "color");

    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path().string()) + "/Songs.concert";
    FileWrapper package;
    // Packages and archives nest: what is opened last is closed first, and an object goes into the
    // archive that is open. Only finishEncoding completes the wrapper, so it has to come before
    // writing.
    WsSplitKeyedArchiver archiver(package);
    archiver.openPackageNamed("Patch");
    archiver.openArchiveNamed("uidata");
    archiver.encodeObjectForKey(QVariant::fromValue(patch->uiPluginDataDictionary()), "uiPluginDataDict");
    archiver.closeArchive();
    archiver.openArchiveNamed("mappings");
    archiver.encodeObjectForKey(patch->parameterMappingMap(), "parameterMappingMap");
    archiver.closeArchive();
    archiver.closePackage();
    archiver.finishEncoding();
    // Returns an error, so false means that it was written.
    ASSERT_FALSE(package.write(path));

    std::error_code error;
    const auto written = FileWrapper::read(path, error);
    ASSERT_TRUE(written) << error.message();
    WsSplitKeyedUnarchiver unarchiver(*written);
    unarchiver.openPackageNamed("Patch");
    unarchiver.openArchiveNamed("uidata");
    // Has neither engine nor parent, so whatever it answers below came out of the package.
    const auto again = make<WsNodeEngine>();
    again->setUIPluginDataDictionary(unarchiver.decodeObjectForKey("uiPluginDataDict").value<Dictionary>());
    unarchiver.closeArchive();
    unarchiver.openArchiveNamed("mappings");
    // Settings and mappings lie in two archives but belong together: whether a setting overrides
    // is told by the mapping map.
    again->setParameterMappingMap(
        unarchiver.decodeObjectForKey<WsReversingHierarchicalDictionary>("parameterMappingMap"));
    unarchiver.closeArchive();
    unarchiver.closePackage();

    EXPECT_EQ(targets(again->parameterMappingMap()->objectsForKey(fader)), QStringList({"volume", "pan"}));
    // Searching with a new mapping shows that the reverse lookup works again after reading.
    EXPECT_EQ(again->parameterMappingMap()->allReverseKeysForObject(std::make_shared<Mapping>("pan")), KeySet({fader}));
    // Settled by the fader's flag in the mappings archive, not by anything stored with the color.
    EXPECT_TRUE(settingsOf(again)->overrideForKey("color"));
    EXPECT_FALSE(settingsOf(again)->containsBasedOnMappingForKey("color"));
    EXPECT_EQ(settingsOf(again)->ownerForEffectiveObjectForKey("color"), again);
}

TEST_F(InheritedSettings, olderArchivesHoldOneMappingAControl)
{
    // Writes the older layout: under another key, with a single mapping in place of a list.
    struct OldMap : Object {
        void encodeWithCoder(Coder& coder) const override
        {
            const auto volume = variantOf(std::make_shared<Mapping>("volume"));
            const Dictionary mappings {{"fader", volume}, {"knob", QVariantList()}};
            coder.encodeObjectForKey(QVariant::fromValue(mappings), "realDict");
        }
    };
    registerClass<OldMap>("OldMap");
    KeyedUnarchiver archive(KeyedArchiver::archivedData(variantOf(std::make_shared<OldMap>())));
    // The archive names OldMap as the class of its root. This makes the unarchiver create the
    // present class for that name, which then has to understand the older layout.
    archive.setClassForClassName(ClassRegistry::infoOf<WsReversingHierarchicalDictionary>(), "OldMap");
    const auto map = archive.decodeObjectForKey<WsReversingHierarchicalDictionary>("root");
    ASSERT_TRUE(map);
    // The knob came with an empty list and is left out; the fader's single mapping became a list
    // of one.
    EXPECT_EQ(map->allKeys(), QList<Key>({"fader"}));
    EXPECT_EQ(map->allReverseKeysForObject(std::make_shared<Mapping>("volume")), KeySet({"fader"}));
    // The older layout has no flags, and the map has to accept them all the same.
    map->setOverrideForKey(true, "fader");
    EXPECT_TRUE(map->overrideForKey("fader"));
}

// To open a concert with hundreds of thousands would take hours.
TEST_F(InheritedSettings, moreMappingsThanAnyLayoutHasAreRefused)
{
    WsReversingHierarchicalDictionary map;
    Dictionary strange;
    // Runs once more than the limit: strange gets one mapping too many, while map stops exactly at
    // the limit. Each mapping has a control of its own, as a list would ignore equal ones.
    for (int i = 0; i <= largest::mappingsInNode; ++i) {
        const auto mapping = std::make_shared<Mapping>("volume");
        strange.insert(QString::number(i), variantOf(mapping));
        if (i < largest::mappingsInNode)
            map.addObjectForKey(mapping, QString::number(i));
    }
    // The limit itself is still allowed, in writing and in reading.
    EXPECT_TRUE(KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(variantOf(map.copy()))).isValid());
    map.addObjectForKey(std::make_shared<Mapping>("volume"), "one more");
    // Refused when writing already, so that no archive is made that could not be opened again.
    EXPECT_THROW(KeyedArchiver::archivedData(variantOf(map.copy())), ArchiveError);

    // Writes the dictionary without going through the map, whose own check would stop it. Only so
    // can an archive with too many mappings reach the reader.
    struct StrangeMap : Object {
        Dictionary mappings;
        void encodeWithCoder(Coder& coder) const override
        {
            coder.encodeObjectForKey(QVariant::fromValue(mappings), "storeDict");
        }
    };
    registerClass<StrangeMap>("StrangeMap");
    const auto archived = std::make_shared<StrangeMap>();
    archived->mappings = strange;
    KeyedUnarchiver archive(KeyedArchiver::archivedData(variantOf(archived)));
    archive.setClassForClassName(ClassRegistry::infoOf<WsReversingHierarchicalDictionary>(), "StrangeMap");
    EXPECT_THROW(archive.decodeObjectForKey<WsReversingHierarchicalDictionary>("root"), ArchiveError);
}

TEST_F(InheritedSettings, externalMappingsKeepTheOverrides)
{
    add(patch, fader, "volume");
    patch->parameterMappingMap()->setOverrideForKey(true, fader);
    // Returns a new mapping and leaves the patch's own as it is.
    const auto convert = [](const QVariant& mapping) {
        return variantOf(std::make_shared<Mapping>(objectIn<Mapping>(mapping)->target + " elsewhere"));
    };
    // The function sees one mapping at a time. Controls, lists and flags are carried over by the
    // conversion around it.
    const auto converted = convertedExternalCollection(variantOf(patch->parameterMappingMap()), convert);
    const auto map = objectIn<WsReversingHierarchicalDictionary>(converted);
    EXPECT_EQ(targets(map->objectsForKey(fader)), QStringList("volume elsewhere"));
    EXPECT_TRUE(map->overrideForKey(fader));
}

TEST_F(InheritedSettings, otherThreadsReadWhileTheMainThreadEdits)
{
    // Declared before the threads, so that they are joined while it still exists. The readers end
    // only when it is set, so the main loop must not return early, as a failed ASSERT would;
    // joining would then wait forever.
    std::atomic<bool> done = false;
    constexpr int edits = 300;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            while (!done) {
                const auto label = patch->dictForIdentity(fader)->effectiveObjectForKey("label");
                // While the label changes, a reader may find none or one of the numbers written, 0
                // to 299, but nothing else.
                EXPECT_TRUE(label.isNull() || label.toInt() < edits) << label.toInt();
                const auto mapping = std::make_shared<Mapping>("volume");
                // Only the fader is ever mapped, so more than one control would mean a map seen
                // halfway through a change.
                EXPECT_LE(patch->parameterMappingMap()->effectiveReverseKeysForObject(mapping).size(), 1);
                std::this_thread::sleep_for(std::chrono::microseconds(20));
            }
        });
    for (int i = 0; i < edits; ++i) {
        // Alternates between the patch and its parent, as the readers' search passes through both.
        const auto node = i % 2 ? std::shared_ptr<WsNodeEngine>(set) : patch;
        // With i % 3 the flag changes independently of the node, so both nodes are edited with and
        // without an override.
        node->parameterMappingMap()->setOverrideForKey(i % 3 == 0, fader);
        add(node, fader, "volume");
        settingsOf(node)->setObjectForKey(i, "label");
        settingsOf(node)->setContainsForKey(true, "label");
        node->parameterMappingMap()->removeObjectsForKey(fader);
        // At 0, 100 and 200, all even, so it is the patch that loses the dictionary the readers
        // ask for. One that they still hold has to remain usable.
        if (i % 100 == 0)
            node->removePluginAttributesForIdentities({fader});
    }
    done = true;
}
