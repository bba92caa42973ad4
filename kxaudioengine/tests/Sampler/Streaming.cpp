// Samples that are larger than the memory for them: they are read while they play, and sound the same.
#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "kxaudioengine/Sampler/Samples/SampleAudio.h"
#include "kxaudioengine/Sampler/Samples/SampleOnDisk.h"
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/base/Semaphore.h"
#include "platform/base/Settings.h"
#include "platform/base/SpareMemory.h"
#include "platform/testing/Eventually.h"

namespace {

// In frames: 400,000 * 2 sides * 4 bytes are 3.2 MB, more than the 1 MB that load() allows. At
// 44100 frames a second it lasts about 9 seconds.
constexpr Long kLength = 400'000;  // 3 MB in memory

// Plays an instrument of one zone whose sample the tests replace. They set up the zone first and
// then call load(), which reads the samples anew, either whole or only their beginnings; after
// that they press a key and listen.
class StreamedSamples : public testing::Test {
protected:
    ~StreamedSamples() override
    {
        // The sampler lets go of the instrument before the disk reading is shut down, and this
        // body runs while all members still exist. The memory setting is shared by the whole
        // program, so it must not stay behind for other tests.
        built.played.sampler.SetControlValue(kControlInstrument, 0);
        settings::setValue("SampleMemoryMB", {});
        MDExitDDS();
    }

    // A long sample of noise on both sides in place of the sine.
    CSamplerFile* addNoise(const char* name)
    {
        // The generator has its default seed, so the noise is the same in each file and each run.
        // Left and right alternate in the samples and differ from each other.
        std::minstd_rand random;
        std::uniform_real_distribution<float> level(-0.5F, 0.5F);
        std::vector<float> samples(size_t(2 * kLength));
        std::ranges::generate(samples, [&] { return level(random); });
        const auto file = writeSound(folder.path() / name, samples, 24, bytes::fourCC("WAVE"), kBusStereo);
        return built.instrument.AddObject(std::make_unique<CSamplerFile>(&file));
    }
    // Loads the instrument again, with memory for all of it or not.
    void load(bool isOnDisk)
    {
        // Letting go of the instrument comes first, so that begin() has to load it anew under the
        // new settings. MDInitDDS() has to follow the changes to the host and the memory setting,
        // since it puts them into effect.
        built.played.sampler.SetControlValue(kControlInstrument, 0);
        built.host.streams = isOnDisk;
        settings::setValue("SampleMemoryMB", 1);
        MDInitDDS();
        built.begin();
        // Audio with a source reads the rest of its sample from there; without one, all of it is
        // in memory. This makes sure that a test hears the way of playing it asked for.
        EXPECT_EQ(built.zone->file->audio()->source() != nullptr, isOnDisk);
    }
    // Plays on, with as much time for the disk as it needs.
    std::vector<float> play(double seconds)
    {
        std::vector<float> sound;
        // Short blocks with a wait after each keep the disk ahead of the voice, so the result does
        // not depend on its speed. Each block adds its left side and then its right, so the result
        // is only good for comparing with another call of the same length.
        for (double done = 0; done < seconds; done += 0.05) {
            built.played.play(0.05);
            MDWaitForDDSIdle();
            for (size_t side = 0; side < 2; ++side)
                sound.insert(sound.end(), built.played.sound[side].begin(), built.played.sound[side].end());
        }
        return sound;
    }

    // Declared before the instrument and therefore destroyed after it: the sound files exist as
    // long as the samples that are read from them.
    TemporaryFolder folder;
    SineInstrument built;
};

TEST_F(StreamedSamples, soundLikeThoseInMemory)
{
    struct Case {
        const char* name;
        Long start;
        Long end;
        Long loopStart;
        Long loopEnd;
        Long crossfade;  // ms
        uint8_t flags;
        int key;
        double seconds;
    };
    built.zone->file = addNoise("noise.wav");
    for (const auto& c : {
             Case {"to its end", 0, kLength, 0, 0, 0, 0, 60, 10},
             Case {"from its middle, and high", 150'000, kLength, 0, 0, 0, 0, 72, 4},
             Case {"with a long loop", 0, kLength, 100'000, 300'000, 0, 0, 60, 14},
             Case {"with a crossfaded loop", 0, kLength, 100'000, 130'000, 200, 0, 67, 6},
             Case {"backwards", 0, kLength, 0, 0, 0, kZoneReverse, 60, 10},
         }) {
        auto& data = built.zone->data;
        data.sampleStart = c.start;
        data.sampleEnd = c.end;
        data.loopStart = c.loopStart;
        data.loopEnd = c.loopEnd;
        data.loopFlags = c.loopEnd > 0 ? kLoopOn : 0;
        data.loopCrossfade = c.crossfade;
        // The other flags of the zone are kept, while the reverse flag is cleared before each
        // case, or it would stay on for the next one.
        data.flags = uint8_t((data.flags & ~kZoneReverse) | c.flags);
        std::vector<float> sounds[2];
        for (const bool isOnDisk : {false, true}) {
            load(isOnDisk);
            built.played.press(c.key);
            sounds[isOnDisk] = play(c.seconds);
        }
        // Two silences would be equal, too, so there has to be something to hear.
        EXPECT_GT(*std::ranges::max_element(sounds[0]), 0.1F) << c.name;
        // Equal to the last bit, without a tolerance: reading from the disk must not change a
        // single sample.
        EXPECT_TRUE(sounds[0] == sounds[1]) << c.name;
    }
}

TEST_F(StreamedSamples, tellOnceOfADiskThatIsTooSlow)
{
    const auto lose = [](Long frames) {
        ReadAhead::countMissed(frames);
        return ReadAhead::hasFallenBehind();
    };
    built.host.streams = 1;
    MDInitDDS();
    EXPECT_FALSE(lose(500)) << "a voice that begins in the middle of its sample";
    // Misses add up: 500 are forgiven, 30,500 are reported. The next 30,000 are not, as it has
    // been told already.
    EXPECT_TRUE(lose(30'000));
    EXPECT_FALSE(lose(30'000));
    MDInitDDS();  // as when the user has changed how samples are read
    // The restart has to clear the sum as well as the report. With the old 60,500 still counted,
    // another 500 would be reported at once.
    EXPECT_FALSE(lose(500)) << "what the disk has missed before";
}

// Holds up all threads that read samples, as a disk does that sleeps.
struct SleepingDisk {
    struct Sleeper : DiskJob {
        void work() override
        {
            // Counted before the wait, so that the constructor can see from its own thread that
            // this disk thread is taken.
            ++numAsleep;
            wake.wait();
        }
        std::atomic<int> numAsleep = 0;
        Semaphore wake;
    };
    SleepingDisk()
    {
        for (const auto& sleeper : sleepers)
            DiskThread::forSamples().post(sleeper);
        // Posting alone is not enough. Until every sleeper runs, a thread could still be free to
        // read samples.
        EXPECT_TRUE(eventually([&] {
            return std::ranges::all_of(sleepers, [](const auto& sleeper) { return sleeper->numAsleep > 0; });
        }));
    }
    // Frees the threads at the end of the scope. In a test that is before the fixture's
    // destructor, which shuts the disk reading down.
    ~SleepingDisk()
    {
        for (const auto& sleeper : sleepers)
            sleeper->wake.post();
    }
    // One for each thread. With fewer, a thread would be left to read; with more, a sleeper would
    // never start and the constructor's check would fail.
    std::array<std::shared_ptr<Sleeper>, 4> sleepers {std::make_shared<Sleeper>(), std::make_shared<Sleeper>(),
        std::make_shared<Sleeper>(), std::make_shared<Sleeper>()};
};

TEST_F(StreamedSamples, fadeOutAndInWhereTheDiskIsLate)
{
    // A level that never changes: every gap would be a step.
    const std::vector<float> samples(size_t(2 * kLength), 0.5F);
    const auto place = writeSound(folder.path() / "level.wav", samples, 24, bytes::fourCC("WAVE"), kBusStereo);
    built.zone->file = built.instrument.AddObject(std::make_unique<CSamplerFile>(&place));
    built.zone->data.sampleStart = 0;
    built.zone->data.sampleEnd = kLength;
    built.zone->data.loopFlags = 0;
    load(true);
    std::vector<float> sound;
    const auto hear = [&](double seconds) {
        // The sampler is played directly and only its left side is kept. The fixture's play()
        // would wait for the disk after each block, and here the disk has to be late.
        built.played.play(seconds);
        sound.insert(sound.end(), built.played.sound[0].begin(), built.played.sound[0].end());
    };
    {
        // The sleep lasts to the end of this block. The voice uses up its beginning in memory
        // meanwhile and has faded to nothing after 1.5 seconds.
        const SleepingDisk disk;
        built.played.press(60);
        hear(1.5);
        EXPECT_EQ(sound.back(), 0) << "the first second is in memory";
    }
    MDWaitForDDSIdle();
    hear(0.5);
    EXPECT_GT(sound.back(), 0.1F) << "the voice is still there";
    float step = 0;
    // Skips the first 0.2 of the 2 seconds, where the voice sets in. What remains contains both
    // the fade to silence and the return.
    for (size_t i = sound.size() / 10; i < sound.size(); ++i)
        step = std::max(step, std::abs(sound[i] - sound[i - 1]));
    // A hard cut would be a step of the full level. A twentieth as the limit means that a fade has
    // to spread over more than 20 frames.
    EXPECT_LT(step, sound.back() / 20);
}

TEST_F(StreamedSamples, soundAtOnceWhereverTheyStart)
{
    built.zone->file = addNoise("noise.wav");
    built.zone->data.sampleEnd = kLength;
    built.zone->data.loopFlags = 0;
    load(true);
    // Moves the start as far into the sample as the modulation goes, away from where the zone
    // itself begins.
    built.played.setSlot(2,
        {{kSlotDestination, kDestSampleStart}, {kSlotSource, kSourceMaximum}, {kSlotAmount, 1000}});
    const SleepingDisk disk;
    built.played.press(60);
    built.played.play(0.3);
    // The disk sleeps the whole time, so this sound can only come from memory.
    EXPECT_GT(built.played.peak(0.2), 0.1);
}

TEST_F(StreamedSamples, startAsFarInAsThoseInMemoryWhenTheyEndOrLoopWithinTheirBeginning)
{
    built.zone->file = addNoise("noise.wav");
    auto& data = built.zone->data;
    data.loopStart = 30'000;
    data.loopEnd = 40'000;
    for (const bool hasLoop : {false, true}) {
        data.loopFlags = hasLoop ? kLoopOn : 0;
        // Without a loop the sample ends at frame 40,000. With one it goes on to 400,000, but the
        // voice turns back at 40,000. Either way it stays within the first 44,100 frames, and the
        // moved start has to be limited alike in memory and on disk.
        data.sampleEnd = hasLoop ? kLength : 40'000;
        std::vector<float> sounds[2];
        for (const bool isOnDisk : {false, true}) {
            load(isOnDisk);
            built.played.setSlot(2,
                {{kSlotDestination, kDestSampleStart}, {kSlotSource, kSourceMaximum}, {kSlotAmount, 900}});
            built.played.press(60);
            sounds[isOnDisk] = play(0.5);
        }
        EXPECT_GT(*std::ranges::max_element(sounds[0]), 0.1F);
        EXPECT_TRUE(sounds[0] == sounds[1]) << (hasLoop ? "with a loop" : "to its end");
    }
}

TEST_F(StreamedSamples, keepBeginningsThatOverlapOnce)
{
    built.zone->file = addNoise("noise.wav");
    // Zone starts lie 1000 frames apart, up to 199,000. A second for each, kept separately, would
    // be 200 * 44,100 frames; joined, they span 243,100, or about 1.9 MB.
    for (int i = 1; i < 200; ++i) {
        auto* zone = built.instrument.AddObject(std::make_unique<CSamplerZone>(i, built.zone));
        zone->file = built.zone->file;
        zone->data.sampleStart = i * 1000;
        zone->data.sampleEnd = kLength;
    }
    load(true);
    const auto& audio = *built.zone->file->audio();
    // Less than the whole sample takes, which is 3.2 MB.
    EXPECT_LT(audio.memorySize(), size_t(2 * kLength) * sizeof(float));
    for (const int first : {0, 199'000}) {
        Long count = INT32_MAX;
        // count goes in as the number of frames wanted and comes back as the number that memory
        // holds from there on.
        EXPECT_TRUE(audio.inPart(first, count)) << first;
        EXPECT_GE(count, 44100) << first;
    }
}

// As in a library that is much larger than the memory.
TEST_F(StreamedSamples, haveShorterBeginningsWhereMemoryIsShort)
{
    built.zone->file = addNoise("0.wav");
    std::vector<CSamplerZone*> zones {built.zone};
    for (int i = 1; i < 8; ++i) {
        zones.push_back(built.instrument.AddObject(std::make_unique<CSamplerZone>(i, built.zone)));
        // Each zone has a file of its own, since zones with the same file would share one
        // beginning. Eight full seconds in stereo would take 2.8 MB, with 1 MB to spend.
        zones.back()->file = addNoise((std::to_string(i) + ".wav").c_str());
    }
    for (auto* zone : zones)
        zone->data.sampleStart = 0;
    load(true);
    std::vector<Long> beginnings;
    for (const auto* zone : zones) {
        ASSERT_TRUE(zone->file->audio());
        beginnings.push_back(INT32_MAX);
        EXPECT_TRUE(zone->file->audio()->inPart(0, beginnings.back()));
    }
    EXPECT_GE(beginnings.front(), 44100);
    EXPECT_LT(beginnings.back(), 44100 / 2);
    // The first zone still has its full second, while the last gets between 11,025 and 22,050
    // frames: beginnings shrink, but not to nothing.
    EXPECT_GE(beginnings.back(), 44100 / 4);
}

// However much memory there is: an archive of a few kilobytes can contain gigabytes of silence.
TEST_F(StreamedSamples, areReadFromTheDiskIfTheyAreHuge)
{
    constexpr Long length = 300'000'000;  // 1.2 GB as floats
    const CFileRef place((folder.path() / "huge.wav").c_str());
    CAudioFileIO file;
    file.CreateAndOpen(place, length, kBusMono, 8, 44100, bytes::fourCC("WAVE"));
    const float last = 0.5F;
    // Only the last frame is written, which is enough to give the file its full length.
    ASSERT_EQ(file.Write(&last, length - 1, 1), kFileOk);
    file.Close();

    built.zone->file = built.instrument.AddObject(std::make_unique<CSamplerFile>(&place));
    ASSERT_EQ(built.zone->file->data.length, length);
    // Not load(), as that would set the limit of 1 MB. The sample has to be streamed for its size
    // alone.
    built.host.streams = 1;
    MDInitDDS();
    built.begin();
    ASSERT_TRUE(built.zone->file->audio());
    EXPECT_TRUE(built.zone->file->audio()->source());
}

TEST_F(StreamedSamples, leaveMemoryToOthers)
{
    built.zone->file = addNoise("noise.wav");
    const NoSpareMemory none;
    for (const bool isOnDisk : {false, true}) {
        // These are the steps of load() without its check, which would go through audio() and
        // there is none here.
        built.played.sampler.SetControlValue(kControlInstrument, 0);
        built.host.streams = isOnDisk;
        // Each round has to bring its own message, exactly one.
        built.host.messages.clear();
        settings::setValue("SampleMemoryMB", 1);
        MDInitDDS();
        built.begin();
        EXPECT_FALSE(built.zone->file->audio());
        ASSERT_EQ(built.host.messages.size(), 1U);
        EXPECT_TRUE(built.host.messages[0].starts_with(std::to_string(kMsgNoMemoryForSamples)));
    }
}

TEST_F(StreamedSamples, costsOnlyTheVoiceWhoseFileFails)
{
    built.zone->file = addNoise("noise.wav");
    built.zone->data.sampleEnd = kLength;
    built.zone->data.loopFlags = 0;
    load(true);
    // Cut after loading, so the beginning is in memory while reading on has to fail.
    std::filesystem::resize_file(folder.path() / "noise.wav", 1000);
    built.played.press(60);
    play(2);
    EXPECT_EQ(built.played.peak(), 0) << "only its beginning is in memory";
    // Asking also takes the problem away, so the second call gets an empty name.
    EXPECT_EQ(ReadAhead::takeProblem(), "noise.wav");
    EXPECT_EQ(ReadAhead::takeProblem(), "") << "told once";
}

TEST_F(StreamedSamples, fallSilentWhenTheirFileIsWrittenAnewInAnotherFormat)
{
    built.zone->file = addNoise("noise.wav");
    built.zone->data.sampleEnd = kLength;
    built.zone->data.loopFlags = 0;
    load(true);
    // Soft but not silent: a peak of 0 below shows that the new file is not played at all, not
    // even correctly.
    const std::vector<float> soft(size_t(2 * kLength), 0.01F);
    const auto other = writeSound(folder.path() / "soft.wav", soft, 16, bytes::fourCC("WAVE"), kBusStereo);
    // The file is emptied and refilled in place, under the same name, after the sampler has read
    // its format as 24 bits. The new samples have 16.
    std::filesystem::resize_file(folder.path() / "noise.wav", 0);
    std::ofstream(folder.path() / "noise.wav") << std::ifstream(folder.path() / "soft.wav").rdbuf();
    built.played.press(60);
    play(2);
    EXPECT_EQ(built.played.peak(), 0) << "its samples would be noise";
    EXPECT_EQ(ReadAhead::takeProblem(), "noise.wav");
}

}  // namespace
