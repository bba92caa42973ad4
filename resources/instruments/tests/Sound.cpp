// The instruments that come with the program, as a sampler plays them.
#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/base/Folders.h"

namespace {

// The generated .ovt files are read from here. Their WAVE files lie in a sibling folder, so a
// listing of this folder finds instruments only.
std::filesystem::path instrumentFolder() { return resourceFolder() / "Sampler/Sampler Instruments"; }

// Loads one instrument and selects it in a sampler for the duration of a test. The members are
// destroyed in reverse order: first the player, then the instrument, then the host.
struct LoadedInstrument {
    explicit LoadedInstrument(const std::string& name)
    {
        const auto file = instrumentFolder() / (name + ".ovt");
        EXPECT_EQ(instrument.Load(CFileRef(file.c_str())), 0);
        played.sampler.GetControlValueLimit(kControlInstrument);
        EXPECT_EQ(played.sampler.SetControlValue(kControlInstrument, 1), 0);
        EXPECT_TRUE(host.messages.empty());
    }
    // Deselects the instrument while all three members still exist, because the body of a
    // destructor runs before the members are destroyed.
    ~LoadedInstrument() { played.sampler.SetControlValue(kControlInstrument, 0); }

    SamplerHost host;
    CSamplerInst instrument {true};
    PlayedSampler played;
};

// GetParam() is static, so it can be called here although the TestWithParam base is constructed
// after LoadedInstrument.
struct Instrument : LoadedInstrument, testing::TestWithParam<std::string> {
    Instrument() : LoadedInstrument(GetParam()) {}
};

TEST_P(Instrument, isInTuneOnEveryKeyAndEndsWithoutAClick)
{
    for (int key = 60; key <= 100; ++key) {
        played.press(key, 100);
        played.play(1);
        // Equal temperament: key 69 gives 440 Hz, key 60 gives 440 * 2^(-9/12), about 261.6 Hz.
        // The tolerance of 0.002 below is about 3.5 cents.
        const double frequency = 440 * std::exp2((key - 69) / 12.0);
        EXPECT_NEAR(played.frequency(0.3, 0.9) / frequency, 1, 0.002) << key;
        EXPECT_GT(played.peak(), 0.015) << key;
        // Taken while the key is held, as the yardstick for the release: a note that is cut off
        // would jump further than its own waveform does.
        const double step = played.largestStep();
        played.release(key);
        played.play(3);
        EXPECT_LE(played.largestStep(), step) << key;
        EXPECT_LT(played.peak(2.5), 0.001) << key;
    }
}

TEST_P(Instrument, beginsOnEveryKeyWithoutAClick)
{
    for (int key = 36; key <= 96; ++key) {
        played.press(key, 100, 0.01);
        played.play(0.5);
        // Compares the first 20 ms with the rest of the same note, separately for each side, so a
        // click on one side cannot hide behind the other.
        for (const size_t side : {0, 1})
            EXPECT_LT(played.largestStep(0, 0.02, side), 1.5 * played.largestStep(0.02, 0.5, side))
                << key << " " << side;
        played.release(key);
        played.play(3);
    }
}

TEST_P(Instrument, soundsOnAllKeysAndGetsLouderWithoutAJump)
{
    // Includes both ends of the MIDI range, which only the widened outer zones reach.
    for (const int key : {0, 21, 108, 127}) {
        played.press(key);
        played.play(0.5);
        EXPECT_GT(played.peak(), 0.01) << key;
        played.release(key);
    }
    played.play(3);
    double before = 0;
    for (int velocity = 1; velocity <= 127; ++velocity) {
        played.press(60, velocity);
        played.play(0.5);
        const double peak = played.peak();
        // The first velocity has no predecessor. After that, each step may lose at most 3% and
        // gain less than 8%, also where soft and hard samples are crossfaded.
        if (before > 0) {
            EXPECT_GT(peak, 0.97 * before) << velocity;
            EXPECT_LT(peak, 1.08 * before) << velocity;
        }
        before = peak;
        played.release(60);
        played.play(3);
    }
}

TEST_P(Instrument, playsFullChordsWithinTheRange)
{
    for (const int key : {36, 43, 48, 52, 55, 60, 64, 67})
        played.press(key, 120);
    // Long enough to pass the loop end, as the looped samples last about 3 s (ensemble) or 1.5 s
    // (drawbars).
    played.play(8);
    EXPECT_LT(played.peak(), 1);
    EXPECT_LT(played.largestStep(4), 1.2 * played.largestStep(1, 3));  // where the samples are repeated
}

TEST_P(Instrument, leavesRoomForChordsUnderThePedal)
{
    played.control(midi::Sustain, 127);
    double peak = 0;
    // Four chords of eight keys pile up, since the pedal holds the released notes. Some keys are
    // struck repeatedly: 48 occurs as 48, 43 + 5 and 36 + 12.
    for (const int shift : {0, 5, 7, 12}) {
        for (const int key : {36, 43, 48, 52, 55, 60, 64, 67})
            played.press(key + shift, 127);
        played.play(0.25);
        peak = std::max(peak, double(played.peak()));
        for (const int key : {36, 43, 48, 52, 55, 60, 64, 67})
            played.release(key + shift);
    }
    EXPECT_LT(peak, 1);
}

// All that are there.
std::vector<std::string> melodicInstruments()
{
    std::vector<std::string> names;
    // The folder must exist when the tests are registered, otherwise the iterator throws. The
    // order of the names is unspecified.
    for (const auto& file : std::filesystem::directory_iterator(instrumentFolder()))
        if (const auto name = file.path().stem().string(); name != "Drum Kit")
            names.push_back(name);
    return names;
}

INSTANTIATE_TEST_SUITE_P(Melodic, Instrument, testing::ValuesIn(melodicInstruments()));

struct DrumKit : LoadedInstrument, testing::Test {
    DrumKit() : LoadedInstrument("Drum Kit") {}
};

TEST_F(DrumKit, playsEachDrumToItsEndAlthoughTheKeyIsReleasedAtOnce)
{
    for (const int key :
        {22, 26, 35, 36, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55, 56, 57, 59, 70}) {
        played.press(key, 100);
        played.release(key, 0.001);
        played.play(4);
        EXPECT_GT(played.peak(0.01, 0.04), 0.01) << key;
        EXPECT_LT(played.peak(3), 0.001) << key;
    }
}

TEST_F(DrumKit, endsTheOpenHatWhenItIsClosed)
{
    played.press(46, 100);
    played.play(0.3);
    const double open = played.peak(0.28);
    played.press(42, 100);
    played.play(0.3);
    // The closed hat itself lasts only 0.1 s (1.1 * 0.09), so what sounds after 0.2 s would be the
    // rest of the open one.
    EXPECT_LT(played.peak(0.2), open / 10);
}

TEST_F(DrumKit, playsTheLoudestBeatWithinTheRange)
{
    for (const int key : {36, 38, 39, 41, 46, 49, 51, 57})
        played.press(key, 127);
    played.play(1);
    EXPECT_LT(played.peak(), 1);
    // Without a lower bound, a silent kit would pass.
    EXPECT_GT(played.peak(), 0.3);
}

}  // namespace
