/*
 * Checks how a concert's tree of sets and patches is searched, edited, numbered and undone. Each
 * test starts from the same small tree, whose nodes are kept by name, and mostly compares the
 * resulting order as a string of names. Edits go through the nodes, and their effects are read
 * back from the concert, the document's current node and the undo manager. Where a test runs a
 * table of cases, they share one tree, so each case has to leave it fit for the next.
 */
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/base/Log.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

// concert: 1, A (2, 3), B (4), 5
class ConcertTree : public ConcertForTests {
protected:
    ConcertTree()
    {
        // The order of these calls gives the order in each folder. A is the second child of the
        // concert and 3 the second child of A, so the path of 3 is {1, 1}.
        nodes["concert"] = concert;
        nodes["1"] = addPatch("1", *concert);
        const auto a = addSet("A"), b = addSet("B");
        nodes["A"] = a;
        nodes["B"] = b;
        nodes["5"] = addPatch("5", *concert);
        nodes["2"] = addPatch("2", *a);
        nodes["3"] = addPatch("3", *a);
        nodes["4"] = addPatch("4", *b);
    }
    WsNodes all(const QString& namesOfNodes) const
    {
        WsNodes found;
        // Keeps order and repeats, so "5 2 2" gives three entries. Skipping empty parts makes an
        // empty string an empty selection, while an unknown name would add a null.
        for (const auto& name : namesOfNodes.split(' ', Qt::SkipEmptyParts))
            found.append(nodes[name]);
        return found;
    }
    // Only for the concert, A and B: the cast throws for a patch.
    WsAbstractFolder& folder(const QString& name) { return dynamic_cast<WsAbstractFolder&>(*nodes[name]); }

    QHash<QString, std::shared_ptr<WsAbstractNode>> nodes;
};

}  // namespace

TEST_F(ConcertTree, knowsWhereNodesAre)
{
    // Patches are listed depth first, with those of a set at the set's own place.
    EXPECT_EQ(names(concert->patches()), "1 2 3 4 5");
    EXPECT_EQ(concert->patchCount(), 5);
    EXPECT_EQ(nodes["3"]->depth(), 2);
    EXPECT_EQ(nodes["3"]->indexPath(), (WsNodePath {1, 1}));
    EXPECT_EQ(concert->indexPath(), WsNodePath());
    // The concert is among these nodes, and its empty path has to lead back to itself.
    for (const auto& node : concert->allNodes())
        EXPECT_EQ(concert->descendantNodeAtIndexPath(node->indexPath()), node);
    // In turn: past the end of the concert, past the two patches of A, below a patch, which has no
    // children, and a negative index.
    for (const WsNodePath& path : {WsNodePath {9}, {1, 2}, {0, 0}, {-1}})
        EXPECT_EQ(concert->descendantNodeAtIndexPath(path), nullptr);
    // This index counts patches only, through all sets: 1, 2, 3, 4, so index 3 is patch 4. Index 5
    // is just past the last one.
    EXPECT_EQ(concert->getPatchAtIndex(3), nodes["4"]);
    EXPECT_EQ(concert->getPatchAtIndex(5), nullptr);
    // The search wraps round: after the last patch comes the first.
    EXPECT_EQ(nodes["5"]->nextNodeOfClass(typeid(WsPatch)), nodes["1"]);
    EXPECT_EQ(nodes["A"]->nextNodeOfClass(typeid(WsSet)), nodes["B"]);
    // With 2 disabled, the neighbours 1 and 3 have to find each other in both directions.
    nodes["2"]->setDisabled(true);
    EXPECT_EQ(nodes["1"]->nextEnabledNodeOfClass(typeid(WsPatch)), nodes["3"]);
    EXPECT_EQ(nodes["3"]->prevEnabledNodeOfClass(typeid(WsPatch)), nodes["1"]);
}

TEST_F(ConcertTree, coversASelectionWithTheFewestNodes)
{
    // A node goes if it is repeated or lies under another selected one, and the concert stands for
    // its children. A set takes the place of the first entry it covers, so "2 5 A" gives "A 5".
    // Selecting both patches of A does not turn them into A, and they keep the order of selection.
    const struct {
        const char* selected;
        const char* cover;
    } cases[] = {
        {"2", "2"},
        {"5 2 2", "5 2"},
        {"2 5 A", "A 5"},
        {"A 2", "A"},
        {"concert", "1 A B 5"},
        {"2 concert", "A 1 B 5"},
        {"3 2", "3 2"},
        {"", ""},
    };
    for (const auto& [selected, cover] : cases)
        EXPECT_EQ(names(WsAbstractNode::minimumNodeCoverFromNodesInArray(all(selected))), cover) << selected;
}

TEST_F(ConcertTree, disablingASetIsUndoneToWhatWasDisabledBefore)
{
    nodes["2"]->setDisabled(true);
    // Without this, both edits could fall into one undo step, and undoing the set would enable 2
    // as well.
    endAction();
    nodes["A"]->setDisabled(true);
    EXPECT_EQ(undo.undoActionName(), "Disable Set");
    EXPECT_EQ(names(concert->enabledPatches()), "1 4 5");
    undo.undo();
    // Only 3 comes back, since 2 was disabled before the set was.
    EXPECT_EQ(names(concert->enabledPatches()), "1 3 4 5");
    undo.redo();
    EXPECT_TRUE(nodes["3"]->disabled());

    concert->engineNode()->setDisabled(true);
    EXPECT_FALSE(nodes["1"]->disabled()) << "the concert cannot be disabled";
}

TEST_F(ConcertTree, aSetTakesItsPatchesAlongWhenItLeavesAndComesBack)
{
    const auto set = nodes["A"];
    const auto strip = addStrip(*nodes["2"]);
    // The whole branch is detached, not just its top: the patches lose document and mixer, and the
    // strip loses its parent.
    set->removeFromParent();
    EXPECT_EQ(names(concert->patches()), "1 4 5");
    EXPECT_EQ(nodes["2"]->document(), nullptr);
    EXPECT_EQ(nodes["2"]->mixerModel(), nullptr);
    EXPECT_EQ(strip->parent(), nullptr);
    // Index 0 puts A ahead of 1, so its patches now come first. The document must also find them
    // by their engine nodes again.
    concert->insertChildAtIndex(set, 0);
    EXPECT_EQ(names(concert->patches()), "2 3 1 4 5");
    EXPECT_EQ(document.nodeFromEngineNode(nodes["2"]->engineNode()), nodes["2"]);
    EXPECT_EQ(strip->parent(), nodes["2"]);
}

TEST_F(ConcertTree, aMovedPatchGoesOnPlaying)
{
    document.corvinaEngine()->setCurrentNode(nodes["2"]->engineNode());
    // The concert has four children, so index 4 puts the patch after 5.
    folder("A").moveChildToFolderAtIndex(nodes["2"], folder("concert"), 4);
    EXPECT_EQ(names(concert->patches()), "1 3 4 5 2");
    EXPECT_EQ(document.currentNode(), nodes["2"]);
    // A move within one folder takes the same path as a move between two.
    concert->moveChildToFolderAtIndex(nodes["2"], *concert, 0);
    EXPECT_EQ(names(concert->patches()), "2 1 3 4 5");
}

TEST_F(ConcertTree, refusesWhatWouldBreakTheTree)
{
    const ExpectedRefusal refusal("isDescendantOfNode");
    LogCapture log;
    // Refused because 1 is already a child of the concert.
    concert->insertChildAtIndex(nodes["1"], 0);
    EXPECT_EQ(log.take(), "Trying to insert child whom already exists\n");
    // A set can go into itself neither by insertion nor, on the next line, by a move, as the tree
    // would then have a loop.
    folder("A").insertChildAtIndex(nodes["A"], 0);
    concert->moveChildToFolderAtIndex(nodes["A"], folder("A"), 0);
    // Refused because 2 is in A: the folder asked to move a node must be its parent.
    folder("B").moveChildToFolderAtIndex(nodes["2"], *concert, 0);
    // The first of all nodes is the concert itself, so it is cut off. The rest must stand as they
    // were built.
    EXPECT_EQ(names(concert->allNodes().sliced(1)), "1 A 2 3 B 4 5");
}

TEST_F(ConcertTree, anotherPatchPlaysInPlaceOfOneThatIsDeleted)
{
    // The next patch that stays takes over, and the search wraps round. With 5 playing and 1 and 5
    // deleted, it passes 1 and ends at 2. Without any patch left, the concert itself plays.
    const struct {
        const char* playing;
        const char* deleted;
        const char* plays;
    } cases[] = {
        {"1", "5", "1"},
        {"2", "2", "3"},
        {"2", "A", "4"},
        {"5", "1 5", "2"},
        {"1", "1 A B 5", "concert"},
    };
    for (const auto& [playing, deleted, plays] : cases) {
        SCOPED_TRACE(deleted);
        document.corvinaEngine()->setCurrentNode(nodes[playing]->engineNode());
        // Only announces the deletion. The nodes stay in the tree, which is why the later cases
        // can use them again.
        document.nodesWillBeDeleted(all(deleted));
        EXPECT_EQ(document.currentNode(), nodes[plays]);
    }
    // This time the nodes really go, including 4, which lies a level deeper in B.
    concert->deleteAllChildren();
    EXPECT_EQ(document.currentNode(), concert);
    EXPECT_EQ(nodes["4"]->document(), nullptr);
}

TEST_F(ConcertTree, aPatchThatAPedalChoosesWhileItIsDeletedDoesNotPlay)
{
    auto& engine = *document.corvinaEngine();
    // Fetched while the patch is still in the concert, so that it can be chosen during the
    // deletion and after it.
    const auto deleted = nodes["2"]->engineNode();
    engine.setCurrentNode(nodes["1"]->engineNode());
    // Gives the patch a channel to lose, which the notification below depends on.
    addStrip(*nodes["2"]);
    // Chooses the patch in the middle of its own deletion, at the moment its channels are removed.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::channelsRemovedNotification, nodes["2"], [&] { engine.setCurrentNode(deleted); });
    folder("A").removeChildrenDeleteChannels({nodes["2"]}, true);
    EXPECT_EQ(document.currentNode(), nodes["1"]);
    // The same choice once more, now that the deletion is over. It must have no effect either.
    engine.setCurrentNode(deleted);
    EXPECT_EQ(document.currentNode(), nodes["1"]) << "it was chosen before, and comes late";
}

TEST_F(ConcertTree, numbersPatches)
{
    // Writes each patch as its number, a colon and its program change, with a dash if it has none.
    const auto numbers = [this] {
        QStringList texts;
        for (const auto& node : concert->patches()) {
            const auto& patch = static_cast<WsPatch&>(*node);
            const auto change = patch.hasProgramChange() ? QString::number(patch.patchChangeNumber()) : "-";
            texts.append(QStringLiteral("%1:%2").arg(patch.patchNumber()).arg(change));
        }
        return texts.join(' ');
    };
    // Before any numbering, all five patches have program change 0.
    EXPECT_EQ(concert->programChangeCount(0), 5);
    concert->resetCurrentPatchNumbers();
    // The result is the last number given out: five patches get 0 to 4.
    EXPECT_EQ(concert->reorderPatchChangeNumbers(), 4);
    EXPECT_EQ(numbers(), "1:0 2:1 3:2 4:3 5:4");
    nodes["1"]->setDisabled(true);
    nodes["3"]->setDisabled(true);
    concert->resetCurrentPatchNumbers();
    EXPECT_EQ(concert->reorderPatchChangeNumbers(), 2);
    // Patch 1 counts as the first although it is disabled, so the enabled ones go on with 2, 3 and
    // 4. The disabled 3 keeps its 3, which therefore appears twice. Program changes go to enabled
    // patches only, as 0, 1 and 2.
    EXPECT_EQ(numbers(), "1:- 2:0 3:- 3:1 4:2") << "a disabled patch keeps its old number, but the first is the first";
    EXPECT_EQ(concert->programChangeCount(1), 1);

    nodes["1"]->setDisabled(false);
    nodes["3"]->setDisabled(false);
    // Brings the concert to 130 patches, more than the 128 program changes of MIDI.
    for (int i = 6; i <= 130; ++i)
        addPatch(QString::number(i), *concert);
    // The count runs on to 129, but only the patches at index 0 to 127 have a program change.
    EXPECT_EQ(concert->reorderPatchChangeNumbers(), 129);
    EXPECT_EQ(static_cast<WsPatch&>(*concert->getPatchAtIndex(127)).patchChangeNumber(), 127);
    EXPECT_FALSE(static_cast<WsPatch&>(*concert->getPatchAtIndex(128)).hasProgramChange());
}

TEST_F(ConcertTree, namesNewNodesLikeNoOther)
{
    // The plain name is tried first, then numbers from 2 upwards until one is free. With "New" and
    // "New 3" taken, the gap at 2 is used.
    const struct {
        QStringList taken;
        const char* name;
    } cases[] = {
        {{}, "New"},
        {{"New 3"}, "New"},
        {{"New", "New 3"}, "New 2"},
        {{"New 3", "New 2", "New"}, "New 4"},
    };
    for (const auto& [taken, name] : cases) {
        // Empties the concert, so that neither the fixture's nodes nor those of the case before
        // take a name.
        concert->setChildren({});
        for (const auto& other : taken)
            addSet(other);
        // A patch with the wanted name must not stop a set from getting it.
        addPatch("New", *concert);
        const auto fresh = addSet("");
        fresh->setUniqueUntitledNameInFolder(*concert, "New", "New %1");
        EXPECT_EQ(fresh->name(), name) << "patches do not count";
    }
}

TEST_F(ConcertTree, settersNameTheirActionAndAreUndone)
{
    const auto patch = std::static_pointer_cast<WsPatch>(nodes["2"]);
    const auto set = nodes["A"];
    const WsMIDIPortReference port {WsMIDIPortReference::Hardware, 3};
    // Each edit must really change its value, and it may run twice. The value is read afresh every
    // time, and the action is the text that undo shows.
    const struct {
        std::function<void()> edit;
        std::function<QVariant()> value;
        const char* action;
    } cases[] = {
        {[=] { patch->setName("Lead"); }, [=] { return patch->name(); }, "Change Patch Name"},
        {[=] { set->setTempo(97); }, [=] { return set->engineNode()->ownTempo(); }, "Change Set Tempo"},
        {[=] { set->setHasTempo(true); }, [=] { return set->hasTempo(); }, "Enable Set Tempo"},
        {[=] { patch->setTimeSignature({3, 2}); },
            [=] { return patch->engineNode()->ownTimeSignature().numerator; }, "Change Time Signature"},
        {[=] { patch->setHasTimeSignature(true); }, [=] { return patch->hasTimeSignature(); },
            "Enable Time Signature"},
        {[=] { patch->setDefersPatchChange(true); }, [=] { return patch->defersPatchChange(); },
            "Enable Deferred Patch Change"},
        {[=] { patch->setHasProgramChange(false); }, [=] { return patch->hasProgramChange(); },
            "Disable Program Change Number"},
        {[this] { concert->setPanLaw(2); }, [this] { return concert->panLaw(); }, "Change Pan Law"},
        {[this, port] { concert->setProgramChangePort(port); },
            [this] { return concert->programChangePort().index; }, "Change Program Change Device"},
    };
    // Set on the engine node, outside undo. Undoing the first case has to bring this blank name
    // back.
    patch->engineNode()->setName(" ");  // as in older concerts
    // Makes the present state the clean one, which each undo below has to reach again.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    for (const auto& [edit, value, action] : cases) {
        SCOPED_TRACE(action);
        const auto before = value();
        edit();
        const auto after = value();
        EXPECT_NE(after, before);
        EXPECT_EQ(undo.undoActionName(), action);
        EXPECT_TRUE(document.isDirty());
        undo.undo();
        EXPECT_EQ(value(), before);
        EXPECT_FALSE(document.isDirty());
        undo.redo();
        EXPECT_EQ(value(), after);
        // Taken after the redo, so that repeating the edit with the same value can be seen to
        // register nothing.
        const auto state = undo.state();
        if (QString(action) != "Change Set Tempo" && QString(action) != "Change Time Signature") {
            edit();
            EXPECT_EQ(undo.state(), state) << "an equal value changes nothing";
        }
        // Puts the value back, so that the next case starts from a clean document.
        undo.undo();
    }
    // A tempo of zero is not taken: the document stays as clean as the last undo left it.
    set->setTempo(0);
    EXPECT_FALSE(document.isDirty());
}

TEST_F(ConcertTree, theConcertIsCalledLikeItsFile)
{
    // The name comes from the path, without folder and extension, and from then on setName()
    // cannot change it.
    document.setFilePath("/tmp/Gig.concert");
    EXPECT_EQ(concert->name(), "Gig");
    concert->setName("Other");
    EXPECT_EQ(concert->name(), "Gig");
    EXPECT_EQ(document.layoutProxyNode()->name(), "Layout Mode");
    EXPECT_EQ(document.layoutProxyNode()->defaultsNode(), nullptr);
    // The layout proxy is the document's node for the engine's defaults, so a lookup from that
    // engine node has to end there. It has no defaults node of its own.
    EXPECT_EQ(document.nodeFromEngineNode(document.corvinaEngine()->defaultsNode()), document.layoutProxyNode());
}
