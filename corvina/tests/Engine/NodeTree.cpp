/*
 * Checks how a concert's tree of nodes is stepped through, changed, inherited from, archived and
 * observed. A fixture builds one small tree with an engine and a layout, and keeps its nodes by
 * name, so that the tests can address them and compare short strings of names. Some tests change
 * the tree or the current node and read the result at once. Others wait, because the engine's
 * configuration is updated in the background after beginProcessing(), or deliver pending
 * notifications by hand on the thread they belong to.
 */
#include <gtest/gtest.h>

#include <thread>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

using Node = std::shared_ptr<WsNodeEngine>;

// Turns a null node into "none", so that a missing result can stand in the tables of expected
// names and a failure prints a readable word.
QString nameOf(const Node& node)
{
    return node ? node->name() : "none";
}

// concert: 1, A (2, 3), B (), C (4), 5
class NodeTree : public testing::Test {
protected:
    NodeTree()
    {
        // Comes before the first add(), which asks for nodes by their typeid, and before any test
        // archives a node.
        registerClasses();
        engine->setConcertNode(concert);
        engine->setDefaultsNode(layout);
        layout->setCorvinaEngine(engine);
        concert->setCorvinaEngine(engine);
        concert->setName("concert");
        add<WsNodeEngine>("1", concert);
        const auto a = add<WsFolderEngine>("A", concert);
        add<WsFolderEngine>("B", concert);
        const auto c = add<WsFolderEngine>("C", concert);
        add<WsNodeEngine>("5", concert);
        // The children of A and C are added after 5, yet they come before it when the tree is
        // walked: a node's place in its folder counts, not the time it was added.
        add<WsNodeEngine>("2", a);
        add<WsNodeEngine>("3", a);
        add<WsNodeEngine>("4", c);
    }
    // The engine is stopped here while the concert, the layout and the nodes still exist, since
    // members are destroyed after this body. Tests that called exit() themselves reach it once
    // more.
    ~NodeTree() override { engine->exit(); }

    template <typename T>
    std::shared_ptr<T> add(const QString& name, const std::shared_ptr<WsFolderEngine>& folder)
    {
        // The factory returns a base pointer. The unchecked cast holds because the class asked for
        // is the same T.
        const auto node = std::static_pointer_cast<T>(WsNodeEngine::nodeEngineWithClassAndEngine(typeid(T), engine));
        node->setName(name);
        // 99 is beyond the end of every folder used here and therefore appends: the concert ends
        // up as 1, A, B, C, 5 in the order of the calls.
        folder->insertChildrenAtIndex({node}, 99);
        nodes[name] = node;
        return node;
    }
    // Gives null if the name belongs to a plain node. An unknown name also gives null, but
    // operator[] then leaves an empty entry in the hash.
    std::shared_ptr<WsFolderEngine> folder(const QString& name)
    {
        return std::dynamic_pointer_cast<WsFolderEngine>(nodes[name]);
    }
    // Joins the names without a separator, which stays unambiguous as long as the listed nodes
    // have names of one character.
    static QString names(const NodeEngines& nodes)
    {
        QString all;
        for (const auto& node : nodes)
            all += node->name();
        return all;
    }

    const std::shared_ptr<WsCorvinaEngine> engine = make<WsCorvinaEngine>();
    const std::shared_ptr<WsFolderEngine> concert = make<WsFolderEngine>();
    const std::shared_ptr<WsLayoutProxyEngine> layout = make<WsLayoutProxyEngine>();
    // Holds a reference to each added node, so a node taken out of the tree stays alive and can be
    // inserted again.
    QHash<QString, Node> nodes;
};

}  // namespace

TEST_F(NodeTree, stepsThroughPatchesAndSetsInBothDirections)
{
    nodes["concert"] = concert;
    nodes["none"] = nullptr;
    struct Case {
        const char* disabled;
        const char* from;
        const char* nextPatch;
        const char* previousPatch;
        const char* nextSet;
        const char* previousSet;
    };
    // From 4 the next patch is 5 and the previous one 3, so patches are met depth first, across
    // sets, and 5 wraps round to 1. Stepping on from A stops at the empty B, but stepping back
    // from 4 passes B and gives A. With 2 and 4 disabled, stepping back from 1 passes C as well.
    // If A and C are disabled too, B is the answer after all, and with all five patches disabled
    // it is C again.
    const Case cases[] = {
        {"", "concert", "1", "5", "A", "C"},
        {"", "1", "2", "5", "A", "C"},
        {"", "A", "2", "1", "B", "C"},
        {"", "2", "3", "1", "B", "C"},
        {"", "3", "4", "2", "B", "C"},
        {"", "4", "5", "3", "A", "A"},
        {"", "5", "1", "4", "A", "C"},
        {"", "none", "none", "none", "none", "none"},
        {"A", "1", "2", "5", "B", "C"},  // patches of a disabled set are reached
        {"24", "1", "3", "5", "A", "A"},
        {"24AC", "1", "3", "5", "B", "B"},
        {"ABC", "1", "2", "5", "none", "none"},
        {"12345", "1", "none", "none", "A", "C"},
    };
    for (const auto& [disabled, from, nextPatch, previousPatch, nextSet, previousSet] : cases) {
        SCOPED_TRACE(std::string("from ") + from + ", disabled: " + disabled);
        // Sets the flag on every node in each round, so nothing carries over from the case before.
        // The test for a substring works because the patches and sets have names of one character,
        // and "concert" occurs in none of the strings.
        for (auto node = nodes.begin(); node != nodes.end(); ++node)
            if (*node)
                (*node)->setDisabled(QString(disabled).contains(node.key()));
        EXPECT_EQ(nameOf(engine->nextPatchAfterNode(nodes[from])), nextPatch);
        EXPECT_EQ(nameOf(engine->previousPatchAfterNode(nodes[from])), previousPatch);
        EXPECT_EQ(nameOf(engine->nextSetAfterNode(nodes[from])), nextSet);
        EXPECT_EQ(nameOf(engine->previousSetAfterNode(nodes[from])), previousSet);
    }
}

TEST_F(NodeTree, findsNodesOfExactlyOneClass)
{
    // The search starts after the node itself, goes through the whole tree and wraps round. From C
    // it passes 4 and 5 and arrives at the concert, so the root is a candidate too.
    EXPECT_EQ(nameOf(concert->nextNodeOfClass(typeid(WsNodeEngine))), "1");
    EXPECT_EQ(nameOf(concert->nextNodeOfClass(typeid(WsFolderEngine))), "A");
    EXPECT_EQ(nameOf(nodes["C"]->nextNodeOfClass(typeid(WsFolderEngine))), "concert");
    // The layout belongs to the engine but is not in the concert's tree, so a full round ends
    // without a match.
    EXPECT_EQ(nodes["5"]->nextNodeOfClass(typeid(WsLayoutProxyEngine)), nullptr);
    const auto alone = make<WsNodeEngine>();
    // A node without a parent is its own whole round: it finds itself if its class fits and
    // nothing otherwise.
    EXPECT_EQ(alone->nextNodeOfClass(typeid(WsNodeEngine)), alone);
    EXPECT_EQ(alone->nextNodeOfClass(typeid(WsFolderEngine)), nullptr);
}

TEST_F(NodeTree, listsWhatIsEnabled)
{
    nodes["A"]->setDisabled(true);
    nodes["5"]->setDisabled(true);
    // The list goes down into the sets and holds patches: 4 comes from C, B adds nothing, and 2
    // and 3 are missing because their set is disabled. Stepping differs here, as it does reach
    // patches of a disabled set.
    EXPECT_EQ(names(concert->enabledChildren()), "14");
    EXPECT_EQ(names(concert->enabledChildFolders()), "BC");
}

TEST_F(NodeTree, childrenMove)
{
    const auto patch = nodes["2"];
    folder("A")->removeChildren({patch, nodes["4"]});
    EXPECT_EQ(patch->parent(), nullptr);
    EXPECT_EQ(nodes["4"]->parent(), folder("C")) << "not a child of this folder";
    folder("B")->insertChildrenAtIndex({patch}, 0);
    // The new node still has a temporary folder as its parent when it is inserted, so this also
    // covers moving a child without removing it first.
    concert->insertChildrenAtIndex({add<WsNodeEngine>("0", make<WsFolderEngine>())}, 0);
    EXPECT_EQ(patch->parent(), folder("B"));
    EXPECT_EQ(names(concert->children()), "01ABC5");
    // A has kept 3 and B has received 2, so the walk gives 0, 1, 3, 2, 4, 5.
    EXPECT_EQ(names(concert->enabledChildren()), "013245");
}

TEST_F(NodeTree, walksALargeConcertQuickly)
{
    const auto large = add<WsFolderEngine>("large", concert);
    for (int i = 0; i < 1000; ++i)
        large->insertChildrenAtIndex({make<WsNodeEngine>()}, 0);
    int count = 0;
    const auto first = nodes["1"];
    const auto time = timeOf([&] {
        // Ends when the walk wraps round to 1, which therefore has to stay enabled. The first node
        // is not counted: 2, 3, 4 and 5 plus the 1000 new ones make 1004.
        for (auto node = engine->nextPatchAfterNode(first); node != first; node = engine->nextPatchAfterNode(node))
            ++count;
    });
    EXPECT_EQ(count, 1004);
    reportTime("Stepping through 1000 patches", time, Milliseconds(1000));
}

TEST_F(NodeTree, stepsWhileTheTreeChanges)
{
    // Declared before the thread that reads it, so it is destroyed after that thread has been
    // joined.
    std::atomic<bool> done = false;
    std::jthread player([&] {
        while (!done) {
            // Their set moves as a whole.
            EXPECT_EQ(nameOf(engine->nextPatchAfterNode(nodes.value("A"))), "2");
            EXPECT_EQ(nameOf(engine->nextPatchAfterNode(nodes.value("2"))), "3");
            for (const auto* name : {"2", "4", "A"}) {
                const auto set = engine->previousSetAfterNode(nodes.value(name));
                // Null is accepted because the sets may be out of the concert at that moment. What
                // must not come back is a node that is no folder.
                EXPECT_TRUE(!set || std::dynamic_pointer_cast<WsFolderEngine>(set)) << name;
            }
        }
    });
    const NodeEngines sets = {nodes.value("A"), nodes.value("C")};
    for (int i = 0; i < 500; ++i) {
        concert->removeChildren(sets);
        // Without A and C the concert holds 1, B and 5, so the indexes 0 to 2 put the pair before
        // each of these in turn.
        concert->insertChildrenAtIndex(sets, size_t(i % 3));
    }
    // The player's destructor joins the thread, and its loop ends on this flag, so the flag must
    // be set before the scope is left.
    done = true;
}

TEST_F(NodeTree, tempoAndMetreComeFromOneFolderUpOrFromTheEngine)
{
    auto& configuration = engine->corvinaConfiguration();
    const auto patch = nodes["2"], set = nodes["A"];
    // The processing applies a tempo some time after the call that causes it, so the configuration
    // is polled and not read once.
    const auto atTempo = [&](float tempo) { return eventually([&] { return configuration.tempo() == tempo; }); };
    engine->beginProcessing();
    concert->setTempo(100);
    EXPECT_EQ(nodes["1"]->tempo(), 100);
    EXPECT_EQ(patch->tempo(), 120) << "the set has none, and the concert is not asked";
    engine->setCurrentNode(nodes["1"]);
    EXPECT_TRUE(atTempo(100));
    // The patch has not changed. With no tempo of its own or from its set it reports the engine's
    // current one, which has moved from 120 to 100.
    EXPECT_EQ(patch->tempo(), 100);

    set->setTempo(140);
    set->setHasTempo(true);
    EXPECT_EQ(patch->tempo(), 140);
    engine->setCurrentNode(patch);
    EXPECT_TRUE(atTempo(140));
    patch->setHasTempo(true);
    // The patch was given no value of its own, so switching its tempo on brings the default of 120
    // to the engine, in place of the set's 140.
    EXPECT_TRUE(atTempo(120));
    LogCapture log;
    for (const float wrong : {4.9F, 991.0F, std::nanf("")}) {
        // A valid 90 goes first in each round, so the 120 after it shows that a wrong value resets
        // the tempo and does not leave the last valid one. NaN is rejected in the same way.
        patch->setTempo(90);
        patch->setTempo(wrong);
        EXPECT_EQ(patch->tempo(), 120);
    }
    EXPECT_TRUE(log.take().starts_with("Tempo 4.900000 outside of the range (5..990)\n"));

    EXPECT_EQ(patch->timeSignature(), (WsTimeSignature {4, 2}));
    set->setTimeSignature({6, 3});
    set->setHasTimeSignature(true);
    EXPECT_EQ(patch->timeSignature(), (WsTimeSignature {6, 3}));
    EXPECT_TRUE(eventually([&] { return configuration.timeSignature() == WsTimeSignature {6, 3}; }));
    EXPECT_EQ(nodes["5"]->timeSignature(), (WsTimeSignature {6, 3})) << "the current metre";

    concert->setFollowMIDITempo(true);
    engine->setCurrentNode(nodes["1"]);
    // The concert still stores the 100 set at the start. While it follows the MIDI tempo it
    // reports the engine's value instead.
    EXPECT_EQ(concert->tempo(), 120) << "the current tempo";
}

TEST_F(NodeTree, theNearestTuningHolds)
{
    EXPECT_EQ(nodes["2"]->effectiveTuning(), nullptr);
    concert->tuning()->setTuningMode(WsTuningEngine::EqualTempered);
    // The concert is two levels above the patch and is still found, whereas the search for a tempo
    // stops at the patch's own folder.
    EXPECT_EQ(nodes["2"]->effectiveTuning(), concert->tuning());
    nodes["A"]->tuning()->setTuningMode(WsTuningEngine::User);
    EXPECT_EQ(nodes["2"]->effectiveTuning(), nodes["A"]->tuning());
}

TEST_F(NodeTree, findsItsChannelsByTheirIdentities)
{
    const auto patch = nodes["2"];
    const auto channel = make<WsChannelEngine>(std::make_shared<WsChannelID>(WsChannelType::Audio, 3));
    // A second object with equal contents: the channel has to be found and removed by the value of
    // its identity, not by its address.
    const auto sameID = std::make_shared<WsChannelID>(WsChannelType::Audio, 3);
    patch->setChannelEngine(channel);
    EXPECT_EQ(patch->channelEngineForChannelID(sameID), channel);
    patch->removeChannelForChannelID(sameID);
    EXPECT_EQ(patch->channelEngineForChannelID(sameID), nullptr);
}

TEST_F(NodeTree, aSettingIsInheritedFromSetConcertAndLayout)
{
    const auto patch = nodes["2"];
    // The layout and the concert are converted to Node because a braced list in a range-based for
    // needs one common type.
    for (const Node& node : {Node(layout), Node(concert), nodes["A"], patch}) {
        const auto settings = node->dictForIdentity("fader");
        // The first call may create the dictionary, and the second must return the same object, or
        // the settings written below would be lost.
        EXPECT_EQ(settings, node->dictForIdentity("fader"));
        settings->setObjectForKey(nameOf(node), "label");
        settings->setContainsForKey(true, "label");
        settings->setContainsBasedOnExistenceOfMappingForKey(false, "label");
    }
    const auto label = [&] { return patch->dictForIdentity("fader")->effectiveObjectForKey("label").toString(); };
    // All four nodes have a label, and the outermost one within the concert wins. As each is taken
    // away the next one inwards shows: concert, then A, then 2. The layout's label comes through
    // last, when the other three have none.
    EXPECT_EQ(label(), "concert");
    concert->removePluginAttributesForIdentities({"fader"});
    EXPECT_EQ(label(), "A");
    nodes["A"]->setDictForIdentity(nullptr, "fader");
    EXPECT_EQ(label(), "2");
    patch->setUIPluginDataDictionary({});
    EXPECT_EQ(label(), "");
    layout->setName("layout");
    layout->dictForIdentity("fader")->setObjectForKey("layout", "label");
    EXPECT_EQ(label(), "layout");
}

TEST_F(NodeTree, readsBackFromPlainAndSplitArchives)
{
    const auto set = folder("A");
    set->setDisabled(true);
    set->setTempo(77);
    set->setHasTempo(true);
    set->setTimeSignature({7, 3});
    set->setHasTimeSignature(true);
    set->setProgramChangeNumber(12);
    set->setHasProgramChangeNumber(true);
    set->setPatchNumber(-3);
    set->setDefersPatchChange(true);
    set->setInstantlyKillsPatches(true);
    set->setFollowMIDITempo(true);
    set->setProgramChangePort(WsMIDIPortReference::none());
    set->setProgramChangeChannel(16);
    set->tuning()->setTuningMode(WsTuningEngine::User);
    set->tuning()->setPresetFilename("Werckmeister III");
    set->tuning()->setUserForKey(-13.7F, 11);
    set->dictForIdentity("fader")->setObjectForKey("red", "color");
    set->parameterMappingMap()->setOverrideForKey(true, "fader");

    // Returns void, which ASSERT_TRUE requires. A failed assertion leaves this lambda but not the
    // test.
    const auto expectEqual = [&](const std::shared_ptr<WsFolderEngine>& again) {
        ASSERT_TRUE(again);
        EXPECT_EQ(again->name(), "A");
        EXPECT_TRUE(again->disabled());
        EXPECT_EQ(again->tempo(), 77);
        EXPECT_TRUE(again->hasTempo());
        EXPECT_EQ(again->timeSignature(), (WsTimeSignature {7, 3}));
        EXPECT_TRUE(again->hasTimeSignature());
        EXPECT_EQ(again->programChangeNumber(), 12);
        EXPECT_TRUE(again->hasProgramChangeNumber());
        EXPECT_EQ(again->patchNumber(), -3);
        EXPECT_TRUE(again->defersPatchChange());
        EXPECT_TRUE(again->instantlyKillsPatches());
        EXPECT_TRUE(again->followMIDITempo());
        EXPECT_EQ(again->programChangePort(), WsMIDIPortReference::none());
        EXPECT_EQ(again->programChangeChannel(), 16);
        // This port and the Hermode depth below were not set above, so they check that defaults
        // survive the archive. The children are expected to be missing although A has two: a
        // node's archive does not carry them.
        EXPECT_EQ(again->midiClockPort(), WsMIDIPortReference::all());
        EXPECT_EQ(again->tuning()->tuningMode(), WsTuningEngine::User);
        EXPECT_EQ(again->tuning()->presetFilename(), "Werckmeister III");
        EXPECT_EQ(again->tuning()->user(11), -13.7F);
        EXPECT_EQ(again->tuning()->hermodeDepth(), 100);
        EXPECT_TRUE(again->children().isEmpty());
        EXPECT_EQ(again->dictForIdentity("fader")->objectForKey("color"), "red");
        EXPECT_TRUE(again->dictForIdentity("fader")->overrideForKey("color")) << "it knows its node";
    };
    const auto plain = KeyedArchiver::archivedData(variantOf(set));
    expectEqual(objectIn<WsFolderEngine>(KeyedUnarchiver::unarchivedObject(plain)));

    FileWrapper package;
    WsSplitKeyedArchiver archiver(package);
    archiver.openArchiveNamed("base");
    archiver.encodeObjectForKey(set, "engineNode");
    // The base archive is closed before the node writes its remaining parts as further members of
    // the same package.
    archiver.closeArchive();
    set->encodeWithSplitCoder(archiver);
    archiver.finishEncoding();
    EXPECT_EQ(package.members().size(), 3U);

    WsSplitKeyedUnarchiver unarchiver(package);
    unarchiver.openArchiveNamed("base");
    const auto again = unarchiver.decodeObjectForKey<WsFolderEngine>("engineNode");
    unarchiver.closeArchive();
    // The base archive alone does not hold the parameter mappings. The override appears once the
    // split decoding has filled in the same node.
    EXPECT_EQ(again->parameterMappingMap()->overrideForKey("fader"), false);
    WsNodeEngine::decodeNodeWithSplitCoder(*again, unarchiver);
    expectEqual(again);

    const FileWrapper damaged;
    WsSplitKeyedUnarchiver reader(damaged);
    // An empty package has none of the parts the node asks for, and this must be reported as an
    // exception, not taken for a node with default values.
    EXPECT_THROW(WsNodeEngine::decodeNodeWithSplitCoder(*again, reader), ArchiveError);
}

TEST_F(NodeTree, announcesChangesOnTheirThreads)
{
    using Names = QList<AnyNotificationName>;
    Names heard;
    std::vector<Observation> observations;
    const auto observe = [&](NotificationCenter& center, NotificationName<> name) {
        // The name is captured by value because the parameter is gone when the callback runs,
        // while the list is shared by all observers.
        const auto hear = [&, name] { heard.append(name); };
        observations.push_back(center.addObserver(name, engine, hear));
    };
    const auto changing = WsCorvinaEngine::currentNodeChangingNotification;
    const auto changed = WsCorvinaEngine::currentNodeChangedNotification;
    const auto updated = WsCorvinaEngine::nodesUpdatedNotification;
    const auto reconfigured = WsCorvinaEngine::nodeReconfiguredNotification;
    const auto onWorkspace = WsCorvinaEngine::workspaceCurrentNodeChangedNotification;
    const auto finished = WsCorvinaEngine::finishedNodeChangeNotification;
    const auto take = [&] { return std::exchange(heard, {}); };
    // Delivers whatever the fixture left pending before anyone listens, so that it does not appear
    // in the first list.
    engine->mainThreadDeliverInDocument(nullptr);
    for (const auto& name : {changing, changed, updated, reconfigured, finished})
        observe(NotificationCenter::defaultCenter(), name);
    observe(engine->workspaceCenter(), onWorkspace);

    engine->setCurrentNode(nodes["1"]);
    EXPECT_EQ(take(), Names({changing, changed})) << "at once";
    // A change made on another thread is held back until the main thread delivers, so the list
    // stays empty here. Joining at once also keeps the threads from using the list at the same
    // time.
    std::thread([&] { engine->setCurrentNode(nodes["2"]); }).join();
    EXPECT_EQ(take(), Names());
    concert->removeChildren({nodes["5"]});
    concert->removeChildren({nodes["1"]});
    nodes["2"]->setPatchNumber(1);
    nodes["3"]->setPatchNumber(2);
    engine->mainThreadDeliverInDocument(nullptr);
    // Two removals give one update and two renumbered patches give one reconfiguration, so
    // repeated changes are merged until delivery.
    EXPECT_EQ(take(), Names({changing, changed, updated, reconfigured}));

    std::thread([&] {
        engine->workspaceCenter().bindToCurrentThread();
        // Binding the center delivers what was waiting for this thread. Unlike the merged updates,
        // both changes of the current node arrive.
        EXPECT_EQ(take(), Names({onWorkspace, onWorkspace}));
        engine->calculateThreadDeliverWithSetup(nullptr);
        engine->calculateThreadDeliverWithSetup(nullptr);
        engine->workspaceCenter().unbind();
    }).join();
    engine->mainThreadDeliverInDocument(nullptr);
    // The earlier delivery on the main thread did not include this name. It arrives after the
    // workspace thread's passes, and once for both changes.
    EXPECT_EQ(take(), Names({finished}));
}

TEST_F(NodeTree, theProcessThreadWaitsForTheConcertAndEndsOnce)
{
    const WsCorvinaController controller(engine);
    auto& configuration = engine->corvinaConfiguration();
    nodes["2"]->setHasTimeSignature(true);
    nodes["2"]->setTimeSignature({3, 2});
    engine->setCurrentNode(nodes["2"]);
    // The node is current and has its own metre, but the configuration keeps its 4 until
    // beginProcessing() is called.
    EXPECT_TRUE(staysTrue([&] { return configuration.timeSignature().numerator == 4; }));
    engine->beginProcessing();
    EXPECT_TRUE(eventually([&] { return configuration.timeSignature().numerator == 3; }));

    std::atomic<bool> hasHeard = false;
    auto& center = engine->workspaceCenter();
    center.bindToCurrentThread();
    const auto observation =
        center.addObserver(WsCorvinaEngine::workspaceMIDIReconfiguredNotification, [&] { hasHeard = true; });
    engine->updatePelionConfiguration(WsCorvinaConfiguration::ConcertOrPortsChanged);
    EXPECT_TRUE(eventually([&] {
        // The center is bound to this thread, so the notification arrives only if the polling
        // itself delivers it.
        engine->calculateThreadDeliverWithSetup(nullptr);
        return hasHeard.load();
    }));
    center.unbind();

    engine->exit();
    // A second exit() must do nothing, and the fixture's destructor adds a third. The engine below
    // has neither a concert nor started processing, and must be able to exit as well.
    engine->exit();
    make<WsCorvinaEngine>()->exit();
}
