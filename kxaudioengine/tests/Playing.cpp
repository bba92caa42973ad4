// A host builds and changes an engine while the device plays.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

TEST(Playing, theHostChangesEverythingWhileTheDevicePlays)
{
    EngineHost host;
    // Both counts are taken before there is an engine and compared after it is gone, so what other
    // tests left does not matter. The inner block ends the engine before that comparison.
    const int alive = TestPlug::alive;
    const int64_t memory = engineMemoryInUse();
    {
        auto engine = host.makeEngine();
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        // From here the device plays by itself, and the calls below run against its thread.
        host.devices.nullDevice().setSpeed(20);
        engine->SetInputMonitoring(1);

        for (int round = 0; round < 40; ++round) {
            // There are 40 rounds for 16 streams: round 16 is at index 0 again, which the
            // instrument of round 0 has left by being disposed of.
            const auto index = short(round % 16);
            CPlugIn* instrument = nullptr;
            CPlugIn* effect = nullptr;
            ASSERT_EQ(engine->NewPlug(&instrument, host.kTestPlug, 2, 2, -1), 0);
            host.lastPlug->isGenerator = 1;
            ASSERT_EQ(engine->NewPlug(&effect, host.kTestPlug, 2, 2, -1), 0);
            EXPECT_EQ(engine->InsertPlug(instrument, kInstStream, index, 0), 0);
            EXPECT_EQ(engine->SetStreamOutput(kInstStream, index, short(2 + round % 4), -1), 0);
            EXPECT_EQ(engine->EnableStream(kInstStream, index, 1), 0);
            EXPECT_EQ(engine->StreamSetInfo(kInstStream, index, kStreamLive, 1), 0);
            engine->Idle();
            // Odd rounds schedule the volume change, even ones make it at once.
            host.automationPosition = round % 2 ? 100 : -1;
            EXPECT_EQ(engine->SetStreamVolume(kInstStream, index, 90, 90), 0);
            EXPECT_EQ(engine->InsertPlug(effect, kInstStream, index, 1), 0);
            engine->Idle();

            const auto* played = static_cast<TestPlug*>(effect);
            const auto deadline = MD::GetTickCount() + 120;
            // The signed difference stays right when the tick counter wraps: with a deadline of
            // 0x50 and a counter at 0xFFFFFFF0 there are still 0x60 ticks to go.
            while (played->processed == 0 && int32_t(deadline - MD::GetTickCount()) > 0)
                std::this_thread::yield();
            EXPECT_GT(played->processed, 0);
            effect->SetControlValue(0, 1);
            effect->SetControlValue(0, 0);
            EXPECT_EQ(engine->StreamSetInfo(kInstStream, index, kStreamReset, 0), 0);

            EXPECT_EQ(engine->RemovePlug(effect, kInstStream, index), 0);
            // Once RemovePlug returns, no thread may be inside the plug-in, or disposing of it
            // next would pull it from under that thread.
            EXPECT_EQ(static_cast<TestPlug*>(effect)->working, 0);
            EXPECT_EQ(engine->DisposePlug(effect), 0);
            EXPECT_EQ(TestPlug::alive, alive + 1);
            EXPECT_EQ(engine->DisposePlug(instrument), 0) << "while it still stands in its stream";
        }
        // Neither removed nor disposed of. Exit and the end of the engine have to free it, which
        // the count after the block shows.
        CPlugIn* forgotten = nullptr;
        ASSERT_EQ(engine->NewPlug(&forgotten, host.kTestPlug, 2, 2, -1), 0);
        EXPECT_EQ(engine->InsertPlug(forgotten, kBusStream, 0, 0), 0);
        engine->Idle();
        EXPECT_EQ(engine->Exit(), 0);
    }
    EXPECT_EQ(TestPlug::alive, alive);
    EXPECT_EQ(TestPlug::disturbed, 0) << "primed or unloaded while a thread played it";
    EXPECT_EQ(engineMemoryInUse(), memory);
}

}  // namespace
