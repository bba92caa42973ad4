// Tracks that play files, bounces and recordings. What is written is compared with what was played, sample for sample.
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "kxaudioengine/Engine/Disk/FileAudioData.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"
#include "kxaudioengine/Engine/Host/CDriverTrack.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/base/Machine.h"
#include "platform/base/Settings.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using bytes::fourCC;
using Samples = std::vector<float>;

// Files are made and played at this rate, so a multiple of it is a length in seconds: 3 * kRate is
// three seconds of frames.
constexpr Long kRate = 44100;

// A track's regions are kept under its own address, and the regions to record under the engine's
// address, as addTrack() sets the two feeder values.
std::map<void*, std::vector<AREGION>> g_regions;  // by feeder value

// Serves as the feeder for playing and for recording, since the value alone tells whose regions
// are wanted. It links the regions on each call, because a vector that was just filled has its
// elements at new addresses. A value without regions gets an empty entry and yields null.
AREGION* regionsOf(Long, Long, void* value)
{
    auto& regions = g_regions[value];
    // Written as i + 1 < size() because size() - 1 would wrap around for an empty vector.
    for (size_t i = 0; i + 1 < regions.size(); ++i)
        regions[i].next = &regions[i + 1];
    return regions.empty() ? nullptr : regions.data();
}

class Disk : public testing::Test {
protected:
    // Prepares an engine that gets its regions from g_regions. The map is global, so what an
    // earlier test left there, under addresses that may be used again, is cleared first.
    void SetUp() override
    {
        g_regions.clear();
        host.devices.nullDevice().setSpeed(0);
        // Set before Init() and for false as well as for true, because the configuration is static
        // and not a member of this engine.
        CMDConfiguration::SelectFeature(kFeatureReducedEngine, isReduced);
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        engine->SetPlayFeeder(regionsOf);
        engine->SetRecFeeder(regionsOf);
    }
    // Runs while the engine still exists. A test that disposes of a track itself has to take it
    // out of the list as well, or it would be disposed of twice.
    void TearDown() override
    {
        for (CDriverTrack* track : tracks)
            engine->DisposeTrack(track);
    }

    // A file of noise, and what it holds.
    Samples makeFile(const std::string& name, Long frames, int channels, int bits = 16)
    {
        const auto path = (folder.path() / name).string();
        const auto format = " -r 44100 -c " + std::to_string(channels) + " -b " + std::to_string(bits) + " '";
        // The suffix s makes sox count samples instead of seconds, so the length is exact. Noise
        // differs from frame to frame, so even a shift by one frame shows in a comparison.
        outputOf("sox -r 44100 -n" + format + path + "' synth " + std::to_string(frames) + "s whitenoise vol 0.5");
        return samplesOf(path);
    }
    // Returns the samples interleaved: channel c of frame i is at numChannels * i + c. In a stereo
    // file the left sample of frame 1000 is therefore at 2000.
    static Samples samplesOf(const std::string& path)
    {
        CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
        Samples samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
        EXPECT_EQ(file.Read(samples.data(), 0, file.info().numFrames), kFileOk) << path;
        return samples;
    }
    MDFile* open(const std::string& name)
    {
        MDFile* file = nullptr;
        EXPECT_EQ(engine->NewFile(CFileRef((folder.path() / name).c_str()), &file, nullptr, 0), 0);
        return file;
    }
    // A new file that can be written.
    MDFile* create(
        const std::string& name, uint32_t type = fourCC("WAVE"), int bits = 32, TAudioBusFormat format = kBusStereo)
    {
        // Several tests bounce more than once under the same name, and each bounce has to start
        // with a new file.
        std::filesystem::remove(folder.path() / name);
        CAudioFileIO file;
        EXPECT_EQ(file.CreateAndOpen(CFileRef((folder.path() / name).c_str()), 0, format, bits, kRate, type), kFileOk);
        // The file is made and closed here first, and only then opened again through the engine,
        // whose handle is what regions refer to. FileRecordEnable() has its counterpart in
        // FileRecordDisable(), which the user of the handle calls.
        EXPECT_EQ(file.Close(), kFileOk);
        MDFile* handle = open(name);
        EXPECT_EQ(engine->FileRecordEnable(handle, 0), 0);
        return handle;
    }
    CDriverTrack& addTrack(short index, std::vector<AREGION> regions)
    {
        CDriverTrack* track = engine->NewTrack(index);
        tracks.push_back(track);
        track->SetChannelIDMask(3);
        // The track is its own key in g_regions. The record feeder value is the engine instead, so
        // all tracks of a test would share one list of regions to record.
        track->SetFeederValue(track);
        track->SetRecordFeederValue(engine.get());
        track->SetPan(64, 0);
        // With this pan and this volume a file passes at unity. The comparisons for exact equality
        // depend on both values.
        track->SetVolume(90);
        engine->EnableStream(kAudioStream, index, 1);
        g_regions[track] = std::move(regions);
        return *track;
    }
    // Plays the time line into a file.
    Samples bounce(Long frames, CDriver::BounceProgress progress = nullptr)
    {
        // The steps nest: what is primed, set, enabled and prepared here is undone below before
        // the handle is disposed of, and the file is read back only after that. Frames of the
        // result are stereo, whatever was played.
        MDFile* target = create("bounce.wav");
        AREGION region {.length = frames, .file = target};
        engine->Prime();
        // The region is a local variable, so it must be taken away again before this function
        // returns.
        engine->SetBounceRegion(kOutputStream, 0, &region);
        engine->EnableOfflineBounce(1);
        engine->PrepareForStart(0);
        EXPECT_EQ(engine->OfflineBounce(progress, 0, frames), 0);
        engine->EndPrepareForStart();
        engine->EnableOfflineBounce(0);
        // Taking the region away also tells whether the writing succeeded. The test with a full
        // disk gets its error from this same call.
        EXPECT_EQ(engine->SetBounceRegion(kOutputStream, 0, nullptr), 0);
        EXPECT_EQ(engine->FileRecordDisable(target), 0);
        engine->UnPrime();
        EXPECT_EQ(engine->DisposeFile(target, 0), 0);
        return samplesOf(folder.path() / "bounce.wav");
    }

    // SetUp() reads it, so a derived fixture has to choose it in its constructor.
    bool isReduced = false;
    EngineHost host;
    // Declared after the host that makes it, so it is destroyed before the host.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TemporaryFolder folder;
    std::vector<CDriverTrack*> tracks;
};

TEST_F(Disk, aFileAtUnityIsBouncedSampleForSample)
{
    // With blocks of 65536 frames this takes three whole blocks and the beginning of a fourth.
    constexpr Long kFrames = 200'000;  // several blocks
    for (const int bits : {16, 24, 32}) {
        const auto name = "source" + std::to_string(bits) + ".wav";
        const Samples source = makeFile(name, kFrames, 2, bits);
        MDFile* file = open(name);
        CDriverTrack& track = addTrack(0, {{.length = kFrames, .file = file}});
        // The vectors are compared with == inside EXPECT_TRUE, so a failure prints the number of
        // bits and not 400'000 samples.
        EXPECT_TRUE(bounce(kFrames) == source) << bits;
        // Each round uses the track index 0 again, so the track has to go first, out of the list
        // and out of the engine, and then the file that it was reading.
        std::erase(tracks, &track);
        engine->DisposeTrack(&track);
        EXPECT_EQ(engine->DisposeFile(file, 0), 0);
    }
}

TEST_F(Disk, regionsPlayInTheirPlaces)
{
    constexpr Long kFrames = 70'000;
    const Samples mono = makeFile("mono.wav", 30'000, 1);
    const Samples stereo = makeFile("stereo.wav", 50'000, 2);
    // One across the end of a block of 65536 frames, and one that the file does not fill.
    addTrack(0,
        {{.start = 100, .length = 1000, .file = open("mono.wav"), .fileOffset = 500, .gain = 0.5F},
            {.start = 60'000, .length = 9000, .file = open("stereo.wav"), .fileOffset = 45'000}});
    const Samples played = bounce(kFrames);
    ASSERT_EQ(played.size(), size_t(2 * kFrames));
    // The first region maps frame i to i - 100 + 500 = i + 400 of the mono file, for both sides.
    // The second maps it to i - 60'000 + 45'000 = i - 15'000. Frame 64'999 is then the last one of
    // the stereo file, 49'999, so the region is silent from 65'000 to its end at 69'000.
    for (Long i = 0; i < kFrames; ++i) {
        for (Long side = 0; side < 2; ++side) {
            float expected = 0;
            if (i >= 100 && i < 1100)
                expected = mono[size_t(i + 400)] * 0.5F;
            else if (i >= 60'000 && i < 65'000)
                expected = stereo[size_t(2 * (i - 15'000) + side)];
            ASSERT_EQ(played[size_t(2 * i + side)], expected) << i;
        }
    }
}

TEST_F(Disk, aRegionMayFadeIntoTheNext)
{
    const Samples stereo = makeFile("stereo.wav", 3000, 2);
    MDFile* file = open("stereo.wav");
    addTrack(0,
        {{.length = 1000, .file = file},
            {.start = 1000, .length = 1000, .file = file, .fileOffset = 2000, .flags = kRegionCrossfade}});
    const Samples played = bounce(2000);
    // The first region plays on beyond its end for 64 frames, from file frame 1000, while the
    // second comes in from file frame 2000. At i = 0 the new one has 1/64 and the old one 63/64;
    // at i = 63 the new one has everything.
    for (size_t i = 0; i < 64; ++i) {
        const float in = float(i + 1) / 64;
        EXPECT_NEAR(played[2 * (1000 + i)], stereo[2 * (2000 + i)] * in + stereo[2 * (1000 + i)] * (1 - in), 1e-6);
    }
    // The fade is over after 64 frames, and from here the file is heard exactly as it is.
    EXPECT_EQ(played[2 * 1064], stereo[2 * 2064]);
}

// Whoever can write into its folder can do so at any moment.
TEST_F(Disk, aFileThatIsExchangedWhileItOpensOverwritesNoOtherMemory)
{
    constexpr Long frames = 1000;
    // Noise at half volume cannot reach this value, so a single sample that was overwritten is
    // noticed.
    constexpr float untouched = 9;
    makeFile("mono.wav", frames, 1);
    makeFile("stereo.wav", frames, 2);
    const auto mono = folder.path() / "mono.wav", stereo = folder.path() / "stereo.wav";
    const ItemExchange exchange(mono, stereo);
    for (int i = 0; i < 1000; ++i) {
        MDFile file {CFileRef(mono.c_str())};
        // Twice what one channel needs: frames that turn out to be stereo would be written into
        // the second half, which belongs to the vector, and be found there.
        Samples samples(2 * frames, untouched);
        // Only a file that says it has one channel is read. For two channels, 1000 frames would
        // rightly fill the whole buffer. A failed opening leaves the buffer as it was, which is
        // fine too.
        if (file.open(nullptr, true) == kNoErr && file.numChannels() == 1)
            file.read(samples.data(), 0, frames);
        ASSERT_EQ(samples[frames], untouched) << i;
    }
}

TEST_F(Disk, effectsRingOnAfterTheEndOfAFile)
{
    makeFile("hit.wav", 1000, 2);
    addTrack(0, {{.length = 1000, .file = open("hit.wav")}});
    host.makePlug = [] { return new RingPlug; };
    CPlugIn* ring = nullptr;
    ASSERT_EQ(engine->NewPlug(&ring, EngineHost::kTestPlug, 2, 2, -1), 0);
    ASSERT_EQ(engine->InsertPlug(ring, kAudioStream, 0, 0), 0);
    // The file ends at frame 1000, so the left sample of frame 180'000, about four seconds later,
    // can come only from the plug-in.
    EXPECT_GT(bounce(200'000)[2 * 180'000], 0.005F);
}

// An offline bounce continues after its end until what it writes is silent, which a full disk could prevent for ever.
TEST_F(Disk, anOfflineBounceEndsThoughTheDiskIsFull)
{
    makeFile("long.wav", 3 * kRate, 2);
    addTrack(0, {{.length = 3 * kRate, .file = open("long.wav")}});
    engine->DrvSetInfo(kDrvWatchRecordLevel, 1);
    // The steps of bounce() are written out here, because that function expects the writing to
    // succeed.
    MDFile* target = create("bounce.wav");
    AREGION region {.length = kRate, .file = target};
    engine->Prime();
    engine->SetBounceRegion(kOutputStream, 0, &region);
    engine->EnableOfflineBounce(1);
    engine->PrepareForStart(0);
    // The limit begins only when everything is prepared. A second of stereo in 32 bits takes
    // 44'100 * 2 * 4 = 352'800 bytes, so the writing fails within the region.
    const FileSizeLimit fullDisk(200'000);
    // The source is over after three seconds. A bounce that still runs after five is stopped here,
    // so that the test ends in any case.
    const auto stopLate = [](Long position, Long, Long) { return short(position > 5 * kRate); };
    // The bounce itself reports no error. The failure is told when the region is taken away.
    EXPECT_EQ(engine->OfflineBounce(stopLate, 0, kRate), 0);
    EXPECT_LT(engine->SetBounceRegion(kOutputStream, 0, nullptr), 0);
    engine->EnableOfflineBounce(0);
}

TEST_F(Disk, aFileInMemoryCanBeOpenedAgainWhileATrackReadsIt)
{
    const Samples samples = makeFile("loop.wav", 20'000, 2);
    const Long markers[] {5'000, 10'000};
    const UserFileInfo info {.keepInMemory = true, .markers = markers};
    MDFile* handle = nullptr;
    ASSERT_EQ(engine->NewFile(CFileRef((folder.path() / "loop.wav").c_str()), &handle, &info, 0), 0);
    std::atomic<int> numReads = 0;
    std::atomic<int> numWrong = 0;
    // The file is looked up once, before the thread starts, so the thread keeps reading the object
    // it was given while the handle is refreshed. Each round reads the whole file and compares all
    // of it.
    std::jthread track([&, file = engine->parts().files.find(handle)](const std::stop_token& stop) {
        for (Samples read(samples.size()); !stop.stop_requested(); ++numReads) {
            if (file->read(read.data(), 0, 20'000) != 0 || read != samples)
                ++numWrong;
        }
    });
    // Goes on until there were at least 100 refreshes and 100 reads, so the two do overlap even if
    // the thread starts late. If the assertion fails, the jthread stops and joins on its own.
    for (int i = 0; i < 100 || numReads < 100; ++i)
        ASSERT_EQ(engine->RefreshFileInfo(handle, &info), 0);
    track.request_stop();
    // Joined before the counter is checked, so that the last read is counted as well.
    track.join();
    EXPECT_EQ(numWrong, 0);
}

TEST_F(Disk, aTimeMapWarpsAFile)
{
    constexpr Long kFrames = 40'000;
    // At 44100 frames a second, 441 Hz has a period of exactly 100 frames, which makes the counts
    // below easy to derive.
    outputOf("sox -r 44100 -n -r 44100 -b 32 -e float '" + (folder.path() / "tone.wav").string()
        + "' synth 40000s sine 441 vol 0.5");
    const Samples source = samplesOf(folder.path() / "tone.wav");
    // The first 20000 frames in half of their time, the rest in three halves of it.
    const ElasticTimeMap end {nullptr, kFrames, kFrames};
    // A map is a list of points, each with a place in the file and its place in time. The first
    // 20'000 file frames last 10'000, a speed of 2. The other 20'000 last 30'000, a speed of 2/3.
    const ElasticTimeMap middle {&end, 20'000, 10'000};
    addTrack(0, {{.length = kFrames, .file = open("tone.wav"), .timeMap = &middle}});
    // Counts the upward zero crossings of the left side, which is one for each period of the tone.
    const auto crossings = [](const Samples& played, size_t from, size_t to) {
        int count = 0;
        for (size_t i = from; i < to; ++i)
            count += played[2 * i] < 0 && played[2 * i + 2] >= 0;
        return count;
    };
    // 8000 frames hold 80 periods of 100 frames. The count may be off by one, depending on where
    // in a period the window begins.
    EXPECT_NEAR(crossings(bounce(kFrames), 1000, 9000), 80, 1) << "without an engine for it, it plays as it is";
    engine->StreamSetInfo(kAudioStream, 0, kStreamElasticMode, kElasticOwn);
    const Samples varied = bounce(kFrames);
    // At double speed a period lasts 50 frames, and 8000 / 50 = 160. At two thirds it lasts 150
    // frames, and 24'000 / 150 = 160.
    EXPECT_NEAR(crossings(varied, 1000, 9000), 160, 1) << "an octave higher";
    EXPECT_NEAR(crossings(varied, 12'000, 36'000), 160, 1) << "a fifth lower";

    // In this mode the speed of the file is kept, and only the beginnings of the slices follow the
    // map.
    engine->GetStream(kAudioStream, 0)->elastic->ownMode = ElasticPlayer::Slice;
    const Samples sliced = bounce(kFrames);
    for (const Long i : {0, 5000, 9999})
        EXPECT_EQ(sliced[size_t(2 * i)], source[size_t(i)]);
    // The second slice starts at time 10'000 with file frame 20'000, so the two are 10'000 apart.
    // Time 29'999 has the last frame of the file, 39'999, and the slice is silent from there to
    // 40'000.
    for (const Long i : {10'000, 29'999})
        EXPECT_EQ(sliced[size_t(2 * i)], source[size_t(i + 10'000)]);
    EXPECT_EQ(sliced[2 * 35'000], 0) << "the slice waits for its end";
}

TEST_F(Disk, aTrackKeepsItsPitchWhenItIsPlayedFasterAndSlower)
{
    constexpr Long kFrames = 150'000;  // several blocks
    outputOf("sox -r 44100 -n -r 44100 -b 32 -e float '" + (folder.path() / "tone.wav").string()
        + "' synth 100000s sine 441 vol 0.5 pad 0 20000s");
    // The file has 100'000 frames of tone and 20'000 of silence. Its second half, 60'000 frames,
    // is stretched to 120'000.
    const ElasticTimeMap end {nullptr, 120'000, 150'000};
    const ElasticTimeMap middle {&end, 60'000, 30'000};  // twice as fast, and then half as fast
    addTrack(0, {{.length = kFrames, .file = open("tone.wav"), .timeMap = &middle}});
    const auto crossings = [](const Samples& played, size_t from) {
        int count = 0;
        for (size_t i = from; i < from + 10'000; ++i)
            count += played[2 * i] < 0 && played[2 * i + 2] >= 0;
        return count;
    };
    // If the pitch stays at 441 Hz, any window of 10'000 frames within the tone has 100 periods.
    // The first window lies in the fast part, the others in the slow one.
    for (const ElasticMode mode : {kElasticChords, kElasticRhythm, kElasticVoice}) {
        engine->StreamSetInfo(kAudioStream, 0, kStreamElasticMode, mode);
        EXPECT_EQ(engine->StreamGetInfo(kAudioStream, 0, kStreamElasticMode), mode);
        const Samples played = bounce(kFrames);
        for (const size_t from : {10'000, 40'000, 60'000, 100'000})
            EXPECT_NEAR(crossings(played, from), 100, 1) << mode << " from " << from;
        // Searches backwards for the last loud sample; half its index is its frame. The tone ends
        // at file frame 100'000, which is 40'000 after the middle and so heard at 30'000 + 2 *
        // 40'000 = 110'000. The tolerance is a hundredth of a second.
        const auto last = std::find_if(played.rbegin(), played.rend(), [](float value) { return value > 0.1F; });
        EXPECT_NEAR(double(played.rend() - last) / 2, 110'000, 44'100 * 0.01) << "where the tone ends in the file";
    }
}

// At the speed of the file each frame is heard as it is, so the way can be followed frame by frame.
TEST_F(Disk, aTrackIsScrubbedForwardsAndBackwards)
{
    constexpr Long kTurn = 150'000;  // in the third block
    const Samples source = makeFile("source.wav", 200'000, 2);
    addTrack(0, {{.length = 200'000, .file = open("source.wav")}});
    engine->EnableScrub(1);
    // The progress callback is a plain function pointer, so its lambda cannot capture the engine.
    // The static is assigned separately, because an initialiser would run only the first time.
    static MD* scrubbed = nullptr;
    scrubbed = engine.get();
    const Samples played = bounce(2 * kTurn + 20'000, [](Long time, Long, Long) -> short {
        // The delta is added to the normal rate: 44'100 - 88'200 = -44'100, which is the same
        // speed backwards.
        scrubbed->SetVariPitchDelta(time < kTurn ? 0 : -2 * kRate);
        return 0;
    });
    const auto frameAt = [](const Samples& samples, Long frame) {
        return std::pair(samples[size_t(2 * frame)], samples[size_t(2 * frame + 1)]);
    };
    Long turn = 0;
    // Finds the turn as the first frame that differs from the source. Both sides are compared,
    // which makes an accidental match in noise less likely.
    while (frameAt(played, turn) == frameAt(source, turn))
        ++turn;
    // The speed changes only when the callback is called, so the turn is not exactly where it was
    // asked for.
    EXPECT_NEAR(turn, kTurn, 8192);
    Long wrong = 0;
    // The last frame forwards is turn - 1, and the way back mirrors around it: with i = 1, frame
    // turn has what the source has at turn - 2. The largest i reaches source frame 0.
    for (Long i = 1; i < turn; ++i)
        wrong += frameAt(played, turn - 1 + i) != frameAt(source, turn - 1 - i);
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(frameAt(played, 2 * turn + 1000), std::pair(0.0F, 0.0F)) << "before its beginning";
}

TEST_F(Disk, aTrackFadesOutBeforeWhatComesTooLate)
{
    outputOf("sox -r 44100 -n -r 44100 -b 32 -e float '" + (folder.path() / "tone.wav").string()
        + "' synth 300000s sine 441 vol 0.5");
    addTrack(0, {{.length = 300'000, .file = open("tone.wav")}});
    static MD* playing = nullptr;
    playing = engine.get();
    bounce(300'000, [](Long time, Long, Long) -> short {
        // Makes the block with frame 140'000 look as if it had not been read, again and again
        // until the position gets there. With 65536 frames a block, it covers 131'072 to 196'607.
        // That is why 140'000 to 180'000 must be silent, while 200'000 belongs to the next block
        // and is heard again.
        if (time > 80'000 && time < 140'000)
            playing->GetStream(kAudioStream, 0)->memory->blockAt(140'000).readFor = MDMem::kNoPosition;
        return 0;
    });
    const auto file = folder.path() / "bounce.wav";
    EXPECT_EQ(measureSound(file, 1, "trim 140000s 40000s").peak, 0) << "it came too late";
    EXPECT_NEAR(measureSound(file, 1, "trim 200000s 40000s").peak, 0.5, 0.01);
    // A tone that is cut off or set in at full level would jump. A small value here shows that it
    // fades at both edges of the gap.
    EXPECT_LT(largestClick(file, 441), 0.01);
}

TEST_F(Disk, aFileThatVanishesIsSilentAndToldOnce)
{
    makeFile("gone.wav", 200'000, 2);
    MDFile* file = open("gone.wav");
    addTrack(0, {{.length = 200'000, .file = file}});
    // Shortened only after it was opened, so the opening succeeds and the reading fails later.
    std::filesystem::resize_file(folder.path() / "gone.wav", 100);
    std::vector<std::string> told;
    // The callback refers to a local vector, so it is removed again before the test ends.
    CMDPelionInterface::SetMDalertCB([&](EMsgID message, const MessageArgument& name, const MessageArgument&) {
        if (message == kMsgFileFails)
            told.push_back(std::get<std::string>(name));
        return 0;
    });
    const Samples played = bounce(200'000);
    engine->Idle();
    // The second call shows that the same failure is not told again.
    engine->Idle();
    CMDPelionInterface::SetMDalertCB(nullptr);
    EXPECT_EQ(std::ranges::count(played, 0.0F), std::ssize(played));
    EXPECT_EQ(told, std::vector<std::string> {"gone.wav"});
}

TEST_F(Disk, aTrackRecordsItsInput)
{
    // The null device hears silence, so the track records a bus.
    TonePlug* tone = nullptr;
    host.makePlug = [&] { return tone = new TonePlug; };
    CPlugIn* plug = nullptr;
    ASSERT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
    // The tone goes from the instrument stream through bus 0, and the track takes this bus as its
    // input.
    engine->InsertPlug(plug, kInstStream, 0, 0);
    engine->SetStreamOutput(kInstStream, 0, 2, -1);
    engine->SetStreamVolume(kInstStream, 0, 90, 90);
    engine->EnableStream(kInstStream, 0, 1);
    engine->EnableStream(kBusStream, 0, 1);
    engine->SetStreamMode(kBusStream, 0, kModeStereo);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    addTrack(0, {});
    const StreamInputDescriptor bus {.kind = kBusStream, .index = 0};
    engine->SetStreamInput(kAudioStream, 0, &bus);
    ASSERT_EQ(engine->TrackRecordEnable(0, 1), 0);
    MDFile* target = create("take.wav", fourCC("WAVE"), 24);
    // The key is the engine, which addTrack() gave to the track as its record feeder value. The
    // track's own list stays empty, so it plays nothing.
    g_regions[engine.get()] = {{.start = 1000, .length = 20'000, .file = target}};
    engine->DriverRecordEnable();
    bounce(30'000);
    EXPECT_EQ(engine->FileRecordDisable(target), 0);
    const Samples take = samplesOf(folder.path() / "take.wav");
    // Only the region is written: 20'000 stereo frames of the 30'000 that were played.
    ASSERT_EQ(take.size(), 40'000U);
    EXPECT_NEAR(*std::ranges::max_element(take), 0.5, 1e-3);

    // Counts the recordings that the engine has taken for the threads that play.
    const auto numRecordings = [&] {
        int count = 0;
        engine->parts().takenOutputs.forEach([&](Recording&) { ++count; });
        return count;
    };
    // Starts once more without playing, to dispose of the track between PrepareForStart() and its
    // end, while its recording is in use.
    engine->Prime();
    engine->PrepareForStart(0);
    EXPECT_EQ(numRecordings(), 1);
    engine->DisposeTrack(tracks.front());
    // The track is gone already, and TearDown() must not dispose of it again.
    tracks.clear();
    EXPECT_EQ(numRecordings(), 0) << "the real-time threads would use a recording that is gone";
    engine->EndPrepareForStart();
    engine->UnPrime();
}

// ---- Recording what is heard ---------------------------------------------------------------------------------------

class LiveRecording : public Disk {
protected:
    // Set here and not in SetUp(), since Disk::SetUp() passes it on before it initialises the
    // engine.
    LiveRecording() { isReduced = true; }

    // Puts a plug-in with a tone on the outputs and plays a little, so that a recording begins
    // while the engine is already running.
    void SetUp() override
    {
        Disk::SetUp();
        host.makePlug = [&] { return new TonePlug; };
        CPlugIn* plug = nullptr;
        ASSERT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        engine->InsertPlug(plug, kInstStream, 0, 0);
        engine->SetStreamOutput(kInstStream, 0, 0, 1);
        engine->SetStreamVolume(kInstStream, 0, 90, 45);
        engine->EnableStream(kInstStream, 0, 1);
        engine->StreamSetInfo(kInstStream, 0, kStreamSleep, -1);
        engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
        engine->SetInputMonitoring(1);
        play(1000);
    }
    // Calls Idle() once, before the frames are played, however many they are. What Idle() has to
    // do after them waits for the next call.
    void play(Long frames)
    {
        engine->Idle();
        engine->GetActMeters(0);
        engine->play(frames);
    }
    // Without a length the recording goes on until end() is called.
    void begin(MDFile* target, Long length = INT32_MAX)
    {
        AREGION region {.length = length, .file = target};
        ASSERT_EQ(engine->SetBounceRegion(kOutputStream, 0, &region), 0);
    }
    // Returns the error of the writing instead of expecting none, as some tests want a failure.
    // Closing the file for recording has to succeed even then.
    Long end(MDFile* target)
    {
        const Long error = engine->SetBounceRegion(kOutputStream, 0, nullptr);
        EXPECT_EQ(engine->FileRecordDisable(target), 0);
        return error;
    }
};

// Else a real-time thread would make them, and they would have its priority.
TEST_F(LiveRecording, theDiskThreadsAreThereBeforeAnythingPlays)
{
    // Linux has a directory for each thread here, with its name in the file comm. The kernel keeps
    // at most 15 characters of a name, and the names below are short enough.
    const auto isThere = [](std::string_view name) {
        return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/task"), [&](const auto& thread) {
            std::string found;
            std::getline(std::ifstream(thread.path() / "comm"), found);
            return found == name;
        });
    };
    EXPECT_TRUE(isThere("play from disk"));
    begin(create("live.wav"));
    EXPECT_TRUE(isThere("record to disk"));
    ReadAheadPool::fill();
    EXPECT_TRUE(isThere("read samples"));
}

TEST_F(LiveRecording, isWhatTheDeviceGetsAndGoesOnAtOnce)
{
    MDFile* target = create("live.aif", fourCC("AIFF"), 24);
    const auto heard = folder.path() / "heard.wav";
    // The device starts to record before the engine does, but nothing is played in between, so
    // both files begin with the same frame.
    EXPECT_TRUE(host.devices.nullDevice().record(heard));
    begin(target);
    play(100 * 64);
    const auto* file = engine->parts().files.find(target).get();
    EXPECT_TRUE(file->isRecording());
    play(3000 * 64);  // the disk thread comes by, and several blocks end
    EXPECT_EQ(end(target), 0);
    EXPECT_TRUE(host.devices.nullDevice().stopRecording());

    const Samples recorded = samplesOf(folder.path() / "live.aif");
    const Samples played = samplesOf(heard);
    // 100 and 3000 periods of 64 frames, with two samples each. That nothing is missing at the
    // front shows that recording began at once.
    ASSERT_EQ(recorded.size(), size_t(2 * 3100 * 64));
    ASSERT_EQ(played.size(), recorded.size());
    float difference = 0;
    for (size_t i = 0; i < played.size(); ++i)
        difference = std::max(difference, std::abs(played[i] - recorded[i]));
    // One step of a 24 bit sample, 1 / 2^23, is what rounding may cost.
    EXPECT_LE(difference, 1.0F / 8'388'608);
    // Two silent files would be equal as well, so the tone itself has to be there.
    EXPECT_GT(*std::ranges::max_element(recorded), 0.49F);
}

TEST_F(LiveRecording, leavesAValidFileOnAFullDisk)
{
    MDFile* target = create("full.aif", fourCC("AIFF"), 24);
    begin(target);
    {
        // A stereo frame of 24 bits takes 6 bytes, so the limit is reached after about 33'000 of
        // the 100'000 frames. It ends with this block, before other programs are run.
        const FileSizeLimit fullDisk(200'000);
        play(100'000);
        // The disk thread finds the error in its own time, so the test has to wait for it. Playing
        // must go on afterwards.
        EXPECT_TRUE(eventually([&] { return !engine->FileRecordEnabled(target); }));
        play(10'000);
        EXPECT_LT(end(target), 0);
    }
    const auto info = outputOf("sndfile-info '" + (folder.path() / "full.aif").string() + "'");
    EXPECT_NE(info.find("Channels    : 2"), std::string::npos) << info;
    EXPECT_GT(samplesOf(folder.path() / "full.aif").size(), 10'000U);
}

TEST_F(LiveRecording, isCompleteWhereverItsFileIsMoved)
{
    MDFile* target = create("before.aif", fourCC("AIFF"), 24);
    begin(target);
    play(10'000);
    std::filesystem::rename(folder.path() / "before.aif", folder.path() / "after.aif");
    play(10'000);
    EXPECT_EQ(end(target), 0);
    // A lower bound, since 10'000 frames are not a whole number of periods of 64.
    EXPECT_GE(samplesOf(folder.path() / "after.aif").size(), 2 * 20'000U);
}

// Linux writes on into a file without a name.
TEST_F(LiveRecording, endsWhenItsFileIsDeleted)
{
    MDFile* target = create("gone.aif", fourCC("AIFF"), 24);
    begin(target);
    play(10'000);
    std::filesystem::remove(folder.path() / "gone.aif");
    // Plays on while it waits, so that there is always something more to write.
    EXPECT_TRUE(eventually([&] { return !engine->FileRecordEnabled(target); }, [&] { play(10'000); }));
    EXPECT_EQ(engine->SetBounceRegion(kOutputStream, 0, nullptr), kFileNotFound);
}

TEST_F(LiveRecording, endsWhereItsRegionEnds)
{
    MDFile* target = create("short.wav");
    begin(target, 10'000);
    play(64 * 500);
    EXPECT_EQ(end(target), 0);
    // 32'000 frames are played, but the region takes 10'000, which are 20'000 samples.
    EXPECT_EQ(samplesOf(folder.path() / "short.wav").size(), 20'000U);
}

TEST_F(LiveRecording, takesLittleOfAProcessor)
{
    constexpr Long kPlayed = 30;
    // std::clock() counts the time of all threads of the process, so the disk thread is included.
    // The result is for one second of sound: 0.3 seconds of work for 30 played ones would be 10
    // ms.
    const auto processorTime = [&] {
        const std::clock_t start = std::clock();
        play(kPlayed * kRate);
        return Milliseconds(1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC / kPlayed);
    };
    const auto without = processorTime();
    MDFile* target = create("cost.aif", fourCC("AIFF"), 24);
    begin(target);
    const auto with = processorTime();
    EXPECT_EQ(end(target), 0);
    reportTime("Playing, of a core for a second", without, Milliseconds(1000));
    reportTime("Recording, of a core for a second", with - without, Milliseconds(10));
}

// Run it with --gtest_also_run_disabled_tests: it takes a minute or two.
TEST_F(LiveRecording, DISABLED_lastsAnHour)
{
    // Whole periods of 64 frames. An hour is exactly 2'480'625 of them, while the first minute,
    // 2'646'000 frames, is counted below as 2'645'952.
    constexpr Long kFrames = 3600 * kRate / 64 * 64;
    MDFile* target = create("hour.aif", fourCC("AIFF"), 24);
    begin(target);
    play(60 * kRate);
    // Measured after a minute, when the buffers have had time to grow. Whatever is added later
    // would grow with the length of the recording.
    const uint64_t memory = residentMemory();
    for (Long done = 60 * kRate / 64 * 64; done < kFrames; done += 64 * 1000) {
        play(std::min(64 * 1000, kFrames - done));
        // An hour passes in a minute: the disk gets the time that it lacks.
        ASSERT_TRUE(
            eventually([&] { return engine->GetStream(kOutputStream, 0)->recording->numWaiting() < 5 * kRate; }));
    }
    EXPECT_LT(residentMemory(), memory + (1 << 20));
    EXPECT_EQ(end(target), 0);
    EXPECT_EQ(engine->Idle(), 0) << "no period was lost";
    const auto path = (folder.path() / "hour.aif").string();
    CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
    EXPECT_NEAR(file.info().numFrames, kFrames, 64);
    std::printf("%s",
        outputOf("ffprobe -v error -show_entries stream=codec_name,channels,duration -of csv=p=0 '" + path
            + "'; sndfile-info '" + path + "' | grep -E 'Frames|Duration'; soxi -D '" + path + "'")
            .c_str());
}

TEST_F(Disk, aCompressedFileIsReadThroughTheStreamThatWasKeptForIt)
{
    XStreamInitialize(0);  // as the application does
    const auto path = (folder.path() / "a.aiff").string();
    outputOf("ffmpeg -v error -f lavfi -i sine=duration=0.1 -ac 2 -c:a pcm_mulaw '" + path + "'");
    // Decoded before any stream is kept, as the measure for what is read through the kept one.
    const Samples expected = samplesOf(path);
    XStreamRef stream = nullptr;
    ASSERT_EQ(XStreamOpen(path.c_str(), 0, kXStreamRead, 0, nullptr, nullptr, &stream), 0);
    new XStreamSaver(stream, CFileRef(path.c_str()));  // belongs to whoever takes the stream
    MDFile* const file = open("a.aiff");
    // The list of kept streams is empty again, so opening the file has taken the stream out of it.
    EXPECT_EQ(XStreamSaver::GetFirstXStreamObject(), nullptr);
    Samples samples(expected.size());
    EXPECT_EQ(file->read(samples.data(), 0, Long(samples.size() / 2)), kNoErr);
    EXPECT_GT(std::ranges::max(samples), 0.05);
    EXPECT_EQ(samples, expected);
    AudioStreamBasicDescription format;
    // The stream now lives as long as the file: its format can be asked for until DisposeFile(),
    // and no longer.
    EXPECT_EQ(XStreamGetProperty(stream, kXStreamDataFormat, format), 0) << "it is still open";
    engine->DisposeFile(file, 0);
    EXPECT_NE(XStreamGetProperty(stream, kXStreamDataFormat, format), 0);
    XStreamFinalize();
}

// ---- Files for plug-ins --------------------------------------------------------------------------------------------

TEST_F(Disk, aPlugInReadsALongFileWhileItPlays)
{
    constexpr Long kFrames = 500'000;
    const Samples source = makeFile("long.wav", kFrames, 2);
    const auto data = FileAudioData::make(CFileRef((folder.path() / "long.wav").c_str()));
    ASSERT_TRUE(data);
    EXPECT_EQ(data->numFrames(), kFrames);
    Samples left(512);
    Samples right(512);
    float* const channels[] = {left.data(), right.data()};
    // Frames before the beginning and after the end have to be zero. Only the right side is
    // compared, which is at 2 * at + 1 in the source.
    const auto expectAt = [&](int64_t position) {
        for (size_t i = 0; i < left.size(); ++i) {
            const auto at = position + int64_t(i);
            ASSERT_EQ(right[i], at < 0 || at >= kFrames ? 0 : source[size_t(2 * at + 1)]) << at;
        }
    };
    // Starts at -100, so the first read has 100 silent frames and then file frame 0 at index 100.
    // The last reads go beyond the end in the same way.
    for (int64_t position = -100; position < kFrames + 100; position += 512) {
        // As slow as a sound: the disk has time to stay ahead.
        ASSERT_TRUE(eventually([&] { return data->Read(channels, 2, position, 512, false); })) << position;
        expectAt(position);
    }
    EXPECT_TRUE(data->Mark(1, 300'000));
    // No waiting here, unlike in the loop: the mark has made the place ready before Read() asks
    // for it.
    EXPECT_TRUE(data->Read(channels, 2, 300'000, 512, false)) << "playing begins there at once";
    expectAt(300'000);
    EXPECT_EQ(FileAudioData::make(CFileRef("/nowhere.wav")), nullptr);
}

TEST_F(Disk, moreIsReadAheadForSlowDisksThatHaveSettings)
{
    const auto path = folder.path() / "long.wav";
    // Measures how far ahead was read: it reads once, waits for the disk, cuts the file short so
    // that nothing more can come, and then steps on until a read fails. The result is a multiple
    // of 8192. The file is made anew each time because the last call cut it.
    const auto framesAhead = [&] {
        makeFile("long.wav", 500'000, 2);
        const auto data = FileAudioData::make(CFileRef(path.c_str()));
        Samples sound(512);
        float* const channels[] = {sound.data()};
        data->Read(channels, 1, 100'000, 512, false);
        ReadAhead::waitUntilIdle();
        std::filesystem::resize_file(path, 100);
        int64_t end = 100'000;
        while (data->Read(channels, 1, end, 512, false))
            end += 8192;
        return end - 100'000;
    };
    EXPECT_LT(framesAhead(), 60'000);
    settings::setValue("MD_DoubleFileBlockSize", true);
    settings::setValue("MD_NumFileBlocksPerTrack", 12);
    settings::setValue("MD_AdditionalFileBlocks", 3);
    EXPECT_GT(framesAhead(), 150'000);
    // A far too large setting is limited and not taken as it is.
    settings::setValue("MD_AdditionalFileBlocks", 1000);
    EXPECT_LT(ReadAhead().blocksAhead(), 32) << "each costs the playing thread time";
    // Settings outlast the test, so they are emptied for those that follow.
    for (const auto* key : {"MD_DoubleFileBlockSize", "MD_NumFileBlocksPerTrack", "MD_AdditionalFileBlocks"})
        settings::setValue(key, {});
}

}  // namespace
