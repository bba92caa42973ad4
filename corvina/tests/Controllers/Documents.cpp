#include <gtest/gtest.h>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "platform/base/Log.h"

namespace {

TEST(Documents, findsTheNodeOfAnEngineNodeUntilItLeaves)
{
    const LogCapture log;
    WsDocument document;
    const auto patch = make<WsPatch>(&document), other = make<WsPatch>(&document);
    EXPECT_EQ(document.nodeFromEngineNode(patch->engineNode()), patch);
    EXPECT_EQ(document.nodeFromEngineNode(nullptr), nullptr);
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
    document.undoManager()->registerUndo([] {});
    EXPECT_TRUE(document.isDirty());
    document.undoManager()->undo();
    EXPECT_FALSE(document.isDirty());
    document.setDirty(true);
    EXPECT_TRUE(document.isDirty());
}

}  // namespace
