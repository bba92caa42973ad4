/*
 * Checks tunings both as numbers and by ear. The numbers are cents per key, read from the document
 * or straight from the tuning functions; for the ear, a stage plays notes and an external pitch
 * detector listens to the recording. A note is measured right after it was recorded, as the next
 * play() overwrites it. Unless said otherwise, cents are deviations from equal temperament, so 0
 * means untouched.
 */
#include "pelionpro/core/Tuning/PnTuning.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <sstream>

#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/Log.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"

namespace {

// By how many cents the sound from that second on lies above a key of equal temperament.
double centsAbove(int key, const Stage& stage, double from, double length = 0.4)
{
    // The detector gets a file of its own with one channel and just the wanted stretch, which
    // keeps the onset and the release out.
    const auto part = (stage.folder.path() / "part.wav").string();
    outputOf("sox " + stage.file().string() + " " + part + " remix 1 trim " + std::to_string(from) + " "
        + std::to_string(length));
    // It prints a time and a pitch per line, which the loop reads in pairs. Its messages are
    // dropped, as they would end the reading early.
    std::istringstream lines(outputOf("aubiopitch -i " + part + " -p yinfft -B 8192 -H 1024 -u Hz 2>/dev/null"));
    std::vector<double> pitches;
    for (double time = 0, pitch = 0; lines >> time >> pitch;) {
        // A pitch of 0 means that none was found.
        if (pitch > 0)
            pitches.push_back(pitch);
    }
    // NAN fails any comparison with a tolerance, so silence can't pass for a key in tune.
    if (pitches.empty())
        return NAN;
    std::ranges::sort(pitches);
    // The median ignores a few stray readings, such as octave errors. For key 60 at 261.63 Hz the
    // logarithm gives -900 cents, and taking off 100 * (60 - 69) leaves 0.
    return 1200 * std::log2(pitches[pitches.size() / 2] / 440) - 100 * (key - 69);
}

// Plays the keys one after the other, and says how far each is off.
std::vector<double> centsOfKeys(Stage& stage, int32_t piano, const std::vector<int>& keys)
{
    constexpr double length = 0.5;
    std::vector<double> cents;
    for (const int key : keys) {
        stage.press(piano, key);
        stage.play(length);
        stage.release(piano, key);
        // Has to come before the pause below, which records over the note. The pause lets the key
        // fade, so that it doesn't sound into the next one.
        cents.push_back(centsAbove(key, stage, 0.1, 0.35));
        stage.play(0.2);
    }
    return cents;
}

std::vector<int> octaveFrom(int key)
{
    std::vector<int> keys(12);
    std::iota(keys.begin(), keys.end(), key);
    return keys;
}

}  // namespace

// As they are published, from C on.
TEST(Tuning, tablesSoundAsPublished)
{
    // Cents above C, in the order in which the engine lists its tables. For E in the meantone
    // table, 386.31 - 400 gives the -13.69 that key 64 must deviate.
    const std::pair<const char*, std::array<double, 12>> tables[] = {
        {"Equal Temperament", {0, 100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1100}},
        {"Pure Major", {0, 111.73, 203.91, 315.64, 386.31, 498.04, 590.22, 701.96, 813.69, 884.36, 1017.60, 1088.27}},
        {"Pythagorean", {0, 113.69, 203.91, 294.13, 407.82, 498.04, 611.73, 701.96, 815.64, 905.87, 996.09, 1109.78}},
        {"Quarter-Comma Meantone",
            {0, 76.05, 193.16, 310.26, 386.31, 503.42, 579.47, 696.58, 772.63, 889.74, 1006.84, 1082.89}},
        {"Werckmeister III",
            {0, 90.23, 192.18, 294.14, 390.23, 498.05, 588.27, 696.09, 792.18, 888.27, 996.09, 1092.18}},
        {"Kirnberger III", {0, 90.23, 193.16, 294.14, 386.31, 498.05, 590.22, 696.58, 792.18, 889.74, 996.09, 1088.27}},
        {"Vallotti", {0, 94.14, 196.09, 298.05, 392.18, 501.96, 592.18, 698.05, 796.09, 894.14, 1000, 1090.23}},
    };
    std::vector<std::string> names;
    GetTuningTableNames(names);
    // Ends the test on a mismatch, as the loop uses the same index for both lists.
    ASSERT_EQ(names.size(), std::size(tables));
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.1);
    for (size_t i = 0; i < names.size(); ++i) {
        const auto& [name, published] = tables[i];
        EXPECT_EQ(names[i], name);
        PnSong_SetTuning(stage.document, {.mode = PnTuning::Table, .table = name});
        for (size_t key = 0; key < 12; ++key)
            EXPECT_NEAR(PnSong_GetTuning(stage.document)->cents[60 + key], published[key] - 100 * double(key), 0.02);
        // Listening takes its time: one of them stands for all.
        if (name != std::string_view("Quarter-Comma Meantone"))
            continue;
        const auto heard = centsOfKeys(stage, piano, octaveFrom(60));
        for (size_t key = 0; key < 12; ++key)
            EXPECT_NEAR(heard[key], published[key] - 100 * double(key), 1) << "key " << key;
    }
}

// The key is pressed once and never again, so each change has to reach a voice that already
// sounds.
TEST(Tuning, isHeardByNotesThatAreHeld)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.1);
    stage.press(piano, 69);
    stage.play(0.5);
    EXPECT_NEAR(centsAbove(69, stage, 0.05), 0, 1);
    PnAudioSetGlobalDetune(50);
    stage.play(0.5);
    EXPECT_NEAR(centsAbove(69, stage, 0.05), 50, 1);
    // Offsets count from the root key: with root 9, which is A, the first one belongs to key 69.
    // It adds to the detune, 50 - 30 = 20.
    PnSong_SetTuning(stage.document, {.mode = PnTuning::Offsets, .rootKey = 9, .offsets = {-30}});
    stage.play(0.5);
    EXPECT_NEAR(centsAbove(69, stage, 0.05), 20, 1);
    EXPECT_EQ(PnSong_GetTuning(stage.document)->cents[69], -30) << "without the detune";
    PnAudioSetGlobalDetune(0);
    PnSong_SetTuning(stage.document, {});
    stage.play(0.5);
    EXPECT_NEAR(centsAbove(69, stage, 0.05), 0, 1);
}

// Adaptive tuning has to see the keys of both instruments as one chord, though only one of them is
// heard.
TEST(Tuning, makesChordsPure)
{
    Stage stage;
    const int32_t left = stage.addSampler(0), right = stage.addSampler(1);
    stage.play(0.1);
    const auto majorThird = [&](int32_t depth) {
        PnSong_SetTuning(stage.document, {.mode = PnTuning::Adaptive, .adaptiveDepth = depth});
        std::array<double, 2> cents {};
        // One after the other, as the ear of the tool takes no chords; the silent instrument holds the other key.
        for (const bool isUpper : {false, true}) {
            // Volume 0 silences this instrument before its key goes down. It is pressed first, so
            // the chord is known soon after the audible key starts.
            stage.send(right, 0xB0, 7, 0);
            stage.press(right, isUpper ? 60 : 64);
            stage.press(left, isUpper ? 64 : 60);
            stage.play(0.5);
            cents[isUpper] = centsAbove(isUpper ? 64 : 60, stage, 0.1, 0.35);
            // Both keys go up and fade before the roles are swapped; otherwise the other pass
            // would hear what is left of this one.
            stage.release(right, isUpper ? 60 : 64);
            stage.release(left, isUpper ? 64 : 60);
            stage.play(0.2);
        }
        // Both are deviations from their own key, so their difference corrects the 400 cents of a
        // tempered third. A pure one, 5:4, has 386.3.
        return 400 + cents[1] - cents[0];
    };
    EXPECT_NEAR(majorThird(100), 386.3, 1);
    EXPECT_NEAR(majorThird(0), 400, 1);
}

TEST(Tuning, takesBadValuesForTheNearestGoodOnes)
{
    // The root wraps around the octave, so -1 becomes 11 and not 0. The other values are clamped,
    // infinity included, and an offset that is no number becomes 0.
    const auto valid = pelion::validTuning({.mode = PnTuning::Offsets,
        .rootKey = -1,
        .offsets = {NAN, 500, -500},
        .stretchUpper = INFINITY,
        .stretchLower = -1,
        .adaptiveDepth = 1000});
    ASSERT_TRUE(valid);
    EXPECT_EQ(valid->rootKey, 11);
    EXPECT_EQ(valid->offsets, (std::array<float, 12> {0, 100, -100}));
    EXPECT_EQ(valid->stretchUpper, 200);
    EXPECT_EQ(valid->stretchLower, 0);
    EXPECT_EQ(valid->adaptiveDepth, 100);
    // The stretch grows evenly from key 60, which stays put. Above it 67 cents spread over 67
    // keys, one for each; below it 30 cents spread over 60 keys, so key 30 is 15 flat.
    const auto cents = pelion::centsOf({.mode = PnTuning::Offsets, .stretchUpper = 67, .stretchLower = 30});
    EXPECT_EQ((std::array {cents[0], cents[30], cents[60], cents[61], cents[127]}),
        (std::array {-30.0F, -15.0F, 0.0F, 1.0F, 67.0F}));

    Stage stage;
    LogCapture log;
    for (const PnTuning& bad : {PnTuning {.mode = PnTuning::Table, .table = "Slendro"}, PnTuning {.mode = 7}}) {
        // In this table key 61 is 5.86 cents flat, so the 0 below shows that a bad tuning leads to
        // equal temperament and doesn't leave the last one in place.
        PnSong_SetTuning(stage.document, {.mode = PnTuning::Table, .table = "Vallotti"});
        PnSong_SetTuning(stage.document, bad);
        EXPECT_EQ(PnSong_GetTuning(stage.document)->cents[61], 0);
        EXPECT_NE(log.take(), "");
    }
    // The last tuning set was a bad one; the document must still open without an error and give
    // the same data again.
    const auto data = PnDocumentGetData(stage.document);
    const auto copy = PnDocumentCreate();
    EXPECT_EQ(PnDocumentOpen(data, {}, copy), 0);
    EXPECT_EQ(PnDocumentGetData(copy), data);
    PnDocumentDelete(copy);
}


TEST(Tuning, retunesAChordInNoTime)
{
    pelion::SoundingKeys keys;
    // C, E, G and B flat over several octaves; the classes fold them into four bits.
    for (const uint8_t key : {36, 43, 48, 52, 55, 58, 60, 64, 67, 70})
        keys.follow(200, eventFromMessage(0x90, key, 100));
    // The pedal goes down before the keys are released. Both B flats, 58 and 70, are then up, so
    // bit 10 can only come from the pedal.
    keys.follow(200, eventFromMessage(0xB0, 64, 127));
    keys.follow(200, eventFromMessage(0x80, 70, 0));
    keys.follow(200, eventFromMessage(0x80, 58, 0));
    EXPECT_EQ(keys.classes(), 1U << 0 | 1U << 4 | 1U << 7 | 1U << 10) << "the pedal holds";
    std::array<float, 12> offsets {};
    constexpr int times = 10'000;
    const auto time = timeOf([&] {
        // Each round starts from the offsets of the last, so the result must settle and not drift
        // further with every call.
        for (int i = 0; i < times; ++i)
            pelion::tuneChord(offsets, keys.classes(), 100, true);
    });
    // Only distances from C are checked, as the chord may shift as a whole. The third is pure at
    // 386.3 cents, and the seventh is 7:4, or 968.8, which is 31.2 below 1000.
    EXPECT_NEAR(offsets[4] - offsets[0], -13.7, 0.1);
    EXPECT_NEAR(offsets[10] - offsets[0], -31.2, 0.1);
    reportTime("Retuning a chord of ten keys", time / times, std::chrono::microseconds(10));
}
