#include <gtest/gtest.h>

#include "corvina/Source/Controllers/WsDocument.h"
#include "platform/base/Log.h"

namespace {

// The document knows nodes by their pointers alone.
template <typename T>
std::shared_ptr<T> node()
{
    const auto place = std::make_shared<int>();
    return std::shared_ptr<T>(place, reinterpret_cast<T*>(place.get()));
}

TEST(Documents, findsTheNodeOfAnEngineNodeUntilItIsRemoved)
{
    const LogCapture log;
    WsDocument document;
    const auto twin = node<WsNodeEngine>(), other = node<WsNodeEngine>();
    const auto patch = node<WsAbstractNode>();
    document.setNodeForEngineNode(patch, twin);
    document.setNodeForEngineNode(node<WsAbstractNode>(), other);
    EXPECT_EQ(document.nodeFromEngineNode(twin), patch);
    EXPECT_EQ(document.nodeFromEngineNode(nullptr), nullptr);
    document.removeEngineNode(twin);
    EXPECT_EQ(document.nodeFromEngineNode(twin), nullptr);
    EXPECT_NE(document.nodeFromEngineNode(other), nullptr);
    document.close();
    EXPECT_EQ(document.nodeFromEngineNode(other), nullptr);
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
