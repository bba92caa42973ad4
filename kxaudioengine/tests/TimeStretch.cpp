// A plug-in on the outputs that brings the pitch back when the engine plays faster or slower. What somebody plays live
// goes past it.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/CDriverTrack.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Stands for a time stretch. It halves the level, so that the test can tell which signals pass through it.
struct StretchPlug : GainPlug {
    StretchPlug() : GainPlug(0.5F)
    {
        typeCode = bytes::fourCC("tmpt");
        makerCode = bytes::fourCC("korv");
    }
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latency, const float* cents, eProcessLevel level) override
    {
        // Counts the blocks before position 0, which the engine sends ahead of the start to get
        // the plug-in ready.
        numEarly += position < 0;
        GainPlug::Process(inputs, outputs, position, frames, latency, cents, level);
    }
    int numEarly = 0;
};

struct PlayedTone : TonePlug {
    void MidiEvent(const MidiRegion* event, bool) override { lastEvent = event->time; }
    // Atomic, so that the test may read it whichever thread delivers the event. -1 means that none
    // has come.
    std::atomic<Long> lastEvent = -1;
};

// Hands the track's feeder value back as its region, whatever position is asked for, so the track
// keeps playing the one region that the test owns and can change.
AREGION* theRegion(Long, Long, void* region) { return static_cast<AREGION*>(region); }

class TimeStretch : public testing::Test {
protected:
    static constexpr Long kRate = 44100;

    void SetUp() override
    {
        host.devices.nullDevice().setSpeed(0);
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        engine->SetLinkedStream(kOutputStream, 0, 1);
        engine->SetPlayFeeder(theRegion);
    }
    MDPlug& insert(MDPlug* made, short kind, short slot)
    {
        // The engine creates plug-ins by number, so the factory is set to return the object made
        // by the test. That way the test keeps access to its own type.
        host.makePlug = [=] { return made; };
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        EXPECT_EQ(engine->InsertPlug(plug, kind, 0, slot), 0);
        return *made;
    }
    void play(Long frames)
    {
        // Plays whole blocks and so rounds up: 44100 frames become 11 blocks, or 45056 frames.
        // Idle and the meters get their turn before each block, as with a running host.
        for (; frames > 0; frames -= 4096) {
            engine->Idle();
            engine->GetActMeters(0);
            engine->play(4096);
        }
    }
    Sound hear()
    {
        // This first second is not recorded, so that the measurement leaves out the change that
        // the test has just made.
        play(kRate);
        const auto file = folder.path() / "heard.wav";
        EXPECT_TRUE(host.devices.nullDevice().record(file));
        play(kRate);
        EXPECT_TRUE(host.devices.nullDevice().stopRecording());
        return measureSound(file);
    }

    EngineHost host;
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TemporaryFolder folder;
};

TEST_F(TimeStretch, leavesAloneWhatIsPlayedLive)
{
    // A track of 1000 Hz, and an instrument that somebody plays.
    const auto path = (folder.path() / "tone.wav").string();
    // -6 dB is a peak of about 0.5, the value from which the peaks below follow.
    outputOf("sox -r 44100 -n -c 2 '" + path + "' synth 20 sine 1000 gain -6");
    AREGION region {.length = 20 * kRate};
    ASSERT_EQ(engine->NewFile(CFileRef(path.c_str()), &region.file, nullptr, 0), 0);
    CDriverTrack* track = engine->NewTrack(0);
    track->SetChannelIDMask(3);
    track->SetFeederValue(&region);
    track->SetPan(64, 0);
    track->SetVolume(90);
    engine->EnableStream(kAudioStream, 0, 1);
    auto& tone = static_cast<PlayedTone&>(insert(new PlayedTone, kInstStream, 0));
    // Silent for now, so that the first measurement contains only the track.
    tone.amplitude = 0;
    engine->SetStreamOutput(kInstStream, 0, 0, 1);
    engine->SetStreamVolume(kInstStream, 0, 90, 90);
    engine->EnableStream(kInstStream, 0, 1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    auto& stretch = static_cast<StretchPlug&>(insert(new StretchPlug, kOutputStream, 40));

    // Minus half the rate means half the speed.
    engine->SetVariPitchDelta(-kRate / 2);
    engine->Prime();
    engine->SetInputMonitoring(1);
    engine->parts().filePlayer->start(0);  // monitoring has cleared the tracks
    engine->parts().state.runState = 1;
    EXPECT_GT(stretch.numEarly, 0) << "it is ready when the sound begins";
    const Sound ofTrack = hear();
    EXPECT_NEAR(ofTrack.frequency, 500, 5) << "at half of its speed";
    EXPECT_NEAR(ofTrack.peak, 0.25, 0.01) << "through the plug-in";

    // Leaves the track nothing to play. The nearly nine seconds that follow let the rest of it
    // fade from the output before the instrument is measured.
    region.length = 0;
    tone.amplitude = 0.5F;
    play(3 * 65536 * 2);
    const Sound live = hear();
    // Neither the pitch nor the level is halved, so the live instrument keeps its speed and
    // bypasses the plug-in.
    EXPECT_NEAR(live.frequency, 441, 5);
    EXPECT_NEAR(live.peak, 0.5, 0.01);

    // The host counts in the engine's time, which is half as fast.
    const auto& state = engine->parts().state;
    // levelPos counts device frames, hence the division by 2. A quarter of a second in engine time
    // lies half a second ahead on the device.
    const Long soon = state.levelPos[kDeviceLevel] / 2 + kRate / 4;
    const MidiRegion note { soon, 0, 0x90, 60, 100, 0 };
    EXPECT_EQ(engine->MidiEvent(kInstStream, 0, &note, 0), 0);
    play(kRate);
    const Long offset = engine->GetStream(kInstStream, 0)->lowLatencyOffset;
    // Doubling `soon` returns to device frames. The instrument gets the event later by the output
    // latency, less its stream's own offset.
    EXPECT_NEAR(tone.lastEvent, 2 * soon + state.outputLatency - offset, 2);

    // Without it all plays at the engine's speed, from the next start on.
    engine->RemovePlug(&stretch, kOutputStream, 0);
    // Removing the plug-in does not slow the running instrument. That takes the restart of
    // monitoring in the next line, after which 441 Hz becomes 220.5.
    EXPECT_NEAR(hear().frequency, 441, 5);
    engine->SetInputMonitoring(1);
    const Sound slow = hear();
    EXPECT_NEAR(slow.frequency, 220.5, 3);
    EXPECT_NEAR(slow.peak, 0.5, 0.01);
    EXPECT_EQ(engine->parts().state.lateCount, 0);
    // Ends the run state that the test set by hand, before the track is disposed of.
    engine->parts().state.runState = -1;
    engine->DisposeTrack(track);
}

}  // namespace
