/*
 * Checks the song's clock on two levels. The first tests drive a bare transport by hand: one call
 * advances it by a block of frames and may return a beat, and the MIDI pulses that came up are
 * then taken from its queue, which empties it. The later ones run the whole engine on a stage and
 * judge positions, pulses or the recorded sound. Since each play() replaces the recording, a
 * measurement has to come before the next one.
 */
#include "pelionpro/core/Time/Transport.h"

#include <algorithm>
#include <span>

#include "kxaudioengine/Sampler/Controls/ModulationNames.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Benchmark.h"

namespace {

std::vector<int> takeStatuses(pelion::Transport& transport)
{
    std::vector<int> statuses;
    while (const auto pulse = transport.takePulse())
        statuses.push_back(pulse->status);
    return statuses;
}

}  // namespace

// Both errors are taken against a time computed from the count of beats or clocks, not from the
// one before, so a small rounding error in each block would add up and show within the hour.
TEST(Transport, clockAndClickKeepTimeForAnHour)
{
    constexpr double rate = 48000, tempo = 97.3;
    // At 97.3 BPM a clock comes every 1233 frames or so: blocks of 64 mostly hold none, while
    // blocks of 1024 hold one at most.
    for (const int32_t frames : {64, 1024}) {
        pelion::Transport transport;
        transport.tempo = tempo;
        transport.meter = PnMeter {3, 4};
        transport.start(true);
        int64_t clocks = 0, beats = 0;
        double worst = 0;
        const auto time = timeOf([&] {
            for (int64_t played = 0; played < 3600 * int64_t(rate); played += frames) {
                if (const auto beat = transport.advance(frames, rate)) {
                    // A beat's frame counts from the start of its block. The count goes up only in
                    // the next check, so here it is still the number of this beat.
                    worst = std::max(worst, std::abs(double(played + beat->frame) - double(beats) * 60 * rate / tempo));
                    EXPECT_EQ(beat->isFirst, beats++ % 3 == 0);
                }
                while (const auto pulse = transport.takePulse()) {
                    // A pulse counts back from the end of the block that was just played, so
                    // `frames` has to be added first.
                    const auto frame = double(played + frames - pulse->framesAgo);
                    if (pulse->status == midi::Clock)
                        worst = std::max(worst, std::abs(frame - double(clocks++) * 2.5 * rate / tempo));
                }
            }
        });
        EXPECT_NEAR(double(beats), 60 * tempo, 1);
        EXPECT_NEAR(double(clocks), 60 * 24 * tempo, 1);
        EXPECT_LT(worst, 2) << "frames";
        reportTime("An hour of the transport", time, std::chrono::milliseconds(7200));
    }
}

TEST(Transport, thePositionMovesOnlyWithTheSound)
{
    pelion::Transport transport;
    transport.start(false);
    // At 120 BPM a quarter lasts 24000 frames of 48 kHz and has 960 ticks, so 500 frames are 20
    // ticks.
    transport.advance(500, 48000);
    EXPECT_EQ(takeStatuses(transport), std::vector<int>({midi::Start, midi::Clock}));
    // A new tempo waits for the next block that plays; until then the position reports the old
    // one.
    transport.tempo = 60;
    EXPECT_EQ(transport.songPosition(0).tempo, 120);  // as in the sound that plays
    transport.stop();
    transport.advance(48000, 48000);
    EXPECT_EQ(transport.position(), 20);
    transport.start(false);
    transport.advance(1000, 96000);
    // At 60 BPM 1000 frames of 96 kHz are 10 ticks, added to the 20 from before the stop. The
    // second that passed while it stood still adds nothing.
    EXPECT_EQ(transport.position(), 30);
    // A start without rewinding is a Continue once the song has moved. No clock is among them, as
    // clocks are 40 ticks apart and the next is due at tick 40.
    EXPECT_EQ(takeStatuses(transport), std::vector<int>({midi::Stop, midi::Continue}));
    transport.start(true);
    EXPECT_EQ(transport.position(), 0);
}

// Who changes the patch with a pedal comes a little too early or too late.
TEST(Transport, beginsABarWithAnotherMeter)
{
    constexpr int clocksPerBeat = 24, framesPerClock = 1000;  // at 120 BPM
    struct Change {
        int clock, firstBeat;
    };
    for (const bool isOutside : {false, true}) {
        // Bars of four begin at beats 0, 4, 8 and 12. Four clocks before beat 8 is early, and the
        // new bar begins there. Five clocks after it is late, and beat 8 counts as the first of
        // three, so the next bar begins at 11. A whole beat after it is no slip any more: the old
        // bar is played to its end at 12.
        for (const auto& [clock, firstBeat] : {Change {7 * 24 + 20, 8}, {8 * 24 + 5, 8}, {9 * 24, 12}}) {
            SCOPED_TRACE(clock);
            pelion::Transport transport;
            transport.start(true);
            for (int i = 0; i < 20 * clocksPerBeat; ++i) {
                if (i == clock)
                    transport.setMeterOfPatch(&transport, {3, 4}, true);
                // The outside clock gives the position in beats ahead of each block, and the bars
                // must come out the same as with the transport's own clock.
                if (isOutside)
                    transport.followOutside(0, double(i) / clocksPerBeat, i == 0);
                const auto beat = transport.advance(framesPerClock, 48000);
                EXPECT_EQ(beat.has_value(), i % clocksPerBeat == 0) << i;
                const int number = i / clocksPerBeat;
                // Beats from the change up to `firstBeat` are left open, which concerns 9 to 11 in
                // the last case.
                if (beat && (i < clock || number >= firstBeat))
                    EXPECT_EQ(beat->isFirst, i < clock ? number % 4 == 0 : (number - firstBeat) % 3 == 0) << number;
            }
            EXPECT_EQ(takeStatuses(transport).front(), midi::Start);
        }
    }
}

TEST(Transport, goesOnFromWhereItWasAtAnotherRate)
{
    Stage stage;
    PnTransportStart(stage.document, true);
    stage.play(1);
    const int64_t before = PnSong_SPL(stage.document);
    ASSERT_GT(before, kPnTicksPerQuarter);
    const auto rate = PnAudioGetSampleRate() == 48000 ? 44100 : 48000;
    ASSERT_EQ(PnAudioSetSampleRate(rate), rate);
    // Read before anything else is played, so a song that was set back by the change of rate would
    // show here.
    const int64_t after = PnSong_SPL(stage.document);
    EXPECT_GE(after, before);
    // The stage counts its seconds at 44100 Hz whatever the engine's rate is, so at 48000 Hz this
    // is a little less than half a second of sound.
    stage.play(0.5);
    EXPECT_GT(PnSong_SPL(stage.document), after);
}

TEST(Metronome, clicksOnItsOwnStreamWhateverTheStripsDo)
{
    Stage stage;
    for (int32_t i = 0; i < 255; ++i)
        ASSERT_GE(PnStripCreate(stage.document, kPnAuxStrip, i), 0);
    // A solo silences the other strips, so a click that went through one of them would be lost.
    PnStripSetParam(stage.document, stage.addSampler(0), -1, kPnSolo, 1);
    PnSong_SetTempo(stage.document, 240);
    PnSong_SetMeter(stage.document, {1, 4});
    const auto peakAt = [&](bool isOn, int32_t output) {
        PnMetronomeSet(stage.document, isOn, output, kPnVolumeUnity);
        // The short recording gives the new setting time to arrive; the next one replaces it, so
        // the peak is free of the old state. At 240 BPM a click is due every 0.25 seconds, so 0.6
        // seconds hold at least two.
        stage.play(0.1);
        stage.play(0.6);
        return stage.measure().peak;
    };
    EXPECT_EQ(peakAt(true, 0), 0) << "the transport stands still";
    PnTransportStart(stage.document, true);
    EXPECT_NEAR(peakAt(true, 0), 0.5, 0.03);
    EXPECT_EQ(peakAt(false, 0), 0);
    const int64_t before = PnSong_SPL(stage.document);
    EXPECT_EQ(peakAt(true, 99), 0) << "there is no such output";
    // The two recordings last 0.7 seconds, or 2.8 quarters at 240 BPM: the song moves on though
    // the click has nowhere to go.
    EXPECT_GT(PnSong_SPL(stage.document), before + 2 * kPnTicksPerQuarter);

    PnSong_SetMeter(stage.document, {6, 8});
    // A bar of 6/8 has 2880 ticks, a beat 480 and a division 240, and all count from 1. After one
    // bar and one beat 250 ticks are left: one division and 10 ticks, hence division 2, tick 11.
    const auto elements = PnSong_ClockToElements(stage.document, 3 * 960 + 480 + 250);
    EXPECT_EQ(std::tuple(elements.bar, elements.beat, elements.division, elements.tick), std::tuple(2, 2, 2, 11));
    // Before the start it has to round down, not towards zero: -481 is 2399 ticks into the bar
    // before, which is four beats, one division and 239 ticks.
    const auto countIn = PnSong_ClockToElements(stage.document, -480 - 1);
    EXPECT_EQ(std::tuple(countIn.bar, countIn.beat, countIn.division, countIn.tick), std::tuple(-8, 5, 2, 240));
}

// The last pulse is as old as the blocks that were played since.
TEST(Transport, restsWhileItIsStopped)
{
    Stage stage;
    // Empties the queue, so that the next call sees only what came later.
    const auto lastPulse = [&] {
        std::optional<PnClockPulse> last;
        while (const auto pulse = PnTransportTakePulse(stage.document))
            last = pulse;
        return last.value_or(PnClockPulse {});
    };
    // The second round starts from a stopped song, so its clocks must come back after the Stop.
    for (int round = 0; round < 2; ++round) {
        PnTransportStart(stage.document, false);
        stage.play(0.5);
        EXPECT_EQ(lastPulse().status, midi::Clock);
        PnTransportStop(stage.document);
        stage.play(1);
        const auto stop = lastPulse();
        EXPECT_EQ(stop.status, midi::Stop);
        // A whole second was played after the stop, yet the age stays below 4410 frames.
        EXPECT_LT(stop.framesAgo, Stage::kRate / 10);
    }
}

// A tremolo of one beat, counted in the recording.
TEST(Transport, movesTheSamplersLFO)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    constexpr int32_t quarterNote = 12;
    const std::pair<short, int32_t> settings[] = {{kControlLFO1Rate, quarterNote}, {kControlLFO1Waveform, kSquareUp},
        {slotControl(0, kSlotSource), kSourceLFO1}, {slotControl(0, kSlotDestination), kDestVolume},
        {slotControl(0, kSlotAmount), 1000}};
    // Parameters count from 0, while the sampler's controls have a range of their own, so the
    // minimum is taken off.
    for (const auto& [control, value] : settings)
        PnStripSetParam(stage.document, piano, 0, control, value - gSamplerControl[size_t(control)].minimum);
    const auto beatsPerMinute = [&](double tempo) {
        constexpr double seconds = 4;
        PnSong_SetTempo(stage.document, tempo);
        stage.play(0.5);
        stage.press(piano, 69);
        stage.play(seconds);
        stage.release(piano, 69);
        // Raw 32-bit floats of the first channel, without a header, so the bytes can be read as
        // samples.
        const auto bytes = outputOf("sox " + stage.file().string() + " -t f32 - remix 1");
        const std::span sound(reinterpret_cast<const float*>(bytes.data()), bytes.size() / sizeof(float));
        // A window of 1000 samples spans about ten periods of the tone, so its peak follows the
        // tremolo and not the wave.
        constexpr size_t window = 1000;
        std::vector<float> peaks;
        for (size_t i = 0; i + window <= sound.size(); i += window)
            peaks.push_back(*std::ranges::max_element(sound.subspan(i, window)));
        const float middle = *std::ranges::max_element(peaks) / 2;
        std::vector<size_t> rises;
        for (size_t i = 1; i < peaks.size(); ++i) {
            if (peaks[i - 1] < middle && peaks[i] >= middle)
                rises.push_back(i);
        }
        const double windowsPerMinute = 60 * Stage::kRate / window;
        // The first rise may belong to the note's onset, so the count begins at the second. At 90
        // BPM rises are 29.4 windows apart, and 2646 windows a minute divided by 29.4 gives 90.
        // With fewer than three rises there is no interval to measure, and the 0 fails the test.
        return rises.size() < 3 ? 0
                                : double(rises.size() - 2) * windowsPerMinute / double(rises.back() - rises[1]);
    };
    for (const double tempo : {90.0, 180.0})
        EXPECT_NEAR(beatsPerMinute(tempo), tempo, 0.05 * tempo);
}
