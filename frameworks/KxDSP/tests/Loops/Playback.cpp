/*
 * Tests Playback, and SoundStream once directly, against a host that is handed its sounds as
 * samples and can be made slow or lose its files. A test loads a file, sets controls and asks play
 * for some seconds of sound; the song moves on by what is played, so expected positions can be
 * added up by hand. Reading and reopening files take real time of their own, so what depends on
 * them is polled with eventually, often with plugIn.Idle called in between. Tests of a new export
 * replace the host's samples and also write a real file, whose size or time then differs.
 */
#include "frameworks/KxDSP/Loops/Playback.h"

#include <fstream>
#include <thread>

#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "platform/base/MovedFiles.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// GoogleTest makes a new fixture for each test, so no plug-in or host state is carried from one to
// the next. Tests that need a second plug-in build their own LoopRig beside this one.
struct PlaybackPlugIn : testing::Test, LoopRig<Playback> {
    // A failed ASSERT leaves this function but not the test that called it, so the test goes on
    // without its file.
    void load(const std::string& name)
    {
        ASSERT_EQ(plugIn.SetUsedFiles({name}), 0);
        // A slow host may not deliver in time, so the wait for the file to be read ahead is
        // skipped then. Tests that want no such wait set isSlow before they load.
        EXPECT_TRUE(host.isSlow || eventually([&] { return plugIn.isReadAhead(); }));
    }
    // An empty list with the type of host.requests, so that EXPECT_EQ can compare the two.
    const std::vector<int32_t> none;
};

}  // namespace

TEST_F(PlaybackPlugIn, theLoopGoesOnAcrossItsSeamWhateverTheBlock)
{
    // 0.73 s at 100 Hz are 73 whole periods, so the end of the file runs smoothly into its
    // beginning.
    const auto file = sine(0.73, 100);
    host.files["loop"] = {file};
    load("loop");
    set(Playback::Cycle);
    set(Playback::Play);
    // At 48000 samples a second the file has 35040 samples, which 333 does not divide, so the seam
    // falls inside a block. Two seconds are 96000 samples and cross it twice, at 35040 and 70080.
    block = 333;
    const auto sound = play(2);
    // The comparison is exact: a fade at the seam, or one sample dropped or repeated there, would
    // fail.
    for (size_t i = 0; i < sound.size(); ++i)
        ASSERT_EQ(sound[i], file[i % file.size()]) << i;
}

TEST_F(PlaybackPlugIn, aDrumHitAtTheBeginningOfTheFileKeepsItsAttack)
{
    Samples hit(kRate / 10);
    // The hit is loudest at its very first sample, 0.5, and after 240 samples only 0.5 * exp(-6),
    // about 0.001, is left. Even a short fade-in would swallow it.
    for (size_t i = 0; i < hit.size(); ++i)
        hit[i] = 0.5F * std::exp(-float(i) / 40);
    host.files["song"] = {hit};
    load("song");
    for (const auto way : {"from the start", "again"}) {
        set(Playback::Play);
        // 0.05 s is half of the hit, so the song does not reach its end here, and std::equal,
        // which takes its length from sound, stays within hit.
        const auto sound = play(0.05);
        EXPECT_TRUE(std::equal(sound.begin(), sound.end(), hit.begin())) << way;
        set(Playback::Play, 0);
        // The stop and the return are each given some sound to take effect in, so the second round
        // starts from rest at the beginning of the file.
        play(0.05);
        set(Playback::ReturnToStart);
        play(0.05);
    }
}

// A telephone on the stage, whose button also has Return to Start: the actor lifts it between two rings.
TEST_F(PlaybackPlugIn, aPressThatEndsTheSongAndReturnsToItsStartIsNotHeard)
{
    // Half a second of ring is followed by silence up to one second, the gap between two rings.
    auto ring = sine(0.5, 1000);
    ring.resize(size_t(kRate));
    host.files["telephone"] = {ring};
    load("telephone");
    for (const auto way : {"first", "again"}) {
        set(Playback::Play);
        set(Playback::ReturnToStart);
        // The sine's first sample is 0 and would prove nothing, so the second one is compared.
        EXPECT_EQ(play(0.001)[1], ring[1]) << "it begins at once, as without Return to Start";
        // This ends at 0.701 s, in the silent half of the file. Whatever fades out from there is
        // silent too, so a sound after the next two presses could only be the ring at the start,
        // and the peak must be exactly 0.
        EXPECT_NEAR(peak(play(0.7)), 0.5, 0.01) << way;
        set(Playback::Play, 0);
        set(Playback::ReturnToStart);
        EXPECT_EQ(peak(play(0.1)), 0) << way;
    }
}

TEST_F(PlaybackPlugIn, jumpsBetweenMarkersAtOnceAndWithoutAClick)
{
    // Each part is twice as loud as the one before.
    Samples file;
    for (const double gain : {0.1, 0.2, 0.4}) {
        const auto part = sine(20, 100.3, gain);
        file.insert(file.end(), part.begin(), part.end());
    }
    const auto at = [](double seconds) { return int64_t(seconds * kRate); };
    // The markers are out of order on purpose. The one at 60 s lies at the end of the 60 s file
    // and is left out, and of the two at 20.01 s the first, "B", stays. The unnamed one comes
    // second by position and so is called "Marker 2".
    host.files["song"] = {file, {{"", at(40.01)}, {"outside", at(60)}, {"B", at(20.01)}, {"again", at(20.01)}}};
    load("song");
    // The caller owns the data source, hence the unique_ptr. The cast to a reference throws if the
    // source is of another type, which fails the test at once.
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::FileMarkers)));
    auto& markers = dynamic_cast<KxDSPFileMarkersDataSource&>(*source);
    ASSERT_EQ(markers.markerInformation().size(), 2U);
    EXPECT_EQ(markers.markerInformation()[0].name, "B");
    EXPECT_EQ(markers.markerInformation()[1].name, "Marker 2");

    set(Playback::Play);
    auto sound = play(0.503);
    // Makes the jump, plays on and appends the result to sound, so that the last check sees the
    // joins between the pieces as well. The peak leaves out the first 0.01 s, in which the louder
    // part before the jump may still be fading.
    const auto peakAfter = [&](auto jump) {
        jump();
        const auto next = play(0.103);
        sound.insert(sound.end(), next.begin(), next.end());
        return peak(next, 0.01);
    };
    // The loudness tells where the song is: 0.1 before 20 s, 0.2 before 40 s and 0.4 after that.
    // Next goes from 0.503 s to 20.01 s and then to 40.01 s. Previous, pressed 0.103 s behind that
    // marker, goes to 20.01 s and not back to 40.01 s.
    EXPECT_NEAR(peakAfter([&] { set(Playback::NextMarker); }), 0.2, 0.01);
    EXPECT_EQ(markers.currentMarkerPosition(), markers.markerInformation()[0].secondsPosition);
    EXPECT_NEAR(peakAfter([&] { set(Playback::NextMarker); }), 0.4, 0.01);
    EXPECT_NEAR(peakAfter([&] { set(Playback::PreviousMarker); }), 0.2, 0.01);
    EXPECT_NEAR(
        peakAfter([&] { markers.setPlaybackPosition(markers.markerInformation()[1].secondsPosition); }), 0.4, 0.01);
    EXPECT_EQ(markers.currentMarkerPosition(), markers.markerInformation()[1].secondsPosition);
    EXPECT_NEAR(peakAfter([&] { set(Playback::ReturnToStart); }), 0.1, 0.01);
    EXPECT_NEAR(peakAfter([&] { set(Playback::Play, 0); }), 0, 0.01);
    // A sine of that loudness moves by 0.0053 from one sample to the next, and a fade adds 0.4 / 240.
    EXPECT_LT(largestStep(sound), 0.0085);
}

// The reading thread may be done with all of its work before the jump's first samples are asked for.
TEST(SoundStream, keepsWhatFadesOutWhileTheRestIsReadElsewhere)
{
    LoopHost host;
    host.files["song"] = {sine(60, 100)};
    SoundStream stream({"song"}, host.OpenSoundFile("song", kRate), kRate);
    // Does the reading on the test's own thread until nothing is left to do, so the order of
    // reading and asking is fixed.
    const auto readAll = [&] {
        while (stream.work() != SoundStream::Work::Done) {}
    };
    // Moves on by 37 whole blocks, so many different places in the file are tried as the one that
    // fades out.
    for (int64_t frame = 100'000; frame < 2'000'000; frame += 37 * SoundStream::kBlockFrames) {
        stream.follow(frame, false);
        readAll();
        ASSERT_TRUE(stream.frames(frame, 0).left);
        // From here on the samples at frame are asked for with 1 as second argument, while the new
        // place uses 0. They must outlast two jumps and all the reading these cause, including the
        // block after frame, into which a fade may run.
        stream.keepEnding(frame);
        for (const int64_t elsewhere : {2'200'000, 2'500'000}) {
            stream.follow(elsewhere, false);
            stream.frames(elsewhere, 0);
            readAll();
        }
        EXPECT_TRUE(stream.frames(frame, 1).left) << frame;
        EXPECT_TRUE(stream.frames(frame + SoundStream::kBlockFrames, 1).left) << frame;
        // Gives up the kept samples, so that the next round can keep others.
        stream.letGo(1);
    }
}

TEST_F(PlaybackPlugIn, showsAJumpAtOnceAndForgetsItWithTheFile)
{
    host.files["song"] = {sine(2, 100)};
    host.files["next"] = {sine(2, 100)};
    load("song");
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::FileMarkers)));
    const std::unique_ptr<KxDSPDataSource> shown(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*shown);
    // No sound is played in this test, so the position shown must come from the jump itself and
    // not from a processed block.
    dynamic_cast<KxDSPFileMarkersDataSource&>(*source).setPlaybackPosition(1);
    EXPECT_EQ(waveform.currentPlaybackPosition(), 1);
    load("next");
    EXPECT_EQ(waveform.currentPlaybackPosition(), 0);
}

// Displays poll only while it plays. So it must report this even if the position has not changed since the last block.
TEST_F(PlaybackPlugIn, saysThatItPlaysUntilItStops)
{
    host.files["song"] = {sine(2, 100)};
    load("song");
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    EXPECT_FALSE(waveform.isPlaying());
    // Play is marked as not saved and Cycle is not, so a project that is opened again does not
    // start the song by itself.
    EXPECT_EQ(
        plugIn.GetControlFlags(Playback::Play) & ControlFlag::NotSaved, ControlFlag::NotSaved);
    EXPECT_EQ(plugIn.GetControlFlags(Playback::Cycle) & ControlFlag::NotSaved, 0);
    set(Playback::Play);
    play(1);
    EXPECT_TRUE(waveform.isPlaying());
    // 1 s and 1.1 s together go beyond the 2 s of the file, so the song ends by itself without
    // Play being released.
    play(1.1);
    EXPECT_FALSE(waveform.isPlaying());
}

TEST_F(PlaybackPlugIn, aSlowDiskGivesSilenceAndTheSongKeepsItsPlace)
{
    host.files["song"] = {sine(30, 100.3), {}, int64_t(2 * kRate)};
    host.isSlow = true;
    load("song");
    set(Playback::Play);
    const auto sound = play(4);
    // The sound has run out before the fourth second. The step check demands that it fades into
    // the silence instead of breaking off.
    EXPECT_EQ(peak(sound, 3), 0);
    EXPECT_LT(largestStep(sound), 0.0085);
    host.isSlow = false;
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    // Time went on during the silence: after 4 s of playing the song is at 4 s, not where the
    // sound ran out, so it stays in step with others.
    EXPECT_NEAR(waveform.currentPlaybackPosition(), 4, 0.001);
    EXPECT_TRUE(eventually([&] { return peak(play(0.1)) > 0.4; }));
}

TEST_F(PlaybackPlugIn, isRemovedThoughItsDiskHangs)
{
    host.files["song"] = {sine(30, 100.3), {}, int64_t(2 * kRate)};
    host.isSlow = true;
    // A plug-in of its own on the heap, because the one in the fixture cannot be destroyed in the
    // middle of a test.
    auto other = std::make_unique<Playback>();
    other->SetHost(&host);
    other->SetSampleRate(float(kRate));
    EXPECT_EQ(other->SetUsedFiles({"song"}), 0);
    // Without this wait the plug-in might be gone before a read hangs, and the test would prove
    // nothing.
    EXPECT_TRUE(eventually([&] { return host.numHanging > 0; }));
    other = nullptr;
    EXPECT_GT(host.numHanging, 0) << "nobody has waited for it";
    host.isSlow = false;
    // Reading ends after the plug-in is gone, and the file must be closed then. The wait also
    // keeps the host alive until that has happened.
    EXPECT_TRUE(eventually([&] { return host.numOpen == 0; }));
}

TEST_F(PlaybackPlugIn, aFileThatIsLostIsToldOnceAndSoundsAgainWhenItIsBack)
{
    host.files["song"] = {sine(60, 100.3)};
    load("song");
    set(Playback::Play);
    auto sound = play(1);
    host.isGone = true;
    const auto rest = play(6);
    sound.insert(sound.end(), rest.begin(), rest.end());
    EXPECT_EQ(peak(sound, 6), 0);
    EXPECT_LT(largestStep(sound), 0.0085);
    // Idle is called within the condition, so the plug-in can report the loss while the test
    // waits.
    EXPECT_TRUE(eventually([&] {
        plugIn.Idle();
        return host.numFailures == 1;
    }));
    EXPECT_NE(plugIn.SetUsedFiles({"song"}), 0) << "that would be silence";
    host.isGone = false;
    // Play is not pressed again: the song that was playing comes back by itself, and neither its
    // return nor the refused SetUsedFiles counts as another failure.
    EXPECT_TRUE(eventually([&] { return peak(play(0.1)) > 0.4; }));
    EXPECT_EQ(host.numFailures, 1);
}

TEST_F(PlaybackPlugIn, isHeardAgainWhenItsUnpluggedDiskIsBack)
{
    const TemporaryFolder folder;
    // Declared after the folder and so destroyed before it.
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto stick = folder.path() / "stick", path = stick / "song";
    // The song's path leads through this link, so the test can exchange what is behind it while
    // the path stays the same. The relative target is looked up beside the link.
    std::filesystem::create_directory_symlink("disk", stick);
    folder.write("real/song");
    host.files[path] = {sine(60, 100.3)};
    load(path);
    set(Playback::Play);
    play(1);
    host.isSlow = true;  // the rig does not wait for the file to be read ahead
    ++host.numExports;   // what was open stays dead
    EXPECT_EQ(peak(play(6), 5), 0);

    // Removes the link itself, not what it points to.
    std::filesystem::remove(stick);
    std::filesystem::create_directory_symlink("real", stick);
    set(Playback::Play, 0);
    play(0.1);
    set(Playback::Play);
    EXPECT_TRUE(eventually([&] { return peak(play(0.1)) > 0.4; }, [&] { plugIn.Idle(); }));
}

TEST_F(PlaybackPlugIn, aSongThatIsLoadedAgainPlaysOnWithoutAGap)
{
    // A constant level makes a gap visible: with any silent or faded sample the minimum would drop
    // below 0.5.
    host.files["song"] = {Samples(size_t(30 * kRate), 0.5F)};
    load("song");
    set(Playback::Play);
    play(10);
    ASSERT_EQ(plugIn.SetUsedFiles({"song"}), 0);
    EXPECT_NEAR(std::ranges::min(play(0.1)), 0.5, 0.001);
}

TEST_F(PlaybackPlugIn, aFileThatWasExportedAnewSoundsAsItIsNow)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "song").string();
    const auto exportSong = [&](double seconds, float gain) {
        // The host's samples are replaced before the file on disk, so whoever notices the new file
        // already gets the new sound.
        host.files[path] = {sine(seconds, 100.3, gain)};
        std::ofstream(path) << "song";
        // Both exports are four bytes long, so their times alone tell them apart. The second one,
        // at 4 s, is older than the first, at 30 s, so a file must count as new when its time
        // differs, not just when it is later.
        std::filesystem::last_write_time(path, std::filesystem::file_time_type(std::chrono::seconds(int(seconds))));
    };
    exportSong(30, 0.1F);
    load(path);
    set(Playback::Play);
    play(2);
    set(Playback::Play, 0);
    play(0.1);
    exportSong(4, 0.5F);
    set(Playback::Play);
    play(0.1);
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    EXPECT_TRUE(eventually([&] { return waveform.length() == 4; }, [&] { plugIn.Idle(); }));
    EXPECT_GT(peak(play(0.1)), 0.4);
    // 2 s before the stop and twice 0.1 s after it make 2.2 s. The stopped 0.1 s does not count,
    // and the new mix goes on from the place of the old one.
    EXPECT_NEAR(waveform.currentPlaybackPosition(), 2.2, 0.02);
    // 2.2 s and 2 s exceed the 4 s of the new mix, so it is the new length that ends the song.
    play(2);
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 0);
}

TEST_F(PlaybackPlugIn, aSongThatWasStoppedBeyondTheEndOfItsNewMixBeginsAnew)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "song").string();
    const auto exportSong = [&](double seconds, float gain) {
        host.files[path] = {sine(seconds, 100.3, gain)};
        // One byte for each second, so the two mixes differ in size.
        std::ofstream(path) << std::string(size_t(seconds), 's');
    };
    exportSong(30, 0.1F);
    load(path);
    set(Playback::Play);
    play(5);
    set(Playback::Play, 0);
    play(0.1);
    exportSong(3, 0.5F);
    set(Playback::Play);
    play(0.1);
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    EXPECT_TRUE(eventually([&] { return waveform.length() == 3; }, [&] { plugIn.Idle(); }));
    EXPECT_GT(peak(play(0.1)), 0.4);
    // The old mix was at about 5.1 s, beyond the 3 s of the new one. The song starts again from 0
    // and has played 0.1 s, and Play stays on.
    EXPECT_NEAR(waveform.currentPlaybackPosition(), 0.1, 0.02);
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 1);
}

TEST_F(PlaybackPlugIn, aStoppedSongJumpsToWhereItsMarkerIsInTheNewMix)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "song").string();
    const auto exportSong = [&](int seconds, std::vector<KxDSPSoundFile::Marker> markers) {
        host.files[path] = {sine(seconds, 100), std::move(markers)};
        std::ofstream(path) << std::string(size_t(seconds), 's');
    };
    const auto at = [](double seconds) { return int64_t(seconds * kRate); };
    exportSong(12, {{"Intro", at(1)}, {"Waltz", at(3)}, {"Lift", at(9)}});
    load(path);
    exportSong(8, {{"Waltz", at(2)}, {"Lift", at(5)}});
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    // Leaves Idle to the wait below, so the three presses still count through the old markers: 1
    // s, 3 s and 9 s, which is "Lift".
    isMainThreadBusy = true;
    for (int i = 0; i < 3; ++i) {
        set(Playback::NextMarker);
        play(0.01);
    }
    EXPECT_TRUE(eventually([&] { return waveform.length() == 8; }, [&] { plugIn.Idle(); }));
    play(0.01);
    // "Lift" is at 5 s in the new mix. Neither the old time, 9 s of now 8 s, nor the number of the
    // marker, third of now two, would lead there, so it is found by its name.
    EXPECT_EQ(waveform.currentPlaybackPosition(), 5);
}

TEST_F(PlaybackPlugIn, aMixThatIsSlowlyExportedOverTheSongPlaysToItsOwnEnd)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "song").string();
    host.isSlow = true;  // the rig does not wait for the file to be read ahead
    const auto write = [&](double seconds, float gain) {
        ++host.numExports;
        host.files[path] = {sine(seconds, 100.3, gain)};
        std::ofstream(path) << std::string(size_t(10 * seconds), 's');
    };
    const auto playOn = [&](double seconds) {
        float loudest = 0;
        for (int i = 0; i < int(10 * seconds); ++i) {
            loudest = std::max(loudest, peak(play(0.1)));
            // Gives the reading some real time. A tenth of a second of sound takes at least 5 ms,
            // so the song can run up to 20 times faster than in life.
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return loudest;
    };
    write(30, 0.1F);
    load(path);
    set(Playback::Play);
    playOn(3);
    set(Playback::Play, 0);
    playOn(0.1);
    set(Playback::Play);  // from there
    playOn(2);
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    // The export grows from 0.5 s to 36.5 s in ten steps while the song goes from 5 s to 15 s. At
    // first it is shorter than the song's place, 0.5 s at 5 s and 4.5 s at 6 s, which must not be
    // taken for the end.
    for (double written = 0.5; written < 40; written += 4) {
        write(written, 0.5F);
        playOn(1);
        ASSERT_EQ(plugIn.GetControlValue(Playback::Play), 1) << written;
    }
    EXPECT_EQ(host.numFailures, 0);
    EXPECT_GT(playOn(2), 0.4);
    EXPECT_NEAR(waveform.length(), 36.5, 0.1);
    EXPECT_NEAR(waveform.currentPlaybackPosition(), 17, 0.1) << "it has kept its place";
    // From 17 s this leads to 35 s, still within 36.5 s, and the next 3 s go beyond it.
    playOn(18);
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 1);
    playOn(3);
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 0);

    set(Playback::Play);
    playOn(10);
    // Now the export stays below one second while the song is past 10 s, so there is nothing to
    // play for about nine seconds. That is told as one failure, but Play stays on, as the file is
    // still changing.
    for (int i = 1; i < 10; ++i) {
        write(0.1 * i, 0.5F);
        playOn(1);
    }
    EXPECT_EQ(host.numFailures, 1) << "it has been silent for seconds";
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 1);

    write(0.9, 0.5F);
    playOn(10);
    set(Playback::Play, 0);
    write(30, 0.5F);
    set(Playback::Play);
    playOn(5);
    // In contrast to the slow export, nothing is written after this. A file that stays at 3 s
    // while the song is past 5 s counts as finished, so the song ends without a failure.
    write(3, 0.5F);
    playOn(10);
    EXPECT_EQ(host.numFailures, 1) << "the new mix is whole, but shorter";
    EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 0);
}

TEST_F(PlaybackPlugIn, aNewMixThatCameWhileTheSongPlayedIsHeardToItsEndAtTheNextStart)
{
    const TemporaryFolder folder;
    host.isSlow = true;  // the rig does not wait for the file to be read ahead
    const auto playOn = [&](double seconds) {
        // Keeps the last tenth of a second, not the loudest, so the new mix must still sound at
        // the end of the time played.
        float last = 0;
        for (int i = 0; i < int(10 * seconds); ++i) {
            last = peak(play(0.1));
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return last;
    };
    for (const bool hasCopy : {false, true}) {
        SCOPED_TRACE(hasCopy);
        const auto path = (folder.path() / (hasCopy ? "copied" : "song")).string(), copy = path + " in the project";
        const auto write = [&](const std::string& file, double seconds, float gain) {
            host.files[file] = {sine(seconds, 100.3, gain)};
            std::ofstream(file) << std::string(size_t(seconds), 's');
        };
        write(path, 30, 0.1F);
        if (hasCopy) {
            write(copy, 30, 0.1F);
            // In the second round the path also has a remembered copy. It keeps the old mix, while
            // the new one is written to the path alone, and the new one must be heard all the
            // same.
            rememberCopy(path, copy);
        }
        load(path);
        set(Playback::Play);
        playOn(5);
        ++host.numExports;
        write(path, 3, 0.5F);
        playOn(3);
        set(Playback::Play, 0);
        playOn(0.2);

        set(Playback::ReturnToStart);
        set(Playback::Play);
        // The new start gets no help from the main thread for 1.5 s, so the change to the new mix
        // may come late.
        isMainThreadBusy = true;
        playOn(1.5);
        isMainThreadBusy = false;
        EXPECT_GT(playOn(1), 0.4);
        // 1.5 s, 1 s and 1 s make 3.5 s, more than the 3 s of the new mix. If the late change
        // began the song anew, it would still be playing here.
        playOn(1);
        EXPECT_EQ(plugIn.GetControlValue(Playback::Play), 0);
    }
}

TEST_F(PlaybackPlugIn, countsOneBarInAndStartsTheSong)
{
    host.files["song"] = {sine(5, 100)};
    load("song");
    set(Playback::CountIn);
    set(Playback::Sync);
    set(Playback::Play);
    // Taken before play moves the position on, as the host is told positions on the same scale.
    const auto begin = int32_t(position);
    const auto sound = play(2.5);
    EXPECT_EQ(host.countIns, std::vector<int32_t>({begin}));
    const auto heard = std::ranges::find_if(sound, [](float sample) { return sample != 0; }) - sound.begin();
    EXPECT_EQ(heard - 1, int64_t(2 * kRate)) << "the file's first sample is 0";
    // The bar is four beats in 2 s: the lead begins at beat -4 and reaches 0 where the song
    // starts.
    EXPECT_EQ(host.leads, std::vector<LoopHost::Lead>({{begin, -4}, {begin + int32_t(2 * kRate), 0}}));

    const auto isOver = [&] { return host.leads.back().beats == -1; };
    set(Playback::Play, 0);
    play(0.1);
    EXPECT_TRUE(isOver());
    set(Playback::Play);
    play(0.1);
    EXPECT_FALSE(isOver());
    set(Playback::Play, 0);
    play(0.1);
    EXPECT_TRUE(isOver()) << "a count-in that was stopped";

    set(Playback::Play);
    play(0.1);
    plugIn.Prime();
    EXPECT_TRUE(isOver()) << "one that is bypassed";
    play(0.1);
    // Three presses of Play and the restart after Prime, for which Play was not pressed again,
    // make four.
    EXPECT_EQ(host.countIns.size(), 4U) << "it begins anew";
}

TEST_F(PlaybackPlugIn, itsMetronomeIsOnWhileItPlays)
{
    host.files["song"] = {sine(2, 100)};
    load("song");
    set(Playback::Metronome);
    play(0.1);
    EXPECT_FALSE(host.isClicking);
    for (const bool isStopped : {true, false}) {
        set(Playback::Play);
        play(0.5);
        EXPECT_TRUE(host.isClicking);
        set(Playback::Play, !isStopped);
        play(1.2);
        EXPECT_FALSE(host.isClicking) << isStopped;
    }
    const std::vector<int32_t> each {HostRequest::MetronomeOn, HostRequest::MetronomeOff};
    EXPECT_EQ(host.requests, std::vector<int32_t>({each[0], each[1], each[0], each[1]}));

    set(Playback::Play);
    play(0.5);
    // Something else needs the metronome now, so stopping this song must not switch it off.
    host.songNeedsMetronome(true);
    set(Playback::Play, 0);
    play(0.5);
    EXPECT_TRUE(host.isClicking) << "the next song has begun";
    host.songNeedsMetronome(false);
    EXPECT_FALSE(host.isClicking);

    // It is already on before Play is pressed, so the plug-in has not switched it on and must
    // leave it on at the end.
    host.isClicking = true;
    set(Playback::Play);
    play(2.5);
    EXPECT_TRUE(host.isClicking) << "the user has switched it on";
}

TEST_F(PlaybackPlugIn, settingsKeepTheFileAndStartNothing)
{
    host.files["song"] = {sine(1, 100)};
    load("song");
    set(Playback::Cycle);
    set(Playback::Metronome);
    set(Playback::Play);
    play(0.1);
    // Saved while the song plays, so the check that Play is 0 after loading means something.
    const auto settings = plugIn.GetSettings();

    LoopRig<Playback> other;
    other.host.files = host.files;
    ASSERT_TRUE(other.plugIn.SetSettings(settings, 0));
    EXPECT_EQ(other.plugIn.GetUsedFiles(), std::vector<std::string>({"song"}));
    EXPECT_EQ(other.plugIn.GetControlValue(Playback::Cycle), 1);
    EXPECT_EQ(other.plugIn.GetControlValue(Playback::Metronome), 1);
    EXPECT_EQ(other.plugIn.GetControlValue(Playback::Play), 0);
    EXPECT_EQ(other.host.requests, none);

    LoopRig<Playback> without;
    // A missing file does not make the settings invalid: they are accepted, the loss is reported,
    // and the name is kept for saving.
    ASSERT_TRUE(without.plugIn.SetSettings(settings, 0));
    EXPECT_EQ(without.host.failures, std::vector<std::string>({"song"}));
    EXPECT_EQ(without.plugIn.GetSettings(), settings) << "the file may be back the next time";
    without.set(Playback::Play);
    EXPECT_EQ(peak(without.play(0.1)), 0);
    EXPECT_EQ(without.plugIn.GetControlValue(Playback::Play), 0);
    without.host.files = host.files;
    without.set(Playback::Play);
    // Cycle came with the settings, so the 1 s song repeats and the polling cannot run past its
    // end.
    EXPECT_TRUE(eventually([&] { return peak(without.play(0.1)) > 0.4; })) << "it is back already";
    // Settings cut off at any length, from empty to one byte short, must be refused.
    for (size_t size = 0; size < settings.size(); ++size)
        EXPECT_FALSE(other.plugIn.SetSettings(std::span(settings).first(size), 0)) << size;
}

TEST_F(PlaybackPlugIn, songsThatWereMissingBeginTogetherOnceTheyAreBack)
{
    Samples rising(48000);
    for (size_t i = 0; i < rising.size(); ++i)
        rising[i] = float(i) / float(rising.size());
    host.files["song"] = {rising};
    load("song");
    LoopRig<Playback> bass, drums;
    for (auto* song : {&bass, &drums}) {
        ASSERT_TRUE(song->plugIn.SetSettings(plugIn.GetSettings(), 0));
        song->isMainThreadBusy = true;
        song->host.files = host.files;
        song->set(Playback::Play);
    }
    const auto playBoth = [&] { return std::pair(bass.play(0.1).back(), drums.play(0.1).back()); };
    playBoth();
    for (auto* song : {&bass, &drums}) {
        // The two get their Idle in different rounds, 0.1 s of sound apart, so their files are not
        // opened at the same moment. They must still begin together.
        song->plugIn.Idle();
        playBoth();  // opening the file takes its time
    }
    bass.plugIn.Idle();
    drums.plugIn.Idle();
    const auto [bassNow, drumsNow] = playBoth();
    EXPECT_GT(bassNow, 0);
    EXPECT_EQ(bassNow, drumsNow);
}

TEST_F(PlaybackPlugIn, theOverviewShowsTheLoudestSamples)
{
    Samples file(size_t(10 * kRate));
    file[size_t(1.5 * kRate)] = 0.5F;
    file[size_t(8.5 * kRate)] = -0.25F;
    host.files["song"] = {file};
    load("song");
    const std::unique_ptr<KxDSPDataSource> source(plugIn.MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
    const auto& waveform = dynamic_cast<KxDSPWaveformDataSource&>(*source);
    std::vector<KxDSPWaveViewData> points(12);
    // Twelve points for 12 s from -2 s, so point i covers the second that starts at i - 2. The
    // sample at 1.5 s falls into point 3 and the one at 8.5 s into point 10.
    const auto ask = [&] { waveform.overviewDataForIntervalStartingAt(-2, 12, points); };
    EXPECT_TRUE(eventually([&] { return ask(), points[3].high > 0 && points[10].low < 0; }));
    EXPECT_NEAR(points[3].high, 0.5, 0.001);
    // Point 0 covers -2 s to -1 s, which in a file of 10 s is 8 s to 9 s, the same second as point
    // 10.
    EXPECT_NEAR(points[0].low, -0.25, 0.001) << "before the start comes the end";
    EXPECT_NEAR(points[10].low, -0.25, 0.001);
    EXPECT_EQ(points[5].high, 0);
}
