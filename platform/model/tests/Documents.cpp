/*
 * Drives a Document through edits, undos, redos and saves, and checks when it counts as edited and
 * when it writes autosaved copies. In the fixture tests the undo manager and the explicit change
 * counts both act on that state, so they mix the two. The autosaving test uses change counts
 * alone, with a subclass that counts the copies it is asked for.
 */
#include "platform/model/undo/Document.h"

#include <gtest/gtest.h>

#include "platform/testing/Eventually.h"

namespace {

struct Documents : testing::Test {
    // The action registers edit itself as its reverse. Undoing therefore calls edit again, which
    // registers the action for redo, and so back and forth.
    void edit()
    {
        undo()->registerUndo([this] { edit(); });
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // ends the user action
    }
    UndoManager* undo() { return document.undoManager(); }

    Document document;
};

TEST_F(Documents, keepsWhatIsEditedWhileASaveGoesOn)
{
    edit();
    document.updateChangeCount(Document::ChangeKind::Done);
    // The save point stands for the state after the first edit. The second edit comes before
    // wasSaved and is not part of it, so the document stays edited until one undo leads back to
    // that point.
    const auto saved = document.savePoint();
    edit();
    document.wasSaved(saved);
    EXPECT_TRUE(document.isDocumentEdited());
    undo()->undo();
    EXPECT_FALSE(document.isDocumentEdited());
}

// File names can contain line feeds, and so read like a message of the program.
TEST_F(Documents, haveNamesOfOneLine)
{
    document.setFilePath("/shows/Tour\n\u2028Press Run.concert");
    // The folder is dropped, and the line feed and the line separator become one space each, hence
    // the two spaces after "Tour".
    EXPECT_EQ(document.displayName(), "Tour  Press Run.concert");
}

TEST_F(Documents, isUnchangedExactlyWhereItWasSaved)
{
    using Kind = Document::ChangeKind;
    int changes = 0;
    QObject::connect(&document, &Document::editedChanged, [&] { ++changes; });
    struct Step {
        const char* what;
        std::function<void()> run;
        bool isEdited;
    };
    // The steps run in order on one document, each starting from the state that the previous one
    // left. "another edit in its place" has as many edits behind it as the saved state but other
    // content, so comparing numbers of edits would not do.
    const Step steps[] = {
        {"edit", [&] { edit(); }, true},
        {"undo", [&] { undo()->undo(); }, false},
        {"redo", [&] { undo()->redo(); }, true},
        {"save", [&] { document.updateChangeCount(Kind::Cleared); }, false},
        {"undo what was saved", [&] { undo()->undo(); }, true},
        {"another edit in its place", [&] { edit(); }, true},
        {"save again", [&] { document.updateChangeCount(Kind::Cleared); }, false},
        {"change without undo", [&] { document.updateChangeCount(Kind::Done); }, true},
        {"undo something else", [&] { undo()->undo(); }, true},
        {"redo", [&] { undo()->redo(); }, true},
        {"take the change back", [&] { document.updateChangeCount(Kind::Undone); }, false},
        {"forget how to undo", [&] { undo()->removeAllActions(); }, false},
    };
    for (const auto& step : steps) {
        step.run();
        EXPECT_EQ(document.isDocumentEdited(), step.isEdited) << step.what;
    }
    // The signal comes only when the state flips. The expected states, starting from unedited,
    // flip at edit, undo, redo, save, undo, save again, change without undo and take the change
    // back: 8 times in 12 steps.
    EXPECT_EQ(changes, 8);
}

TEST_F(Documents, isChangedAgainWhenWhatWasUndoneBeforeSavingIsRedone)
{
    // Between two edits, a nested group is opened and taken back at once. It must not disturb how
    // the positions in the history are told apart.
    for (int i = 0; i < 60; ++i) {
        edit();
        undo()->beginUndoGrouping();  // something that the user has cancelled
        undo()->registerUndo([] {});
        undo()->endUndoGrouping();
        undo()->undoNestedGroup();
        edit();
    }
    const auto undoAll = [&] {
        while (undo()->canUndo())
            undo()->undo();
    };
    // Saving happens at the bottom of the history, so whatever is redone leads away from the saved
    // state. Further rounds check that this still holds when the same actions are undone and
    // redone again.
    for (int round = 0; round < 3; ++round) {
        undoAll();
        document.updateChangeCount(Document::ChangeKind::Cleared);
        EXPECT_FALSE(document.isDocumentEdited());
        while (undo()->canRedo()) {
            undo()->redo();
            EXPECT_TRUE(document.isDocumentEdited());
        }
    }

    undoAll();
    document.updateChangeCount(Document::ChangeKind::Cleared);
    undo()->registerUndo([] {});
    undo()->removeAllActions();  // in the midst of an action, of which only the rest can be taken back
    edit();
    undoAll();
    // Nothing is left to undo, yet the saved state is not reached: the action registered before
    // removeAllActions can no longer be taken back. An empty history alone does not mean unedited.
    EXPECT_TRUE(document.isDocumentEdited());
}

TEST(Autosaving, copiesChangesAfterTheDelayAndOnlyOnce)
{
    // Reports the result from within writeAutosavedCopy, so an attempt is over when that returns.
    // The two flags let the test make attempts fail or put them off.
    struct Copied : Document {
        void writeAutosavedCopy() override
        {
            ++copies;
            didAutosave(!fails);
        }
        bool isGoodTimeToAutosave() const override { return isGoodTime; }
        int copies = 0;
        bool fails = false;
        bool isGoodTime = true;
    } document;
    const auto change = [&] { document.updateChangeCount(Document::ChangeKind::Done); };
    const auto copiesNothing = [&] { return staysTrue([&] { return document.copies == 0; }); };
    // Waits for the first copy, demands that it was a single one, then watches for a late second
    // one. The exchange has to come before copiesNothing, which expects the counter to be 0.
    const auto copiesOnce = [&] {
        return eventually([&] { return document.copies > 0; }) && std::exchange(document.copies, 0) == 1
            && copiesNothing();
    };
    change();
    EXPECT_TRUE(copiesNothing()) << "off at first";
    // A delay above 0 turns autosaving on, and the 0 set further down turns it off again.
    document.setAutosavingDelay(0.02);
    EXPECT_TRUE(copiesOnce()) << "also what was changed before";
    EXPECT_FALSE(document.hasUnautosavedChanges());
    EXPECT_TRUE(document.isDocumentEdited());
    change();
    document.updateChangeCount(Document::ChangeKind::Cleared);
    EXPECT_TRUE(copiesNothing()) << "saved meanwhile";

    document.isGoodTime = false;
    change();
    EXPECT_TRUE(copiesNothing());
    document.isGoodTime = true;
    EXPECT_TRUE(copiesOnce()) << "put off";
    document.fails = true;
    change();
    // One change leads to two or more attempts, since a failed copy leaves the change waiting.
    EXPECT_TRUE(eventually([&] { return document.copies > 1; })) << "tried again";
    document.setAutosavingDelay(0);
    document.copies = 0;
    EXPECT_TRUE(copiesNothing());
    EXPECT_TRUE(document.hasUnautosavedChanges());
}

}  // namespace
