/*
 * Checks the 16-bit conversion on its own, then drives a whole engine from creation to Stop. A
 * test plug-in sounds through an instrument stream, the null device records it and moves on one
 * step at a time, and the recording is measured for pitch and peak. The engine must be primed and
 * prepared before Start, or Start answers -1.
 */
#include <gtest/gtest.h>

#include <array>
#include <memory>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Offered/MDAudioQueueDriver.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

TEST(AudioQueueDriver, writesWhatFitsIntoSixteenBits)
{
    // The two loud values are held at full scale, and 0.5 * 32767 = 16383.5 loses its fraction.
    // Only every second sample is written, so the other channel keeps its zeros.
    const std::array<float, 3> source { 1.5F, -2.0F, 0.5F };
    std::array<int16_t, 6> stereo {};
    AudioQueueWriteChannel16(stereo.data(), source.data(), 3);
    EXPECT_EQ(stereo, (std::array<int16_t, 6> { 32767, 0, -32767, 0, 16383, 0 }));
}

TEST(AudioQueueDriver, playsThroughTheSystemsOutput)
{
    EngineHost host;
    host.makePlug = [] { return new TonePlug; };
    const std::unique_ptr<CDriver> engine(NewAudioQueueDriver(44100, 1024));
    ASSERT_EQ(engine->Init(1, false), 0);
    EXPECT_EQ(engine->DrvGetInfo(kDrvOutputLatency), 3072);
    EXPECT_EQ(engine->DrvGetInfo(kDrvDeviceRate), 32000);
    std::array<char, 5> name {};
    EXPECT_EQ(engine->GetObjectName(kOutputStream, 0, 5, name.data()), 4);
    EXPECT_STREQ(name.data(), "Audi");
    EXPECT_EQ(engine->Start(0), -1) << "nothing is prepared";

    engine->DrvSetInfo(kDrvStereoStreams, 1);
    CPlugIn* tone = nullptr;
    ASSERT_EQ(engine->NewPlug(&tone, host.kTestPlug, 2, 2, -1), 0);
    engine->InsertPlug(tone, kInstStream, 0, 0);
    engine->SetStreamOutput(kInstStream, 0, 0, 1);
    engine->SetStreamVolume(kInstStream, 0, 90, 90);
    engine->EnableStream(kInstStream, 0, 1);

    const TemporaryFolder folder;
    const auto file = folder.path() / "played.wav";
    ASSERT_EQ(engine->Prime(), 0);
    engine->PrepareForStart(0);
    ASSERT_TRUE(host.devices.nullDevice().record(file));
    host.devices.nullDevice().setSpeed(0);
    ASSERT_EQ(engine->Start(0), 0);
    EXPECT_EQ(engine->Start(0), 0) << "it plays already";
    // The device goes on when the queue's thread has caught up. GetLocation() would go on by the clock.
    auto& md = dynamic_cast<MD&>(*engine);
    // The device runs at 32000 and the engine at 44100, so two buffers of 1024 device frames are
    // 2822 engine frames. The queue must be that far ahead before each step, with 10 frames to
    // spare for rounding.
    constexpr Long twoBuffers = 2 * 1024 * 44100 / 32000;
    for (Long played = 0; played < 30'000; played += 512) {
        ASSERT_TRUE(eventually([&] { return md.parts().state.outputPos >= played + twoBuffers - 10; })) << played;
        waitForLevels(md);
        host.devices.nullDevice().step();
    }
    EXPECT_LT(engine->GetLocation(), 36'000);
    EXPECT_EQ(engine->Stop(0), 0);
    ASSERT_TRUE(host.devices.nullDevice().stopRecording());
    EXPECT_NEAR(measureSound(file, 1, "trim 0.2").frequency, 441, 5);
    EXPECT_NEAR(measureSound(file, 2, "trim 0.2").peak, 0.5, 0.02);
}
