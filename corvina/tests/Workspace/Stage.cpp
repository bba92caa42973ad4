/*
 * Replaces the stage a hundred times while a second thread keeps sending the engine controller
 * assignments and node changes. In each round the main thread loads a layout, adds a keyboard,
 * holds the reconfiguration lock and pauses the calculation; a counted notification shows whether
 * the stage is at work or waits.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Clock.h"
#include "platform/testing/Eventually.h"

// Other threads work on, whatever the stage does.
TEST(Stage, startsAndStopsAHundredTimes)
{
    registerClasses();
    WsDocument document;
    auto& manager = *document.workspaceManager();
    const auto engine = document.corvinaEngine();
    std::atomic<int> heard = 0;
    const auto observation = engine->workspaceCenter().addObserver(
        WsCorvinaEngine::workspaceControllerChangedNotification, [&](const auto&) { ++heard; });
    std::atomic<bool> isOver = false;
    std::thread others([&] {
        while (!isOver) {
            engine->updateAssignmentWithController(WsController(WsMIDIPortReference::all(), 1, 7));
            engine->setCurrentNode(engine->concertNode());
            sleepMicroseconds(200);
        }
    });
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(manager.loadData());
        auto& stage = *manager.standardWorkspace();
        const auto keyboard = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(
            {0, 10, 86, 20}, stage.shelfManager()->backingShelf(), stage);
        stage.addViewItems({keyboard});
        // The 500 microseconds span about two rounds of the other thread, which sleeps 200 in
        // each, so it runs into the lock.
        manager.reconfigurationAccessLock();
        sleepMicroseconds(500);
        EXPECT_EQ(stage.viewObjects().size(), 1);
        manager.reconfigurationAccessUnlock();
        stage.pauseCalculate();
        const int before = heard;
        sleepMicroseconds(500);
        EXPECT_EQ(heard, before) << "the stage waits";
        stage.unpauseCalculate();
        // Odd rounds stop the drawing themselves; after even ones the next load replaces a stage
        // that still draws.
        if (i % 2)
            stage.stopDrawing();
    }
    // Round 99 has stopped its stage, so a fresh one is needed to hear the notification again.
    ASSERT_TRUE(manager.loadData());
    EXPECT_TRUE(eventually([&, before = heard.load()] { return heard > before; }));
    // The thread uses the engine of the document and has to end before the document closes.
    isOver = true;
    others.join();
    document.close();
}
