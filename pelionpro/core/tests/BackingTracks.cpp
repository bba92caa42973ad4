// Playback and Loopback in strips, with real files.
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <set>
#include <span>

#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/Time/Transport.h"
#include "pelionpro/core/tests/Playing.h"
#include "platform/base/Folders.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"
#include "platform/base/Sanitizers.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

// A stage with a Playback plug-in in the first insert of a new strip. `stage` has to be declared
// before `strip`, whose initial value comes from it.
struct BackingTracks : testing::Test {
    // The thread that reads files on has to keep up.
    BackingTracks() { stage.speed = 2; }

    std::unique_ptr<KxDSPDataSource> makeWaveformSource()
    {
        return PnPlugInDataSource(stage.document, strip, 0, KxDSPDataSourceType::Waveform);
    }
    // A file with sound at its end. Waits for the overview, with which the thread that reads files begins.
    void load(const std::filesystem::path& file)
    {
        EXPECT_EQ(PnPlugInLoadFile(stage.document, strip, 0, file.string()), 0);
        const auto source = makeWaveformSource();
        const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
        // The overview of the last 0.2 seconds stays silent until the file has been read to its
        // end. A file that ends with more silence than that would time out here.
        EXPECT_TRUE(eventually([&] {
            std::array<KxDSPWaveViewData, 1> end;
            waveform.overviewDataForIntervalStartingAt(float(waveform.length()) - 0.2F, 0.2F, end);
            return end[0].high > 0;
        }));
        stage.play(0.1);
    }

    LoopStage stage;
    const int32_t strip = stage.addPlugIn(kPnPlayback);
};

// How many samples at the start of `sound`, from its first that is not silent, are those of the file again and again.
size_t numSame(std::span<const float> sound, std::span<const float> file)
{
    const auto isHeard = [](float sample) { return sample != 0; };
    const auto first = std::ranges::find_if(file, isHeard) - file.begin();
    // The place of the file's first sample in the recording. If that lies before the recording, it
    // is negative, becomes huge as a size_t, and the result is 0.
    const auto begin = std::ranges::find_if(sound, isHeard) - sound.begin() - first;
    size_t count = 0;
    while (size_t(begin) + count < sound.size() && sound[size_t(begin) + count] == file[count % file.size()])
        ++count;
    return count;
}

}  // namespace

TEST_F(BackingTracks, aFileSoundsAsItIsAlsoAcrossTheSeam)
{
    const auto file = makeSound(stage.folder, "loop.wav", "synth 1.3 sine 440 sine 330 gain -6");
    load(file);
    stage.set(strip, Playback::Cycle, 1);
    // Its first sample is to be in the recording, which begins late on a busy machine.
    stage.play(12, [&] { stage.set(strip, Playback::Play, 1); });
    const auto decoded = decodedByFfmpeg(file);
    ASSERT_EQ(decoded.size(), 2 * 57330U);
    // 1.3 seconds at 44100 are 57330 frames. Three rounds less 20000 samples are about 3.67
    // seconds, so the seam is crossed at least twice.
    EXPECT_GT(numSame(stage.played(), decoded), 3 * decoded.size() - 20000);
}

// The loop holds whole periods, so its seam cannot be heard.
TEST_F(BackingTracks, aLoopOfAnotherSampleRateHasNoClickEither)
{
    load(makeSound(stage.folder, "loop.aiff", "synth 1 sine 440 sine 440 gain -6", 48000));
    stage.set(strip, Playback::Cycle, 1);
    stage.set(strip, Playback::Play, 1);
    // The start of the sound would count as a click, so it stays out of the measured piece.
    stage.play(0.5);
    stage.play(3);
    EXPECT_NEAR(stage.measure().frequency, 440, 1);
    EXPECT_LT(stage.click(), 1e-3);
}

TEST_F(BackingTracks, aCompressedFileSoundsLikeAnyOther)
{
    const auto wave = makeSound(stage.folder, "song.wav", "synth 3 sine 440 sine 440 gain -6");
    // The picture has no end of its own, so -shortest ends the video with the song. Its audio is
    // converted to 48000, unlike that of the others.
    const std::string withPicture = "-f lavfi -i color=s=64x64 -shortest -c:v mpeg4 -ar 48000 ";
    for (const auto& [name, options] :
        {std::pair("song.m4a", std::string()), {"song.mp3", ""}, {"song.aac", ""}, {"video.mp4", withPicture}}) {
        SCOPED_TRACE(name);
        const auto file = stage.folder.path() / name;
        outputOf("ffmpeg -v error -i " + wave.string() + " " + options + "-b:a 128k " + file.string());
        load(file);
        stage.set(strip, Playback::Play, 1);
        stage.play(0.5);
        stage.play(2);
        EXPECT_NEAR(stage.measure().frequency, 440, 1);
        EXPECT_NEAR(stage.measure().peak, 0.5, 0.05);
        // With this, 3.5 seconds have been played of a song of three.
        stage.play(1);
        EXPECT_EQ(stage.get(strip, Playback::Play), 0) << "it stops at its end";
    }
}

TEST_F(BackingTracks, aPauseOfSecondsPutsTheStripToSleepButNotTheFile)
{
    // Silence for 4 seconds, a tone of 0.2, and 0.1 of silence, which is short enough for load()
    // to find the tone at the end. The 4.6 seconds played below contain the whole file.
    load(makeSound(stage.folder, "late.wav", "synth 0.2 sine 440 sine 440 gain -6 pad 4 0.1"));
    stage.play(3);
    stage.set(strip, Playback::Play, 1);
    stage.play(4.6);
    EXPECT_GT(stage.measure().peak, 0.4);
    EXPECT_EQ(stage.get(strip, Playback::Play), 0) << "it stops at its end";
}

TEST_F(BackingTracks, aPausedSongGoesOnAfterARestartOfTheEngine)
{
    // The pitch rises by 100 Hz a second, so it tells the position: about 600 Hz after 4 seconds.
    // A song that began again would be near 200.
    load(makeSound(stage.folder, "rising.wav", "synth 8 sine 200:1000 sine 200:1000 gain -6"));
    stage.set(strip, Playback::Play, 1);
    stage.play(4);
    stage.set(strip, Playback::Play, 0);
    stage.play(0.1);
    // Twice, so the test ends with the sample rate that it began with.
    for (int i = 0; i < 2; ++i) {
        PnAudioSetSampleRate(PnAudioGetSampleRate() == 48000 ? 44100 : 48000);
        stage.play(0.1);
    }
    stage.set(strip, Playback::Play, 1);
    stage.play(0.5);
    EXPECT_NEAR(stage.measure().frequency, 620, 100);
}

// A device that is lost, for example, makes all plug-ins anew.
TEST_F(BackingTracks, playOnWithClockAndHeldKeysWhenTheEngineStartsAnew)
{
    load(makeSound(stage.folder, "rising.wav", "synth 12 sine 200:1400 sine 200:1400 gain -6"));
    // Play comes last, so the song starts with its clock, count-in and metronome already on.
    for (const int32_t control : {Playback::Sync, Playback::CountIn, Playback::Metronome, Playback::Play})
        stage.set(strip, control, 1);
    const int32_t piano = stage.addSampler(3);
    stage.play(2.2 + 3);  // a bar, and the song
    // The expected pitch at a time of the song: 200 Hz at its start and 1400 after 12 seconds.
    const auto frequency = [&](double seconds) { return 200 + 100 * seconds; };
    // Ticks become beats, and two beats are a second at 120 BPM.
    const auto songIsAt = [&] { return double(PnSong_SPL(stage.document)) / kPnTicksPerQuarter / 2; };
    for (int i = 1; i <= 2; ++i) {
        const double before = songIsAt();
        stage.document->engineWillStop();
        stage.document->engineDidStart();
        EXPECT_EQ(stage.get(strip, Playback::Play), 1);
        stage.play(0.5);
        EXPECT_TRUE(PnTransportIsPlaying(stage.document));
        const double after = songIsAt();
        // Half a second has been played. The limits leave room for a restart that takes time, but
        // not for a song that begins again.
        EXPECT_GT(after, before + 0.3);
        EXPECT_LT(after, before + 1.2);
        // The measured piece, from 0.2 to 0.4 seconds, has its middle 0.2 before the end of the
        // recording, where the clock was read. 40 Hz are 0.4 seconds of the song.
        EXPECT_NEAR(stage.measure(0.2, 0.2).frequency, frequency(after - 0.2), 40) << "the song is where its clock is";
    }
    stage.set(strip, Playback::Play, 0);
    stage.play(0.3);
    EXPECT_FALSE(PnTransportIsPlaying(stage.document));

    // The sampler is made anew as well, so the held note has to be started again, and the release
    // that comes later must still find it.
    stage.press(piano, 69);
    stage.play(0.5);
    stage.document->engineWillStop();
    stage.document->engineDidStart();
    stage.play(0.3);
    stage.play(0.5);
    EXPECT_NEAR(stage.measure().frequency, 440, 2) << "the key is still held";
    stage.release(piano, 69);
    stage.play(2);
    stage.play(0.2);
    EXPECT_LT(stage.measure().peak, 0.001);
}

TEST_F(BackingTracks, takeTheirClickWithThemWhenTheyAreRemovedAsTheyPlay)
{
    const auto song = makeSound(stage.folder, "song.wav", "synth 30 sine 440 sine 440 gain -6");
    // Empty until the first request, so that a request to switch off differs from none at all. It
    // is not reset between the rounds, as each one ends with false.
    std::optional<bool> told;
    PnApplicationRegisterPluginUIParameterchangeCallback(stage.document, [&](const PnParameterChange& change) {
        if (change.index == HostRequest::MetronomeOn || change.index == HostRequest::MetronomeOff)
            told = change.index == HostRequest::MetronomeOn;
    });
    // The functions below refer to this variable, not to its value, so they act on the strip of
    // the current round.
    int32_t instance = 0;
    const auto restartWith = [&](auto edit) {
        stage.document->engineWillStop();
        edit();
        stage.document->engineDidStart();
    };
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"the strip is deleted", [&] { PnStripDelete(stage.document, instance); }},
        {"another plug-in", [&] { PnInsertSet(stage.document, instance, 0, plugInWithID(kPnLoopback)); }},
        {"no plug-in", [&] { PnInsertSet(stage.document, instance, 0, -1); }},
        {"no file", [&] { PnPlugInSetFile(stage.document, instance, 0, 0, ""); }},
        {"while the engine starts anew",
            [&] { restartWith([&] { PnStripDelete(stage.document, instance); }); }},
    };
    for (const auto& [name, remove] : ways) {
        SCOPED_TRACE(name);
        // Some of the ways leave the strip in place. It has to go before the next one is made.
        PnStripDelete(stage.document, instance);
        instance = PnStripCreate(stage.document, kPnInstStrip, 1);
        ASSERT_TRUE(PnInsertSet(stage.document, instance, 0, plugInWithID(kPnPlayback)));
        ASSERT_EQ(PnPlugInLoadFile(stage.document, instance, 0, song.string()), 0);
        stage.set(instance, Playback::Metronome, 1);
        stage.set(instance, Playback::Play, 1);
        // Each attempt first plays a little; the comma returns the comparison alone.
        EXPECT_TRUE(eventually([&] { return stage.play(0.2), told == true; }));
        // A restart must not be taken for the end of the song, although the plug-in is replaced in
        // it.
        restartWith([] {});
        stage.play(0.2);
        EXPECT_TRUE(stage.document->transport.isMetronomeOn()) << "it plays on";
        remove();
        EXPECT_TRUE(eventually([&] { return stage.play(0.2), told == false; }));
        EXPECT_FALSE(stage.document->transport.isMetronomeOn());
    }
}

// As written by a program that does not scale its integers, or by a stranger.
TEST_F(BackingTracks, aFileOfAWrongScaleIsNotPlayedAtItsLevel)
{
    const auto song = stage.folder.path() / "loud.wav";
    outputOf("sox -n -r 44100 -e floating-point -b 32 -c 2 '" + song.string() + "' synth 10 noise gain -6");
    auto bytes = readFile(song).value();
    // Leaves the header as it is, so that the file still opens.
    constexpr size_t head = 100;
    for (size_t at = head; at + 4 <= bytes.size(); at += 4) {
        // Copied with memcpy, since the bytes need not be aligned for a float.
        float sample = 0;
        std::memcpy(&sample, &bytes[at], sizeof sample);
        sample *= 1800;
        std::memcpy(&bytes[at], &sample, sizeof sample);
    }
    ASSERT_FALSE(replaceFile(song, bytes));
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, song), 0);
    stage.set(strip, Playback::Play, 1);
    stage.play(1);
    stage.play(1);
    const auto sound = decodedByFfmpeg(stage.file());
    const auto loud = std::ranges::count_if(sound, [](float sample) { return std::abs(sample) > 1; });
    // Noise at 1800 times its level would be above 1 almost throughout. Short peaks of up to 6 are
    // accepted, and the last check makes sure that the song is not simply muted.
    EXPECT_LT(double(loud) / double(sound.size()), 0.05);
    EXPECT_LE(std::ranges::max(sound), 6);
    EXPECT_GT(std::ranges::max(sound), 0.1);
}

TEST_F(BackingTracks, whatIsMissingIsToldOnceHoweverOftenTheEngineStartsAnew)
{
    const auto song = makeSound(stage.folder, "song.wav", "synth 1 sine 440 sine 440");
    load(song);
    std::filesystem::remove(song);
    int alerts = 0;
    PnApplicationSetAlertHandler([&](const PnAlert&) { return ++alerts > 0; });
    // The file is missing at each of the restarts, but the handler may be called only once for
    // them together.
    for (int i = 0; i < 3; ++i) {
        stage.document->engineWillStop();
        stage.document->engineDidStart();
        stage.pass(0.2);
    }
    EXPECT_EQ(alerts, 1);
    // The path stays with the strip, so the project still names the file.
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, strip, 0), std::vector<std::string>({song.string()}));
    PnApplicationSetAlertHandler({});
}

TEST_F(BackingTracks, whatWasMissingDuringThePerformanceIsOnlyToldAfterwardsIfItStillIsMissed)
{
    const auto song = makeSound(stage.folder, "song.wav", "synth 1 sine 440 sine 440");
    const auto away = stage.folder.path() / "away.wav";
    int alerts = 0;
    PnApplicationSetAlertHandler([&](const PnAlert&) { return ++alerts > 0; });
    // Plays one performance: the song disappears and the engine restarts in live mode, then
    // `meanwhile` decides what happens before that mode ends. Returns the number of alerts that
    // follow, and sets the counter back for the next call.
    const auto numTold = [&](const std::function<void()>& meanwhile) {
        EXPECT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
        load(song);
        EXPECT_EQ(PnStripsThatUse(stage.document, song), std::vector {strip}) << "as soon as it is chosen";
        PnApplicationSetLiveMode(true);
        std::filesystem::rename(song, away);
        stage.document->engineWillStop();
        stage.document->engineDidStart();
        stage.pass(0.2);
        meanwhile();
        PnApplicationSetLiveMode(false);
        // The alert must not come during this call, only some time later.
        PnApplicationIdle(nullptr);
        EXPECT_EQ(alerts, 0) << "it would hold up the next concert while that is opened";
        stage.pass(0.2);
        return std::exchange(alerts, 0);
    };
    EXPECT_EQ(numTold([&] { std::filesystem::rename(away, song); }), 0);
    EXPECT_EQ(numTold([&] { PnInsertSet(stage.document, strip, 0, -1); }), 0);
    // The case before has left the file away, and load() needs it.
    std::filesystem::rename(away, song);
    EXPECT_EQ(numTold([] {}), 1);
    PnApplicationSetAlertHandler({});
}

TEST_F(BackingTracks, theOverviewHasTheExtremesOfEachStretch)
{
    const auto file = makeSound(stage.folder, "song.wav", "synth 4 sine 300:900 sine 70 tremolo 1.3 90 gain -3");
    load(file);
    const auto decoded = decodedByFfmpeg(file);
    const auto source = makeWaveformSource();
    const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
    ASSERT_EQ(waveform.length(), 4);
    // 100 points of 1600 frames are 160000 frames or 3.63 seconds, which is within the 4 seconds
    // of the file.
    constexpr int64_t frames = 1600;  // whole steps of the overview
    std::vector<KxDSPWaveViewData> points(100);
    const auto isSame = [&] {
        waveform.overviewDataForIntervalStartingAt(0, float(frames * 100 / Stage::kRate), points);
        for (int64_t i = 0; i < 100; ++i) {
            // The samples of both channels alternate, so 2 * 1600 of them belong to a point, and
            // its extremes are those of both channels together.
            const auto [low, high] =
                std::minmax_element(decoded.begin() + 2 * frames * i, decoded.begin() + 2 * frames * (i + 1));
            if (std::abs(points[size_t(i)].low - *low) > 0.01 || std::abs(points[size_t(i)].high - *high) > 0.01)
                return false;
        }
        return true;
    };
    // The overview is made by another thread, so the first answers may lack the end.
    EXPECT_TRUE(eventually(isSame));
}

TEST_F(BackingTracks, playOnWhereTheyWereAtAnotherSampleRate)
{
    load(makeSound(stage.folder, "song.wav", "synth 20 sine 440 sine 440 gain -6"));
    const auto rate = PnAudioGetSampleRate() == 48000 ? 44100 : 48000;
    ASSERT_EQ(PnAudioSetSampleRate(rate), rate);
    stage.play(0.2);
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, strip, 0).size(), 1U);
    stage.set(strip, Playback::Play, 1);
    stage.play(1);
    stage.play(1);
    // Without a conversion of the rate, a file of 44100 played at 48000 would sound like 479 Hz.
    EXPECT_NEAR(stage.measure(0.2, 0.6).frequency, 440, 2);
}

TEST_F(BackingTracks, anHourIsOpenedAtOnceAndTakesLittleMemory)
{
    const auto path = stage.folder.path() / "hour.wav";
    outputOf("sox -D -r 44100 -n -b 16 -c 2 '" + path.string() + "' synth 1 sine 440 sine 440");
    // The rest of the hour is a hole in the file.
    constexpr uint32_t size = 3600U * 44100 * 4;
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    std::string header(44, 0);
    file.read(header.data(), 44);
    const auto write = [&](std::streamoff at, uint32_t value) {
        file.seekp(at);
        file.write(reinterpret_cast<const char*>(&value), sizeof value);
    };
    ASSERT_EQ(header.substr(36, 4), "data");
    // The first size in a WAVE file leaves out the 8 bytes up to its own end: 44 - 8 + size. The
    // second is that of the samples alone.
    write(4, size + 36);
    write(40, size);
    file.close();
    std::filesystem::resize_file(path, 44 + uint64_t(size));
    const auto memory = [] {
        // RssAnon leaves out the pages of mapped files, which the kernel can drop when it needs
        // memory. The value is in kB.
        return std::stol(outputOf("awk '/RssAnon/ {print $2}' /proc/" + std::to_string(getpid()) + "/status"));
    };
    const auto before = memory();
    const auto time = timeOf([&] { EXPECT_EQ(PnPlugInLoadFile(stage.document, strip, 0, path.string()), 0); });
    reportTime("Opening an hour of audio", time, std::chrono::milliseconds(100));
    const auto source = makeWaveformSource();
    const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
    std::vector<KxDSPWaveViewData> points(2000);
    const auto ask = [&] { waveform.overviewDataForIntervalStartingAt(0, 3600, points); };
    // A point covers 3600 / 2000 = 1.8 seconds, so the tone of the first second is in the first
    // point. Only when it is there is the time of a further request measured.
    EXPECT_TRUE(eventually([&] { return ask(), points[0].high > 0.5; }));
    reportTime("An overview of 2000 points of an hour", timeOf(ask), std::chrono::milliseconds(1));
    stage.play(0.5);
    // The limit is 30 MB, against 635 MB of samples.
    if (!CORVINA_ADDRESS_SANITIZER)  // it keeps what was freed
        EXPECT_LT(memory() - before, 30'000) << "kB";
}

TEST_F(BackingTracks, whatIsNoSoundChangesNothing)
{
    const auto song = makeSound(stage.folder, "song.wav", "synth 1 sine 440 sine 440");
    load(song);
    std::filesystem::copy_file("/bin/sh", stage.folder.path() / "foreign.wav");
    // Longer than the 255 bytes that a file name may have, so the system reports another error
    // than for a missing file.
    const std::string tooLong(300, 'a');
    for (const auto& name : {std::string("foreign.wav"), std::string("missing.wav"), tooLong})
        EXPECT_NE(PnPlugInLoadFile(stage.document, strip, 0, stage.folder.path() / name), 0) << name;
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, strip, 0), std::vector<std::string>({song.string()}));
}

TEST_F(BackingTracks, areAllFoundInTheNewFolderAsSoonAsOneOfThemIs)
{
    const auto before = stage.folder.path() / "Songs", now = stage.folder.path() / "Moved";
    std::filesystem::create_directory(before);
    const int32_t other = PnStripCreate(stage.document, kPnInstStrip, 1);
    ASSERT_TRUE(PnInsertSet(stage.document, other, 0, plugInWithID(kPnPlayback)));
    for (const auto& [instance, name] : {std::pair(strip, "one.wav"), {other, "two.wav"}}) {
        const auto song = makeSound(stage.folder, name, "synth 2 sine 440 sine 440");
        std::filesystem::rename(song, before / name);
        ASSERT_EQ(PnPlugInLoadFile(stage.document, instance, 0, (before / name).string()), 0);
    }
    // Taken while the files are in the old folder, so the data names paths that are gone after the
    // next line.
    const auto one = PnInsertGetData(stage.document, strip, 0), two = PnInsertGetData(stage.document, other, 0);
    std::filesystem::rename(before, now);
    std::vector<std::string> alerts;
    PnApplicationSetAlertHandler([&](const PnAlert& alert) {
        alerts.push_back(alert.text);
        return false;
    });
    // Both are opened twice, yet two alerts are expected: what has been told once is not told
    // again.
    for (int round = 0; round < 2; ++round) {
        for (const int32_t instance : {strip, other})
            PnInsertSet(stage.document, instance, 0, -1);
        PnInsertSetData(stage.document, strip, 0, one);
        PnInsertSetData(stage.document, other, 0, two);
    }
    PnApplicationSetAlertHandler(nullptr);
    ASSERT_EQ(alerts.size(), 2) << "once for each song";
    EXPECT_NE(alerts.front().find("\"one.wav\" in the folder \"" + before.string() + "\""), std::string::npos);
    // A strip is found by the path that it was given, although no file is there any more.
    EXPECT_EQ(PnStripsThatUse(stage.document, before / "two.wav"), std::vector {other});

    // Only this song is chosen by hand. The new place of the other one has to be concluded from
    // it, without another choice.
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, (now / "one.wav").string()), 0);
    stage.set(other, Playback::Play, 1);
    EXPECT_TRUE(eventually([&] {
        stage.play(0.5);
        return std::ranges::any_of(stage.played(), [](float sample) { return std::abs(sample) > 0.1F; });
    }));

    stage.set(other, Playback::Play, 0);
    stage.play(0.1);
    const auto mix = makeSound(stage.folder, "mix.wav", "synth 2 sine 880 sine 880");
    // Replaces the content behind a path that the user has not chosen for this strip; it was found
    // by the search.
    std::filesystem::copy_file(mix, now / "two.wav", std::filesystem::copy_options::overwrite_existing);
    EXPECT_TRUE(eventually([&] {
        stage.set(other, Playback::ReturnToStart, 1);
        stage.set(other, Playback::Play, 1);
        stage.play(0.5);
        return std::abs(stage.measure().frequency - 880) < 10;
    })) << "a new mix over the moved file";
}

// The stems of two pieces have the same names, and the user first chooses one of the wrong piece.
TEST_F(BackingTracks, areFoundInTheMovedFolderOfTheirOwnPiece)
{
    const int32_t click = PnStripCreate(stage.document, kPnInstStrip, 1);
    // Once with the files directly in the folder of a piece, and once one level deeper. The names
    // of the outer folders differ, so what was found in the first round cannot help the second.
    for (const std::string subfolder : {"", "Audio"}) {
        SCOPED_TRACE(subfolder);
        const auto home = stage.folder.path() / ("Home" + subfolder),
                   stick = stage.folder.path() / ("Stick" + subfolder);
        const auto kyrie = std::filesystem::path("Kyrie") / subfolder,
                   sanctus = std::filesystem::path("Sanctus") / subfolder;
        // The pitch tells which piece a file belongs to, as the names are the same.
        for (const auto& [piece, pitch] : {std::pair(kyrie, "700"), {sanctus, "1900"}}) {
            std::filesystem::create_directories(home / piece);
            const auto sound = makeSound(stage.folder, "stem.wav", std::string("synth 4 sine ") + pitch);
            for (const auto* name : {"Strings.wav", "Click.wav"})
                std::filesystem::copy_file(sound, home / piece / name);
        }
        // The data that a saved project would have, with the paths from before the move.
        std::vector<std::vector<uint8_t>> stored;
        for (const auto& [instance, name] : {std::pair(strip, "Strings.wav"), {click, "Click.wav"}}) {
            PnInsertSet(stage.document, instance, 0, plugInWithID(kPnPlayback));
            ASSERT_EQ(PnPlugInLoadFile(stage.document, instance, 0, home / kyrie / name), 0);
            stored.push_back(PnInsertGetData(stage.document, instance, 0));
            PnInsertSet(stage.document, instance, 0, -1);
        }
        std::filesystem::rename(home, stick);
        PnInsertSetData(stage.document, strip, 0, stored[0]);
        PnInsertSetData(stage.document, click, 0, stored[1]);

        // Sanctus comes first: its own Click.wav lies beside the chosen file, but the 700 Hz are
        // those of Kyrie. After that, the right choice must give the same.
        for (const auto& chosen : {sanctus, kyrie}) {
            ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, stick / chosen / "Strings.wav"), 0);
            stage.set(click, Playback::Play, 1);
            EXPECT_TRUE(eventually([&] {
                stage.play(0.5);
                return stage.measure().peak > 0.1;
            }));
            EXPECT_NEAR(stage.measure().frequency, 700, 10) << "after the choice of " << chosen;
            stage.set(click, Playback::Play, 0);
            stage.play(0.1);
        }
    }
}

TEST_F(BackingTracks, areNotTakenFromTheFolderOfAnotherSongThatHasTheFormerNameOfARenamedOne)
{
    const auto kyrie = stage.folder.path() / "Kyrie", sanctus = stage.folder.path() / "Sanctus";
    const auto sound = makeSound(stage.folder, "stem.wav", "synth 1 sine 440");
    for (const auto& piece : {kyrie, sanctus}) {
        std::filesystem::create_directory(piece);
        std::filesystem::copy_file(sound, piece / "Strings.wav");
    }
    std::filesystem::copy_file(sound, sanctus / "Click.wav");
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, kyrie / "Strings.wav"), 0);
    // Now Kyrie has no Strings.wav, as after a move, and the next line chooses one from Sanctus.
    // Taken for a move from Kyrie to Sanctus, this would make Sanctus/Click.wav pass for the click
    // of Kyrie.
    std::filesystem::rename(kyrie / "Strings.wav", kyrie / "Violins.wav");
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, sanctus / "Strings.wav"), 0);
    EXPECT_EQ(presentPath(kyrie / "Click.wav"), kyrie / "Click.wav") << "it is missing";
}

TEST_F(BackingTracks, aSongThatIsRemovedEndsItsClick)
{
    load(makeSound(stage.folder, "song.wav", "synth 1 sine 440 sine 440"));
    stage.set(strip, Playback::CountIn, 1);
    stage.set(strip, Playback::Play, 1);
    // The clock already runs for the count-in, so the song is removed before it has sounded.
    stage.play(0.3);
    EXPECT_TRUE(PnTransportIsPlaying(stage.document));
    PnInsertSet(stage.document, strip, 0, -1);
    EXPECT_TRUE(eventually([&] { return !PnTransportIsPlaying(stage.document); }));
}

TEST(RecordedLoops, comeBackWithTheProject)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    const auto set = [&](int32_t control, int32_t value) { PnStripSetParam(stage.document, piano, 1, control, value); };
    stage.press(piano, 69);
    stage.play(0.5);
    set(Loopback::Record, 1);
    stage.play(1);
    set(Loopback::Record, 0);
    stage.play(0.1);
    stage.release(piano, 69);
    // The released note fades in this second, so only the loop is left to measure.
    stage.play(1);
    stage.play(1.5);
    EXPECT_NEAR(stage.measure().frequency, 440, 2) << "the loop goes on when the key is released";

    const auto data = PnDocumentGetData(stage.document);
    const auto files = PnPlugInUsedFiles(stage.document, piano, 1);
    ASSERT_EQ(files.size(), 1U);
    const auto about = outputOf("sndfile-info '" + files.front() + "' 2>&1");
    EXPECT_NE(about.find("Channels    : 2"), std::string::npos) << about;
    // Opens the data in the same document, so the loop has to come back from the recorded file.
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0) << "it starts only when it is told to";
    set(Loopback::Play, 1);
    stage.play(0.2);
    stage.play(1.5);
    EXPECT_NEAR(stage.measure().frequency, 440, 2);
    // The loops are stored outside the temporary folder, so the test has to remove them.
    std::filesystem::remove(files.front());
}

TEST(RecordedLoops, playOnWhenTheEngineStartsAnew)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    stage.press(piano, 69);
    stage.play(0.5);
    // Starts the recording and ends it 0.6 seconds later, from when the loop plays.
    for (const int32_t isOn : {1, 0}) {
        PnStripSetParam(stage.document, piano, 1, Loopback::Record, isOn);
        stage.play(0.6);
    }
    stage.release(piano, 69);
    stage.play(1.5);
    stage.document->engineWillStop();
    stage.document->engineDidStart();
    stage.play(0.3);
    stage.play(1);
    EXPECT_NEAR(stage.measure().frequency, 440, 4);
    EXPECT_GT(stage.measure().peak, 0.05);
    for (const auto& file : PnPlugInUsedFiles(stage.document, piano, 1))
        std::filesystem::remove(file);
}

TEST(RecordedLoops, playOnWhenTheStripChangesBetweenMonoAndStereo)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    stage.press(piano, 69);
    stage.play(0.5);
    for (const int32_t isOn : {1, 0}) {
        PnStripSetParam(stage.document, piano, 1, Loopback::Record, isOn);
        stage.play(0.6);
    }
    stage.release(piano, 69);
    stage.play(1.5);
    for (const int32_t channels : {1, 2}) {
        SCOPED_TRACE(channels);
        ASSERT_TRUE(PnStripSetNumChannels(stage.document, piano, channels));
        // Asked right after the change, before more is played: the loop goes on without being
        // started again.
        EXPECT_EQ(PnStripGetParam(stage.document, piano, 1, Loopback::Play), 1);
        stage.play(0.3);
        stage.play(1);
        EXPECT_NEAR(stage.measure().frequency, 440, 4);
        EXPECT_GT(stage.measure().peak, 0.05);
    }
    for (const auto& file : PnPlugInUsedFiles(stage.document, piano, 1))
        std::filesystem::remove(file);
}

TEST(RecordedLoops, keepATakeWhenTheStripChangesBetweenMonoAndStereo)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    const auto set = [&](int32_t control, int32_t value) { PnStripSetParam(stage.document, piano, 1, control, value); };
    const auto record = [&](int32_t key) {
        stage.press(piano, key);
        stage.play(0.3);
        set(Loopback::Record, 1);
        stage.play(1);
    };
    record(69);
    // The take is still being recorded here. The change has to end it but keep what it has so far.
    ASSERT_TRUE(PnStripSetNumChannels(stage.document, piano, 1));
    stage.release(piano, 69);
    stage.play(1.5);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 1, Loopback::Record), 0);
    set(Loopback::Play, 1);
    stage.play(0.2);
    stage.play(1);
    EXPECT_NEAR(stage.measure().frequency, 440, 4);
    EXPECT_GT(stage.measure().peak, 0.05);

    const auto first = PnPlugInUsedFiles(stage.document, piano, 1);
    // Records over the loop that plays, so this time Play is expected to be on after the change.
    record(81);
    ASSERT_TRUE(PnStripSetNumChannels(stage.document, piano, 2));
    stage.release(piano, 81);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 1, Loopback::Play), 1);
    const auto both = PnPlugInUsedFiles(stage.document, piano, 1);
    EXPECT_NE(both, first) << "with the second take";
    // The two lists may share a file; removing one that is already gone is no error.
    for (const auto& files : {first, both}) {
        for (const auto& file : files)
            std::filesystem::remove(file);
    }
}

TEST(RecordedLoops, leaveTheDiskWithTheAutosavedCopyThatAloneNamesThem)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    const auto folder = applicationSupportFolder(Domain::User) / "Pelion" / "Recorded Loops";
    // The folder may not exist before the first recording, and an iterator over it would throw.
    const auto filesIn = [&] {
        std::set<std::filesystem::path> files;
        if (exists(folder))
            files.insert(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
        return files;
    };
    const auto record = [&] {
        for (const int32_t isOn : {1, 0}) {
            PnStripSetParam(stage.document, piano, 1, Loopback::Record, isOn);
            stage.play(0.6);
        }
    };
    auto& sounds = PnDocumentAutosavedSounds(stage.document);
    // Collects the recordings that the data names while it is made. The new one is found by
    // comparison, as the folder may hold other loops. `collecting` has to live until the copy has
    // been taken from it.
    const auto autosave = [&] {
        const auto before = filesIn();
        const AutosavedSounds::Collecting collecting(sounds);
        PnDocumentGetData(stage.document);
        std::filesystem::path made;
        for (const auto& file : filesIn())
            made = before.contains(file) ? made : file;
        return std::pair(collecting.copy(), made);
    };

    record();
    const auto [first, firstTake] = autosave();
    ASSERT_FALSE(firstTake.empty());
    // Only from here does the copy count as being on the disk. Until the next one is written, the
    // recordings that it names have to stay.
    sounds.copyWasWritten(first);
    record();
    const auto [second, secondTake] = autosave();
    EXPECT_TRUE(exists(firstTake)) << "the copy on the disk still names it";
    sounds.copyWasWritten(second);
    EXPECT_FALSE(exists(firstTake));
    EXPECT_TRUE(exists(secondTake));

    // Made without `Collecting`, this data counts as the user's own, so the second take belongs to
    // a saved project and survives the rest.
    PnDocumentGetData(stage.document);  // the user saves
    record();
    const auto [third, thirdTake] = autosave();
    sounds.copyWasWritten(third);
    EXPECT_TRUE(exists(secondTake));
    // Ends the autosaved copies. The third take is named by them alone and goes with them.
    sounds.allAreGone();
    EXPECT_TRUE(exists(secondTake));
    EXPECT_FALSE(exists(thirdTake));
    std::filesystem::remove(secondTake);
}

// On a full disk, the concert itself could not be saved either.
TEST(RecordedLoops, leaveRoomForTheConcert)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    for (const int32_t isOn : {1, 0}) {
        PnStripSetParam(stage.document, piano, 1, Loopback::Record, isOn);
        stage.play(0.6);
    }
    const auto folder = applicationSupportFolder(Domain::User) / "Pelion" / "Recorded Loops";
    std::filesystem::create_directories(folder);
    // A separate mount namespace, with its mounts made private, keeps the small disk away from the
    // rest of the system. This needs privileges, so the test is skipped without them.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
        || ::mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=1m") != 0)
        GTEST_SKIP() << "only the administrator can mount a disk";
    const auto disk = std::filesystem::space(folder);
    // Fills three quarters of the megabyte. The stream is a temporary, so it is closed, and the
    // file complete, at the end of this line.
    std::ofstream(folder / "others") << std::string(disk.capacity * 3 / 4, 'x');
    // No file is written then, but the loop stays in the plug-in, so the same question can store
    // it later.
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, piano, 1).size(), 0U);
    EXPECT_GE(std::filesystem::space(folder).available, disk.capacity / 10);
    std::filesystem::remove(folder / "others");
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, piano, 1).size(), 1U) << "once there is room";
    ::umount2(folder.c_str(), MNT_DETACH);
}

TEST(RecordedLoops, keepAFirstTakeWhenTheSampleRateChanges)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    stage.press(piano, 69);
    stage.play(0.5);
    const double start = stage.now();
    PnStripSetParam(stage.document, piano, 1, Loopback::Record, 1);
    stage.play(1);
    const auto rate = PnAudioGetSampleRate() == 48000 ? 44100 : 48000;
    // Changes the rate in the middle of the first take, which has not been ended yet.
    ASSERT_EQ(PnAudioSetSampleRate(rate), rate);
    const double longest = stage.now() - start;  // a busy machine plays on before the rate changes
    const auto files = PnPlugInUsedFiles(stage.document, piano, 1);
    ASSERT_EQ(files.size(), 1U);
    const double length = double(measureSound(files.front()).frames) / 44100;
    EXPECT_GT(length, 0.8);
    EXPECT_LT(length, longest + 0.2);
    std::filesystem::remove(files.front());
}

TEST(RecordedLoops, theSongCountsFromTheEndOfTheFirstTake)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0);
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)));
    const auto set = [&](int32_t control, int32_t value) { PnStripSetParam(stage.document, piano, 1, control, value); };
    // As the program does.
    PnApplicationRegisterPluginUIParameterchangeCallback(stage.document, [&](const PnParameterChange& change) {
        if (change.index != HostRequest::TakeTempo)
            return;
        // The control counts steps of 0.0001 BPM above 40. A bar of 2.2 seconds has 109.09 BPM,
        // which is 690,909 as a control.
        PnSong_SetTempo(stage.document, 40 + PnStripGetParam(stage.document, piano, 1, Loopback::Tempo) / 10'000.0);
    });
    stage.play(0.3);
    set(Loopback::Sync, 1);
    set(Loopback::Record, 1);
    stage.play(2.2);
    set(Loopback::Record, 0);
    stage.play(10);
    ASSERT_TRUE(PnTransportIsPlaying(stage.document));
    EXPECT_NE(PnSong_GetTempo(stage.document), 120);

    const auto source = PnPlugInDataSource(stage.document, piano, 1, KxDSPDataSourceType::Waveform);
    const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
    EXPECT_NEAR(waveform.length(), 4, 0.001) << "one bar";
    // Now and then the sound goes on between the two questions.
    std::vector<double> distances;
    for (int i = 0; i < 201; ++i) {
        const double ofSong = double(PnSong_SPL(stage.document)) / kPnTicksPerQuarter;
        // Compares the positions within a bar of 4 beats, as the song counts on while the loop
        // returns to its start. For 9.01 and 1.0, the remainder of 8.01 is 0.01.
        distances.push_back(std::abs(std::remainder(ofSong - double(waveform.currentPlaybackPosition()), 4)));
        stage.play(0.01);
    }
    // The median of 201 values is at index 100, so a few bad pairs do not count.
    std::ranges::nth_element(distances, distances.begin() + 100);
    EXPECT_LT(distances[100], 0.01) << "beats";
}

TEST(RecordedLoops, takeTheirSongTimeWithThemWhenTheLastOneIsRemoved)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0), bass = stage.addSampler(1);
    // Deleting the strip has to come last, as the rounds use the same one.
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"a new looper", [&] { PnInsertSet(stage.document, piano, 1, plugInWithID(kPnLoopback)); }},
        {"no plug-in", [&] { PnInsertSet(stage.document, piano, 1, -1); }},
        {"the strip is deleted", [&] { PnStripDelete(stage.document, piano); }},
    };
    const auto record = [&](int32_t strip) {
        // Puts in a new looper each time, so a round does not depend on what the former one has
        // left.
        ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInWithID(kPnLoopback)));
        PnStripSetParam(stage.document, strip, 1, Loopback::Sync, 1);
        for (const int32_t isOn : {1, 0}) {
            PnStripSetParam(stage.document, strip, 1, Loopback::Record, isOn);
            stage.play(2);
        }
    };
    for (const auto& [name, remove] : ways) {
        SCOPED_TRACE(name);
        record(piano);
        record(bass);
        ASSERT_TRUE(PnTransportIsPlaying(stage.document));
        PnInsertSet(stage.document, bass, 1, -1);
        stage.play(0.2);
        EXPECT_TRUE(PnTransportIsPlaying(stage.document)) << "the other loop still needs the clock";
        remove();
        EXPECT_TRUE(eventually([&] { return stage.play(0.1), !PnTransportIsPlaying(stage.document); }));
    }
}

TEST(RecordedLoops, giveTheirTimeToTheNextOneAfterAStopOnlyIfTheyAreHeard)
{
    LoopStage stage;
    const int32_t piano = stage.addSampler(0), bass = stage.addSampler(1);
    const auto record = [&](int32_t strip, int32_t isOn) {
        PnStripSetParam(stage.document, strip, 1, Loopback::Record, isOn);
        stage.play(1);
    };
    for (const int32_t strip : {piano, bass}) {
        ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInWithID(kPnLoopback)));
        PnStripSetParam(stage.document, strip, 1, Loopback::Sync, 1);
    }
    record(piano, 1);
    record(piano, 0);
    // The heard case comes first, since the strip stays silenced after the other.
    for (const bool isHeard : {true, false}) {
        if (!isHeard) {  // as by a patch with Instantly Silence Previous Patch
            PnStripSetActive(stage.document, piano, false, 0);
            PnStripSilence(stage.document, piano);
        }
        PnTransportStop(stage.document);
        stage.play(0.3);
        // The take is only begun here, not ended. The clock must run at once if a loop that is
        // heard gives the time, and must still stand if there is none.
        record(bass, 1);
        EXPECT_EQ(PnTransportIsPlaying(stage.document), isHeard);
        // Removes the unfinished take, so the second round begins with an empty looper again.
        PnStripSetParam(stage.document, bass, 1, Loopback::Clear, 1);
        stage.play(0.1);
    }
}

TEST(RecordedLoops, endTheirClockWithTheLastOneAlsoAfterAnInterruption)
{
    using Loop = KxDSPSongClock::Loop;
    // One sequence of events for a transport alone, without an engine. The first three flags and
    // hasSong say what happens; playsAfterLoops is what is expected once the last loop is gone.
    struct Case {
        const char* name;
        bool userHasStarted;
        bool stops;
        bool rewinds;
        bool playsAfterLoops;
        bool hasSong = false;
    };
    constexpr Case cases[] = {
        {"the machine was overloaded", false, false, false, false},
        {"the layout was edited", false, true, false, false},
        {"overloaded while the user's own clock plays", true, false, false, true},
        {"the user starts it anew", false, false, true, true},
        {"the layout was edited while a song played, too", false, true, false, true, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        pelion::Transport transport;
        int32_t position = 0;
        // Passes the old position and moves it on by a block.
        const auto play = [&] { transport.advance(256, 48000, std::exchange(position, position + 256)); };
        if (each.userHasStarted)
            transport.start(false);
        transport.changeLoop(Loop::Gone, Loop::Sounding);
        if (!each.userHasStarted)
            transport.startWithLoop(position, 120);
        if (each.hasSong)
            transport.lead(&transport, position, 0);
        play();
        if (each.stops)
            transport.stop();
        // 100 blocks of 256 frames are 0.53 seconds. The position counts on even while the clock
        // is stopped, just as loops play on.
        for (int i = 0; i < 100; ++i)
            play();
        transport.start(each.rewinds);
        play();
        EXPECT_TRUE(transport.isPlaying());
        // At 120 BPM and 48000, a beat has 24000 frames. After 102 blocks the position is 26112,
        // so the song must be at 1.088 beats, as if it had not been interrupted.
        if (!each.rewinds)
            EXPECT_NEAR(transport.songPosition(position).beats, position / 24000.0, 1e-6) << "as the loops play on";
        transport.changeLoop(Loop::Sounding, Loop::Gone);
        play();
        // The last loop ends the clock, unless the user has started it before, has rewound it, or
        // a song leads it.
        EXPECT_EQ(transport.isPlaying(), each.playsAfterLoops);
    }
}

// The main thread sets the tempo that it stores, which is rounded, 40 ms after the end of the first take.
TEST(RecordedLoops, theMetronomeStaysWithTheLoopForTenMinutes)
{
    constexpr double rate = 48000;
    constexpr int32_t frames = 128;
    constexpr int32_t length = 95'873;  // near a bar
    constexpr int32_t take = 1'000'000;
    // Four beats in 95,873 frames: 240 * 48000 / 95873 = 120.159 BPM.
    const double exact = 4 * 60 * rate / length;
    // Takes the tempo through a control with steps of 0.0001 BPM: 80.15896 above 40 becomes
    // 801,590 of 2,000,000 steps, which are then stored as a float from 0 to 1.
    const auto control = std::lround((exact - 40) / 200 * 2'000'000);
    const float value = float(double(control) / 2'000'000);

    pelion::Transport transport;
    int32_t position = take;
    transport.changeLoop(KxDSPSongClock::Loop::Gone, KxDSPSongClock::Loop::Sounding);
    transport.startWithLoop(position, exact);
    // 1920 frames are 40 ms. Beats in this time are not counted, so the bar that begins with the
    // loop is missing from numBars.
    for (; position < take + 1920; position += frames)
        transport.advance(frames, rate, position);
    transport.setTempo(double(value * 200.0F + 40.0F));
    double worst = 0;
    int numBars = 0;
    for (; position < take + 600 * rate; position += frames) {
        const auto beat = transport.advance(frames, rate, position);
        if (!beat || !beat->isFirst)
            continue;
        const double sinceTake = position + beat->frame - take;
        // The distance from the nearest seam of the loop, in frames. It is reckoned from the end
        // of the take, not from bar to bar, so a drift would add up.
        worst = std::max(worst, std::abs(sinceTake - std::round(sinceTake / length) * length));
        ++numBars;
    }
    // 28,800,000 / 95,873 = 300.4, so 300 bars are expected. One too many or too few would show
    // here.
    EXPECT_EQ(numBars, int(600 * rate / length));
    EXPECT_LT(worst / rate, 0.001) << "seconds";
}
