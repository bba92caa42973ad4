/*
 * Checks how a document looks up nodes, tells what needs saving and moves its current node through
 * a concert. The first two tests build a bare document of their own. The others share a fixture
 * that fills a concert with four patches, two of them inside a set, and makes the first one
 * current. They call the selection methods and mostly read the outcome back as the name of the
 * current node. Steps within a test build on each other, so an expectation often depends on where
 * the previous one ended.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "platform/base/Log.h"

namespace {

TEST(Documents, findsTheNodeOfAnEngineNodeUntilItLeaves)
{
    const LogCapture log;
    WsDocument document;
    const auto patch = make<WsPatch>(&document), other = make<WsPatch>(&document);
    EXPECT_EQ(document.nodeFromEngineNode(patch->engineNode()), patch);
    EXPECT_EQ(document.nodeFromEngineNode(nullptr), nullptr);
    // A patch without a document drops out of the lookup although its engine node still exists,
    // and the second patch has to stay findable.
    patch->setDocument(nullptr);
    EXPECT_EQ(document.nodeFromEngineNode(patch->engineNode()), nullptr);
    EXPECT_EQ(document.nodeFromEngineNode(other->engineNode()), other);
    document.close();
    EXPECT_EQ(document.nodeFromEngineNode(other->engineNode()), nullptr);
    EXPECT_EQ(other->document(), nullptr);
}

TEST(Documents, knowsWhatThereIsToSave)
{
    WsDocument document;
    EXPECT_EQ(document.displayName(), "Untitled Concert");
    document.setDocValueForKey("frame", "Corvina Window Frame");
    EXPECT_TRUE(document.canBeSaved());
    EXPECT_FALSE(document.isDirty()) << "the place of a window is not worth a question";
    document.setHalfDirty(false);
    document.setDirty(false);
    EXPECT_FALSE(document.canBeSaved());
    // An empty undo step is enough to make the document dirty, and taking it back makes it clean
    // again, so the mark follows the undo history rather than a changed value.
    document.undoManager()->registerUndo([] {});
    EXPECT_TRUE(document.isDirty());
    document.undoManager()->undo();
    EXPECT_FALSE(document.isDirty());
    document.setDirty(true);
    EXPECT_TRUE(document.isDirty());
}

// Sets and patches: A, [B, C], D.
struct Navigation : testing::Test {
    // Index 0 to 3 in the list stand for A to D, which is also the order of play, because the set
    // is added between A and D.
    Navigation()
    {
        auto& concert = *document.concert();
        const auto set = make<WsSet>(&document);
        for (const char* name : {"A", "B", "C", "D"})
            patches.append(WsPatch::patchWithNameAndDocument(name, &document));
        concert.addPatch(patches[0]);
        concert.addSet(set);
        set->addPatch(patches[1]);
        set->addPatch(patches[2]);
        concert.addPatch(patches[3]);
        set->setName("Ballads");
        document.setCurrentNode(patches[0]);
    }
    // Needs a current node, so it can't be used once the document is closed.
    QString current() const { return document.currentNode()->name(); }
    void setProgram(int patch, int program) const
    {
        static_cast<WsPatch&>(*patches[patch]).setHasProgramChange(true);
        static_cast<WsPatch&>(*patches[patch]).setPatchChangeNumber(program);
    }

    WsDocument document;
    WsNodes patches;
};

TEST_F(Navigation, stepsThroughWhatCanBePlayed)
{
    using Step = void (WsDocument::*)(QObject*);
    // From A, stepping back wraps to D and forward again to A. The next set starts at its first
    // patch B, then C, then D outside the set. From D the previous set is entered at B, not at the
    // nearer C.
    const std::pair<Step, const char*> steps[] = {{&WsDocument::previousPatch, "D"}, {&WsDocument::nextPatch, "A"},
        {&WsDocument::nextSet, "B"}, {&WsDocument::nextPatch, "C"}, {&WsDocument::nextPatch, "D"},
        {&WsDocument::previousSet, "B"}};
    for (const auto& [step, expected] : steps) {
        (document.*step)(nullptr);
        EXPECT_EQ(current(), expected);
    }
    EXPECT_EQ(document.currentSetName(), "Ballads");
    // Ten steps wrap around the four patches: from index 1, 11 modulo 4 is 3, which is D. Back
    // from 3, -7 wraps to 1, which is B.
    document.next10Patch();
    EXPECT_EQ(current(), "D");
    EXPECT_EQ(document.currentSetName(), "---");
    document.prev10Patch();
    EXPECT_EQ(current(), "B");

    document.concert()->setDisabled(true);
    for (const auto& patch : patches)
        patch->setDisabled(true);
    document.nextPatch();
    document.selectPatchWithIndex(0);
    EXPECT_EQ(current(), "B") << "it plays on when there is no other";
}

TEST_F(Navigation, playsTheConcertWhenTheCurrentSetAndAllPatchesAreDeleted)
{
    const auto concert = document.concert();
    // The set itself is current here, not a patch, and it goes away with the rest.
    document.setCurrentNode(patches[1]->parent());
    concert->removeChildrenDeleteChannels(concert->children(), true);
    EXPECT_EQ(document.currentNode(), concert);
}

TEST_F(Navigation, doesNothingInAClosedDocument)
{
    document.close();
    for (const auto step :
        {&WsDocument::nextPatch, &WsDocument::previousPatch, &WsDocument::nextSet, &WsDocument::previousSet})
        (document.*step)(nullptr);
    document.next10Patch();
    document.prev10Patch();
    document.selectPatchWithIndex(1);
    document.selectPatchWithProgramChange(1);
    document.switchToLayoutProxyNode();
    document.restoreNode();
    EXPECT_FALSE(document.findNextSet() || document.findPreviousSet() || document.currentNode());
}

TEST_F(Navigation, keepsThePathOfTheLastPatchThatHadOne)
{
    static_cast<WsPatch&>(*patches[1]).setPatchPath("/Organ.patch");
    // The set is passed, yet the path found is that of its patch B. D has no path, so moving there
    // keeps the old one.
    document.updateCurrentPatchPath(patches[1]->parent());
    EXPECT_EQ(document.currentPatchPath(), "/Organ.patch");
    document.setCurrentNode(patches[3]);
    EXPECT_EQ(document.currentPatchPath(), "/Organ.patch");
}

TEST_F(Navigation, findsPatchesByNumber)
{
    // Indexes wrap in both directions: 9 becomes 1 and -9 becomes 3.
    for (const auto& [index, expected] : {std::pair(-1, "D"), {4, "A"}, {9, "B"}, {-9, "D"}, {2, "C"}}) {
        document.selectPatchWithIndex(index);
        EXPECT_EQ(current(), expected) << index;
    }
    setProgram(0, 127);
    setProgram(1, 5);
    setProgram(2, 7);
    setProgram(3, 5);
    patches[1]->setDisabled(true);
    // B is disabled, so 5 reaches D. No patch has 6 or -3, and D stays. 200 reaches A, which has
    // 127.
    for (const auto& [program, expected] : {std::pair(200, "A"), {5, "D"}, {6, "D"}, {-3, "D"}}) {
        document.selectPatchWithProgramChange(program);
        EXPECT_EQ(current(), expected) << program;
    }
    patches[1]->setDisabled(false);
    document.selectPatchWithProgramChange(5);
    EXPECT_EQ(current(), "D") << "it has the number already";
    // D still holds the number 5, but with its program change turned off the number goes to B.
    static_cast<WsPatch&>(*patches[3]).setHasProgramChange(false);
    document.selectPatchWithProgramChange(5);
    EXPECT_EQ(current(), "B");
}

}  // namespace
