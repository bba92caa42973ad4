/*
 * Drives Loopback as a player would: controls are set between blocks, a phrase is played in, and
 * the output for silent input is compared with the phrase sample by sample. Each test has its own
 * host and plug-in, because the fixture is a LoopRig itself. Its `position` runs on through the
 * calls of play(), and tests place the song relative to it. The groups cover the seams of takes,
 * timing with the song, and storing and replacing the tape.
 */
#include "frameworks/KxDSP/Loops/Loopback.h"

#include "frameworks/KxDSP/Loops/Press.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "platform/base/SpareMemory.h"

namespace {

struct LoopbackPlugIn : testing::Test, LoopRig<Loopback> {
    // Releasing Record takes effect in the blocks that follow, so a test has to play on before it
    // looks at the result.
    void record(const Samples& phrase)
    {
        set(Loopback::Record);
        play(phrase);
        set(Loopback::Record, 0);
    }
    // The caller owns the data source, and gets null if it is not one for waveforms.
    std::unique_ptr<KxDSPWaveformDataSource> waveform()
    {
        return std::unique_ptr<KxDSPWaveformDataSource>(
            dynamic_cast<KxDSPWaveformDataSource*>(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform))));
    }
};

}  // namespace

// The player goes on while a take ends, so that it ends anywhere in the sound.
TEST_F(LoopbackPlugIn, repeatsAPhraseAndTakesASecondOneOnTop)
{
    // Returns how far the loop has already run when the sound ends: 57600 - 48400 = 9200 frames
    // for the first take.
    const auto takeOf = [&](const Samples& sound, size_t length) {
        record(Samples(sound.begin(), sound.begin() + int64_t(length)));
        play(Samples(sound.begin() + int64_t(length), sound.end()));
        return sound.size() - length;
    };
    const auto phrase = sine(1.2, 100.7, 0.2);
    constexpr size_t length = 48400;
    const size_t passed = takeOf(phrase, length);
    const auto repeated = play(3);
    EXPECT_LT(largestStep(repeated), 0.0045) << "as large as in the phrase, and a fade";
    for (size_t i = 0; i < repeated.size(); ++i) {
        const size_t place = (passed + i) % length;
        // The first 500 frames of the loop are left out, as the seam is faded there.
        if (place > 500)
            ASSERT_NEAR(repeated[i], phrase[place], 1e-6) << i;
    }

    // This take is longer than the loop of 48400 frames, so it runs over the loop's start.
    takeOf(sine(1.5, 100.7, 0.3), 60000);
    const auto both = play(2);
    EXPECT_GT(peak(both), 0.3);
    EXPECT_LT(largestStep(both), 0.015);

    set(Loopback::Clear);
    // Leaves out the first 0.1 seconds, so that the loop may fade out.
    EXPECT_EQ(peak(play(1), 0.1), 0);
    EXPECT_TRUE(waveform()->isEmpty());
}

// Large buffers must not make a loop shorter or longer than it was played.
TEST_F(LoopbackPlugIn, aTakeBeginsAndEndsAtTheFrameAtWhichAControllerWasPressed)
{
    const auto press = [&](uint32_t frame, int32_t control, int32_t value) {
        // Must live until the value has been set, as it gives the frame within the next block to
        // which the value belongs.
        const FrameOfValues pressed(frame);
        set(control, value);
    };
    const auto phrase = sine(1.4, 100.7, 0.2);
    constexpr size_t start = 100, end = 57637;
    // A first take can be ended by releasing Record or by pressing Play; both must give the same
    // loop.
    for (const auto& [lastControl, value] : {std::pair<int32_t, int32_t> {Loopback::Record, 0}, {Loopback::Play, 1}}) {
        SCOPED_TRACE(lastControl);
        host.leads.clear();
        const auto before = int32_t(position);
        set(Loopback::Sync);
        press(start, Loopback::Record, 1);
        play(Samples(phrase.begin(), phrase.begin() + 57600));
        // 57600 frames are 450 whole blocks, so the end is 37 frames into the next one.
        press(end - 57600, lastControl, value);
        play(Samples(phrase.begin() + 57600, phrase.end()));
        EXPECT_EQ(host.leads, std::vector<LoopHost::Lead>({{before + int32_t(end), 0}}))
            << "the song begins with the loop";
        const auto repeated = play(2);
        for (size_t i = 0; i < repeated.size(); ++i) {
            // The loop has 57537 frames, and 67200 - 100 of the phrase have passed since its
            // start, so the comparison begins at place 9563.
            const size_t place = (phrase.size() - start + i) % (end - start);
            if (place > 500)
                ASSERT_NEAR(repeated[i], phrase[start + place], 1e-6) << i;
        }
        set(Loopback::Clear);
        play(0.1);
    }
}

TEST_F(LoopbackPlugIn, aPressThatEndsTheLoopAndReturnsToItsStartIsNotHeard)
{
    auto phrase = sine(0.5, 1000);
    // Half a second of tone is followed by half a second of silence. After 0.7 seconds the loop is
    // in its silent half, so a sound at once can only come from the return to the start.
    phrase.resize(size_t(kRate));
    record(phrase);
    play(0.7);
    for (const auto way : {"first", "again"}) {
        set(Loopback::Play, 0);
        set(Loopback::ReturnToStart);
        EXPECT_EQ(peak(play(0.1)), 0) << way;
        set(Loopback::Play);
        set(Loopback::ReturnToStart);
        EXPECT_GT(peak(play(0.001)), 0) << "it begins at once";
        // Also brings the loop back into its silent half for the second round.
        EXPECT_NEAR(peak(play(0.7)), 0.5, 0.01) << way;
    }
}

TEST_F(LoopbackPlugIn, theFirstTakeGivesTheTempoWhenTheSongStandsStill)
{
    const struct {
        double before;
        double seconds;
        double tempo;
    } cases[] = {{120, 1.92, 125}, {120, 2.4, 100}, {120, 3.84, 125},
        // half a bar and a beat
        {120, 0.96, 125}, {120, 0.32, 187.5},
        // 2, 4 and 8 bars, although 3, 5 and 9 would change the tempo less
        {120, 4.96, 60 * 8 / 4.96}, {120, 9.6, 100}, {120, 18, 60 * 32 / 18.0},
        // after songs in other tempos, not twice as fast
        {110, 6.4, 75}, {150, 4.8, 100},
        // The nearest number of bars would be too fast or too slow.
        {200, 1.98, 60 * 4 / 1.98}, {200, 1.7, 60 * 4 / 1.7}, {175, 1.95, 60 * 4 / 1.95}, {50, 6.3, 60 * 8 / 6.3}};
    for (const auto& [before, seconds, tempo] : cases) {
        SCOPED_TRACE(testing::Message() << seconds << " seconds at " << before);
        host.tempo = before;
        set(Loopback::Sync);
        host.requests.clear();
        host.leads.clear();
        // Whole blocks change the length a little: 1.95 seconds become 731 blocks or 1.9493
        // seconds, and the tempo 123.12 instead of 123.08, well within the tolerance.
        record(Samples(size_t(std::lround(seconds * kRate / 128)) * 128));
        const auto end = int32_t(position);
        play(0.1);
        EXPECT_EQ(host.requests, std::vector<int32_t>({HostRequest::TakeTempo}));
        const int32_t value = plugIn.GetControlValue(Loopback::Tempo);
        // The control runs from 0 to 2000000 for 40 to 240 beats a minute, so 125 is 850000.
        EXPECT_NEAR(40 + 200.0 * value / 2'000'000, tempo, 0.25);
        EXPECT_NEAR(host.tempo, tempo, 0.25);
        EXPECT_EQ(host.leads, std::vector<LoopHost::Lead>({{end, 0}}));
        set(Loopback::Clear);
        play(0.1);
    }
}

TEST_F(LoopbackPlugIn, aSwitchThatIsPressedTwiceMakesNoLoop)
{
    // 0.2 seconds count as a double press, while the 0.32 seconds in the test above still make a
    // loop.
    record(sine(0.2, 100));
    EXPECT_EQ(peak(play(1), 0.1), 0);
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Play), 0);
    EXPECT_TRUE(waveform()->isEmpty());
    // The discarded take must not get in the way of the next one.
    record(sine(1, 100));
    EXPECT_GT(peak(play(1), 0.1), 0.4);
}

TEST_F(LoopbackPlugIn, takesBeginAndEndOnTheSongsBars)
{
    for (const double seconds : {3.8, 4.15}) {  // two bars last 4
        host.isPlaying = true;
        // A bar lasts 2 seconds, so Record is pressed half a second before the next one begins.
        host.songStart = position - int64_t(1.5 * kRate);
        set(Loopback::Sync);
        // Released 0.2 seconds before the end of the second bar, or 0.15 seconds after it; both
        // must give two bars.
        record(sine(0.5 + seconds, 100));
        play(0.5);
        const auto source = waveform();
        EXPECT_TRUE(source->isUsingBeats());
        EXPECT_NEAR(source->length(), 8, 1e-4) << seconds;
        // The loop began at the bar 2 seconds after songStart. After the shorter take the song is
        // at 6.3 seconds, so the loop is 0.3 seconds or 0.6 beats into its second pass.
        const double sinceBar = double(position - host.songStart) / kRate - 2;
        EXPECT_NEAR(source->currentPlaybackPosition(), std::fmod(sinceBar, 4) * 2, 1e-3) << seconds;
        set(Loopback::Clear);
        play(0.1);
    }
}

// With its first sound, which came before the press.
TEST_F(LoopbackPlugIn, aPressShortlyAfterTheBarRecordsFromTheBarOn)
{
    host.isPlaying = true;
    set(Loopback::Sync);
    const auto recordFrom = [&](const Samples& phrase, size_t press) {
        // Puts a bar line exactly at the start of the phrase. The frames before the press are
        // played without recording and must be in the loop nevertheless.
        host.songStart = position - int64_t(2 * kRate);
        play(Samples(phrase.begin(), phrase.begin() + int64_t(press)));
        record(Samples(phrase.begin() + int64_t(press), phrase.end()));
    };
    // Expects the loop to be at its start when it is called, which holds after whole passes of 2
    // seconds.
    const auto expectLoop = [&](const Samples& phrase) {
        const auto repeated = play(2);
        for (size_t i = 500; i < repeated.size(); ++i)
            ASSERT_NEAR(repeated[i], phrase[i], 1e-5) << i;
    };
    const auto first = sine(2, 100.7, 0.2);
    recordFrom(first, 6400);
    expectLoop(first);
    const auto second = sine(2, 333.3, 0.3);
    auto both = first;
    std::ranges::transform(first, second, both.begin(), std::plus());
    recordFrom(second, 4800);
    // Together one whole pass, after which the loop is at its start again and the second take is
    // completely on top.
    play(0.1);
    play(1.9);
    expectLoop(both);

    set(Loopback::Clear);
    // 9600 frames are 0.2 seconds after the bar; the 6400 above, 0.13 seconds, were still early
    // enough.
    recordFrom(first, 9600);
    EXPECT_TRUE(waveform()->isEmpty()) << "a press long after the bar waits for the next one";
}

// The end of another looper's first take starts the song.
TEST_F(LoopbackPlugIn, aTakeThatIsABitAheadOfTheSongBeginsWithIt)
{
    const auto phrase = sine(2, 100.7, 0.2);
    const struct {
        const char* name;
        double ahead;
        double sinceStart;
        bool beginsAnew;
    } cases[] = {{"a bit ahead", 0.4, 0, true}, {"half a bar or more is part of the phrase", 1.2, 0, false},
        {"the song has only jumped", 0.4, 8.4, false}};
    for (const auto& [name, ahead, sinceStart, beginsAnew] : cases) {
        SCOPED_TRACE(name);
        host.isPlaying = false;
        set(Loopback::Sync);
        set(Loopback::Record);
        // Another pitch than the phrase, so that it would show in the comparison if it stayed in
        // the loop.
        play(sine(ahead, 333.3));
        host.isPlaying = true;
        // With 8.4 seconds the song is already in its fifth bar when numStarts goes up, so this is
        // no beginning, although the take is just as far ahead as in the first case.
        host.songStart = position - std::lround(sinceStart * kRate);
        ++host.numStarts;
        play(phrase);
        // Read while the take still runs: the phrase has 4 beats, and 1.2 seconds ahead of it add
        // 2.4.
        EXPECT_NEAR(waveform()->length(), beginsAnew ? 4 : 4 + 2 * ahead, 1e-3) << "beats";
        set(Loopback::Record, 0);
        const auto repeated = play(2);
        for (size_t i = 500; beginsAnew && i < repeated.size(); ++i)
            ASSERT_NEAR(repeated[i], phrase[i], 1e-5) << i;
        set(Loopback::Clear);
        play(0.1);
    }
}

TEST_F(LoopbackPlugIn, aCountInThatIsBypassedBeginsAnew)
{
    set(Loopback::CountIn);
    set(Loopback::Record);
    // The count-in of four beats takes 2 seconds, so Prime interrupts it after three quarters.
    play(1.5);
    plugIn.Prime();
    ASSERT_EQ(host.leads.size(), 2U);
    EXPECT_EQ(host.leads[0].beats, -4);
    EXPECT_EQ(host.leads[1].beats, -1) << "the metronome does not go on";
    // Three seconds have passed in all, but only 1.5 since the bypass, so a count-in that had
    // merely gone on would be recording by now.
    play(1.5);
    EXPECT_EQ(host.countIns.size(), 2U);
    EXPECT_TRUE(waveform()->isEmpty());
    play(1);
    EXPECT_TRUE(waveform()->isRecording());
}

TEST_F(LoopbackPlugIn, anotherTapeEndsTheTake)
{
    host.isPlaying = true;
    host.songStart = position;
    set(Loopback::Sync);
    record(sine(1.8, 100));
    play(0.1);  // it goes on to the bar, at 2 seconds
    // Replaces the tape at 1.9 seconds, while the end of the take is still waiting for the bar.
    plugIn.SetUsedFiles({});
    play(0.1);

    host.isPlaying = false;
    set(Loopback::Sync, 0);
    set(Loopback::Record);
    // Longer than the rest of that bar, so an end left over from the old take would stop this one.
    play(sine(3, 100));
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Record), 1) << "the next take ended where the last one was to end";
    plugIn.SetUsedFiles({});
    play(0.1);
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Record), 0) << "nothing is recorded any more";
}

TEST_F(LoopbackPlugIn, aFullTapeClosesTheLoop)
{
    // Large blocks keep this test of two minutes short.
    block = 4096;
    set(Loopback::Record);
    // More than the 120 seconds a tape can hold. Each second has 100 whole periods, so the pieces
    // join without a jump.
    for (int second = 0; second < 125; ++second)
        play(sine(1, 100));
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Record), 0);
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Play), 1);
    EXPECT_GT(peak(play(1)), 0.4);
}

// One button can record in hundreds of them.
TEST_F(LoopbackPlugIn, aTakeEndsWhereTheMachinesMemoryDoes)
{
    // In force to the end of the test, so the tape cannot grow as usual.
    const NoSpareMemory none;
    set(Loopback::Record);
    // The take has to end on its own within these 10 seconds, and what it got until then must
    // play.
    play(sine(10, 100));
    EXPECT_EQ(plugIn.GetControlValue(Loopback::Record), 0);
    EXPECT_GT(peak(play(1)), 0.4);
}

TEST_F(LoopbackPlugIn, theTapeIsStoredWithTheSettings)
{
    record(sine(1, 100));
    play(0.1);
    host.isDiskFull = true;
    plugIn.GetSettings();
    // The export had no name yet, so the failure is reported with an empty path.
    EXPECT_EQ(host.failures, std::vector<std::string>({""}));
    host.isDiskFull = false;
    const auto settings = plugIn.GetSettings();
    // An unchanged tape is not written a second time, and its settings stay the same.
    EXPECT_EQ(plugIn.GetSettings(), settings);
    EXPECT_EQ(host.files.size(), 1U) << "written once";
    EXPECT_EQ(plugIn.GetUsedFilesOfSettings(settings), plugIn.GetUsedFiles());

    LoopRig<Loopback> other;
    // The settings hold only the path, so the other host needs the file itself.
    other.host.files = host.files;
    ASSERT_TRUE(other.plugIn.SetSettings(settings, 0));
    // A restored loop rests until Play is pressed.
    EXPECT_EQ(peak(other.play(0.1)), 0);
    other.set(Loopback::Play);
    EXPECT_NEAR(peak(other.play(1)), 0.5, 0.001);
    EXPECT_EQ(other.plugIn.GetSettings(), settings) << "it has not changed";
    EXPECT_EQ(other.host.numUnsavedChanges, 0);
    EXPECT_GT(host.numUnsavedChanges, 0);
    // Loading settings must not make requests to the host, such as taking over a tempo.
    EXPECT_TRUE(other.host.requests.empty());
}

TEST_F(LoopbackPlugIn, aLoopWhoseFileWasMissingPlaysWhenTheFileIsBack)
{
    record(sine(1, 100));
    play(0.1);
    const auto settings = plugIn.GetSettings();

    LoopRig<Loopback> other;
    ASSERT_TRUE(other.plugIn.SetSettings(settings, 0));
    EXPECT_EQ(other.host.numFailures, 1);
    other.set(Loopback::Play);
    EXPECT_EQ(peak(other.play(1)), 0);
    // Play goes back to off when there is nothing to play.
    EXPECT_EQ(other.plugIn.GetControlValue(Loopback::Play), 0);
    other.host.files = host.files;
    other.set(Loopback::Play);
    // Pressing Play tries the file again; this short play, with its call of Idle, leaves time for
    // that before the sound is checked.
    other.play(0.1);
    EXPECT_NEAR(peak(other.play(1)), 0.5, 0.001);
    // The path was kept while the file was missing, so saving in between would not have lost the
    // loop.
    EXPECT_EQ(other.plugIn.GetSettings(), settings);

    other.set(Loopback::Clear);
    other.play(0.1);
    // After Clear the same press must not bring the file back.
    other.set(Loopback::Play);
    other.play(0.1);
    EXPECT_EQ(peak(other.play(1)), 0) << "it was cleared";
}

TEST_F(LoopbackPlugIn, isInTimeWithTheSongAgainAtOnce)
{
    const auto phrase = sine(2, 100.7);
    host.isPlaying = true;
    host.songStart = position;
    set(Loopback::Sync);
    record(phrase);
    play(0.2);
    const auto expectInTime = [&](const char* when) {
        // Time for a fade to the new place; the comparison begins after it.
        play(0.1);
        // The loop lasts one bar of 96000 frames, so its place follows from the song alone. The
        // 0.3 seconds that are compared must not run over the end of the phrase.
        const auto inBar = size_t((position - host.songStart) % int64_t(2 * kRate));
        const auto sound = play(0.3);
        for (size_t i = 0; i < sound.size(); ++i)
            ASSERT_NEAR(sound[i], phrase[inBar + i], 1e-3) << when << ", " << i;
    };
    // The position moves on without any calls of Process, as during a bypass.
    position += int64_t(0.7 * kRate);
    plugIn.Prime();
    expectInTime("after a bypass");

    // The device skips 480 frames. The song is moved by the same amount only after a block has
    // been played, so the loop has to correct its place twice.
    position += 480;
    play(Samples(block));
    host.songStart += 480;
    expectInTime("the machine was overloaded, and the song stood still, too");

    play(0.6);
    set(Loopback::Record);
    play(0.1);
    host.songStart = position - int64_t(1.1 * kRate);
    ++host.numStarts;
    expectInTime("the song has jumped while a take waits for its bar");
}

// While one plug-in takes the other's place, the loop does not stand still, or it would leave the beat.
TEST_F(LoopbackPlugIn, anotherOnePlaysOnInTime)
{
    const auto phrase = sine(1, 100.7);
    record(phrase);
    play(0.3);
    LoopRig<Loopback> next;
    next.host.files = {{"loop", {phrase}}};
    ASSERT_EQ(next.plugIn.SetUsedFiles({"loop"}), 0);
    // Hands over the place of the loop, from which the new plug-in finds where it has to be at a
    // later position.
    next.plugIn.playOn(plugIn.playing());
    // Starts 6000 frames later than the old one goes on, so its sound must equal the old one's
    // from frame 6000 on.
    next.position = position + 6000;
    const auto expected = play(0.5);
    const auto sound = next.play(0.3);
    for (size_t i = 500; i < sound.size(); ++i)
        ASSERT_NEAR(sound[i], expected[i + 6000], 1e-3) << i;
}

TEST_F(LoopbackPlugIn, aTakeIsStoredThoughItsEndIsNotHeard)
{
    record(sine(1, 100));
    play(0.1);
    // Writes the first file, so that a second one can only come from the take below.
    plugIn.GetSettings();
    set(Loopback::Record);
    play(sine(0.5, 100));
    set(Loopback::Play, 0);
    // 48 frames, then Prime: playback stops before the end of the take can be heard, but the tape
    // has changed and must be written again.
    play(0.001);
    plugIn.Prime();
    plugIn.GetSettings();
    EXPECT_EQ(host.files.size(), 2U);
}

TEST_F(LoopbackPlugIn, aFirstTakeIsKeptAsFarAsItHasGotWhenTheSampleRateChanges)
{
    set(Loopback::Record);
    play(sine(1, 100));
    // Changes the rate in the middle of the first take, without Record being released.
    plugIn.SetSampleRate(44100);
    EXPECT_EQ(plugIn.GetUsedFiles().size(), 1U);
    EXPECT_EQ(peak(play(0.5)), 0) << "it rests";
    set(Loopback::Play);
    EXPECT_NEAR(peak(play(1)), 0.5, 0.01);
    // At 44100 Hz the sine itself moves by up to 0.0071 per frame, which leaves little room for a
    // click at the seam.
    EXPECT_LT(largestStep(play(3)), 0.01);
}

TEST_F(LoopbackPlugIn, aTapeThatCannotBeWrittenPlaysOnAtAnotherSampleRate)
{
    constexpr double rate = 44100;
    record(sine(1, 100));
    play(0.1);
    host.isDiskFull = true;
    // The tape cannot go through a file here, so its sound has to be kept in memory and converted.
    plugIn.SetSampleRate(float(rate));
    const auto sound = play(2);
    for (size_t i = 0; i < sound.size(); ++i) {
        // The rig still supplies 96000 frames, which are 2.18 seconds at this rate, so the loop of
        // 44100 frames is heard more than twice. A wrong length or pitch would soon leave the
        // computed sine.
        const double second = std::fmod(double(i) / rate, 1);
        if (second > 0.01)  // the take faded in
            ASSERT_NEAR(sound[i], 0.5 * std::sin(2 * std::numbers::pi * 100 * second), 1e-3) << i;
    }

    host.isDiskFull = false;
    EXPECT_EQ(plugIn.GetUsedFiles().size(), 1U) << "it is still to be written";
}
