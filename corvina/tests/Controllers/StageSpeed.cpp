// What the stage of the largest template costs.
#include <gtest/gtest.h>

#include <filesystem>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/model/application/EngineServices.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

namespace {

using namespace std::chrono_literals;

struct StageSpeed : testing::Test {
    StageSpeed()
    {
        installEngineServices();
        WsPreferences::initialize();
        registerClasses();
        const auto large = resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert";
        documents.setTemplatePath(QString::fromStdString(large.string()));
    }

    // Waits for the first frame, so that a test begins with a stage that has been drawn.
    void open()
    {
        const AlertAnswer missingEffects("OK");  // tests know no plug-ins
        document = documents.openUntitledDocumentAndDisplay(true);
        ASSERT_TRUE(document);
        ASSERT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
    }
    WsStandardWorkspace& stage() const { return *document->workspaceManager()->standardWorkspace(); }
    // Takes the frame count at the call and gives false as soon as one more frame is drawn within
    // the time. Callers wrap it in eventually, so a retry starts from a fresh count.
    bool isIdle(std::chrono::milliseconds time) const
    {
        const int frames = stage().frameCount();
        return staysTrue([&] { return stage().frameCount() == frames; }, time);
    }

    WsDocumentController documents;
    WsDocument* document = nullptr;
};

// The kernel lists one entry per thread or open file in the folders asked for here. Reading a
// folder opens a file itself, which is in both counts and so cancels out.
auto entriesOf(const char* folder)
{
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

}  // namespace

TEST_F(StageSpeed, nothingIsDrawnWhileNothingChanges)
{
    open();
    // Opening may leave some drawing to do, so the test passes with the first full second without
    // a frame.
    EXPECT_TRUE(eventually([&] { return isIdle(1s); }));
}

TEST_F(StageSpeed, aPatchChangeIsOnTheScreenWithinTwoFrames)
{
    open();
    auto& window = *document->mainWindowController();
    window.setWindowMode(WsWindowMode::Perform);
    ASSERT_TRUE(becomesActive(*window.window()));
    ASSERT_TRUE(eventually([&] { return isIdle(1s); }));
    auto* screen = window.window()->screen();
    const auto area = window.window()->geometry();
    // Its name is at the top of the stage.
    const auto shown = [&] {
        return screen->grabWindow(0, area.x() + area.width() / 3, area.y() + 130, area.width() / 3, 60).toImage();
    };
    // Patches 1 to 4 are selected below, so the concert needs five or more.
    const auto patches = document->concert()->patches();
    // Starts above the times expected, so that the first measurement replaces it. The shortest of
    // four is reported, as other work on the machine can only lengthen a time.
    Milliseconds best(10s);
    for (int i = 1; i < 5; ++i) {
        // Taken before the clock starts. The names of two neighbouring patches must look different
        // here, or the change would go unseen.
        const auto before = shown();
        best = std::min(best, timeOf([&] {
            document->setCurrentNode(patches[i]);
            EXPECT_TRUE(eventually([&] { return shown() != before; }));
        }));
        // A late frame of this change could otherwise alter the picture that the next round
        // compares with.
        ASSERT_TRUE(eventually([&] { return isIdle(500ms); }));
    }
    // Two frames at 30 a second are 2000 / 30, about 67 milliseconds.
    reportTime("From a patch change to its name on the screen", best, Milliseconds(2000.0 / 30));
}

TEST_F(StageSpeed, aHundredConcertsLeaveNothingBehind)
{
    const int rounds = std::getenv("CORVINA_BENCHMARKS") ? 100 : 6;
    // With 100 rounds this is 33, so rounds 34 to 99 are the 66 concerts whose growth is reported.
    // With 6 rounds it is 2.
    const int settled = rounds / 3;  // what is kept for good is there by then
    double memory = 0;
    std::ptrdiff_t threads = 0, files = 0;
    for (int round = 0; round < rounds; ++round) {
        open();
        // A weak pointer does not keep the engine alive, so it expires on closing unless somebody
        // else still owns the engine. This is checked in short runs too.
        const std::weak_ptr engine = document->corvinaEngine();
        document->close();
        EXPECT_TRUE(engine.expired());
        settle();
        if (round == settled) {
            memory = megabytesAllocated();
            threads = entriesOf("/proc/self/task");
            files = entriesOf("/proc/self/fd");
        }
    }
    const double growth = megabytesAllocated() - memory;
    if (rounds < 100)
        return;  // too few to tell a leak from what is kept for good
    reportFigure("Memory that 66 concerts leave behind", growth, "MB", 20);
    // Two more threads or files are allowed; one kept per concert would add 66.
    EXPECT_LE(entriesOf("/proc/self/task"), threads + 2);
    EXPECT_LE(entriesOf("/proc/self/fd"), files + 2);
}
