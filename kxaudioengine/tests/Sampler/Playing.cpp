// What a sampler makes of notes, controllers and its controls.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/testing/AudioChunks.h"

namespace {

// The factor between two frequencies that lie so many cents apart: 1200 gives 2, and -1200 gives
// 0.5.
double ratio(double cents) { return std::exp2(cents / 1200); }
// The factor for amplitudes, not for power: -20 dB gives 0.1, and -6 dB about 0.5.
double decibels(double level) { return std::pow(10, level / 20); }

// A second of a sine that lies so many cents above 441 Hz, the pitch of key 60, as its 'smpl' chunk says. The loop ends with
// the frame that it names.
std::string sampleAbove60(uint32_t cents, uint32_t loopStart, uint32_t loopEnd)
{
    std::string samples;
    for (int i = 0; i < 44100; ++i)
        samples += little(float(0.5 * std::sin(2 * std::numbers::pi * 441 * ratio(cents) * i / 44100)));
    // The chunk counts parts of a semitone in units of 1 / 2^32, so 50 cents become 0x80000000.
    // The shift needs 64 bits, and the cents must stay below 100, because 100 would wrap round to
    // 0.
    const auto fraction = uint32_t((uint64_t(cents) << 32) / 100);
    const auto sampler =
        little(zeros(12), 60U, fraction, zeros(8), 1U, zeros(4), 0U, 0U, loopStart, loopEnd, zeros(8));
    return waveFile(waveFormat(3, 1, 32, 44100) + waveChunk("smpl", sampler) + waveChunk("data", samples));
}

}  // namespace

TEST(SamplerPlaying, soundsASineWithoutAnInstrument)
{
    // Two rates show that the pitch is worked out from the rate given to Load. At a fixed step per
    // frame, 96000 would sound more than an octave too high.
    for (const Long rate : { 44100, 96000 }) {
        PlayedSampler played(-1, rate);
        played.press(69);
        played.play(0.5);
        EXPECT_NEAR(played.frequency(), 440, 0.05);
        EXPECT_NEAR(played.peak(), decibels(-9), 0.01);
        played.release(69);
        played.play(0.1);
        // Only the second half is checked, which leaves the voice 50 ms to fade after the release.
        EXPECT_LT(played.peak(0.05), 1e-6);
    }
}

TEST(SamplerPlaying, playsSamplesOfOtherProgramsInTune)
{
    const struct {
        // The loop from 100 to 199 holds 100 frames if its last frame counts, which is one period
        // of 441 Hz at 44100. Taken as an end that is left out, it would have 99 frames and sound
        // at 445 Hz, far outside the tolerance.
        uint32_t cents, loopStart, loopEnd;
    } cases[] = {{0, 0, 44099}, {25, 0, 44099}, {50, 0, 44099}, {75, 0, 44099}, {0, 100, 199}};  // the last is one cycle
    const TemporaryFolder folder;
    for (const auto& [cents, loopStart, loopEnd] : cases) {
        const CFileRef file(folder.write("sample.wav", sampleAbove60(cents, loopStart, loopEnd)).c_str());
        SineInstrument sine;
        sine.zone->file = sine.instrument.AddObject(std::make_unique<CSamplerFile>(&file));
        // Takes the root key, the tuning and the loop from the file into the zone. Without this
        // step the zone would keep the loop from 100 to 4100 that addZone gave it, and the chunk
        // would not be tested.
        ASSERT_TRUE(sine.zone->file->SearchInstrument(sine.zone->data, true, true));
        sine.begin();
        sine.played.press(60);
        sine.played.play(0.9);
        EXPECT_NEAR(sine.played.frequency(0.1), 441, 0.05) << cents << ", " << loopStart;
    }
}

TEST(SamplerPlaying, playsADamagedSampleAsSilence)
{
    const TemporaryFolder folder;
    auto sound = sampleAbove60(0, 0, 44099);
    const auto damage = little(1e30F);
    // Replaces the frame that lies 22050 frames before the end, half a second into the sound,
    // which the 0.9 seconds played below pass over. This relies on the samples being the last
    // chunk.
    sound.replace(sound.size() - 22050 * damage.size(), damage.size(), damage);
    const CFileRef file(folder.write("sample.wav", sound).c_str());
    // Samples are kept in memory either as floats or not, and the huge value has to be caught on
    // both ways.
    for (const Long asFloats : {0, 1}) {
        SineInstrument sine;
        sine.host.asFloats = asFloats;
        sine.zone->file = sine.instrument.AddObject(std::make_unique<CSamplerFile>(&file));
        ASSERT_TRUE(sine.zone->file->SearchInstrument(sine.zone->data, true, true));
        sine.begin();
        sine.played.press(60);
        sine.played.play(0.9);
        // The rest of the sine must still be heard at its 0.5, so it is not enough to mute the
        // whole sample.
        EXPECT_NEAR(sine.played.peak(), 0.5, 0.1) << asFloats;
    }
}

TEST(SamplerPlaying, playsKeysAtTheirPitch)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    const auto frequencyOf = [&](int key) {
        played.press(key);
        played.play(0.3);
        played.release(key);
        // The frequency is measured before the next play, which overwrites the recording. That
        // play lets the voice fade, so that it does not mix with the next key.
        const double frequency = played.frequency();
        played.play(0.1);
        return frequency;
    };
    EXPECT_NEAR(frequencyOf(60), 441, 0.02);
    EXPECT_NEAR(frequencyOf(72), 882, 0.05);
    // Key 41 is 19 semitones below 60, hence -1900 cents. Likewise, a coarse tune of 3 and a fine
    // tune of -20 add up to 3 * 100 - 20 = 280 cents below.
    EXPECT_NEAR(frequencyOf(41), 441 * ratio(-1900), 0.05);
    played.set(kControlCoarseTune, 3);
    played.set(kControlFineTune, -20);
    EXPECT_NEAR(frequencyOf(60), 441 * ratio(280), 0.05);
    played.set(kControlCoarseTune, 0);
    played.set(kControlFineTune, 0);

    // Keys that tune the others, and make no sound.
    played.set(kControlCoarseTuneRemote, 20);
    // Key 22 lies 2 above the remote key 20 and so raises the others by 200 cents, which lasts
    // after its release. Silence has no zero crossings, and its frequency is exactly 0. Setting
    // the remote key to -1 also takes the tuning back.
    EXPECT_EQ(frequencyOf(22), 0);
    EXPECT_NEAR(frequencyOf(60), 441 * ratio(200), 0.05);
    played.set(kControlCoarseTuneRemote, -1);
    EXPECT_NEAR(frequencyOf(60), 441, 0.02);

    // The host's tuning.
    std::array<float, 128> tuning {};
    // The host's tuning counts in whole cents: 33.9 is cut to 33. The missing 0.9 cents would be
    // about 0.23 Hz here, more than the tolerance of 0.05.
    tuning[60] = 33.9F;
    played.press(60);
    played.play(0.1, tuning.data());
    played.play(0.3, tuning.data());
    EXPECT_NEAR(played.frequency(), 441 * ratio(33), 0.05);
}

TEST(SamplerPlaying, playsBothChannelsOfASample)
{
    for (const Long asFloats : { 0, 1 }) {
        SineInstrument sine;
        sine.host.asFloats = asFloats;
        auto& played = sine.played;
        sine.sample = sine.addSines("two.wav", 441, 882, SineInstrument::kLength);
        // The zone made by the constructor would sound along with its mono sample, so it is marked
        // as deleted before the zone with the stereo sample is added.
        sine.zone->header.flags |= kObjectDeleted;
        sine.addZone();
        sine.begin();
        for (const int key : { 60, 65, 79 }) {
            played.press(key);
            played.play(0.5);
            played.release(key);
            const double expected = 441 * ratio(100 * (key - 60));
            EXPECT_NEAR(played.frequency(), expected, 0.1);
            EXPECT_NEAR(played.frequency(0, 1, 1), 2 * expected, 0.1);
            EXPECT_NEAR(played.peak(), 0.5, 0.01);
            EXPECT_NEAR(played.peak(0, 1, 1), 0.5, 0.01);
            // A sine of amplitude 0.5 changes by at most 0.5 * 2π * f / 44100 per frame, and the
            // right channel has twice the expected frequency. With 0.51 there are 2 % to spare: at
            // key 79 the limit is about 0.19.
            EXPECT_LT(played.largestStep(0, 1, 1), 0.51 * 2 * std::numbers::pi * 2 * expected / 44100);
            played.play(0.2);
        }
    }
}

TEST(SamplerPlaying, holdsAKeyUntilItIsReleasedOnEachChannel)
{
    PlayedSampler played;
    // The same key goes down on two MIDI channels, which gives two separate notes. Its release on
    // the second channel, 0x81, must leave the note of the first one sounding.
    for (const uint8_t status : {0x90, 0x91})
        played.send(status, 69, 100);
    played.play(0.2);
    played.send(0x81, 69, 64);
    played.play(0.2);
    EXPECT_GT(played.peak(0.1), 0.1);
    played.send(0x80, 69, 64);
    played.play(0.2);
    EXPECT_LT(played.peak(0.1), 1e-6);
}

TEST(SamplerPlaying, transposesOnlyBetweenNotes)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.press(60);
    played.play(0.1);
    // The transposition arrives while a key is down and has to wait until none is. Key 62 goes
    // down before 60 goes up, so there is no such moment yet. If it took effect earlier, the
    // releases would look for other notes than those that sound, and a note would hang.
    played.set(kControlTranspose, 12);
    played.release(60, 0.2);
    played.press(62, 127, 0.1);
    played.play(0.2);
    played.release(62);
    played.play(0.2);
    EXPECT_LT(played.peak(0.1), 1e-4);
    played.press(60);
    played.play(0.2);
    // Now no key was down, so key 60 sounds an octave higher. Its release has to find the
    // transposed note.
    EXPECT_NEAR(played.frequency(), 882, 0.1);
    played.release(60);
    played.play(0.2);
    EXPECT_LT(played.peak(0.1), 1e-4);
}

TEST(SamplerPlaying, bendsPitchWithoutSteps)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.press(60);
    // The first data byte holds the lower seven bits, so 127, 127 is the top of the wheel and 0, 0
    // its bottom. The range is 2 semitones either way unless it is set.
    played.send(0xE0, 127, 127);
    played.play(0.3);
    EXPECT_NEAR(played.frequency(0.1), 441 * ratio(200), 0.3);
    // At 495 Hz the sine itself moves by up to 0.035 per frame, so there is hardly room for a jump
    // during the bend.
    EXPECT_LT(played.largestStep(), 0.04);
    played.send(0xE0, 0, 0);
    played.play(0.3);
    EXPECT_NEAR(played.frequency(0.1), 441 * ratio(-200), 0.3);
    played.set(kControlBendDown, 12);
    // The wheel goes through its middle, 64 * 128 = 8192, and down again, so that the new range is
    // applied to a fresh movement.
    played.send(0xE0, 0, 64);
    played.send(0xE0, 0, 0);
    played.play(0.3);
    EXPECT_NEAR(played.frequency(0.1), 441 * ratio(-1200), 0.3);
    // Controller 121 resets the controllers, and the wheel with them: the held note returns to 441
    // Hz.
    played.control(121, 0);
    played.play(0.2);
    EXPECT_NEAR(played.frequency(), 441, 0.5);
}

TEST(SamplerPlaying, loopsWithoutSeamsAndEndsWithItsSample)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.zone->data.loopEnd = 4150;  // not whole periods: half a wave is missing,
    // From 1000 to 4150 there are 3150 frames, or 31.5 periods of 100 frames, so the wave meets
    // itself upside down at the seam. The sine moves by at most 0.0314 per frame; the limit of
    // 0.035 below shows that the crossfade hides the seam.
    sine.zone->data.loopStart = 1000;
    sine.zone->data.loopCrossfade = 20;  // but faded over
    sine.zone->data.keyHigh = 60;
    auto& oneShot = sine.addZone();
    // The zone still has its loop switched on by addZone, but a one-shot plays to the end of its
    // sample and stops there, whatever the loop and the release say.
    oneShot.data.flags = kZoneOneShot;
    oneShot.data.keyLow = 61;
    oneShot.data.keyHigh = 70;
    oneShot.data.endFade = 2000;
    auto& reverse = sine.addZone();
    reverse.data.flags = kZoneReverse;
    // The three zones share out the keys without overlapping, so each key below tests one of them
    // alone.
    reverse.data.keyLow = 71;
    sine.begin();
    played.press(60);
    played.play(1);
    EXPECT_LT(played.largestStep(), 0.035);
    EXPECT_GT(played.peak(0.9), 0.4);
    played.release(60);
    played.play(0.2);

    played.press(61);
    played.release(61, 0.1);
    played.play(1.2);
    // Key 61 runs a semitone faster, so the second of sound lasts 0.944 seconds. The release after
    // 0.1 seconds must not shorten it, and the fade has to fit into its last 50 ms.
    const double length = ratio(-100);
    EXPECT_GT(played.peak(length - 0.1, length - 0.05), 0.49);
    EXPECT_LT(played.peak(length - 0.002), 0.05);
    EXPECT_LT(played.peak(length + 0.01), 1e-6);
    EXPECT_EQ(played.numVoices(), 0);

    played.press(72);
    played.play(0.6);
    EXPECT_NEAR(played.frequency(0.1, 0.4), 882, 0.5);
    // Key 72 reads the 44100 frames at double speed, backwards, and is through after half a
    // second, although its key stays down and its loop is on.
    EXPECT_LT(played.peak(0.52), 1e-6);
}

TEST(SamplerPlaying, shapesNotesWithItsEnvelope)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    // (position / 127)^4 × 10 s
    played.set(kControlEnv2Attack, 40);    // 98 ms
    played.set(kControlEnv2Decay, 40);
    played.set(kControlEnv2Sustain, 90);   // 50 %, and so -6 dB in whole decibels
    played.set(kControlEnv2Release, 47);   // 187 ms for 20 dB
    played.press(60);
    played.play(1);
    EXPECT_LT(played.peak(0, 0.01), 0.06);
    // The attack rises in a straight line: half way through its 98 ms the level is half of 0.5.
    EXPECT_NEAR(played.peak(0.04, 0.05), 0.25, 0.03);
    EXPECT_NEAR(played.peak(0.08, 0.11), 0.5, 0.03);
    EXPECT_NEAR(played.peak(0.4), 0.5 * decibels(-7), 0.01);
    played.release(60);
    played.play(1);
    // The release falls evenly in decibels: 20 dB in 187 ms, from the -7 dB measured before to -27
    // dB.
    EXPECT_NEAR(played.peak(0.187, 0.19), 0.5 * decibels(-27), 0.004);
    // After 650 ms the fall alone would still leave nearly 1e-4, so the voice has to be ended, not
    // just left to fade.
    EXPECT_LT(played.peak(0.65), 1e-6);
    EXPECT_EQ(played.numVoices(), 0);
}

TEST(SamplerPlaying, holdsKeysWithThePedal)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.control(64, 127);
    played.press(60);
    played.play(0.1);
    played.release(60);
    played.play(0.5);
    EXPECT_GT(played.peak(0.4), 0.45);
    // A pedal that moves without going up must keep the note, so 64 still counts as down, while a
    // value as low as 3 already counts as up.
    played.control(64, 64);
    played.play(0.2);
    EXPECT_GT(played.peak(0.1), 0.45) << "half way down";
    played.control(64, 3);
    played.play(0.2);
    EXPECT_LT(played.peak(0.1), 1e-4) << "where a continuous pedal may rest";

    // A key that is still down sounds on; all notes off ends everything at once.
    played.press(60);
    played.control(64, 127);
    played.play(0.1);
    played.control(64, 0);
    played.play(0.2);
    EXPECT_GT(played.peak(0.1), 0.45);
    // This ends the note although its key was never released, and within 10 ms.
    played.control(123, 0);
    played.play(0.1);
    EXPECT_LT(played.peak(0.01), 1e-6);
}

// An organist puts a weight on a key, and a foot stays on the pedal.
TEST(SamplerPlaying, keysAndPedalsCanBeHeldForHours)
{
    // At 44100 frames per second this makes about 286 million frames. A float cannot count single
    // frames beyond 2^24, which is reached after some six minutes, so a position or phase that
    // loses precision with time would show here.
    constexpr double hours = 1.8;
    // A recording holds all that one call of play renders. Going minute by minute keeps it to 2.6
    // million frames per channel instead of the whole time.
    constexpr double atOnce = 60;
    for (const bool isPedal : {false, true}) {
        PlayedSampler played;
        played.press(69);
        if (isPedal) {
            played.control(midi::Sustain, 127);
            // The release comes after a second, within the first minute, and from then on the
            // pedal alone holds the note.
            played.release(69, 1);
        }
        played.play(atOnce);
        const double level = played.peak(1);
        const double step = played.largestStep(1);
        EXPECT_GT(level, 0.1);
        // The extremes over all the minutes are kept, so a single drop in level or a single click
        // at any time is enough to fail.
        double faintest = level;
        double roughest = step;
        for (double time = atOnce; time < hours * 3600; time += atOnce) {
            played.play(atOnce);
            faintest = std::min(faintest, played.peak());
            roughest = std::max(roughest, played.largestStep());
        }
        EXPECT_NEAR(faintest, level, 1e-4) << isPedal;
        EXPECT_NEAR(roughest, step, 1e-4) << isPedal;
        isPedal ? played.control(midi::Sustain, 0) : played.release(69);
        played.play(0.1);
        // The end of the note may not click either: the fade adds no larger step than the wave
        // itself has.
        EXPECT_LE(played.largestStep(), step + 1e-4);
        EXPECT_LT(played.peak(0.05), 1e-6);
    }
}

// After a restart the engine counts its frames from the beginning again.
TEST(SamplerPlaying, playsAtOnceAfterARestart)
{
    PlayedSampler played;
    // Moves the position from 1000 to 45100 before it is set back to 0. A sampler that still went
    // by its old count would take the new note at the wrong time, and the 0.1 seconds below would
    // stay silent.
    played.play(1);
    played.sampler.Prime();
    played.position = 0;
    const MidiRegion endNotes {.status = 0xB0, .data1 = midi::AllNotesOff};
    played.sampler.MidiEvent(&endNotes, false);
    played.press(69);
    played.play(0.1);
    EXPECT_GT(played.peak(), 0.1);
}

TEST(SamplerPlaying, followsVelocityExpressionAndVolume)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.set(kControlLevelFixed, -60);  // -30 dB at the lowest velocity
    const auto levelOf = [&](int velocity) {
        played.press(60, velocity);
        played.play(0.2);
        const double level = played.peak(0.1) / 0.5;
        played.release(60);
        played.play(0.2);
        return level;
    };
    EXPECT_NEAR(levelOf(127), 1, 0.01);
    EXPECT_NEAR(levelOf(1), decibels(-30 + 30 / 127.0), 0.01);
    // The decibels rise evenly with the velocity: 64 gives -30 + 30 * 64 / 127, about -14.9 dB, a
    // level of 0.18. The full velocity of 127 gives 0 dB.
    EXPECT_NEAR(levelOf(64), decibels(-30 + 30 * 64 / 127.0), 0.01);
    played.control(11, 64);
    // Expression acts by its square: (64 / 127)² is about 0.25. It goes back to 127 afterwards, so
    // that the next check sees the volume alone.
    EXPECT_NEAR(levelOf(127), 64 * 64 / 16129.0, 0.01);
    played.control(11, 127);
    played.set(kControlVolume, -12);
    EXPECT_NEAR(levelOf(127), decibels(-12), 0.01);
}

TEST(SamplerPlaying, filtersItsVoices)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.set(kControlCutoff, 500);  // 632 Hz
    const auto levelOf = [&](int key) {
        played.press(key);
        played.play(0.3);
        const double level = played.peak(0.1) / 0.5;
        played.release(key);
        played.play(0.2);
        return level;
    };
    EXPECT_NEAR(levelOf(96), 1, 0.02);  // the filter is off
    played.set(kControlFilter, 1);
    EXPECT_NEAR(levelOf(36), 1, 0.02);
    // Key 96 is three octaves above 60, at 441 * 8 = 3528 Hz. With 12 dB per octave the level
    // falls with the square of the distance: (632 / 3528)² is 0.032.
    EXPECT_NEAR(levelOf(96), std::pow(632.0 / 3528, 2), 0.005);
    played.set(kControlFilterType, kLowPass24);
    // The steeper type squares this once more, to about 0.001.
    EXPECT_LT(levelOf(96), 0.002);
    played.set(kControlFilterType, kHighPass);
    EXPECT_NEAR(levelOf(96), 1, 0.02);
    // Key 36 sounds at 110 Hz, below the cutoff, so the high pass lowers it to about (110 / 632)²
    // = 0.03.
    EXPECT_LT(levelOf(36), 0.04);
    // The cutoff follows the keys.
    played.set(kControlFilterType, kLowPass12);
    played.set(kControlFilterKey, 500);
    // The same key gave 0.03 with a fixed cutoff. Following the keys raises the cutoff for high
    // ones and lets more through.
    EXPECT_GT(levelOf(96), 0.2);
}

TEST(SamplerPlaying, itsFilterIsSwitchedAndDrivenWithoutSteps)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.set(kControlCutoff, 700);
    played.press(36);
    constexpr double toPeak = 0.302;  // of the wave
    // Key 36 has a period of 400 frames, and these 13318 frames are 33.3 periods. The filter is
    // therefore first switched near the top of the wave, where a sudden change of level makes the
    // largest step.
    played.play(toPeak);
    const double steady = played.largestStep();
    // The filter is switched on, driven hard, driven less and switched off while one note sounds.
    // The last entry brings back the plain sine, which is why the peak afterwards has to be 0.5
    // again.
    for (const auto& [control, value] :
        {std::pair {kControlFilter, 1}, {kControlDrive, 1000}, {kControlDrive, 100}, {kControlFilter, 0}}) {
        played.set(control, value);
        played.play(toPeak);
        EXPECT_LT(played.largestStep(), 3 * steady) << control << " " << value;
    }
    EXPECT_NEAR(played.peak(0.2), 0.5, 0.01);
}

TEST(SamplerPlaying, aFilterRingsNoLongerThanItsVoice)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.set(kControlFilter, 1);
    played.set(kControlCutoff, 500);
    played.set(kControlEnv2Release, 47);  // the voice ends after 617 ms, within a block
    played.press(60);
    played.play(0.3);
    played.release(60);
    played.play(1);
    EXPECT_GT(played.peak(0, 0.1), 0.1);
    // Falling by 20 dB in 187 ms, the voice itself is down to about 0.0006 after 550 ms. A filter
    // that rang on after the voice's end would exceed the limit.
    EXPECT_LT(played.peak(0.55), 0.002);
}

TEST(SamplerPlaying, modulates)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    // The wheel brings vibrato.
    const auto vibrato = [&] {
        played.press(60);
        // This first stretch is overwritten by the next play, so the start of the note is not
        // measured.
        played.play(0.1);
        played.play(1);
        double lowest = 1e9, highest = 0;
        // Each window of 20 ms holds about nine periods, enough to measure a frequency while it
        // moves. The result spans the lowest to the highest pitch, and so is twice the depth of
        // the vibrato.
        for (double at = 0; at < 0.95; at += 0.02) {
            lowest = std::min(lowest, played.frequency(at, at + 0.02));
            highest = std::max(highest, played.frequency(at, at + 0.02));
        }
        played.release(60);
        played.play(0.2);
        return 1200 * std::log2(highest / lowest);
    };
    EXPECT_LT(vibrato(), 1);
    played.control(1, 127);
    EXPECT_NEAR(vibrato(), 2 * CalcPitchMod(343, 1000), 15);
    played.control(1, 0);

    // Key to pan: 64 is the middle.
    played.setSlot(2, { { kSlotDestination, kDestPan }, { kSlotSource, kSourceKey }, { kSlotAmount, 1000 } });
    // Key 96 is half way from the middle to the right: (96 - 64) / 64 = 0.5. The left channel
    // loses this half, and the right one keeps its full level.
    played.press(96);
    played.play(0.3);
    EXPECT_NEAR(played.peak(0.1, 1, 0), 0.25, 0.01);
    EXPECT_NEAR(played.peak(0.1, 1, 1), 0.5, 0.01);
    played.release(96);
    played.play(0.2);

    // Volume only gets lower.
    played.setSlot(2, { { kSlotDestination, kDestVolume }, { kSlotSource, 20 }, { kSlotAmount, 500 } });
    // An amount of 500 with the controller at its top halves the level.
    played.control(20, 127);
    played.press(60);
    played.play(0.3);
    EXPECT_NEAR(played.peak(0.1), 0.25, 0.01);
    // The slot is bypassed while the note sounds, and the same voice must return to its full level
    // without a new press.
    played.setSlot(2, { { kSlotBypass, 1 } });
    played.play(0.3);
    EXPECT_NEAR(played.peak(0.1), 0.5, 0.01);
}

TEST(SamplerPlaying, startsWithinASample)
{
    SineInstrument sine;
    auto& played = sine.played;
    // A sample whose second half is soft.
    sine.sample->data.length = SineInstrument::kLength;
    auto& zone = *sine.zone;
    // With its loop on, the note would go on for as long as the key is down, and its end would not
    // tell where it began.
    zone.data.loopFlags = 0;
    sine.begin();
    played.setSlot(2,
                   { { kSlotDestination, kDestSampleStart }, { kSlotSource, kSourceMaximum }, { kSlotAmount, 794 } });
    played.press(60);
    played.play(1);
    // (0.794)³ of it are left out.
    EXPECT_GT(played.peak(0.45, 0.49), 0.4);
    EXPECT_LT(played.peak(0.52), 1e-6);
    EXPECT_LT(played.largestStep(), 0.04);
}

TEST(SamplerPlaying, glides)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    played.set(kControlGlideTime, 100);  // 1316 ms?
    // The time comes in milliseconds from the function that the sampler's curves provide, so the
    // checks below scale with it.
    const double time = glideTime(100, 127) * 0.001;
    played.press(60);
    played.play(0.1);
    played.release(60);
    played.play(0.2);
    // The first key has been released and has faded, but the glide still starts from its pitch.
    played.press(72);
    played.play(time + 0.3);
    EXPECT_NEAR(played.frequency(0, 0.02), 441, 15);
    // Half way in time the frequency is half way too, at 441 * 1.5 = 661 Hz. A glide even in cents
    // would be at 624 Hz, outside the tolerance.
    EXPECT_NEAR(played.frequency(time / 2 - 0.01, time / 2 + 0.01), 441 * 1.5, 15);
    EXPECT_NEAR(played.frequency(time + 0.05), 882, 0.2);
    played.release(72);
    played.play(0.2);
    // From a fixed interval.
    played.set(kControlPitcherVelocity, -12);
    // Key 72 was also the last one played, so a glide from the last pitch would not be heard at
    // all. It starts at 441 Hz because the interval of -12 semitones sets its start.
    played.set(kControlPitcher, -12);
    played.press(72);
    played.play(time + 0.3);
    EXPECT_NEAR(played.frequency(0, 0.02), 441, 15);
    EXPECT_NEAR(played.frequency(time + 0.05), 882, 0.2);
}

TEST(SamplerPlaying, returnsToHeldKeysInMonoMode)
{
    for (const Long mode : { kMono, kLegato }) {
        SineInstrument sine;
        auto& played = sine.played;
        sine.begin();
        played.set(kControlMonoMode, mode);
        played.press(60);
        played.play(0.2);
        played.press(64);
        played.play(0.2);
        EXPECT_NEAR(played.frequency(0.05), 441 * ratio(400), 0.5);
        played.press(67);
        played.play(0.2);
        EXPECT_NEAR(played.frequency(0.05), 441 * ratio(700), 0.5);
        EXPECT_LT(played.largestStep(), 0.12);
        // Key 64 is down but not sounding, so its release changes nothing at first. It counts 10
        // ms later, when 67 goes up: the pitch must return to 60, as 64 is no longer held.
        played.release(64);
        played.release(67, 0.01);
        played.play(0.2);
        EXPECT_NEAR(played.frequency(0.06), 441, 0.5);
        played.release(60);
        played.play(0.2);
        EXPECT_LT(played.peak(0.1), 1e-4);
        EXPECT_EQ(played.numVoices(), 0);
    }
}

TEST(SamplerPlaying, startsAnewWhenALegatoPhraseOutlastsTheRecording)
{
    SineInstrument sine;
    auto& played = sine.played;
    // Without a loop the voice ends with its sample after one second, while key 60 stays down. A
    // legato note that only changed the pitch of that voice would then be silent.
    sine.zone->data.loopFlags = 0;
    sine.begin();
    played.set(kControlMonoMode, kLegato);
    played.press(60);
    played.play(1.2);
    EXPECT_LT(played.peak(1.1), 1e-4);
    const auto expectTone = [&](double cents) {
        played.play(0.3);
        EXPECT_GT(played.peak(0.1), 0.4);
        EXPECT_NEAR(played.frequency(0.1), 441 * ratio(cents), 0.5);
    };
    played.press(64);
    expectTone(400);
    // At key 64 the sample lasts 0.79 seconds, so it has run out again when the release goes back
    // to key 60, which has to start anew as well.
    played.play(1);
    played.release(64);
    expectTone(0);
}

// Adds a group that sounds when a key is released.
void addReleaseSound(SineInstrument& sine, int16_t decay)
{
    // The zone loops, as addZone makes it, so its sound cannot end with the sample. The decay is
    // what ends it, and the flag switches the decay on.
    auto& group = sine.addGroup();
    group.data.trigger = kTriggerKeyRelease;
    group.data.releaseDecayTime = decay;
    group.data.flags |= kGroupReleaseDecay;
    sine.addZone(&group);
}

TEST(SamplerPlaying, soundsOfReleasedKeysHoldNoneInMonoMode)
{
    for (const Long mode : {kMono, kLegato}) {
        SineInstrument sine;
        addReleaseSound(sine, 50);
        auto& played = sine.played;
        sine.begin();
        played.set(kControlMonoMode, mode);
        const auto expectTone = [&](double cents, const char* why) {
            played.play(0.6);
            // Measured only after 0.4 seconds, when the sound of the released key has decayed and
            // the held key is heard alone.
            EXPECT_NEAR(played.frequency(0.4), 441 * ratio(cents), 0.5) << why;
            EXPECT_GT(played.peak(0.4), 0.4) << why;
        };
        for (const int key : {60, 64, 67}) {
            played.press(key);
            played.play(0.2);
        }
        played.release(64);
        expectTone(700, "the newest key is still down");
        played.release(67);
        expectTone(0, "the first key is still down");
        played.release(60);
        played.play(1);
        EXPECT_LT(played.peak(0.9), 1e-4);
        EXPECT_EQ(played.numVoices(), 0);
        // A transposition waits until no key is down. If a release sound still counted as a held
        // key, the next note would stay at 441 Hz.
        played.set(kControlTranspose, 12);
        played.press(60);
        played.play(0.3);
        EXPECT_NEAR(played.frequency(0.1), 882, 1) << "no key was down";
    }
}

TEST(SamplerPlaying, soundsOfReleasedKeysEndWithoutAClick)
{
    for (const bool hasPedal : {false, true}) {
        double largest = 0;
        // The places are 0.4 ms apart, about 18 of the 100 frames of a period, so the four of them
        // spread over half a wave. A cut near a zero crossing would make no click to be noticed.
        for (int i = 0; i < 4; ++i) {  // at different places of the wave
            SineInstrument sine;
            addReleaseSound(sine, 3000);
            auto& played = sine.played;
            sine.begin();
            played.control(64, hasPedal ? 127 : 0);
            played.press(60);
            played.play(0.1);
            played.release(60);
            played.play(0.1);
            // The sound of the first release is still decaying when the same key goes down again,
            // so the second release meets it.
            played.press(60);
            played.play(0.2 + i * 0.0004);
            played.release(60, 0.05);
            // Sent in both cases, but it changes something only if the pedal was down before.
            played.send(0xB0, 64, 0, 0.1);
            played.play(0.3);
            largest = std::max(largest, played.largestStep());
        }
        // A sine moves by up to 0.031 per frame. The limit leaves room for a few that overlap,
        // while one that is cut off at its top would jump by 0.5.
        EXPECT_LT(largest, 0.15) << (hasPedal ? "when the pedal goes up" : "when the key is released again");
    }
}

TEST(SamplerPlaying, keepsToItsNumberOfVoices)
{
    SineInstrument sine;
    auto& played = sine.played;
    auto& group = sine.addGroup();
    group.data.voices = 1;
    auto& grouped = sine.addZone(&group);
    // The keys are split at 100: those below belong to the zone without a group, which only the
    // sampler's limit restrains, and those from 100 up to the group, which allows one voice.
    grouped.data.keyLow = 100;
    sine.zone->data.keyHigh = 99;
    sine.begin();
    played.set(kControlVoices, 4);
    for (int key = 60; key < 70; ++key)
        played.press(key, 100, (key - 60) * 0.02);
    played.play(0.4);
    // Ten keys are held, the last from 0.18 seconds on, and only four may still sound. The wait
    // lets the voices that had to give way fade before they are counted.
    EXPECT_EQ(played.numVoices(), 4);
    played.send(0, 126, 127);  // ends all
    played.play(0.1);
    EXPECT_EQ(played.numVoices(), 0);

    played.press(100);
    played.play(0.1);
    played.press(102);
    played.play(0.1);
    EXPECT_EQ(played.numVoices(), 1);
    // The newer key wins within the group: 102 is 42 semitones above 60, hence 4200 cents.
    EXPECT_NEAR(played.frequency(0.05), 441 * ratio(4200), 2);
    played.send(0, 126, 127);
    played.play(0.1);

    // Of one key there are no more than eight.
    played.set(kControlVoices, 64);
    for (int i = 0; i < 12; ++i)
        played.press(60, 100, i * 0.01);
    played.play(0.3);
    EXPECT_EQ(played.numVoices(), 8);
}

TEST(SamplerPlaying, choosesZonesByTheirGroups)
{
    SineInstrument sine;
    auto& played = sine.played;
    // A group plays two octaves higher than the next one.
    const auto addGroup = [&](int octaves) -> SamplerGroup& {
        auto& group = sine.addGroup();
        sine.addZone(&group).data.coarseTune = int8_t(12 * octaves);
        return group.data;
    };
    // Marks the zones that exist by now as deleted. It has to come before the groups add theirs,
    // or those would be silenced too.
    sine.instrument.SetObjectFlags(kSamplerZone, kObjectDeleted, 0);
    auto& byController = addGroup(-1);
    byController.selectBy1 = kSelectByController;
    byController.selectController = 20;
    byController.selectControllerLow = 100;
    byController.selectControllerHigh = 127;
    auto& bySwitch = addGroup(0);
    bySwitch.selectBy1 = kSelectByValue;
    bySwitch.selectValue = 10;
    auto& byOtherSwitch = addGroup(1);
    byOtherSwitch.selectBy1 = kSelectByValue;
    byOtherSwitch.selectValue = 11;
    auto& byRelease = addGroup(2);
    byRelease.trigger = kTriggerKeyRelease;
    byRelease.releaseDecayTime = 200;
    // The release group would otherwise answer to key 11 as well, whose release below must not
    // start a sound.
    byRelease.keyLow = 20;  // above the switches
    sine.begin();
    const auto frequencyOf = [&](int key) {
        played.press(key);
        played.play(0.2);
        return played.frequency();
    };
    const auto afterRelease = [&](int key) {
        played.release(key);
        played.play(0.1);
        // The first 30 ms still hold the fading note, so they are left out. What remains is the
        // release group, two octaves up at 4 * 441 Hz.
        const double frequency = played.frequency(0.03);
        played.play(1.5);
        EXPECT_LT(played.peak(1.2), 1e-4);
        EXPECT_EQ(played.numVoices(), 0);
        return frequency;
    };
    EXPECT_NEAR(frequencyOf(60), 441, 0.1);  // the first switch counts until one is pressed
    EXPECT_NEAR(afterRelease(60), 4 * 441, 5);
    // Key 11 only switches, and is silent although the zones cover it. From then on the group with
    // the value 11 plays, an octave higher.
    EXPECT_EQ(frequencyOf(11), 0);
    played.release(11);
    EXPECT_NEAR(frequencyOf(60), 882, 0.1);
    afterRelease(60);
    byOtherSwitch.velocityLow = 128 - 1;  // out of reach for the following
    played.control(20, 110);
    // Playing goes by a compiled matrix, so the changed velocity range takes effect only after
    // this. Velocity 100 then misses the second switch's group, and the controller's 110 lies
    // within 100 to 127, which leaves the group an octave down.
    sine.instrument.CompileMatrix();
    played.press(60, 100);
    played.play(0.2);
    EXPECT_NEAR(played.frequency(), 220.5, 0.1);
}

TEST(SamplerPlaying, takesTurnsThroughChains)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.instrument.SetObjectFlags(kSamplerZone, kObjectDeleted, 0);
    std::vector<CSamplerGroup*> groups;
    for (int i = 0; i < 3; ++i) {
        groups.push_back(&sine.addGroup());
        // Each group sounds in an octave of its own, so the pitch tells whose turn it was: 441 Hz
        // is the first group, 882 the second and 1764 the third.
        groups.back()->data.selectBy1 = kSelectByChain;
        sine.addZone(groups.back()).data.coarseTune = int8_t(12 * i);
    }
    groups[0]->linked = groups[1];
    groups[1]->linked = groups[2];
    sine.begin();
    played.press(72);  // its end gets lost
    // All voices end without a release of key 72. The chain must not wait for that release, or the
    // turns below would stop.
    played.send(0, 126, 127);
    played.play(0.1);
    std::vector<double> octaves;
    for (int i = 0; i < 6; ++i) {
        played.press(60);
        played.play(0.1);
        octaves.push_back(std::round(std::log2(played.frequency() / 441)));
        played.release(60);
        played.play(0.1);
    }
    // The turns go against the direction of the links and start over after the first group,
    // although no link closes the ring.
    EXPECT_EQ(octaves, (std::vector<double> { 2, 1, 0, 2, 1, 0 }));
}

TEST(SamplerPlaying, crossfadesVelocityLayers)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.zone->data.flags = kZoneVelocityOn;
    sine.zone->data.velocityLow = 64;
    sine.begin();
    played.set(kControlVelocityXFade, 10);
    const auto levelOf = [&](int velocity) {
        played.press(60, velocity);
        played.play(0.1);
        const double level = played.peak(0.05) / 0.5;
        played.release(60);
        played.play(0.1);
        return level;
    };
    EXPECT_NEAR(levelOf(64), 1, 0.01);
    // Velocity 60 is 4 below the layer, which gives (10 - 4) / 11. The layer is heard below its
    // own range, but 53 is too far away.
    EXPECT_NEAR(levelOf(60), 6 / 11.0, 0.01);
    EXPECT_LT(levelOf(53), 1e-6);
}

TEST(SamplerPlaying, spreadsOverItsOutputs)
{
    SineInstrument sine(2);
    auto& played = sine.played;
    ASSERT_EQ(played.sound.size(), 16U);
    auto& group = sine.addGroup();
    group.data.output = 2;
    sine.addZone(&group).data.keyLow = 70;
    auto& single = sine.addZone();
    single.data.flags = kZoneOwnOutput;
    single.data.output = 5;
    // The three keys pressed below each reach exactly one zone, so every channel that sounds can
    // be traced to one setting.
    single.data.keyLow = single.data.keyHigh = 65;
    sine.zone->data.keyHigh = 60;
    sine.begin();
    for (const int key : { 60, 65, 72 })
        played.press(key);
    played.play(0.2);
    for (size_t channel = 0; channel < 16; ++channel) {
        // Output 2 of the group is heard on channels 4 and 5, and output 5 of the single zone on
        // channel 10 alone. The mask has one bit for each of these: 0x400 + 0x30 + 0x3 = 0x433.
        const bool sounds = channel < 2 || channel == 4 || channel == 5 || channel == 10;
        EXPECT_NEAR(played.peak(0, 1, channel), sounds ? 0.5 : 0, 0.01) << channel;
    }
    EXPECT_EQ(played.sampler.extraOutputMask, 0x433U);
}

TEST(SamplerPlaying, playsEachChannelOfASurroundSampleOnItsSpeaker)
{
    constexpr int kNumChannels = 6;
    SineInstrument instrument(kBus5_1);
    const TemporaryFolder folder;
    std::vector<float> samples;
    for (Long i = 0; i < kNumChannels * SineInstrument::kLength; ++i)
        samples.push_back(0.1F * float(i % kNumChannels + 1));
    const auto file
        = writeSound(folder.path() / "surround.wav", samples, 24, bytes::fourCC("WAVE"), kBus5_1);
    instrument.zone->file = instrument.instrument.AddObject(std::make_unique<CSamplerFile>(&file));
    instrument.begin();
    auto& played = instrument.played;
    played.set(kControlVoices, 1);  // of all speakers together
    const auto hear = [&](int key) {
        // No key is released here. With one voice allowed, each new note has to replace the last
        // one completely, or the levels of both would add up.
        played.press(key);
        played.play(0.2);
        std::array<int, kNumChannelSlots> heard {};
        for (size_t slot = 0; slot < heard.size(); ++slot)
            heard[slot] = int(std::lround(10 * played.peak(0.1, 0.2, slot)));
        return heard;
    };

    AudioFileInfo info;
    ASSERT_EQ(GetAudioFileInfo(file, &info), 0);
    std::array<int, kNumChannelSlots> expected {};
    // The file's own channel IDs say which slot each channel belongs to, so the test does not
    // depend on the order in which they were written.
    for (int channel = 0; channel < kNumChannels; ++channel)
        expected[size_t(info.channelIDs[channel])] = channel + 1;
    EXPECT_EQ(hear(60), expected);
    EXPECT_EQ(hear(62), expected) << "the first note has not given way";

    // Samples inside older instruments do not tell their speakers.
    auto& speakers = instrument.zone->file->data.speakers;
    const auto known = std::exchange(speakers, 0);
    instrument.instrument.CompileMatrix();
    // With no speakers known, only the first two channels are heard, on the first two slots.
    EXPECT_EQ(hear(64), (std::array<int, kNumChannelSlots> { 1, 2 }));

    // Some layouts begin with the centre speaker.
    speakers = 0;
    std::array<int, kNumChannelSlots> fromCentre {};
    for (int channel = 0; const int speaker : {7, 0, 1, 4, 5, 8}) {
        // Four bits name the speaker of each channel, the first channel in the lowest ones, so
        // this list becomes 0x854107. The expected level is the channel's number counted from 1,
        // which is why the counter goes up only after the shift.
        speakers |= uint32_t(speaker) << 4 * channel;
        fromCentre[size_t(speaker)] = ++channel;
    }
    instrument.instrument.CompileMatrix();
    EXPECT_EQ(hear(65), fromCentre);
    speakers = known;

    // Three layers have nine pairs of channels, though a key has only eight voices.
    played.set(kControlVoices, 64);
    // The note from before would add its level to the three layers.
    played.send(0, 126, 127);  // ends all
    played.play(0.1);
    // Zones are added with the instrument's current sample, so the surround file has to take its
    // place first. Three equal layers then triple each level.
    instrument.sample = instrument.zone->file;
    instrument.addZone();
    instrument.addZone();
    instrument.instrument.CompileMatrix();
    for (int& level : expected)
        level *= 3;
    EXPECT_EQ(hear(60), expected);
}

// Without an instrument, a sampler plays a sine.
TEST(SamplerPlaying, goesOnWithoutAnInstrumentWhileAnotherSamplerLoadsOne)
{
    struct : MDSamplerPrefs {
        Long KeepSamplesAsFloat() override  // called while samples are loaded
        {
            // Another sampler renders in the middle of the loading. If loading held something that
            // playing waits for, this would hang or stay silent.
            sampler.play(0.1);
            softest = std::min(softest, sampler.peak(0.05));
            return 1;
        }
        PlayedSampler sampler;
        // Higher than the peaks that the sine reaches, so a value below 1 afterwards proves that
        // the callback has run.
        double softest = 1;
    } other;
    SineInstrument loaded;
    other.sampler.press(60);
    other.sampler.play(0.1);
    CMDPelionInterface::SetMDSamplerPrefs(&other);
    loaded.begin();
    EXPECT_LT(other.softest, 1) << "it has played meanwhile";
    EXPECT_GT(other.softest, 0.01);
}

TEST(SamplerPlaying, losesNoNoteEndsInFloodsOfEvents)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    // All 5000 notes arrive before anything is rendered, 500 for each of ten keys. Notes may be
    // dropped in such a flood, but not releases: the zone loops, so a voice that misses its
    // release would sound on.
    for (int i = 0; i < 5000; ++i)
        played.press(60 + i % 10, 100);
    for (int i = 0; i < 10; ++i)
        played.release(60 + i);
    played.play(0.3);
    EXPECT_LT(played.peak(0.2), 1e-4);
}

TEST(SamplerPlaying, goesOnWhileItsInstrumentIsEdited)
{
    SineInstrument sine;
    auto& played = sine.played;
    auto& other = sine.addZone();
    other.data.keyLow = 80;
    sine.zone->data.keyHigh = 70;
    sine.begin();
    played.press(60);
    played.press(84);
    played.play(0.1);
    sine.zone->data.volume = -6;
    // An edit reaches the sampler by compiling the matrix again. Both held notes must survive
    // this, and the one that still sounds at the end takes on the new volume.
    sine.instrument.CompileMatrix();
    played.play(0.1);
    EXPECT_EQ(played.numVoices(), 2);
    other.header.flags |= kObjectDeleted;
    sine.instrument.CompileMatrix();
    played.play(0.1);
    // Deleting a zone ends the voice that plays it, and no other.
    EXPECT_EQ(played.numVoices(), 1);
    EXPECT_NEAR(played.peak(0.05), 0.5 * decibels(-6), 0.01);
    played.sampler.SetControlValue(kControlInstrument, 0);
    EXPECT_FALSE(sine.instrument.isInUse());
    played.play(0.1);
    // Key 60 is still down, but its note ends with the instrument. It must not change over to the
    // sine that a sampler plays without one.
    EXPECT_EQ(played.peak(), 0);
}

TEST(SamplerPlaying, letsOtherThreadsChangeEverything)
{
    SineInstrument sine;
    auto& played = sine.played;
    sine.begin();
    // Both threads go by this count: the player raises it, and the other one makes changes until
    // it reaches 200. It is atomic for that reason.
    std::atomic<int> numNotes = 0;
    std::thread player([&] {
        for (; numNotes < 200; ++numNotes) {
            const int key = 48 + numNotes % 24;
            played.press(key);
            played.play(0.02);
            played.release(key);
            // With the controls changing at random moments no level can be predicted, so the check
            // is only that no infinite or undefined number comes out.
            EXPECT_TRUE(std::isfinite(played.peak()));
        }
    });
    for (int round = 0; numNotes < 200; ++round) {
        // The instrument is left out here, because loading it in every round would leave little
        // time for the other changes. It is taken away and given back in turn every tenth round: 0
        // in round 0, 1 in round 10.
        for (int control = kControlInstrument + 1; control < kNumSamplerControls; ++control)
            played.sampler.SetControlValue(control, (round * 7 + control) % 32);
        sine.zone->data.volume = -round % 20;
        sine.instrument.CompileMatrix();
        if (round % 10 == 0)
            played.sampler.SetControlValue(kControlInstrument, round / 10 % 2);
    }
    // The thread uses the local objects by reference, so it has to end before they are destroyed.
    player.join();
}
