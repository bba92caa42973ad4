// Arranging a concert with real channels: the patch list's commands, drops and files.
#include <QAbstractItemModelTester>
#include <QAction>
#include <QDir>
#include <QUrl>
#include <future>
#include <random>

#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Command.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Stands in the index column of the drop table for a drop on the node itself instead of between
// its children.
constexpr auto onto = PatchListDropTarget::onto;

// Begins as "A B C D S[x y]". A, B and x have a channel each.
struct ArrangedConcert : OpenConcert {
    // Renames the patch that OpenConcert brings and builds the rest around it. The body runs after
    // the members are made, so the list and its model tester see each of these changes.
    ArrangedConcert()
    {
        patch->setName("A");
        for (const char* name : {"B", "C", "D"})
            addPatch(name);
        const auto set = make<WsSet>(&document);
        set->setName("S");
        set->setExpanded(true);
        document.concert()->addSet(set);
        for (const char* name : {"x", "y"})
            set->addPatch(WsPatch::patchWithNameAndDocument(name, &document));
        // A strip is named after its patch, such as "ofA". Copies keep that name, which shows
        // later whose strip has arrived where.
        for (const char* name : {"A", "B", "x"})
            add(WsChannelType::Instrument, node(name))->setName(QString("of") + name);
        showOnScreen(view);  // copying and deleting is for the list that has the keyboard
        view.setFocus();
        turn();
        // Comes last, so that the steps which built the concert can't be undone by a test. Checks
        // such as canUndo() then speak of the test's own commands.
        undo.removeAllActions();
    }

    // Ends the user's action.
    void turn()
    {
        // The engine delivers first, then Qt's events, then objects left to deleteLater(). Those
        // need the explicit call, because ordinary event processing outside an event loop does not
        // delete them.
        document.corvinaEngine()->mainThreadDeliverInDocument(&document);
        deliverEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // Patches without a name are called like their first strip.
    static QString nameOf(const WsAbstractNode& node)
    {
        return node.name().isEmpty() ? node.engineNode()->channelName() : node.name();
    }
    // The first of that name; the concert for "".
    std::shared_ptr<WsAbstractNode> node(const QString& name) const
    {
        // The empty name matches the first node of the list, which is the concert. Where two nodes
        // share a name the first in the tree is found, so after "A A B" node("A") is the front
        // one. Without a match the result is null.
        for (const auto& node : document.concert()->allNodes())
            if (nameOf(*node) == name || name.isEmpty())
                return node;
        return nullptr;
    }
    void choose(const QString& names)
    {
        WsNodes nodes;
        // Splitting "" gives one empty name, so choose("") selects the concert. Names are
        // separated by a space, so a node such as "Untitled Patch" can't be chosen this way.
        for (const auto& name : names.split(' '))
            nodes.append(node(name));
        list.selectItemsByExtendingSelection(nodes, false);
    }
    // Asks validate() first, as a menu does, and runs the command by its name. A command that is
    // refused does nothing and reports nothing, so a test must look at the tree or the undo list
    // to know that it ran.
    void run(const char* command)
    {
        QAction item;
        if (list.validate(command, item))
            QMetaObject::invokeMethod(&list, command, Q_ARG(QObject*, nullptr));
        turn();
    }
    // Skipped nodes begin with "-".
    static std::string describe(const WsAbstractFolder& folder, bool inFull)
    {
        // Writes children separated by spaces and a set's content in brackets. A patch that has
        // neither a name nor a named strip leaves an empty text, so a new patch between C and D
        // reads "C  D" with two spaces.
        QStringList texts;
        for (const auto& child : folder.children()) {
            auto text = (child->disabled() ? "-" : "") + nameOf(*child);
            if (inFull) {
                // The address tells the same object from an equal one. Undo and redo must
                // therefore bring back the very nodes, with their program changes and strips, and
                // texts from two concerts can't be compared.
                text += QString("@%1#%2").arg(quintptr(child.get())).arg(child->engineNode()->programChangeNumber());
                for (const auto& channel : child->channels())
                    text += QString("<%1 %2>").arg(channel->UUID()).arg(channel->instID());
            }
            if (const auto set = std::dynamic_pointer_cast<WsAbstractFolder>(child))
                text += '[' + QString::fromStdString(describe(*set, inFull)) + ']';
            texts.append(text);
        }
        return texts.join(' ').toStdString();
    }
    std::string tree() const { return describe(*document.concert(), false); }
    std::string everything() const
    {
        // The number of channels in the mixer reveals a strip that was left behind although no
        // node in the tree holds it.
        return describe(*document.concert(), true) + " channels: " + std::to_string(mixer()->channels().size());
    }
    bool drop(const QMimeData& data, const PatchListDropTarget& target, Qt::KeyboardModifiers keys = {})
    {
        const bool isAccepted = list.acceptDrop(data, keys, target);
        turn();
        return isAccepted;
    }
    bool dropFiles(const QStringList& paths, const PatchListDropTarget& target)
    {
        // Turns the paths into file URLs, the form in which a file manager hands over dragged
        // files.
        QList<QUrl> urls;
        for (const auto& path : paths)
            urls.append(QUrl::fromLocalFile(path));
        QMimeData data;
        data.setUrls(urls);
        return drop(data, target);
    }
    QStringList exported(const QString& names)
    {
        // Replaces the selection, so a test that exports must choose again before it runs a
        // command.
        choose(names);
        QStringList paths;
        for (const auto& url : list.writeItems(list.selectedNodes())->urls())
            paths.append(url.toLocalFile());
        return paths;
    }
    QString settingFile(const std::string& name)
    {
        // Takes the setting from A's first strip, so A must still have one. The bytes are copied
        // by their range and not as a C string, because a zero byte would end that early.
        const auto data = PnStripGetData(document.pelionDocument(), node("A")->channels().first()->instID());
        return QString::fromStdString(folder.write(name, std::string(data.begin(), data.end())));
    }

    TemporaryFolder folder;
    // The order of these members matters: the controller needs the view, and the tester needs the
    // view's model. They are destroyed in reverse, so nothing outlives what it refers to.
    WsPatchListOutlineView view;
    WsPatchListController list {&document, view};
    // Checks the signals and indexes of the list's model throughout each test. A contradiction
    // ends the test program at once, at the change that caused it.
    QAbstractItemModelTester tester {view.model(), QAbstractItemModelTester::FailureReportingMode::Fatal};
};

// The concert is a type of its own, apart from the fixture, so that tables can build a new one for
// each case and tests can open a second concert beside the first.
struct ArrangingPatches : testing::Test, ArrangedConcert {
    // Loads its file while the other patch is selected.
    void deleteAndLoad(const char* name, const char* selected)
    {
        const auto file = exported(name).first();
        choose(name);
        run("delete_");
        choose(selected);
        // Presses "Add" if the file holds a set, for which loadPatch() asks. A file with one patch
        // replaces the selected patch without that question.
        const AlertAnswer answer("Add");
        EXPECT_TRUE(list.loadPatch(file));
        turn();
    }
};

TEST(PatchListCommands, eachIsOneStepOfUndo)
{
    // Copies land behind the last selected node: "A x" duplicated gives S[x A x y]. A node whose
    // set is selected too goes with the set and is not handled twice, so "S x" makes one second
    // set and "B S y" deletes three entries of the tree.
    const struct {
        const char* selection;
        const char* command;
        const char* tree;
        const char* undoName;
    } cases[] = {
        {"C", "addPatch", "A B C  D S[x y]", "Create New Patch"},
        {"C", "addSet", "A B C D S[x y] Untitled Set[]", "Create New Set"},
        {"B D", "addSetFromSelection", "A Untitled Set[B D] C S[x y]", "New Set from Selection"},
        {"y", "addSetFromSelection", "A B C D Untitled Set[y] S[x]", "New Set from Selection"},
        {"B x", "newPatchFromSelection", "A Untitled Patch B C D S[x y]", "Create New Patch from Selection"},
        {"A S", "disableSelection", "-A B C D -S[-x -y]", "Skip"},
        {"A x", "duplicate", "A B C D S[x A x y]", "Duplicate"},
        {"S x", "duplicate", "A B C D S[x y] S[x y]", "Duplicate"},
        {"A C x", "cut", "B D S[y]", "Cut"},
        {"B S y", "delete_", "A C D", "Delete"},
    };
    for (const auto& [selection, command, tree, undoName] : cases) {
        SCOPED_TRACE(std::string(command) + " of " + selection);
        // A concert for each case, because the texts of everything() contain addresses and the
        // selection of one case must not reach the next.
        ArrangedConcert concert;
        const auto x = concert.node("x");
        // Gives x a control that drives its strip, so that the commands on x and on its set have a
        // mapping to deal with. The texts compared below don't show it.
        x->setParameterMappingsForPluginIdentity(
            {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(x->channels().first(), kPnVolume)}, "Knob");
        concert.turn();
        concert.undo.removeAllActions();
        // Clears the mark of the mapping made above. Whether the document is changed after the
        // undo then depends on the command alone.
        concert.document.updateChangeCount(Document::ChangeKind::Cleared);
        const auto before = concert.everything();
        concert.choose(selection);
        concert.run(command);
        EXPECT_EQ(concert.tree(), tree);
        EXPECT_EQ(concert.undo.undoActionName(), undoName);
        const auto after = concert.everything();
        concert.undo.undo();
        EXPECT_EQ(concert.everything(), before);
        // The one undo above must have used up the list. A command that registered two steps would
        // still have one here.
        EXPECT_FALSE(concert.undo.canUndo());
        EXPECT_FALSE(concert.document.isDirty()) << "closing would ask whether to save";
        concert.undo.redo();
        // Holds only if redo puts back the nodes that the command made. Making equal new ones
        // would change the addresses in the text.
        EXPECT_EQ(concert.everything(), after);
    }
}

TEST(PatchListDrops, landWhereTheyMay)
{
    // The index counts the target's children before the dragged ones leave: "A C" to 4 means in
    // front of S and gives "B D A C S". B to 1 or 2 is where B is already and is refused, but with
    // Control it is a copy and allowed. "none" finds no node, and such a drop goes to the end of
    // the concert.
    const struct {
        const char* dragged;
        const char* target;
        qsizetype index;
        Qt::KeyboardModifiers keys;
        const char* tree;  // null: refused
    } cases[] = {
        {"C D", "", 0, {}, "C D A B S[x y]"},
        {"A C", "", 4, {}, "B D A C S[x y]"},
        {"B", "", 1, {}, nullptr},
        {"B", "", 2, {}, nullptr},
        {"B", "", 2, Qt::ControlModifier, "A B B C D S[x y]"},
        {"A", "S", 0, Qt::ControlModifier, "A B C D S[A x y]"},
        {"B", "C", onto, {}, nullptr},
        {"A B", "S", onto, {}, "C D S[x y A B]"},
        {"x", "none", onto, {}, "A B C D S[y] x"},
        {"S", "S", 1, {}, nullptr},
        {"D S x", "", 0, {}, "D S[x y] A B C"},
    };
    for (const auto& [dragged, target, index, keys, tree] : cases) {
        SCOPED_TRACE(std::string(dragged) + " to " + target + std::to_string(index));
        ArrangedConcert concert;
        const auto before = concert.everything();
        concert.choose(dragged);
        const auto selected = concert.list.selectedNodes();
        // The expected tree doubles as the expected answer: a null pointer becomes false, which
        // stands for a refused drop.
        EXPECT_EQ(concert.drop(*concert.list.writeItems(selected), {concert.node(target), index}, keys), !!tree);
        EXPECT_EQ(concert.tree(), tree ? tree : "A B C D S[x y]");
        concert.undo.undo();
        EXPECT_EQ(concert.everything(), before);
        // The undo above must give back the selection as well as the tree.
        EXPECT_EQ(concert.list.selectedNodes().value(0), selected.first()) << "the patch that was played";
    }
}

TEST_F(ArrangingPatches, undoAndRedoOfALongRandomSequenceGiveTheSameTrees)
{
    const AlertAnswer answer("Add Without It");
    // These questions have buttons of other names than the one answered above, so they are
    // switched off. The settings outlive the fixture and are removed at the end of the test.
    UserSettings::standard().setValue(true, "dontWarnAgain_combineManyPatches");
    UserSettings::standard().setValue(true, "dontWarnAgain_renumberProgramChanges");
    UserSettings::standard().setValue(true, "dontWarnAgain_deleteChannelAliases");
    // "drag" is no command but is turned into a drop below. It stands here three times among 19
    // entries, which makes it three times as frequent as any other.
    const char* commands[] = {"addPatch", "addSet", "addSetFromSelection", "newPatchFromSelection", "duplicate", "cut",
        "copy", "paste", "pasteAsAlias", "delete_", "disableSelection", "enableSelection", "moveAgain", "collapse",
        "expand", "renumberProgramChanges", "drag", "drag", "drag"};
    // The fixed seed repeats the sequence in the next run, so a failure can be looked into.
    std::mt19937 random(7);
    const auto anyNode = [&] {
        const auto all = document.concert()->allNodes();
        return all[qsizetype(random() % size_t(all.size()))];
    };
    // Maps each undo state to the concert as it was then. A step that registers nothing leaves the
    // state alone and writes its entry anew. The walk back and forth below looks up what the
    // concert must be at each stop.
    std::map<qint64, std::string> trees {{undo.state(), everything()}};
    for (int step = 0; step < 400; ++step) {
        WsNodes selection {anyNode()};
        // Adds another node with a chance of one half each time. The same node can come twice, and
        // the concert or a set can come together with its own children.
        while (random() % 2)
            selection.append(anyNode());
        list.selectItemsByExtendingSelection(selection, false);
        // Keeps the concert small: with 16 channels or 26 patches the step is a deletion, and so
        // on until both counts are within their limits again.
        const bool isCrowded = mixer()->channels().size() > 15 || document.concert()->patchCount() > 25;
        const std::string command = isCrowded ? "delete_" : commands[random() % std::size(commands)];
        if (command != "drag") {
            run(command.c_str());
        } else if (const auto data = list.writeItems(list.selectedNodes())) {
            const auto target = anyNode();
            const auto parent = target->parent();
            // A target with a parent is mostly taken as a place, right in front of it; one time in
            // three the drop goes onto the node. The concert has no parent, so a drop on it is
            // always of the second kind. One drop in four copies.
            drop(*data,
                parent && random() % 3 ? PatchListDropTarget {parent, parent->indexOfChild(*target)}
                                       : PatchListDropTarget {target},
                random() % 4 ? Qt::NoModifier : Qt::ControlModifier);
        }
        // A patch may lie in a set of the concert, which is depth 2, and a set directly in the
        // concert, which is depth 1. A set within a set would break this.
        for (const auto& node : document.concert()->allNodes())
            ASSERT_LE(node->depth(), node->isPatch() ? 2 : 1) << command;
        trees[undo.state()] = everything();
    }
    // run() passes over refused commands in silence. This makes sure that more than half of the
    // steps changed something, or the walk below would prove little.
    ASSERT_GT(trees.size(), 200u);
    while (undo.canUndo()) {
        // Read before the undo, since afterwards the list shows the name of the next step.
        const auto name = undo.undoActionName().toStdString();
        undo.undo();
        ASSERT_EQ(everything(), trees[undo.state()]) << "undo of " << name;
    }
    // The map is ordered by state, so its first entry is the concert before the first step and its
    // last entry the one after the final step.
    EXPECT_EQ(everything(), trees.begin()->second);
    while (undo.canRedo()) {
        const auto name = undo.redoActionName().toStdString();
        undo.redo();
        ASSERT_EQ(everything(), trees[undo.state()]) << "redo of " << name;
    }
    EXPECT_EQ(everything(), trees.rbegin()->second);
    EXPECT_TRUE(mixer()->debugAuditSignalFlow());
    UserSettings::standard().remove("dontWarnAgain_combineManyPatches");
    UserSettings::standard().remove("dontWarnAgain_renumberProgramChanges");
    UserSettings::standard().remove("dontWarnAgain_deleteChannelAliases");
}

TEST_F(ArrangingPatches, copiesHaveChannelsOfTheirOwnOrAliases)
{
    const auto original = node("A")->channels().first();
    // An unusual level, by which a copy of this strip can be recognised.
    original->setLongVolume(0x30000000);
    choose("A");
    run("copy");
    // With the concert selected the paste goes to the front of the list.
    choose("");
    run("paste");
    EXPECT_EQ(tree(), "A A B C D S[x y]");
    const auto copy = document.currentNode()->channels().first();
    EXPECT_NE(copy->instID(), original->instID());
    EXPECT_EQ(copy->longVolume(), 0x30000000);
    choose("y");
    run("pasteAsAlias");
    // An alias leads to the strip of A itself, whereas the plain paste above made a strip with a
    // number of its own.
    EXPECT_EQ(document.currentNode()->channels().first()->originalChannel(), original);
    EXPECT_TRUE(original->isActive());

    choose("B x");
    run("newPatchFromSelection");
    const auto combined = document.currentNode()->channels();
    ASSERT_EQ(combined.size(), 2);
    EXPECT_EQ(combined[0]->name() + combined[1]->name(), "ofBofx");
}

TEST_F(ArrangingPatches, aCopySharesTheStripsOfItsConcertAndSetWhichItWouldDouble)
{
    // The concert's strip sounds in every patch and the set's strip in every patch of S. With
    // aliases of both and a strip of its own, x has three channels.
    const auto ofConcert = add(WsChannelType::Instrument, document.concert());
    const auto ofSet = add(WsChannelType::Instrument, node("S"));
    for (const auto& strip : {ofConcert, ofSet})
        node("x")->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    const auto shares = [&](const auto& strip) {
        // True if the current patch has an alias of exactly this strip. A copy of the strip would
        // have the same name but fail here.
        return std::ranges::any_of(document.currentNode()->channels(),
            [&](const auto& channel) { return channel->isAlias() && channel->originalChannel() == strip; });
    };
    choose("x");
    run("copy");
    // Three ways to copy x within S. y has no channel, so the patch made from "x y" also ends up
    // with three.
    for (const auto& [command, selection] :
        {std::pair("paste", "x"), {"duplicate", "x"}, {"newPatchFromSelection", "x y"}}) {
        SCOPED_TRACE(command);
        choose(selection);
        run(command);
        ASSERT_EQ(document.currentNode()->countOfChannels(), 3);
        EXPECT_TRUE(shares(ofConcert));
        EXPECT_TRUE(shares(ofSet));
        // Takes the copy away again, so that the next way starts from the same tree.
        undo.undo();
    }
    choose("A");
    run("paste");
    EXPECT_EQ(tree(), "A x B C D S[x y]");
    EXPECT_TRUE(shares(ofConcert));
    EXPECT_FALSE(shares(ofSet)) << "which is not heard there";
    // Outside S the set's strip is not heard, so the copy has one of its own instead of the alias.
    // The count stays at three and nothing falls silent.
    EXPECT_EQ(document.currentNode()->countOfChannels(), 3);
}

TEST_F(ArrangingPatches, aCopyOutsideTheSetIsHeardWithoutItsGroup)
{
    // The set's aux listens to bus 3 and the strip of x plays into it, so x is heard by way of its
    // set.
    const auto group = add(WsChannelType::Aux, node("S"));
    group->setInputIndexIsBus(3, true);
    ASSERT_TRUE(node("x")->channels().first()->setOutputIndexIsBus(3, true));
    turn();
    choose("x");
    // x stays selected, so the paste lands behind it and within S.
    run("copy");
    run("paste");
    // Looks at the last channel, because that is where the strip of x ends up in the patch made
    // from "B x" further below.
    const auto playsIntoGroup = [&] { return document.currentNode()->channels().last()->getOutputIndex()->isBus; };
    EXPECT_TRUE(playsIntoGroup()) << "the set's group hears it";
    choose("A");
    run("paste");
    EXPECT_EQ(tree(), "A x B C D S[x x y]");
    EXPECT_FALSE(playsIntoGroup());
    // The new output belongs to the paste. As a step of its own it would be on top of the undo
    // list, and one undo would leave half of the change.
    EXPECT_EQ(undo.undoActionName(), "Paste");
    choose("B x");
    run("newPatchFromSelection");
    EXPECT_FALSE(playsIntoGroup());
}

TEST_F(ArrangingPatches, aCopiedSetStillPlaysIntoTheGroupsOfItsPatches)
{
    // The aux is in a patch, x, and the strip that plays into bus 3 is in the set around it.
    // Copying the set brings both, so the copy of the strip keeps its bus.
    add(WsChannelType::Aux, node("x"))->setInputIndexIsBus(3, true);
    ASSERT_TRUE(add(WsChannelType::Instrument, node("S"))->setOutputIndexIsBus(3, true));
    turn();
    choose("S");
    run("copy");
    run("paste");
    EXPECT_EQ(tree(), "A B C D S[x y] S[x y]");
    EXPECT_TRUE(document.concert()->children().last()->channels().first()->getOutputIndex()->isBus);
}

TEST_F(ArrangingPatches, aPatchThatLeavesItsSetIsHeardWithoutItsGroup)
{
    // B listens to bus 3 as well, but B is another patch and can't be heard with x. Its aux must
    // not count as a reason to leave the strip on the bus.
    add(WsChannelType::Aux, node("B"))->setInputIndexIsBus(3, true);
    const auto group = add(WsChannelType::Aux, node("S"));
    group->setInputIndexIsBus(3, true);
    // Output 1 differs from the first output, 0, so the result below can only come from the set's
    // group.
    group->setOutputIndexIsBus(1, false);
    const auto strip = node("x")->channels().first();
    ASSERT_TRUE(strip->setOutputIndexIsBus(3, true));
    turn();
    choose("x");
    run("addSetFromSelection");
    EXPECT_FALSE(strip->getOutputIndex()->isBus);
    EXPECT_EQ(strip->getOutputIndex()->index, 1) << "as with the group of its set";
    // Ends the action before the undo, which then has to bring back the place in the tree and the
    // output together.
    turn();
    undo.undo();
    EXPECT_TRUE(strip->getOutputIndex()->isBus);
    undo.redo();
    EXPECT_FALSE(strip->getOutputIndex()->isBus);
    // Nobody listens to bus 5. The move below goes from one place in the concert to another, so
    // the strip hears the same groups as before and its output must be left alone.
    const auto unheard = node("A")->channels().first();
    ASSERT_TRUE(unheard->setOutputIndexIsBus(5, true));
    turn();
    choose("A");
    drop(*list.writeItems(list.selectedNodes()), {document.concert(), 2});
    EXPECT_EQ(tree().substr(0, 3), "B A");
    EXPECT_TRUE(unheard->getOutputIndex()->isBus) << "in the same place of the tree";
}

TEST_F(ArrangingPatches, aCopyMadeWhileComparingIsWhatIsHeard)
{
    const auto original = node("A")->channels().first();
    const auto saved = original->longVolume();
    // Marks the present levels as the saved ones. The change below then gives the comparison two
    // different levels.
    mixer()->concertWasSaved();
    original->setLongVolume(0x30000000);
    turn();
    // While comparing, the strip plays its saved level. The copy is made in that state and must
    // take over that level, and the original must find its changed one again afterwards.
    original->setCompareActive(true);
    choose("A");
    run("duplicate");
    const auto copy = document.currentNode()->channels().first();
    ASSERT_NE(copy, original);
    EXPECT_EQ(copy->longVolume(), saved);
    original->setCompareActive(false);
    EXPECT_EQ(original->longVolume(), 0x30000000);
}

TEST_F(ArrangingPatches, aCopyDrivesTheConcertsChannelsAsItsOriginalDoes)
{
    const auto own = node("x")->channels().first();
    const auto delay = add(WsChannelType::Aux, document.concert());
    delay->setName("Delay");
    const auto volumeOf = [](const auto& channel) {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, kPnVolume);
    };
    const auto ofSet = add(WsChannelType::Instrument, node("S"));
    ofSet->setName("Set");
    // Of the four strips that the knob drives, the last belongs to B and is not heard in x. A copy
    // of x is therefore expected to drive three.
    node("x")->setParameterMappingsForPluginIdentity(
        {volumeOf(own), volumeOf(delay), volumeOf(ofSet), volumeOf(node("B")->channels().first())}, "Knob");
    turn();
    for (const char* original : {"x", "S"}) {
        const auto before = document.concert()->allNodes();
        choose(original);
        run("duplicate");
        // Undo and redo before the check, so that the mappings are examined as redo leaves them.
        undo.undo();
        undo.redo();
        QStringList driven;
        // Nodes that were not there before the command are the copies.
        for (const auto& copy : document.concert()->allNodes())
            for (const auto& mapping : copy->parameterMappingsForPluginIdentity("Knob"))
                if (!before.contains(copy)) {
                    driven.append(mapping->parameterMapping()->targetName());
                    // The cast to a reference throws if a mapping is of another kind, which fails
                    // the test.
                    const auto& ofChannel = dynamic_cast<const WsChannelBasedParameterMapping&>(*mapping);
                    EXPECT_TRUE(copy->effectiveChannels().contains(ofChannel.channel()))
                        << driven.join(' ').toStdString();
                }
        // The copy of x from the first round is still in S when S is duplicated. The new set thus
        // holds two such patches and the three names come twice.
        EXPECT_EQ(driven.join(' '), original == QString("x") ? "ofx Delay Set" : "ofx Delay Set ofx Delay Set")
            << original;
    }
}

TEST_F(ArrangingPatches, aMovedPatchLeavesTheStripsOfItsFormerSet)
{
    const auto volumeOf = [](const auto& channel) {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, kPnVolume);
    };
    const auto x = node("x");
    const auto pad = add(WsChannelType::Instrument, node("S")), delay = add(WsChannelType::Aux, document.concert());
    // One target from the set, one from the concert and one of its own. Only the first becomes
    // inaudible when x leaves S, and it comes first so that sliced(1) below is the expected rest.
    x->setParameterMappingsForPluginIdentity({volumeOf(pad), volumeOf(delay), volumeOf(x->channels().first())}, "Knob");
    const auto driven = [&] {
        WsChannels channels;
        for (const auto& mapping : x->parameterMappingsForPluginIdentity("Knob"))
            channels.append(dynamic_cast<const WsChannelBasedParameterMapping&>(*mapping).channel());
        return channels;
    };
    const auto before = driven();
    ASSERT_EQ(before, WsChannels({pad, delay, x->channels().first()}));
    turn();
    choose("x");
    // Index 2 is behind y, so x moves but stays in S and keeps all three targets.
    drop(*list.writeItems(list.selectedNodes()), {node("S"), 2});
    EXPECT_EQ(driven(), before) << "in the same set";
    auto& stage = document.corvinaEngine()->workspaceCenter();
    stage.bindToCurrentThread();
    bool isKeyboardShownAnew = false;
    // Watches for the notice that tells the stage to set up its keyboard again. The set's strip no
    // longer sounds in x after the move, so its layer has to go from there.
    const auto observation = stage.addObserver(WsCorvinaEngine::workspaceKeyboardSetupChangedNotification,
        document.corvinaEngine(), [&] { isKeyboardShownAnew = true; });
    drop(*list.writeItems(list.selectedNodes()), {document.concert(), 0});
    EXPECT_EQ(driven(), before.sliced(1));
    // Does by hand what the calculating thread does, so that the notice arrives within this test.
    document.corvinaEngine()->calculateThreadDeliverWithSetup(nullptr);
    EXPECT_TRUE(isKeyboardShownAnew) << "it has shown the layer of the set, too";
    stage.unbind();
    undo.undo();
    EXPECT_EQ(driven(), before);
    undo.redo();
    EXPECT_EQ(driven(), before.sliced(1));
}

TEST_F(ArrangingPatches, aPatchFromAnotherConcertDrivesTheMasterIfTheControlDoesSoThere)
{
    // Maps the control "Shared" in a concert as well as in a patch, but "Other" in patches alone.
    // In the second concert "Shared" then drives the master and "Other" drives nothing, which is
    // the difference the paste must respect.
    const auto mapMaster = [](const ArrangedConcert& concert, const std::shared_ptr<WsAbstractNode>& node) {
        const auto master =
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(concert.mixer()->masterChannel(), kPnVolume);
        const auto own = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(
            concert.node("x")->channels().first(), kPnPan);
        const bool isPatch = node->isPatch();
        for (const char* control : {"Shared", "Other"})
            if (isPatch || control == QString("Shared"))
                node->setParameterMappingsForPluginIdentity(
                    isPatch ? WsMappings {master, own} : WsMappings {master}, control);
    };
    mapMaster(*this, node("x"));
    for (const char* control : {"Shared", "Other"}) {
        const auto pan = node("x")->mappingForPluginIdentityAtIndex(control, 1)->parameterMapping();
        // Gives the pan, second behind the master's volume, half of its range and makes it follow
        // that first target.
        pan->setScalingGraph({{0, 0}, {1, 0.5}});
        pan->setGraphFollowsFirstTarget(true);
    }
    // A third control with the same two targets, turned round so that the pan comes first and the
    // master second.
    node("x")->setParameterMappingsForPluginIdentity(
        node("x")->parameterMappingsForPluginIdentity("Other"), "Reordered");
    node("x")->moveVirtualMappingAtIndexToIndexForPluginIdentity(1, 0, "Reordered");
    choose("x");
    run("copy");
    ArrangedConcert other;
    mapMaster(other, other.document.concert());
    other.choose("D");
    other.run("paste");
    const auto pasted = other.document.currentNode();
    ASSERT_EQ(pasted->name(), "x");
    const auto shared = pasted->parameterMappingsForPluginIdentity("Shared");
    // The receiving concert drives its master with this control, so the pasted patch keeps both
    // targets, with the master now being that of the other concert.
    ASSERT_EQ(shared.size(), 2);
    EXPECT_EQ(
        dynamic_cast<const WsChannelBasedParameterMapping&>(*shared[0]).channel(), other.mixer()->masterChannel());
    EXPECT_FALSE(shared[0]->parameterMapping()->hasSavedValue()) << "the level of the other concert";
    EXPECT_FALSE(shared[1]->parameterMapping()->storedGraph().isEmpty());
    const auto alone = pasted->parameterMappingsForPluginIdentity("Other");
    // The master is gone from here, so the pan moves up to first place. Its graph related to a
    // target that no longer exists and is dropped.
    ASSERT_EQ(alone.size(), 1);
    EXPECT_TRUE(alone[0]->parameterMapping()->storedGraph().isEmpty()) << "it covers its whole range now";
    // The master is gone here, too, but the pan had the first place already and its graph was its
    // own. It keeps it.
    const auto reordered = pasted->mappingForPluginIdentityAtIndex("Reordered", 0);
    ASSERT_TRUE(reordered);
    EXPECT_FALSE(reordered->parameterMapping()->storedGraph().isEmpty()) << "it was the first one before";
}

TEST_F(ArrangingPatches, aPasteForWhichThereAreTooFewChannelsLeavesNone)
{
    // With a second strip A needs two channels, while the loop below leaves room for one. The
    // paste can thus begin but not be completed.
    add(WsChannelType::Instrument, node("A"));
    choose("A");
    run("copy");
    while (mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument) > 1)
        mixer()->createChannelWithType(WsChannelType::Instrument);
    turn();
    const auto before = everything();
    const AlertAnswer answer("OK");
    run("paste");
    EXPECT_EQ(answer.messages().size(), 1);
    // The strip that still found room must be given back. The text includes the count of channels,
    // so one left in the mixer would show.
    EXPECT_EQ(everything(), before);
    EXPECT_EQ(mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument), 1);
}

TEST_F(ArrangingPatches, anAliasThatIsCutWithItsChannelFollowsIt)
{
    // The alias is read first.
    node("x")->addChannelInteractively(
        WsChannelAlias::aliasOfChannel(add(WsChannelType::Instrument, node("y"))), false);
    // x lies in front of y and holds the alias, so the paste meets the alias while the strip that
    // it refers to is still to come.
    choose("S");
    run("cut");
    run("paste");
    ASSERT_EQ(tree(), "A B C D S[x y]");
    // The alias must lead to the strip that came in with y. The nodes are looked up by name again,
    // after the paste.
    EXPECT_EQ(node("x")->channels().last()->originalChannel(), node("y")->channels().first());
}

TEST_F(ArrangingPatches, aCopiedStripKeepsItsKeysWhenAnAliasIsCopiedWithIt)
{
    node("C")->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    choose("A C");
    run("duplicate");
    // The selection holds the two copies in tree order, so the first is that of A, which owns the
    // strip. value() gives null for what is missing, and the check below fails instead of the
    // program.
    const auto copy = list.selectedNodes().value(0)->channels().value(0);
    ASSERT_TRUE(copy && copy->keyboardLayer());
    // The layer hands the played keys to one engine. It has to be that of the copy and not that of
    // the strip it was copied from.
    EXPECT_EQ(copy->keyboardLayer()->channelEngine(), copy->channelEngine()) << "it would be silent";
}

TEST_F(ArrangingPatches, copiesInAnotherConcertBringTheStripsThatTheyShare)
{
    const auto shared = node("A")->channels().first();
    for (const char* name : {"C", "D"})
        node(name)->addChannelInteractively(WsChannelAlias::aliasOfChannel(shared), false);
    shared->setLongVolume(0x30000000);
    // The file holds the strip itself, while the clipboard below holds two aliases without the
    // patch that owns their strip.
    const auto file = exported("A").first();
    choose("C D");
    run("copy");

    ArrangedConcert other;
    // Pastes the two patches and checks that they share one strip, then returns that of the first
    // for the checks that differ.
    const auto pastedChannels = [&](const char* command) {
        other.run(command);
        const auto pasted = other.list.selectedNodes();
        EXPECT_EQ(pasted.size(), 2);
        const auto channel = pasted[0]->channels().value(0);
        EXPECT_EQ(channel->name(), "ofA");
        EXPECT_EQ(pasted[1]->channels().value(0)->originalChannel(), channel->originalChannel());
        return channel;
    };
    const AlertAnswer answer("Add");
    // The owner did not come along, so the first pasted patch gets the strip as its own and the
    // second an alias of it.
    const auto own = pastedChannels("paste");
    EXPECT_FALSE(own->isAlias());
    EXPECT_EQ(answer.messages(), QStringList());

    // As in another version of the same concert, which may have another sound by now.
    other.undo.undo();
    // Now the other concert has the very strip that the clipboard refers to, with the same UUID.
    other.dropFiles({file}, {});
    const auto changed = other.list.selectedNodes().value(0)->channels().value(0);
    ASSERT_EQ(changed->UUID(), shared->UUID());
    changed->setLongVolume(0x11000000);
    // A plain paste brings the strip with the level that it had when it was copied and leaves the
    // one in the concert alone. As an alias it joins the strip that is there, whatever its level
    // is by now.
    EXPECT_EQ(pastedChannels("paste")->longVolume(), 0x30000000);
    EXPECT_EQ(pastedChannels("pasteAsAlias")->originalChannel(), changed);
    EXPECT_EQ(changed->longVolume(), 0x11000000);
    // Puts an alias of the strip into the concert itself, so that all patches play it. A plain
    // paste must now share it, too.
    other.document.concert()->addChannelInteractively(WsChannelAlias::aliasOfChannel(changed), false);
    EXPECT_EQ(pastedChannels("paste")->originalChannel(), changed) << "which all patches play: another would double it";
}

// As when two players join their concerts.
TEST_F(ArrangingPatches, aCopyInAnotherConcertSharesTheStripThatWasCopiedThereBefore)
{
    const auto guitar = add(WsChannelType::Instrument, document.concert());
    node("C")->addChannelInteractively(WsChannelAlias::aliasOfChannel(guitar), false);
    choose("C");
    run("copy");

    ArrangedConcert other;
    other.run("paste");
    // Nothing of the guitar is in this concert yet, so the patch has to bring it.
    EXPECT_FALSE(other.document.currentNode()->channels().value(0)->isAlias()) << "the first patch has its own";
    const auto concert = other.document.concert();
    // Copies the guitar by itself from one concert to the other, as a strip of the concert. The
    // same patch pasted again finds it there and joins it.
    const auto copied = CopiedChannels::in(CopiedChannels::dataOf({guitar}, document).get())->read(*concert, false);
    concert->addChannelInteractively(copied.first(), false);
    other.run("paste");
    const auto pasted = other.document.currentNode()->channels();
    ASSERT_EQ(pasted.size(), 1);
    EXPECT_TRUE(pasted[0]->isAlias()) << "all patches play that strip: another would double it";
    EXPECT_EQ(pasted[0]->originalChannel(), copied.first());
}

TEST_F(ArrangingPatches, aCopyOfASharedStripIsOneOfItsOwn)
{
    const auto shared = node("A")->channels().first();
    node("C")->addChannelInteractively(WsChannelAlias::aliasOfChannel(shared), false);
    turn();
    // The strip behind the first channel of the selected patch. It serves to tell an alias of A's
    // strip from an alias or strip of another.
    const auto original = [this] { return list.selectedNodes().value(0)->channels().value(0)->originalChannel(); };
    const struct {
        const char* selection;
        const char* command;
    } copies[] = {{"C", "duplicate"}, {"C D", "newPatchFromSelection"}, {"A C", "newPatchFromSelection"}};
    // In the last case both patches play the same strip, one as owner and one by alias. The new
    // patch must have one strip for them, since two would sound twice as loud.
    for (const auto& [selection, command] : copies) {
        choose(selection);
        run(command);
        EXPECT_NE(original(), shared) << command;
        EXPECT_EQ(list.selectedNodes().value(0)->countOfChannels(), 1)
            << "patches that share a strip have one together";
        undo.undo();
    }

    choose("C");
    run("cut");
    run("paste");
    // The first paste after a cut puts back what was cut, so the alias remains an alias. The
    // second paste makes a copy.
    EXPECT_EQ(original(), shared) << "it was only moved";
    run("paste");
    EXPECT_NE(original(), shared);
    // With both pastes undone, the cut patch is missing from the concert again, and the next paste
    // counts as the move once more.
    undo.undo();
    undo.undo();
    run("paste");
    EXPECT_EQ(original(), shared);
}

TEST_F(ArrangingPatches, aNewPatchFromOthersDrivesTheStripThatTheyShareAsEachOfThemDoes)
{
    const auto drive = [this](const QString& name, const char* control, int32_t parameter) {
        const auto strip = node(name)->channels().first();
        node(name)->setParameterMappingsForPluginIdentity(
            {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(strip, parameter)}, control);
    };
    for (const char* name : {"C", "D"})
        node(name)->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    // A and D turn the same thing with the same knob, C another thing with another knob. In the
    // new patch each knob must have one target, so the equal mappings of A and D have to become
    // one.
    drive("A", "Knob 1", kPnVolume);
    drive("C", "Knob 2", kPnPan);
    drive("D", "Knob 1", kPnVolume);
    turn();
    // Once with the owner of the strip and once with its aliases alone.
    for (const char* selection : {"A C D", "C D"}) {
        choose(selection);
        run("newPatchFromSelection");
        const auto made = list.selectedNodes().value(0);
        ASSERT_EQ(made->countOfChannels(), 1);
        for (const char* control : {"Knob 1", "Knob 2"}) {
            const auto mappings = made->parameterMappingsForPluginIdentity(control);
            ASSERT_EQ(mappings.size(), 1) << selection << ", " << control;
            const auto& driving = dynamic_cast<const WsAbstractChannelParameterMapping&>(*mappings[0]);
            EXPECT_EQ(driving.channel(), made->channels().first());
            // A mapping can name the right strip and still not be connected to it, so both are
            // checked.
            EXPECT_TRUE(driving.isAwakeInChannel());
        }
        undo.undo();
    }
}

// A control shows, and hardware picks up, the value of its first mapping.
TEST_F(ArrangingPatches, aNewPatchFromOthersKeepsTheOrderOfWhatAKnobDrives)
{
    // Two strips in A and two in B. In the new patch those of A have the positions 0 and 1, those
    // of B 2 and 3.
    for (const char* name : {"A", "B"})
        add(WsChannelType::Instrument, node(name));
    const auto drive = [this](const QString& name, std::initializer_list<std::pair<int, int32_t>> parameters) {
        WsMappings mappings;
        for (const auto& [strip, parameter] : parameters)
            mappings.append(WsBaseplateParameterMapping::mappingWithChannelParameterIndex(
                node(name)->channels()[strip], parameter));
        node(name)->setParameterMappingsForPluginIdentity(mappings, "Knob");
    };
    // The strips alternate on purpose. Mappings collected strip by strip would come out in another
    // order than they have here.
    drive("A", {{1, kPnPan}, {0, kPnVolume}, {1, kPnVolume}, {0, kPnPan}});
    drive("B", {{0, kPnMute}, {1, kPnPan}, {0, kPnVolume}});
    turn();
    choose("A B");
    run("newPatchFromSelection");
    const auto made = list.selectedNodes().value(0);
    std::vector<std::pair<int, int>> driven;
    for (const auto& mapping : made->parameterMappingsForPluginIdentity("Knob")) {
        const auto& driving = dynamic_cast<const WsBaseplateParameterMapping&>(*mapping);
        driven.emplace_back(made->channels().indexOf(driving.channel()), driving.index());
    }
    // First those of A unchanged, then those of B with their strips moved up by two: mute of strip
    // 0 in B becomes mute of strip 2.
    EXPECT_EQ(driven,
        (decltype(driven) {
            {1, kPnPan}, {0, kPnVolume}, {1, kPnVolume}, {0, kPnPan}, {2, kPnMute}, {3, kPnPan}, {2, kPnVolume}}));
}

TEST_F(ArrangingPatches, cutAndPasteMovesAStripWithItsAliases)
{
    const auto volumeOf = [](const auto& channel) {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, kPnVolume);
    };
    const auto strip = node("A")->channels().first();
    strip->setLongVolume(0x30000000);
    // Gives B and the set S an alias of A's strip. For S the control is set in x, one level below,
    // so the test covers a patch that drives the strip of its set.
    for (const char* name : {"B", "S"}) {
        const auto alias = WsChannelAlias::aliasOfChannel(strip);
        node(name)->insertChannelAtIndexInteractively(alias, 0, false);
        const auto driving = node(name == QString("S") ? "x" : name);
        driving->setParameterMappingsForPluginIdentity({volumeOf(alias), volumeOf(driving->channels().last())}, "Knob");
        // A value stored with the mapping, which would be lost if the paste only built a new
        // mapping for the same strip.
        driving->mappingForPluginIdentityAtIndex("Knob", 0)->parameterMapping()->setSavedValue(0x22000000);
    }
    const auto aux = add(WsChannelType::Aux, document.concert());
    // The concert's aux takes its signal from a plug-in of the strip. This connection, too, has to
    // be there again after the paste.
    aux->setSourceInstrument(strip->currentPlugInForSlot(0), 1);
    turn();
    undo.removeAllActions();
    // Where the strip is, and what the patches drive.
    const auto sharing = [&] {
        // Finds the strip by its UUID wherever it is played, with its number and the index of the
        // alias. The second part says for B and x whether the mappings are connected and which
        // value they hold, with 0 for none.
        QStringList texts;
        for (const auto& node : document.concert()->allNodes())
            for (const auto& channel : node->channels())
                if (channel->UUID() == strip->UUID())
                    texts += QString("%1 %2 %3")
                                 .arg(nameOf(*node))
                                 .arg(channel->instID())
                                 .arg(channel->channelID()->aliasIndex());
        for (const char* name : {"B", "x"})
            for (const auto& mapping : node(name)->parameterMappingsForPluginIdentity("Knob")) {
                const auto& driving = dynamic_cast<const WsAbstractChannelParameterMapping&>(*mapping);
                texts += QString("%1: %2 %3")
                             .arg(name)
                             .arg(driving.isAwakeInChannel())
                             .arg(driving.hasSavedValue() ? driving.savedValue() : 0);
            }
        return texts.join(", ").toStdString();
    };
    const auto before = everything(), shared = sharing();
    const AlertAnswer answer("Yes");
    choose("A");
    run("cut");
    // Cutting the strip takes its aliases along, so B is left with its own strip.
    EXPECT_EQ(node("B")->countOfChannels(), 1);
    const auto cut = everything();
    choose("");
    // The rounds share one clipboard, and each begins with the cut in force. The second also
    // undoes and repeats the cut, and the third pastes after that.
    for (const char* way : {"at once", "after undo", "after undoing and cutting again"}) {
        SCOPED_TRACE(way);
        run("paste");
        EXPECT_EQ(tree(), "A B C D S[x y]");
        EXPECT_EQ(sharing(), shared);
        EXPECT_EQ(node("B")->channels().first()->originalChannel(), node("A")->channels().first());
        EXPECT_EQ(node("B")->channels().first()->longVolume(), 0x30000000);
        EXPECT_EQ(aux->getSourceInstrument(), node("A")->channels().first()->currentPlugInForSlot(0));
        undo.undo();
        EXPECT_EQ(everything(), cut);
        if (way == QString("after undo")) {
            undo.undo();
            EXPECT_EQ(everything(), before);
            undo.redo();
        }
        choose("");
    }
    {
        ArrangedConcert other;
        other.run("paste");
        // In a concert that lacks the strip, the patch gets it as its own.
        EXPECT_FALSE(other.list.selectedNodes().value(0)->channels().value(0)->isAlias());
    }
    // The other concert has taken the keyboard, and the commands are for the list that has it.
    showOnScreen(view);
    view.setFocus();
    run("paste");
    EXPECT_EQ(sharing(), shared) << "also after it was pasted in another concert";
    run("paste");
    // The strip of the second copy has another UUID, so it doesn't appear in the text and the
    // aliases stay with the first.
    EXPECT_EQ(sharing(), shared) << "a second one is a copy";
    EXPECT_EQ(tree(), "A A B C D S[x y]");
    EXPECT_TRUE(mixer()->debugAuditSignalFlow());
}

TEST_F(ArrangingPatches, onlyAPastedCutBringsAStripBackToOtherPatches)
{
    // Exported before B shares the strip. The file thus holds the same patch as the cut below, but
    // knows nothing of B.
    const auto file = exported("A").first();
    const auto share = [this] {
        node("B")->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    };
    const AlertAnswer answer("Yes");
    share();
    choose("A");
    run("cut");
    ASSERT_EQ(node("B")->countOfChannels(), 1);
    dropFiles({file}, {});
    ASSERT_TRUE(node("A"));
    EXPECT_EQ(node("B")->countOfChannels(), 1) << "the file is no part of the Cut";
    undo.undo();
    // B gets its alias back with the paste, since the cut had taken it away.
    run("paste");
    ASSERT_EQ(node("B")->countOfChannels(), 2);

    // This time B gives the alias up before A is copied and deleted. The paste must go by what was
    // true then and leave B alone.
    node("B")->deleteChannelsInteractively({node("B")->channels().last()}, true);
    choose("A");
    run("copy");
    run("delete_");
    ASSERT_FALSE(node("A"));
    run("paste");
    ASSERT_TRUE(node("A"));
    EXPECT_EQ(node("B")->countOfChannels(), 1) << "B had it no longer when A was copied";
}

TEST_F(ArrangingPatches, stripsThatComeBackAfterACutCanBeCutAgain)
{
    const auto strip = node("A")->channels().first();
    // The aliases are made in the order D, C, which is not their order in the tree.
    for (const char* name : {"D", "C"})
        node(name)->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    const AlertAnswer answer("Yes");
    // The rounds build on one another: what the first paste has put back is what the next cut
    // takes away.
    for (const char* selection : {"A C", "C", "D"}) {
        choose(selection);
        run("cut");
        run("paste");
        // Read anew in each round, as the strip may be another object after a paste.
        const auto original = node("A")->channels().first();
        for (const char* name : {"C", "D"}) {
            ASSERT_EQ(node(name)->countOfChannels(), 1);
            EXPECT_EQ(node(name)->channels().first()->originalChannel(), original) << name << " after " << selection;
        }
        // Both are aliases of one strip and differ in their IDs alone. With equal IDs the next cut
        // could not tell them apart.
        EXPECT_FALSE(node("C")->channels().first()->channelID()->isEqual(*node("D")->channels().first()->channelID()));
    }
}

TEST_F(ArrangingPatches, nothingLandsInASkippedSet)
{
    const auto file = exported("B").first();
    choose("S");
    run("disableSelection");
    choose("D");
    EXPECT_TRUE(drop(*list.writeItems(list.selectedNodes()), {node("S")}));
    // A drop onto a skipped set lands behind it, so the patch stays playable.
    EXPECT_EQ(tree(), "A B C -S[-x -y] D");
    EXPECT_TRUE(dropFiles({file}, {node("S")}));
    EXPECT_EQ(tree(), "A B C -S[-x -y] B D");
    choose("S");
    run("addPatch");
    // Two spaces behind the set stand for the new patch without a name.
    EXPECT_EQ(tree(), "A B C -S[-x -y]  B D") << "where the user sees the new patch";
}

TEST_F(ArrangingPatches, aFolderOfDamagedFilesGetsOneMessage)
{
    const auto good = exported("A").first();
    const auto sounds = QString::fromStdString(folder.path() / "Sounds");
    // Named so that it comes behind the twenty damaged files. Reading must go on after a failure
    // to reach it.
    ASSERT_TRUE(QDir().mkpath(sounds) && QFile::rename(good, sounds + "/Z.patch"));
    QStringList settings;
    for (int number = 0; number < 20; ++number) {
        folder.write("Sounds/" + std::to_string(number) + ".patch", "x");
        settings.append(QString::fromStdString(folder.write(std::to_string(number) + ".cst", "x")));
    }
    const auto before = document.concert()->patchCount();
    {
        const AlertAnswer answer("OK");
        // One readable patch is enough for the folder to be accepted, and the others share one
        // message.
        EXPECT_TRUE(dropFiles({sounds}, {node(""), 0}));
        EXPECT_EQ(answer.messages(), QStringList("Can't open Patches / Sets"));
        EXPECT_EQ(document.concert()->patchCount(), before + 1) << "the good one comes last";
    }
    const AlertAnswer answer("OK");
    // Nothing here can be read, so the drop is refused. The files are dropped one by one and not
    // as a folder, and still there must be far fewer messages than files.
    EXPECT_FALSE(dropFiles(settings, {node(""), 0}));
    EXPECT_LT(answer.messages().size(), 5);
}

// Each costs more than the one before, so thousands would keep the window busy for hours.
TEST_F(ArrangingPatches, theUserCanEndTheDropOfVeryManyPatches)
{
    const auto file = exported("C").first();
    const auto pack = QString::fromStdString(folder.path() / "Pack");
    constexpr int numFiles = 5000;
    QDir().mkpath(pack);
    QStringList files;
    for (int i = 0; i < numFiles; ++i) {
        files << QString("%1/%2.patch").arg(pack).arg(i);
        // Links to one file, so that 5000 patches don't have to be written.
        QFile::link(file, files.last());
    }
    for (const auto& dropped : {QStringList(pack), files}) {
        SCOPED_TRACE(dropped.size());
        const auto before = document.concert()->patchCount();
        // dropFiles() keeps this thread until the drop has ended, so the key must come from
        // another. The future is kept in a variable because its destructor waits for the thread,
        // which would otherwise happen before the drop.
        const auto user = std::async(std::launch::async, [] {
            outputOf(
                "timeout 60 xdotool search --sync --onlyvisible --name '^Progress$' windowfocus --sync key Escape");
        });
        EXPECT_TRUE(dropFiles(dropped, {node(""), 0}));
        // Ending the drop keeps the patches that were read so far, and a single undo removes them.
        EXPECT_LT(document.concert()->patchCount(), numFiles);
        EXPECT_GT(document.concert()->patchCount(), before);
        undo.undo();
        EXPECT_EQ(document.concert()->patchCount(), before);
    }
}

TEST_F(ArrangingPatches, aFolderKeepsTheOrderThatFileManagersShow)
{
    const auto pack = QString::fromStdString(folder.path() / "Show");
    QDir().mkpath(pack);
    // Numbers count by value and the shorter name comes first: 2, 2 Outro, 10. That gives D, C, A.
    // Compared letter by letter, "10" would be in front. The patches keep the names stored in the
    // files.
    for (const auto& [name, patch] : {std::pair("10", "A"), std::pair("2 Outro", "C"), std::pair("2", "D")})
        ASSERT_TRUE(QFile::rename(exported(patch).first(), QString("%1/%2.patch").arg(pack, name)));
    EXPECT_TRUE(dropFiles({pack}, {node(""), 0}));
    EXPECT_EQ(tree(), "D C A A B C D S[x y]");
}

TEST_F(ArrangingPatches, nobodyLosesASharedStripUnasked)
{
    const auto alias = WsChannelAlias::aliasOfChannel(node("A")->channels().first());
    node("C")->addChannelInteractively(alias, false);
    const auto file = exported("B").first(), set = exported("S").first(), setting = settingFile("Lead.cst");
    turn();
    undo.removeAllActions();
    const auto before = everything();
    // Four ways in which A can lose the strip that C shares. Each has to ask the same question
    // before it does so.
    const struct {
        const char* what;
        std::function<void()> run;
    } cases[] = {
        {"delete", [&] { run("delete_"); }},
        {"cut", [&] { run("cut"); }},
        {"load a patch", [&] { list.loadPatch(file), turn(); }},
        {"load a setting", [&] { list.loadPatch(setting), turn(); }},
    };
    for (const auto& [what, run] : cases) {
        SCOPED_TRACE(what);
        for (const char* button : {"No", "Yes"}) {
            const AlertAnswer answer(button);
            choose("A");
            run();
            EXPECT_EQ(answer.messages(), QStringList("Confirm Channel Delete"));
            // C has one channel if the answer was No and none after Yes, which is compared as 1 or
            // 0 with the truth of the answer.
            EXPECT_EQ(node("C")->countOfChannels(), QString(button) == "No");
            EXPECT_EQ(undo.canUndo(), QString(button) == "Yes");
            // After No there is nothing to undo, and the concert must be unchanged all the same.
            undo.undo();
            EXPECT_EQ(everything(), before);
        }
    }
    const AlertAnswer nobodyAsks("");
    // Takes the alias from C. The copy, the paste and the undo that follow make new aliases and
    // remove them, and a leftover would make the next deletion ask.
    alias->parent()->removeChannelInteractively(alias, false);
    choose("A S");
    run("copy");
    run("pasteAsAlias");
    undo.undo();
    EXPECT_TRUE(node("A")->channels().first()->aliases().isEmpty()) << "undo has removed them";
    // Undoes the removal from C, so the strip is shared again for the last two deletions.
    undo.undo();
    choose("A C");  // the alias goes, too
    run("delete_");
    EXPECT_EQ(tree(), "B D S[x y]");
    undo.undo();
    // C holds just the alias. Deleting it costs no other patch its strip, so there is nothing to
    // ask.
    choose("C");
    run("delete_");
    EXPECT_EQ(tree(), "A B D S[x y]");
}

TEST_F(ArrangingPatches, whatEndsAfterAProgramChangeLeavesItsPatchPlaying)
{
    node("C")->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    const auto file = exported("B").first();
    turn();
    undo.removeAllActions();
    const auto programChange = [this] { select(node("D")); };
    // Takes the data before the program change and drops it afterwards, as when a pedal is pressed
    // while the mouse is dragging.
    const auto dragTo = [&](const char* set, Qt::KeyboardModifiers keys) {
        const auto dragged = list.writeItems(list.selectedNodes());
        programChange();
        drop(*dragged, {node(set)}, keys);
    };
    const struct {
        const char* what;
        std::function<void()> run;
        const char* tree;
    } cases[] = {
        {"deletion", [&] { run("delete_"); }, "B C D S[x y]"},
        {"loading", [&] { list.loadPatch(file); }, "B B C D S[x y]"},
        {"move", [&] { dragTo("S", {}); }, "B C D S[x y A]"},
        {"copy", [&] { dragTo("S", Qt::ControlModifier); }, "A B C D S[x y A]"},
        {"new strip, cancelled",
            [&] { run("addPatchWithChannelStrip"), programChange(), list.didCancelCreateChannel(); }, "A B C D S[x y]"},
    };
    for (const auto& [what, run, tree] : cases) {
        SCOPED_TRACE(what);
        const AlertAnswer answer("Yes");
        choose("A");
        // Fires when events are next handled. If that is within a question, the patch changes
        // while it is open. If it is not, no window is modal and the case itself has made the
        // change.
        QTimer::singleShot(0, &list, [&] {  // while a question is open
            if (QApplication::activeModalWidget())
                programChange();
        });
        run();
        turn();
        EXPECT_EQ(this->tree(), tree);
        // The command must not select its own result, as it otherwise does, because D is what is
        // being played by then.
        EXPECT_EQ(document.currentNode(), node("D"));
        EXPECT_EQ(list.selectedNodes(), WsNodes {node("D")});
        undo.undo();
        EXPECT_EQ(this->tree(), "A B C D S[x y]");
    }
}

TEST_F(ArrangingPatches, undoAndRedoGiveBackWhatWasSelectedAndOpen)
{
    const auto set = node("S");
    // Whether S is open matters, because the children of a closed set have no visible rows to be
    // selected in.
    const struct {
        const char* command;
        const char* selection;
        bool isOpen;
    } cases[] = {
        {"delete_", "S", false},
        {"delete_", "S", true},
        {"delete_", "B S x", true},
        {"cut", "A S", false},
        {"disableSelection", "S", true},
        {"disableSelection", "A S", false},
        {"disableSelection", "S x", true},
    };
    for (const auto& [command, selection, isOpen] : cases) {
        SCOPED_TRACE(std::string(command) + " of " + selection + (isOpen ? ", open" : ""));
        choose("S");
        run(isOpen ? "expand" : "collapse");
        choose(selection);
        const auto selected = list.selectedNodes();
        WsNodes selectedAfterwards;
        // First the command itself and then its redo. Both must lead to the same selection, and
        // each undo back to the one before the command.
        for (int round = 0; round < 2; ++round) {
            round == 0 ? run(command) : undo.redo();
            turn();
            if (round == 0)
                selectedAfterwards = list.selectedNodes();
            EXPECT_EQ(list.selectedNodes(), selectedAfterwards);
            undo.undo();
            turn();
            EXPECT_EQ(tree(), "A B C D S[x y]");
            EXPECT_EQ(list.selectedNodes(), selected);
            EXPECT_EQ(set->expanded(), isOpen);
        }
    }
}

TEST_F(ArrangingPatches, redoneDeletionFindsTheNextPatchAlsoInAClosedSet)
{
    choose("x");
    run("delete_");
    undo.undo();
    choose("S");
    run("collapse");
    // x and y are hidden now, yet the redo has to select y, which was next when the patch was
    // deleted.
    undo.redo();
    turn();
    EXPECT_EQ(list.selectedNodes(), WsNodes {node("y")});
}

TEST_F(ArrangingPatches, newPatchesHaveProgramChangesOfTheirOwn)
{
    // Numbers the patches from 0 in tree order. Deleting B then leaves a gap at 1, so a new patch
    // can't simply take the count of patches: that would be 5, which y has.
    document.concert()->reorderPatchChangeNumbers();
    choose("B");
    run("delete_");
    const auto settingPath = settingFile("Lead.cst");
    const auto isAlone = [&](const char* how) {
        const auto made = std::dynamic_pointer_cast<WsPatch>(document.currentNode());
        ASSERT_TRUE(made && made->hasProgramChange()) << how;
        // Counts the patches that answer this number. The new patch itself must be the only one.
        EXPECT_EQ(document.concert()->programChangeCount(made->patchChangeNumber()), 1) << how;
    };
    choose("A");
    run("addPatch");
    isAlone("new");
    choose("A C");
    run("newPatchFromSelection");
    isAlone("from a selection");
    EXPECT_TRUE(dropFiles({settingPath}, {node(""), 0}));
    isAlone("for a channel strip");
}

TEST_F(ArrangingPatches, copiedAndImportedPatchesLeaveTheOthersTheirProgramChanges)
{
    const auto& concert = document.concert();
    concert->reorderPatchChangeNumbers();
    const auto before = concert->patches();
    const auto files = exported("A") + exported("S");
    choose("S");
    run("duplicate");
    EXPECT_TRUE(dropFiles(files, {node(""), 0}));
    turn();
    // S has two patches and comes in twice, by duplicating and from its file, and A comes once
    // from its file: 2 * 2 + 1 = 5 beside the six that were there.
    EXPECT_EQ(concert->patchCount(), 2 * 2 + 1 + before.size());
    for (int number = 0; number < concert->patchCount(); ++number)
        EXPECT_EQ(concert->programChangeCount(number), 1) << number;
    // The six older patches keep 0 to 5, so the new ones must have moved to the numbers behind.
    for (int number = 0; number < before.size(); ++number)
        EXPECT_TRUE(before[number]->engineNode()->answersProgramChange(number)) << number;

    choose("D");
    run("cut");
    run("paste");
    const auto pasted = std::dynamic_pointer_cast<WsPatch>(document.currentNode());
    EXPECT_EQ(pasted->name() + QString::number(pasted->patchChangeNumber()), "D3") << "its number was free";
}

TEST_F(ArrangingPatches, aCopiedPatchMovesAllTargetsOfAControlAsTheOriginalDoes)
{
    const auto original = node("B");
    const Key knob("Knob");
    const WsController message(WsMIDIPortReference::all(), 0, 20, WsController::Absolute, 0, 7);
    original->setParameterMappingsForPluginIdentity(
        {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(original->channels().first(), kPnVolume),
            WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, message)},
        knob);
    const TransformGraph upperHalf {{0, 0.5}, {1, 1}};
    const auto second = original->mappingForPluginIdentityAtIndex(knob, 1)->parameterMapping();
    second->setScalingGraph(upperHalf);
    second->setGraphFollowsFirstTarget(true);
    // Puts an empty target between the two, so the MIDI message becomes the third. The copy must
    // keep the gap, or the graph would be found at another index.
    original->newVirtualMappingAtIndexForPluginIdentity(1, knob);
    choose("B");
    run("duplicate");
    const auto copy = document.currentNode();
    ASSERT_NE(copy, original);
    const auto mappings = copy->virtualMappingsForPluginIdentity(knob);
    ASSERT_EQ(mappings.size(), 3);
    EXPECT_EQ(mappings[1]->kind(), WsMapping::Kind::None) << "the tab that is still empty";
    EXPECT_EQ(mappings[2]->parameterMapping()->storedGraph(), upperHalf);
}

TEST_F(ArrangingPatches, theControlsOfAPatchFromOthersDoWhatTheyDoThere)
{
    const Key fader("Fader"), knob("Knob"), master("Master"), button("Button"), text("Text");
    const auto map = [&](const QString& name, const Key& control, const std::shared_ptr<WsMapping>& mapping) {
        node(name)->setParameterMappingsForPluginIdentity({mapping}, control);
    };
    const auto parameter = [&](const QString& name, int index) {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(node(name)->channels().first(), index);
    };
    const auto action = [&](WsAction action) {
        return WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int(action), {}, &document);
    };
    add(WsChannelType::Instrument, node(""));
    // Both controls are mapped in the concert and in B. B overrides the concert for the fader
    // below but not for the knob, so there the concert's mapping is in force although B has one of
    // its own.
    for (const auto& control : {fader, knob}) {
        map("", control, parameter("", kPnVolume));
        map("B", control, parameter("B", kPnMute));
    }
    const auto pan = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(mixer()->masterChannel(), kPnPan);
    map("", master, parameter("", kPnVolume));
    map("B", master, pan);
    // A and B disagree about the button. The new patch can follow one of them, and that is the
    // first.
    map("A", button, action(WsAction::NextPatch));
    map("B", button, action(WsAction::PreviousPatch));
    const auto twin = node("B")->engineNode();
    for (const auto& control : {fader, master, text})
        twin->parameterMappingMap()->setOverrideForKey(true, control);
    // A sets the font of the text and B its words. The new patch has to take over the words
    // although A, the first patch, has an entry for the same control.
    node("A")->engineNode()->dictForIdentity(text)->setObjectForKey("Bold", Key("font"));
    twin->dictForIdentity(text)->setObjectForKey("Verse", Key("text"));
    twin->dictForIdentity(text)->setContainsForKey(true, Key("text"));
    choose("A B");
    run("newPatchFromSelection");
    const auto made = document.currentNode();
    EXPECT_EQ(made->name(), "Untitled Patch");
    EXPECT_FALSE(made->isParentMappingInForceForIdentity(fader));
    EXPECT_TRUE(made->isParentMappingInForceForIdentity(knob)) << "the concert's mapping holds in B, too";
    EXPECT_EQ(made->engineNode()->dictForIdentity(text)->effectiveObjectForKey(Key("text")), "Verse");
    // Asks for the mapping in effect, whether it comes from the patch or from the concert, and
    // accepts exactly one.
    const auto does = [&](const Key& control, const std::shared_ptr<WsMapping>& mapping) {
        const auto mappings = made->effectiveParameterMappingsForPluginIdentity(control);
        return mappings.size() == 1 && mappings[0]->isEqual(*mapping);
    };
    EXPECT_TRUE(does(master, pan));
    EXPECT_TRUE(does(button, action(WsAction::NextPatch))) << "as in the first patch";
    // The strip of B comes last in the new patch. B's mapping has to drive that strip and no
    // longer the one in B.
    EXPECT_TRUE(
        does(fader, WsBaseplateParameterMapping::mappingWithChannelParameterIndex(made->channels().last(), kPnMute)));
    undo.undo();
    undo.redo();
    turn();
    EXPECT_TRUE(does(master, pan) && does(button, action(WsAction::NextPatch)));
}

// A channel that fails as soon as it is written to an archive, which happens in each of the three
// commands below before anything is changed.
struct Unwritable : WsAbstractChannel {
    using WsAbstractChannel::WsAbstractChannel;
    void encodeWithCoder(Coder&) const override { throw ArchiveError("It cannot be written."); }
};

TEST_F(ArrangingPatches, whatCannotBeCopiedIsNotCut)
{
    const auto id = std::make_shared<WsChannelID>(WsChannelType::Instrument, 99);
    node("B")->addChannelInteractively(make<Unwritable>(id), false);
    turn();
    for (const char* command : {"copy", "cut", "duplicate"}) {
        const AlertAnswer answer("OK");
        choose("B");
        run(command);
        EXPECT_EQ(answer.messages().size(), 1) << command;
        // For "cut" this is the point: what did not reach the clipboard must still be in the
        // concert.
        EXPECT_EQ(tree(), "A B C D S[x y]") << command;
    }
}

TEST_F(ArrangingPatches, moveAgainCollectsPatchesBehindTheLastDrop)
{
    choose("D");
    // Sets the place that moveAgain goes by. Each further patch lands behind the one moved before,
    // so D, A and C follow one another in S.
    drop(*list.writeItems(list.selectedNodes()), {node("S"), 1});
    for (const char* name : {"A", "C"}) {
        choose(name);
        run("moveAgain");
    }
    EXPECT_EQ(tree(), "B S[x D A C y]");
}

TEST_F(ArrangingPatches, nodesAreInsertedByTheirPositionInTheWholeTree)
{
    EXPECT_EQ(list.nodeAtIndex(6), node("x"));
    EXPECT_EQ(list.indexInHierarchy(node("S")), 5);
    // The concert counts as 0, so A is 1 and x is 6. The indexes apply one after the other: C at 1
    // pushes the rest back, and then 7 is the first place within S. At 8 the set would be inside
    // S, so it goes behind it.
    list.addNodesFromArchiverAtIndexes(list.archiveNodes({ node("C"), node("D"), node("S") }), { 1, 7, 8 });
    EXPECT_EQ(tree(), "C A B C D S[D x y] S[x y]");
}

TEST_F(ArrangingPatches, cancellingTheFirstChannelLeavesNoTrace)
{
    choose("B");
    document.updateChangeCount(Document::ChangeKind::Cleared);
    run("addPatchWithChannelStrip");
    EXPECT_TRUE(list.creatingNewPatch());
    // The new patch is in the concert while the user chooses its channel: six and one more.
    // Cancelling has to take it out again.
    EXPECT_EQ(document.concert()->patchCount(), 7);
    list.didCancelCreateChannel();
    turn();
    EXPECT_EQ(tree(), "A B C D S[x y]");
    EXPECT_EQ(document.currentNode(), node("B"));
    // The last of the three finds an undo group that was opened for the new patch and not closed,
    // which would swallow the user's next steps.
    EXPECT_FALSE(undo.canUndo() || undo.canRedo() || undo.groupingLevel());
    EXPECT_FALSE(document.isDirty()) << "nothing to save";
}

TEST_F(ArrangingPatches, draggedOutFilesAreNamedAfterTheirNodes)
{
    const auto names = [&](const QString& selection) {
        return exported(selection).replaceInStrings(QRegularExpression(".*/"), "").join('|').toStdString();
    };
    node("B")->setName("AC/DC");
    choose("A");
    run("duplicate");
    // Two patches of one name can't both be chosen by name, as the first would be found twice. So
    // one is called Z until both are selected.
    node("A")->setName("Z");
    list.selectItemsByExtendingSelection({node("Z"), node("A")}, false);
    node("Z")->setName("A");
    const auto twins = list.writeItems(list.selectedNodes())->urls();
    EXPECT_EQ(twins.value(1).fileName(), "A-1.patch");
    // The slash would separate folders in a path and is replaced.
    EXPECT_EQ(names("AC/DC S"), "AC_DC.patch|S.patch");
    node("D")->setName("...Baby");
    EXPECT_EQ(names("...Baby"), "Baby.patch") << "not hidden";
    node("...Baby")->setName("D");
    const auto unnamed = node("x");
    unnamed->setName("");
    EXPECT_EQ(WsPatchListController::fileNameOf(*unnamed), "ofx") << "by its sound, as the list calls it";

    UserSettings::standard().setValue(true, "exportPatchWithNumber");
    EXPECT_EQ(names("C"), "C.patch");
    // C and D are the fourth and fifth patch, as A was duplicated. A single file above has no
    // number, since there is no order to show.
    EXPECT_EQ(names("C D"), "4 C.patch|5 D.patch");
    // Brings the concert to 13 patches: five outside S and eight within. The numbers then have two
    // digits, so that files sort in the order of the concert.
    for (int i = 0; i < 6; ++i)
        std::static_pointer_cast<WsSet>(node("S"))->addPatch(WsPatch::patchWithNameAndDocument("z", &document));
    turn();
    EXPECT_EQ(exported("C S").first().section('/', -1), "04 C.patch") << "the set's patches count";
    UserSettings::standard().setValue(false, "exportPatchWithNumber");
}

// Somebody else can make one of that name when the system has deleted it.
TEST_F(ArrangingPatches, areNotDraggedOutIntoATemporaryFolderOfSomebodyElse)
{
    QDir temporary(exported("A").first());
    // The path is that of a file. Two steps up lead past the folder it lies in to the one above,
    // which holds the exported files of this run.
    ASSERT_TRUE(temporary.cd("../.."));
    if (!giveToStranger(temporary.path().toStdString()))
        GTEST_SKIP() << "only the administrator can make folders for others";
    // With the folder in other hands, the export has to find a new place.
    EXPECT_FALSE(exported("A").first().startsWith(temporary.path()));
}

TEST_F(ArrangingPatches, canBeDraggedOutAfterTheSystemHasDeletedTemporaryFiles)
{
    QDir temporary(exported("A").first());
    ASSERT_TRUE(temporary.cd("../.."));
    ASSERT_TRUE(temporary.removeRecursively());
    const AlertAnswer answer("OK");
    // The folder is made anew without a message. value() gives an empty path if the export failed,
    // and no file exists under that.
    EXPECT_TRUE(QFile::exists(exported("B").value(0)));
    turn();
    EXPECT_EQ(answer.messages(), QStringList());
}

TEST_F(ArrangingPatches, droppedFilesComeInOneAfterTheOther)
{
    const auto files = exported("A B S");
    // The files come in as they were dropped and not sorted by name. A setting becomes a patch
    // with one strip, between the two others.
    EXPECT_TRUE(dropFiles({files[1], settingFile("Lead.cst"), files[0]}, {node("S"), 1}));
    EXPECT_EQ(tree(), "A B C D S[x B Lead A y]");
    node("Lead")->channels().value(0)->setName("Solo");
    EXPECT_EQ(tree(), "A B C D S[x B Solo A y]") << "it has no name of its own";
    // Two steps: the new name of the strip and then the drop.
    undo.undo();
    undo.undo();

    EXPECT_TRUE(dropFiles({files[2]}, {node("y")}));
    EXPECT_EQ(tree(), "A B C D S[x y] S[x y]") << "no set in a set";
    undo.undo();

    const auto library = QString::fromStdString(folder.path()) + "/Library";
    QDir().mkpath(library + "/Deep/Deeper");
    QDir().rename(files[0], library + "/Deep/Deeper/A.patch");
    // An exported patch is itself a folder. The B hidden in it must not be found, as a search for
    // patches stops at a patch: the result has one more A and nothing else.
    QDir().rename(files[1], library + "/Deep/Deeper/A.patch/Inside.patch");
    EXPECT_TRUE(dropFiles({library}, {node("C")}));
    EXPECT_EQ(tree(), "A B A C D S[x y]");

    EXPECT_TRUE(dropFiles({settingFile("Lead.cst")}, {node("C")}));
    // A setting dropped onto a patch without a strip gives it one instead of making another patch.
    EXPECT_EQ(node("C")->countOfChannels(), 1);
    // One file of an unknown kind makes the whole drop fail, although the set beside it could be
    // read.
    EXPECT_FALSE(dropFiles({files[2], settingFile("Notes.txt")}, {}));
}

// What the concert is like whenever a question comes up.
struct SeenByQuestions : QObject {
    explicit SeenByQuestions(std::function<std::string()> look) : look(std::move(look))
    {
        // Installed on the application, the filter sees the events of all widgets, so it notices
        // message boxes that the tests can't reach. Qt removes it when this object is destroyed.
        qApp->installEventFilter(this);
    }
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (event->type() == QEvent::Show && qobject_cast<QMessageBox*>(receiver))
            seen.push_back(look());
        // Lets the event pass, so the box appears and can be answered.
        return false;
    }
    std::function<std::string()> look;
    std::vector<std::string> seen;
};

TEST_F(ArrangingPatches, aFileWithASetIsAddedAndReplacesNothing)
{
    add(WsChannelType::Audio, node("y"))->setInputIndexIsBus(0, false);
    const auto file = exported("S").first();
    choose("B");
    turn();
    undo.removeAllActions();
    const auto before = everything();
    // Adds the depth of open undo groups to the picture. The "0" expected below means that no step
    // had begun when the question came.
    const SeenByQuestions questions([&] { return everything() + std::to_string(undo.groupingLevel()); });
    {
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(list.loadPatch(file));
        EXPECT_EQ(answer.messages(), QStringList("The selected file contains multiple patches"));
        EXPECT_EQ(everything(), before);
        EXPECT_FALSE(undo.canUndo());
    }
    UserSettings::standard().setValue(true, "dontWarnAgain_importFeedback");
    const AlertAnswer answer("Add");
    EXPECT_TRUE(list.loadPatch(file));
    UserSettings::standard().remove("dontWarnAgain_importFeedback");
    turn();
    // The set comes in front of B, the selected patch, which stays.
    EXPECT_EQ(tree(), "A S[x y] B C D S[x y]");
    undo.undo();
    EXPECT_EQ(everything(), before);
    // One entry for Cancel and one for Add. Both show the concert unchanged, so reading the file
    // has altered nothing before the answer.
    EXPECT_EQ(questions.seen, std::vector(2, before + "0")) << "whoever is asked can still save the concert as it was";
}

TEST_F(ArrangingPatches, anOpenMicrophoneIsAskedAboutWhenItsPatchComesIn)
{
    const auto voice = add(WsChannelType::Audio, node("B"));
    voice->setInputIndexIsBus(0, false);
    const auto files = exported("B");
    // Drops the file at the front, checks that one question came before the concert changed, and
    // returns the microphone's strip in the new first patch.
    const auto import = [&](const char* button) {
        const AlertAnswer answer(button);
        const auto before = everything();
        const SeenByQuestions questions([&] { return everything(); });
        EXPECT_TRUE(dropFiles(files, {node(""), 0}));
        EXPECT_EQ(questions.seen, std::vector {before});
        EXPECT_EQ(answer.messages(), QStringList("Feedback Warning"));
        return node("")->descendantNodeAtIndexPath({0})->channels().last();
    };
    EXPECT_TRUE(import("Feedback Protection")->isFeedbackProtectionEnabled());
    EXPECT_TRUE(import("Mute Channels")->isMuted());
    EXPECT_TRUE(import("Continue")->isFeedbackPossible());

    const auto before = everything();
    // Runs once the question is open and has an event loop. Escape is no choice of what to do with
    // the microphone, so it must call off the whole drop.
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    EXPECT_FALSE(dropFiles(files, {node(""), 0}));
    EXPECT_EQ(everything(), before);

    // Nothing reaches the speakers while the master is muted, so there is nothing to ask.
    mixer()->masterChannel()->setMuted(true);
    const AlertAnswer none("");
    EXPECT_TRUE(dropFiles(files, {node(""), 0}));
    EXPECT_TRUE(none.messages().isEmpty());
}

TEST_F(ArrangingPatches, aDamagedFileLeavesTheConcertAsItWas)
{
    const auto before = everything();
    const auto set = exported("S").first();
    // The first patch and its channel are read by then.
    QDir(set + "/S/" + QDir(set + "/S").entryList({"*y"}, QDir::Dirs).value(0, "missing")).removeRecursively();
    const auto setting = QString::fromStdString(folder.write("Broken.cst", "no setting"));
    const auto plain = QString::fromStdString(folder.write("Diff.patch", "--- a"));
    // A set that breaks off in the middle, a broken setting and a text that merely ends in
    // ".patch". Each is dropped and then loaded, so two messages are due.
    for (const auto& path : {set, setting, plain}) {
        SCOPED_TRACE(path.toStdString());
        const AlertAnswer answer("OK");
        EXPECT_FALSE(dropFiles({path}, {}));
        choose("B");
        EXPECT_FALSE(list.loadPatch(path));
        turn();
        EXPECT_EQ(answer.messages().size(), 2);
        EXPECT_EQ(everything(), before);
        EXPECT_EQ(document.currentNode(), node("B"));
        // Not even an empty step or an open group may remain from what was begun and given up.
        EXPECT_FALSE(undo.canUndo() || undo.canRedo() || undo.groupingLevel());
    }
}

TEST_F(ArrangingPatches, aRefusedFileLeavesTheRedo)
{
    choose("D");
    run("delete_");
    undo.undo();
    const auto broken = QString::fromStdString(folder.write("Broken.patch", "no patch"));
    const AlertAnswer answer("OK");
    choose("B");
    EXPECT_FALSE(list.loadPatch(broken));
    turn();
    // A new step would clear the redo list. A file that turns out to be unreadable must therefore
    // be refused before any step is registered.
    EXPECT_EQ(undo.redoActionName(), "Delete");
    undo.redo();
    EXPECT_EQ(tree(), "A B C S[x y]");
}

TEST_F(ArrangingPatches, aLoadedFileReplacesThePatch)
{
    for (const auto& [name, number] : {std::pair {"A", 10}, {"B", 20}, {"C", 30}})
        std::static_pointer_cast<WsPatch>(node(name))->setPatchChangeNumber(number);
    const auto file = exported("A").first();
    turn();
    const auto before = everything();
    const auto load = [&](const QString& name, const QString& path) {
        choose(name);
        EXPECT_TRUE(list.loadPatch(path));
        turn();
        return std::dynamic_pointer_cast<WsPatch>(document.currentNode());
    };
    // B has a strip and so is a patch in use: it keeps its 20, though the file says 10.
    EXPECT_EQ(load("B", file)->patchChangeNumber(), 20);
    EXPECT_EQ(load("C", file)->patchChangeNumber(), 30) << "the file's is that of another patch";
    undo.undo();
    // Frees the number 10, which the file contains. C has no strip and nothing to keep, so it
    // takes 10 this time instead of staying at 30.
    std::static_pointer_cast<WsPatch>(node("A"))->setPatchChangeNumber(11);
    turn();
    EXPECT_EQ(load("C", file)->patchChangeNumber(), 10) << "a blank patch has nothing to keep";
    // Takes back the load and then the change to 11, so that the concert is as it was with B
    // loaded.
    undo.undo();
    undo.undo();
    load("C", file);
    EXPECT_EQ(document.currentPatchPath(), file);
    EXPECT_EQ(nameOf(*load("x", settingFile("Lead.cst"))), "Lead");
    EXPECT_EQ(undo.undoActionName(), "Load Patch");
    EXPECT_EQ(tree(), "A A A D S[Lead y]");
    const auto after = everything();
    for (int round = 0; round < 2; ++round) {
        // Three loads, into B, C and x, must make three steps, no matter how many changes each
        // consists of.
        for (int i = 0; i < 3; ++i)
            undo.undo();
        EXPECT_EQ(everything(), before);
        EXPECT_EQ(list.selectedNodes(), WsNodes {node("B")});
        for (int i = 0; i < 3; ++i)
            undo.redo();
        EXPECT_EQ(everything(), after);
        EXPECT_EQ(list.selectedNodes(), WsNodes {node("Lead")});
    }
    // A set and the concert are no patches that a file could replace.
    for (const char* name : {"S", ""}) {
        choose(name);
        EXPECT_FALSE(list.loadPatch(file));
    }
    EXPECT_EQ(everything(), after);
}

TEST_F(ArrangingPatches, aLoadedFileBringsTheStripThatItSharedWithTheReplacedPatch)
{
    node("D")->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    deleteAndLoad("D", "A");
    // D is deleted, and its file then takes the place of A, which owned the strip that D shared.
    // The strip goes with A, so D has to bring one of its own.
    EXPECT_EQ(tree(), "D B C S[x y]");
    const auto strips = node("D")->channels();
    ASSERT_EQ(strips.size(), 1);
    EXPECT_EQ(strips.first()->name(), "ofA");
    EXPECT_FALSE(strips.first()->isAlias());
}

TEST_F(ArrangingPatches, aLoadedSetGoesOnSharingTheStripOfTheSelectedPatch)
{
    node("x")->addChannelInteractively(WsChannelAlias::aliasOfChannel(node("A")->channels().first()), false);
    deleteAndLoad("S", "A");
    // A file with a set is added and doesn't replace A. The strip is still there, and x must join
    // it again instead of bringing a copy.
    EXPECT_TRUE(node("x")->channels().last()->isAlias());
}

TEST_F(ArrangingPatches, aSettingPlaysWhereThePatchPlayedThatItReplaces)
{
    const auto setting = settingFile("Lead.cst");
    const WsChannelRoute none, first {0, false}, second {1, false}, busOfConcert {1, true};
    // Pairs the output of the former strip with the one expected of the setting. A former strip
    // without an output is no model to follow, and the new one goes to the first output.
    for (const auto& [former, output] : {std::pair {second, second}, {none, first}, {busOfConcert, busOfConcert}}) {
        choose("B");
        const auto before = document.currentNode()->channels().first();
        before->keyboardLayer()->setKeyboardIndex(1);
        before->setShouldCreateSignalFlowAuxes(true);
        before->setOutputIndexIsBus(former.index, former.isBus);
        EXPECT_TRUE(list.loadPatch(setting));
        turn();
        const auto after = document.currentNode()->channels().first();
        EXPECT_NE(after, before);
        // The keyboard, like the output, belongs to the place in the patch and not to the sound,
        // so the setting takes it over from the former strip.
        EXPECT_EQ(after->keyboardLayer()->keyboardIndex(), 1);
        EXPECT_EQ(after->getOutputIndex(), output) << "it must be heard";
        undo.undo();
    }

    // An organ with two manuals.
    const auto organ = document.currentNode()->channels().first()->keyboardLayer();
    organ->setMultitimbralSettings({{0, 1}, {1, 2}});
    organ->setMultitimbralEnabled(true);
    organ->setKeyboardIndex(-2);
    EXPECT_TRUE(list.loadPatch(setting));
    turn();
    const auto layer = document.currentNode()->channels().first()->keyboardLayer();
    EXPECT_NE(layer, organ);
    // The new layer is another object, but it must answer the same keyboards, or the second manual
    // would fall silent.
    EXPECT_EQ(layer->keyboards(), organ->keyboards());
    EXPECT_EQ(layer->keyboardIndex(), -2);
}

TEST_F(ArrangingPatches, theLibraryStaysWhenItsPatchEnablesTheTabThatWasChosenBefore)
{
    const auto file = exported("A").first();
    choose("S");
    const auto tabs = list.inspectors();
    list.tabViewDelegate()->tabWasSelectedAtIndex(*tabs[1], 1);  // Tuning
    choose("B");
    // Checked first, because the 0 expected at the end says something only if loading has changed
    // the tab.
    ASSERT_EQ(list.selectedTabIndex(), 1);
    EXPECT_TRUE(list.loadPatch(file));
    turn();
    EXPECT_EQ(list.selectedTabIndex(), 0);
}

}  // namespace
