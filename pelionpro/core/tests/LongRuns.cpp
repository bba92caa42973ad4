// Music that goes on while the engine's positions outgrow the 32 bits of its interfaces: after half a day, and again
// after a whole one.
#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/Playing.h"
#include "platform/base/Notices.h"
#include "platform/base/Settings.h"

namespace {

// Stages in its scope begin that many seconds before the wrapped position has counted `bits` bits.
class Late {
public:
    // With 31 bits and 5 seconds, the first position is 2^31 minus the frames of 5 seconds. The
    // shift is done in 64 bits, as neither 2^31 nor 2^32 fits a 32-bit int.
    Late(int bits, double seconds)
    {
        settings::setValue("MD_FirstPosition", double(int64_t(1) << bits) - seconds * Stage::kRate);
    }
    ~Late() { settings::setValue("MD_FirstPosition", Setting()); }
    // The destructor of a copy would clear the setting while the original still needs it.
    Late(const Late&) = delete;
    Late& operator=(const Late&) = delete;
};

}  // namespace

TEST(LongRuns, nothingStopsNorClicksWhenPositionsWrap)
{
    // At 31 bits a signed 32-bit position turns negative; at 32 bits it comes back from negative
    // to zero.
    for (const int bits : {31, 32}) {
        constexpr double secondsBefore = 5;
        // Must come before the stage, which takes its first position when it begins.
        const Late late(bits, secondsBefore);
        int numResets = 0;
        const notices::Listener listener(
            [&](const Notice& notice) { numResets += notice.name == audioEngineResetNotification; });
        LoopStage stage;
        const auto position = [] { return pelion::EnginePass().engine()->DrvGetInfo(kDrvPosition); };
        // All that sounds has one pitch, so that any click stands out.
        const int32_t track = stage.addPlugIn(kPnPlayback);
        const int32_t tone = stage.addSampler(1);
        const auto file = makeSound(stage.folder, "track.wav", "synth 1 sine 440 gain -12");
        ASSERT_EQ(PnPlugInLoadFile(stage.document, track, 0, file.string()), 0);
        stage.play(0.1);
        stage.set(track, Playback::Cycle, 1);
        stage.set(track, Playback::Play, 1);
        stage.press(tone, 69);
        PnSong_SetTempo(stage.document, 120);
        PnTransportStart(stage.document, true);
        stage.play(0.5);
        const Long before = position();
        const auto recorded = stage.folder.path() / "recorded.aif";
        ASSERT_EQ(PnRecordStart(recorded, 0, [](PnRecordError) { ADD_FAILURE(); }), PnRecordError::None);

        const auto ticks = PnSong_SPL(stage.document);
        int numClocks = 0;
        const auto takeClocks = [&] {
            while (PnTransportTakePulse(stage.document))
                ++numClocks;
        };
        takeClocks();
        // The pulses up to here belong to the time before `ticks` was read, so they are not
        // counted.
        numClocks = 0;
        stage.speed = 3;
        stage.play(secondsBefore, takeClocks);
        stage.play(2, takeClocks);
        // The sign differs on the two sides of either wrap, which shows that the wrap came between
        // the two readings.
        EXPECT_NE(before < 0, position() < 0) << "this happens while it records";
        takeClocks();
        const double beats = double(PnSong_SPL(stage.document) - ticks) / kPnTicksPerQuarter;
        EXPECT_GT(beats, 2 * secondsBefore);
        // MIDI clock has 24 pulses per quarter. At a tempo of 120 the 7 seconds have about 14
        // quarters, so about 336 pulses are expected.
        EXPECT_NEAR(numClocks, 24 * beats, 5);
        EXPECT_EQ(PnRecordStop(), PnRecordError::None);
        EXPECT_NEAR(measureSound(recorded).frequency, 440, 1);
        EXPECT_GT(measureSound(recorded).frames, (secondsBefore + 1) * Stage::kRate);
        EXPECT_LT(largestClick(recorded, 440), 2e-3);

        // What comes now is played as before.
        stage.release(tone, 69);
        stage.set(track, Playback::Play, 0);
        stage.play(0.5);
        stage.play(0.5);
        EXPECT_EQ(stage.measure().peak, 0);
        stage.press(tone, 81);
        stage.play(0.5);
        EXPECT_NEAR(stage.measure(0.2).frequency, 880, 2);
        // A restart would also get the engine past the wrap, so none is allowed.
        EXPECT_EQ(numResets, 0);
    }
}
