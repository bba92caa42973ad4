// An engine that has played for half a day, or for a whole one, sounds as one that has just begun.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

constexpr short kGainer = 0;
constexpr short kSampler = 3;
constexpr Long kUntilBoundary = 65536;  // one block of the streams' memory

// The same music on an engine whose time line begins at `start`: the samples that the device gets, and what the host
// reads meanwhile.
struct Performance {
    std::string sound;
    std::vector<Long> meters;
    std::vector<Long> steps;  // of the position

    explicit Performance(Position start)
    {
        EngineHost host;
        host.devices.nullDevice().setSpeed(0);
        const auto engine = host.makeEngine();
        EXPECT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        engine->parts().sizes.firstPosition = start;
        CPlugIn* const gainer = insert(*engine, kGainer, 0, 1);
        insert(*engine, kSampler, 0, 0);
        insert(*engine, kSampler, 1, 0);
        engine->SetInputMonitoring(1);
        for (const short index : {0, 1})
            engine->StreamSetInfo(kInstStream, index, kStreamSleep, -1);

        const TemporaryFolder folder;
        const auto file = folder.path() / "played.wav";
        EXPECT_TRUE(host.devices.nullDevice().record(file));
        const auto send = [&](short index, Long time, int status, int data1, int data2) {
            const MidiRegion event {
                .time = time, .status = uint8_t(status), .data1 = uint8_t(data1), .data2 = uint8_t(data2)};
            EXPECT_EQ(engine->MidiEvent(kInstStream, index, &event, 0), 0);
        };
        Long before = wrapped(start);
        for (int step = 0; step < 24; ++step) {
            engine->Idle();
            engine->GetActMeters(0);
            meters.push_back(engine->GetMeter(kOutputStream, 0, 0));
            const Long now = engine->DrvGetInfo(kDrvPosition);
            steps.push_back(framesBetween(std::exchange(before, now), now));
            // One note is held all the time. The others come at their time, and a pedal and a bend move them.
            if (step == 0)
                send(0, kAtOnce, 0x90, 45, 100);
            send(1, eventTime(int64_t(now) + 3000), 0x90, 60 + step, 100);
            send(1, eventTime(int64_t(now) + 5500), 0x80, 60 + step, 0);
            send(1, kAtOnce, 0xB0, midi::Sustain, step % 4 < 2 ? 127 : 0);
            send(0, kAtOnce, 0xE0, step, 64 + step);
            gainer->SetControlValue(1, 60 + step);
            engine->play(4096);
        }
        host.devices.nullDevice().stopRecording();
        sound = outputOf("sox '" + file.string() + "' -t f32 -");
        engine->SetInputMonitoring(0);
        engine->Exit();
    }

private:
    static CPlugIn* insert(NullDriver& engine, short id, short index, short slot)
    {
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine.NewPlug(&plug, id, id == kSampler ? 0 : 2, 2, -1), 0);
        EXPECT_EQ(engine.InsertPlug(plug, kInstStream, index, slot), 0);
        engine.SetStreamOutput(kInstStream, index, 0, 1);
        engine.SetStreamVolume(kInstStream, index, 90, 90);
        engine.EnableStream(kInstStream, index, 1);
        engine.StreamSetInfo(kInstStream, index, kStreamLive, 1);
        return plug;
    }
};

}  // namespace

TEST(LongRuns, soundAsShortOnes)
{
    const Performance fresh(0);
    ASSERT_GT(fresh.sound.size(), 24 * 4096 * 8 - 1000);
    EXPECT_GT(*std::ranges::max_element(fresh.meters), 1 << 28);
    for (const int bits : {31, 32}) {
        const Performance late((Position(1) << bits) - kUntilBoundary);
        EXPECT_TRUE(late.sound == fresh.sound) << bits;
        EXPECT_EQ(late.meters, fresh.meters) << bits;
        EXPECT_EQ(late.steps, fresh.steps) << bits;
    }
}
