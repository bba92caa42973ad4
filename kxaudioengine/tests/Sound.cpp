// What comes out of the device, in a file.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/testing/Command.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

constexpr Long kSecond = 44100;

class SoundTest : public testing::Test {
protected:
    void SetUp() override
    {
        host.devices.nullDevice().setSpeed(0);
        engine->m_ownPreferences.rampMilliseconds = 10;
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        for (short bus = 0; bus < 4; ++bus) {
            engine->EnableStream(kBusStream, bus, 1);
            engine->SetStreamMode(kBusStream, bus, kModeStereo);
            engine->SetStreamVolume(kBusStream, bus, 90, 90);
            engine->SetStreamOutput(kBusStream, bus, 0, 1);
        }
    }

    template <typename Plug, typename... Arguments>
    Plug& insert(short kind, short index, Arguments... arguments)
    {
        Plug* made = nullptr;
        host.makePlug = [&] { return made = new Plug(arguments...); };
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        EXPECT_EQ(engine->InsertPlug(plug, kind, index, 99), 0);
        return *made;
    }
    TonePlug& addTone(short index, short output)
    {
        TonePlug& tone = insert<TonePlug>(kInstStream, index);
        engine->SetStreamOutput(kInstStream, index, output, output < 2 ? 1 : -1);
        engine->SetStreamVolume(kInstStream, index, 90, 90);
        engine->EnableStream(kInstStream, index, 1);
        engine->StreamSetInfo(kInstStream, index, kStreamLive, 1);
        return tone;
    }
    void play(Long frames)
    {
        engine->Idle();
        engine->GetActMeters(0);
        engine->play(frames);
    }
    // Plays the next frames into a file and measures one channel of it, the left one for 1.
    Sound record(Long frames, int channel = 1)
    {
        EXPECT_TRUE(host.devices.nullDevice().record(file));
        play(frames);
        EXPECT_TRUE(host.devices.nullDevice().stopRecording());
        return measureSound(file, channel);
    }

    EngineHost host;
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TemporaryFolder folder;
    const std::filesystem::path file = folder.path() / "sound.wav";
};

TEST_F(SoundTest, aToneGoesThroughAChannelAndABusToTheDevice)
{
    addTone(0, 3);
    engine->SetInputMonitoring(1);
    const Sound left = record(kSecond);
    EXPECT_NEAR(left.frames, kSecond, 64);
    EXPECT_NEAR(left.frequency, 441, 2);
    EXPECT_NEAR(left.peak, 0.5, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.5, 1e-3);
}

}  // namespace
