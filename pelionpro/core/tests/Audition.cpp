/*
 * Starts auditions beside a running project and judges them mostly by the sound that was recorded.
 * AuditionStage makes a loop that clicks in the left channel alone, so onsets can tell its beats
 * from those of the metronome, and worstBeat can measure how far apart they are. A measurement
 * covers the latest call of play alone. Therefore many tests first play a short piece that is not
 * measured, in which fades and changes of tempo can pass.
 */
#include "pelionpro/core/Audition/PnAudition.h"

#include <fcntl.h>
#include <unistd.h>

#include <cmath>
#include <csignal>
#include <numbers>

#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/Playing.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

constexpr double kBeatLength = 0.02;    // seconds
constexpr double kBeatsWithin = 0.005;  // seconds

struct AuditionStage : LoopStage {
    AuditionStage()
    {
        PnSong_SetTempo(document, 120);
        play(0.1);
    }
    // The callbacks refer to local variables of a test, so they are removed before the members of
    // the base class are destroyed.
    ~AuditionStage() { PnAuditionRegisterCallbacks({}); }

    // Eight clicks at 100 BPM, in the left channel only: so the metronome, which is in both, can be taken away.
    std::string beats = makeLoop("synth 0.02 sine 1000 pad 0 0.58 repeat 7 remix 1 0");
    // Too short for a loop.
    std::string hit = makeSound(folder, "hit.wav", "synth 0.3 sine 440");

    std::string makeLoop(const std::string& effects) const
    {
        const auto path = (folder.path() / "beats.wav").string();
        // Without dither (-D), the pauses are digital silence. Eight clicks of 0.02 + 0.58 seconds
        // make 4.8 seconds, which become 4 at 120 BPM.
        outputOf("sox -D -r 44100 -n -b 16 -c 2 '" + path + "' " + effects + " gain -3");
        return path;
    }

    // Where clicks begin, in seconds of the recording: those of the loop, or of the metronome.
    enum Channel { Loop, Metronome };
    // Returns the time of the first loud frame of each click. Loud frames up to 0.1 seconds later
    // belong to the same click, as a sine falls below the limit again and again.
    std::vector<double> onsets(Channel channel) const
    {
        constexpr float loud = 0.05F;
        constexpr double pause = 0.1;
        const auto samples = played();
        std::vector<double> found;
        for (size_t frame = 0; frame < samples.size() / 2; ++frame) {
            const float right = samples[2 * frame + 1];
            const float level = std::abs(channel == Metronome ? right : samples[2 * frame] - right);
            const double time = double(frame) / kRate;
            if (level > loud && (found.empty() || time > found.back() + pause))
                found.push_back(time);
        }
        return found;
    }
    // The furthest that a beat of the loop is from the nearest click of the metronome. Those that the recording's
    // ends may have cut in two do not count.
    double worstBeat() const
    {
        const auto clicks = onsets(Metronome);
        // A beat this close to the end might have its click just behind it.
        const double end = double(played().size() / 2) / kRate - kBeatsWithin;
        double worst = 0;
        for (const double beat : onsets(Loop)) {
            if (beat < kBeatLength || beat > end)
                continue;
            // Stays at a full second if there is no click at all, which fails the tests. Without
            // beats, however, the result is 0, so a test has to count the beats as well.
            double nearest = 1;
            for (const double click : clicks)
                nearest = std::min(nearest, std::abs(beat - click));
            worst = std::max(worst, nearest);
        }
        return worst;
    }
};

// A loop of that note, which says so.
std::string toneOfKey(const TemporaryFolder& folder, int note, double frequency)
{
    constexpr int rate = 44100, beats = 8, seconds = 4;
    std::string samples;
    for (int i = 0; i < seconds * rate; ++i)
        samples += little(int16_t(10000 * std::sin(2 * std::numbers::pi * frequency * i / rate)));
    constexpr uint32_t hasRootNote = 2;
    // Eight beats in four seconds agree with the 120 BPM at the end of the chunk. The casts give
    // the fields their widths.
    const auto acid =
        waveChunk("acid", little(hasRootNote, uint16_t(note), zeros(6), beats, uint16_t(4), uint16_t(4), 120.0F));
    return folder.write("tone.wav", waveFile(waveFormat(1, 1, 16, rate) + acid + waveChunk("data", samples)));
}

}  // namespace

TEST(Audition, beatsWithTheMetronome)
{
    AuditionStage stage;
    PnMetronomeSet(stage.document, true, 0, kPnVolumeUnity);
    PnTransportStart(stage.document, true);
    // At 120 BPM a beat lasts 0.5 seconds, so the audition starts between two beats and has to
    // find its place itself.
    stage.play(0.7);
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    // Four seconds have 8 beats at 120 BPM and 5.8 at 87. The minimum leaves out what the ends of
    // the recording may cost.
    const auto expectInTime = [&](const char* when, size_t numBeats) {
        stage.play(4);
        EXPECT_GE(stage.onsets(AuditionStage::Loop).size(), numBeats) << when;
        EXPECT_LT(stage.worstBeat(), kBeatsWithin) << when;
    };
    expectInTime("at 120 BPM", 7);
    PnTransportSetTempo(stage.document, 87);
    stage.play(1);
    expectInTime("at another tempo", 5);
    PnTransportStart(stage.document, true);
    stage.play(2);
    expectInTime("after the song has jumped", 5);
}

TEST(Audition, hasTheTempoAlsoWhileTheSongStandsStill)
{
    AuditionStage stage;
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    stage.play(4);
    const auto beats = stage.onsets(AuditionStage::Loop);
    ASSERT_GE(beats.size(), 7U);
    // No metronome runs yet, so the beats can only be compared with each other.
    for (size_t i = 1; i < beats.size(); ++i)
        EXPECT_NEAR(beats[i] - beats[i - 1], 0.5, kBeatsWithin);

    PnMetronomeSet(stage.document, true, 0, kPnVolumeUnity);
    PnTransportStart(stage.document, true);
    stage.play(2);
    stage.play(3);
    EXPECT_GE(stage.onsets(AuditionStage::Loop).size(), 5U);
    EXPECT_LT(stage.worstBeat(), kBeatsWithin) << "it has to find the beats of a song that begins";
}

TEST(Audition, isHeardInTheWantedKey)
{
    AuditionStage stage;
    const auto path = toneOfKey(stage.folder, 69, 440);
    // The tone is an A. The project's key gives C, three semitones up; 9 is the A itself, and 4,
    // an E, is reached by five semitones down instead of seven up. The tolerance of 1 % is far
    // below a semitone, which is about 6 %.
    const std::pair<int32_t, double> cases[] = {
        {PnAuditionKey::Original, 440}, {PnAuditionKey::Project, 523.25}, {9, 440}, {4, 329.63}};
    for (const auto& [key, frequency] : cases) {
        ASSERT_TRUE(PnAuditionStart(path, key));
        stage.play(0.3);
        stage.play(1);
        EXPECT_NEAR(stage.measure().frequency, frequency, 0.01 * frequency) << key;
    }
}

TEST(Audition, leavesWhatPlaysAloneWhenAFileCannotBePlayed)
{
    AuditionStage stage;
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    const auto empty = waveFile(waveFormat(1, 1, 16, 44100) + waveChunk("data", ""));
    // The folder itself is among them. The last file has an AIFF header that claims 4 GB but ends
    // within its first chunk.
    const std::string bad[] = {"", stage.folder.path() / "missing.wav", stage.folder.path(),
        stage.folder.write("text.wav", "no sound"), stage.folder.write("empty.wav", empty),
        stage.folder.write("damaged.aif",
            "FORM\xFF\xFF\xFF\xFF"
            "AIFFCOMM")};
    for (const auto& path : bad)
        EXPECT_FALSE(PnAuditionStart(path, PnAuditionKey::Project) || PnAuditionWasTooSlow()) << path;
    stage.play(2);
    EXPECT_GE(stage.onsets(AuditionStage::Loop).size(), 3U);
}

TEST(Audition, doesNotWaitForADiskThatHangs)
{
    AuditionStage stage;
    const auto path = makeSound(stage.folder, "slow.wav", "synth 1 sine 440").string();
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    // Who opens the file waits until this one is closed, or for the kernel's 45 seconds.
    const int holder = open(path.c_str(), O_RDWR | O_CLOEXEC);
    // The kernel tells the holder of a lease by a signal that somebody else opens the file. The
    // default one, SIGIO, would end the process, while SIGURG is ignored unless it is handled.
    ASSERT_EQ(fcntl(holder, F_SETSIG, SIGURG), 0);
    ASSERT_EQ(fcntl(holder, F_SETLEASE, F_WRLCK), 0);
    const auto time = timeOf([&] { EXPECT_FALSE(PnAuditionStart(path, PnAuditionKey::Project)); });
    // Well below the kernel's 45 seconds, so a start that waited for the file would fail here.
    EXPECT_LT(time, std::chrono::seconds(20));
    EXPECT_TRUE(PnAuditionWasTooSlow());
    EXPECT_TRUE(PnAuditionIsPlaying()) << "what was heard before goes on";
    close(holder);
    EXPECT_TRUE(eventually([&] { return PnAuditionStart(path, PnAuditionKey::Project); }));
}

TEST(Audition, findsBeatAndKeyAgainWithoutItsFile)
{
    AuditionStage stage;
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    stage.play(1);
    std::filesystem::remove(stage.beats);
    // Beats and sound can now only come from what the first start has kept. The original key does
    // not mean the original tempo, so the beats still have to fit.
    EXPECT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Original));
    PnMetronomeSet(stage.document, true, 0, kPnVolumeUnity);
    PnTransportStart(stage.document, true);
    stage.play(2);
    stage.play(3);
    EXPECT_GE(stage.onsets(AuditionStage::Loop).size(), 5U);
    EXPECT_LT(stage.worstBeat(), kBeatsWithin);
}

TEST(Audition, beginsThoughTheOneBeforeCannotBeReadOn)
{
    AuditionStage stage;
    PnSong_SetTempo(stage.document, 20);  // so the one before is heard for up to three seconds more
    PnTransportStart(stage.document, true);
    const auto former = makeSound(stage.folder, "former.wav", "synth 60 sine 440");
    ASSERT_TRUE(PnAuditionStart(former.string(), PnAuditionKey::Project));
    // Just after the beat at 3 seconds, so the former sound still has most of a beat to go when
    // its file is cut short.
    stage.play(3.1);
    ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project));
    std::filesystem::resize_file(former, 1000);
    stage.play(2);
    EXPECT_TRUE(PnAuditionIsPlaying());
}

TEST(Audition, playsWhatIsNoLoopOnceAndAsItIs)
{
    AuditionStage stage;
    int numEnds = 0;
    PnAuditionRegisterCallbacks({.ended = [&] { ++numEnds; }});
    PnSong_SetTempo(stage.document, 200);
    ASSERT_TRUE(PnAuditionStart(stage.hit, PnAuditionKey::Project));
    stage.play(1);
    EXPECT_EQ(numEnds, 1);
    EXPECT_FALSE(PnAuditionIsPlaying());
    const auto sound = stage.played();
    const auto isLoud = [](float sample) { return std::abs(sample) > 0.01F; };
    const auto first = std::ranges::find_if(sound, isLoud);
    // base() is the position after the last loud sample. Both channels are counted, therefore the
    // division by 2 below.
    const auto last = std::find_if(sound.rbegin(), sound.rend(), isLoud).base();
    EXPECT_NEAR(double(last - first) / 2 / Stage::kRate, 0.3, 0.01);
    EXPECT_NEAR(stage.measure(0.1, 0.1).frequency, 440, 5);
}

// The browser is notified however the loop ends. Loops belong to no project, so solo does not mute them.
TEST(Audition, endsWithWhatItNeeds)
{
    AuditionStage stage;
    const int32_t piano = stage.addSampler(0);
    PnStripSetParam(stage.document, piano, -1, kPnSolo, 1);
    const auto before = PnDocumentGetData(stage.document);
    int numEnds = 0;
    PnAuditionRegisterCallbacks({.ended = [&] { ++numEnds; }});
    // The order matters: after the third there is no active project, so the fourth audition starts
    // without one and ends when one becomes active.
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"the user", PnAuditionStop},
        {"another rate", [] { PnAudioSetSampleRate(PnAudioGetSampleRate() == 48000 ? 44100 : 48000); }},
        {"no project", [] { PnDocumentSetActiveDocument(nullptr); }},
        {"another project", [&] { PnDocumentSetActiveDocument(stage.document); }},
    };
    int expected = 0;
    for (const auto& [what, end] : ends) {
        ASSERT_TRUE(PnAuditionStart(stage.beats, PnAuditionKey::Project)) << what;
        stage.play(1);
        EXPECT_GT(stage.measure().peak, 0.1) << what;
        EXPECT_EQ(numEnds, expected) << what;
        end();
        EXPECT_EQ(numEnds, ++expected) << what;
        EXPECT_FALSE(PnAuditionIsPlaying()) << what;
        // A fade may take this long. After it, exact silence is required.
        stage.play(0.1);
        stage.play(0.7);
        EXPECT_EQ(stage.measure().peak, 0) << what;
    }
    EXPECT_EQ(PnDocumentGetData(stage.document), before);
}

TEST(Audition, neitherClicksWhenItEndsNorWhenItsVolumeMoves)
{
    AuditionStage stage;
    const auto path = toneOfKey(stage.folder, 69, 440);
    ASSERT_TRUE(PnAuditionStart(path, PnAuditionKey::Original));
    PnAuditionSetVolume(1);
    stage.play(0.3);
    stage.play(1);
    const double loud = stage.measure().peak;
    // A sine has steps of its own, so the later results are compared with this one.
    const double ofTheToneItself = stage.click();
    stage.play(1, [] { PnAuditionSetVolume(0.5); });
    EXPECT_LT(stage.click(), ofTheToneItself + 0.003);
    stage.play(0.5);
    // Half the volume is a quarter of the level, as the setting is squared: 0.5 * 0.5 = 0.25.
    EXPECT_NEAR(stage.measure().peak, loud / 4, loud / 40);
    PnAuditionSetVolume(1);
    stage.play(0.5);
    stage.play(1, PnAuditionStop);
    EXPECT_LT(stage.click(), ofTheToneItself + 0.003);
    EXPECT_EQ(stage.measure(0.9).peak, 0);
    // The volume is not part of the stage, so the next test would otherwise begin with 1.
    PnAuditionSetVolume(0.75);
}

TEST(Audition, tellsWhichLoopsMatch)
{
    AuditionStage stage;
    PnSong_SetTempo(stage.document, 120);
    stage.play(0.1);
    EXPECT_EQ(PnAuditionMatch(0, 120), 100);
    EXPECT_EQ(PnAuditionMatch(-1, 120), 100) << "drums fit any key";
    EXPECT_EQ(PnAuditionMatch(0, 0), 100) << "and a single hit any tempo";
    EXPECT_EQ(PnAuditionMatch(0, -1), 100);
    EXPECT_EQ(PnAuditionMatch(0, 1e9), 0);
    EXPECT_GT(PnAuditionMatch(0, 110), PnAuditionMatch(0, 100));
    // Keys are compared around the circle: 11 is one semitone from 0, while 2 is two away.
    EXPECT_GT(PnAuditionMatch(11, 120), PnAuditionMatch(2, 120));

    int numChanges = 0;
    PnAuditionRegisterCallbacks({.matchesChanged = [&] { ++numChanges; }});
    PnTransportSetTempo(stage.document, 100);
    stage.play(0.1);
    EXPECT_EQ(numChanges, 1);
    EXPECT_EQ(PnAuditionMatch(0, 100), 100);

    constexpr int numLoops = 100'000;
    int sum = 0;
    const auto time = timeOf([&] {
        for (int i = 0; i < numLoops; ++i)
            sum += PnAuditionMatch(i % 12, 60 + i % 100);
    });
    EXPECT_GT(sum, 0);
    reportTime("A match value of 100,000 loops", time, std::chrono::milliseconds(100));
}

TEST(Audition, beginsSoon)
{
    AuditionStage stage;
    const auto song = makeSound(stage.folder, "song.wav", "synth 600 sine 440 sine 330", 48000);
    const auto tone = toneOfKey(stage.folder, 69, 440);
    // A loop of clicks, a tone with a tempo chunk, and ten minutes at another sample rate: the
    // length of a file must not delay its start.
    for (const auto& path : {stage.beats, tone, song.string()}) {
        const auto time = timeOf([&] { EXPECT_TRUE(PnAuditionStart(path, PnAuditionKey::Project)); });
        reportTime("Starting an audition", time, std::chrono::milliseconds(90));
        stage.play(0.1);
    }
}
