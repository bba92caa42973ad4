// Sample files: finding them, what they say of themselves, and their forms in memory.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>

#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "kxfiles/tests/AudioChunks.h"
#include "platform/testing/Command.h"
#include "platform/testing/ItemExchange.h"

namespace fs = std::filesystem;

namespace {

// Repeats first / 2, 0, -first / 2. A first of 1/8 thus begins with 1/16, and this opening value
// is what tells the files apart later.
std::vector<float> samplesOf(Long length, float first)
{
    std::vector<float> samples;
    for (Long i = 0; i < length; ++i)
        samples.push_back(first * float(1 - i % 3) / 2);
    return samples;
}

// An instrument that was saved beside its samples, and whose folder then got another name.
class MovedInstrument {
public:
    // The names are paths below the folder that is renamed, so they may lie beside or outside
    // "Set", where the instrument is. The host is a member and is thus registered before anything
    // is saved here.
    explicit MovedInstrument(const std::vector<std::string>& names)
    {
        const auto before = m_folder.path() / "Before";
        fs::create_directories(before / "Set");
        const CFileRef file((before / "Set/a.ovt").c_str());
        CSamplerInst saved(true);
        // The level tells the number of a file: the first gets 1/8, the second 2/8, and so on. All
        // have 100 frames, so length can't tell them apart.
        for (size_t i = 0; i < names.size(); ++i)
            addSample(saved, writeSound(before / names[i], samplesOf(100, float(i + 1) / 8)));
        EXPECT_EQ(saved.Save(&file), 0);
        // Only now, after saving: every path that the instrument has stored leads nowhere from
        // here on.
        fs::rename(before, m_folder.path() / "After");
    }
    fs::path folder() const { return m_folder.path() / "After"; }
    CFileRef file() const { return CFileRef((folder() / "Set/a.ovt").c_str()); }

    SamplerHost host;

private:
    TemporaryFolder m_folder;
};

// The loudest value of each sample of an instrument, in eighths; 0 for those that are not loaded.
std::string loadedSamples(const CSamplerInst& instrument)
{
    std::string text;
    for (const auto& zone : instrument.all<CSamplerZone>()) {
        const auto audio = zone.file->audio();
        // Times 16, as samplesOf halves the level: the second file begins with 0.125 and gives 2.
        // Rounding takes away the small error of 16 bits. This needs a host whose asFloats is 1,
        // or floats() is null.
        text += std::to_string(audio ? int(std::lround(audio->floats()[0] * 16)) : 0) + " ";
    }
    return text;
}

}  // namespace

TEST(Samples, areFoundWhenTheyMoveWithTheirInstrument)
{
    // The two long names agree in their first 70 characters and differ only in "3 left.wav" and
    // "right.wav". Whoever compares shortened names would give both zones the same sample.
    const std::string longName = "Piano, close microphones, sustained, velocity 100 to 127, key C sharp 3 left.wav";
    const fs::path distant = "Other/of/all/the/many/folders/of/sounds";
    MovedInstrument moved({"Set/Soft/C3.wav", "Set/Loud/C3.wav", "Other/ü.wav", "Set/" + longName,
        "Set/" + longName.substr(0, 70) + "right.wav", (distant / "ä.wav").string()});
    // A Mac's disk has changed the form of their accents.
    fs::rename(moved.folder() / "Other/ü.wav", moved.folder() / "Other/u\u0308.wav");
    fs::rename(moved.folder() / distant / "ä.wav", moved.folder() / distant / "a\u0308.wav");
    // A file of the same name and size that was never meant.
    writeSound(moved.folder() / "Set/C3.wav", samplesOf(100, 1));
    CSamplerInst instrument(true);
    ASSERT_EQ(instrument.Load(moved.file()), 0);
    ASSERT_TRUE(instrument.IncRefCount(true));
    EXPECT_EQ(moved.host.messages, std::vector<std::string>());
    // Each zone has its own sample again. The C3.wav that was never meant would show as 8, and an
    // exchange of Soft and Loud as "2 1".
    EXPECT_EQ(loadedSamples(instrument), "1 2 3 4 5 6 ");
    instrument.DecRefCount();

    // The new places were saved: nobody needs to search again.
    CMDPelionInterface::SetMDSamplerInstManager(nullptr);
    CSamplerInst again(false);
    ASSERT_EQ(again.Load(moved.file()), 0);
    again.IncRefCount(false);
    EXPECT_EQ(loadedSamples(again), "1 2 3 4 5 6 ");
    again.DecRefCount();
}

// The record of a sample has 256 bytes for its path.
TEST(Samples, inFoldersWithLongPathsAreLoaded)
{
    const TemporaryFolder folder;
    const SamplerHost host;
    // Two names of 200 characters each are allowed on a disk, but together they exceed the 256
    // bytes. The instrument lies in another branch, so a path relative to it would be no shorter.
    const fs::path pack = folder.path() / "Packs" / std::string(200, 'a') / std::string(200, 'b');
    const fs::path place = folder.path() / "Instruments/Drums/Kits";
    fs::create_directories(pack);
    fs::create_directories(place);
    const CFileRef file((place / "a.ovt").c_str()), copy((place / "b.ovt").c_str());
    CSamplerInst made(true);
    for (const auto* name : {"Kick", "Snare"})
        addSample(made, writeSound(pack / (std::string(name) + ".wav"), samplesOf(100, 0.5F)));
    ASSERT_EQ(made.Save(&file), 0);
    CSamplerInst instrument(true);
    ASSERT_EQ(instrument.Load(file), 0);
    EXPECT_TRUE(instrument.isWhole());
    // Saved a second time, from what was loaded and not from what was made: the long paths must
    // survive both ways, or the copy would lose its samples.
    ASSERT_EQ(instrument.Save(&copy), 0);
    CSamplerInst again(true);
    ASSERT_EQ(again.Load(copy), 0);
    ASSERT_TRUE(again.IncRefCount(true));
    EXPECT_EQ(host.messages, std::vector<std::string>());
    // 0.5 / 2 * 16 is 4. Both files have this level, so this shows that they are loaded, not which
    // is which.
    EXPECT_EQ(loadedSamples(again), "4 4 ");
    again.DecRefCount();
}

// It takes the system long to follow them, for each of thousands of samples.
TEST(Samples, areNotLookedForOnDetours)
{
    const TemporaryFolder folder;
    const SamplerHost host;
    fs::path pack = folder.path() / "Packs", deep = folder.path();
    fs::create_directories(pack);
    writeSound(pack / "Kick.wav", samplesOf(100, 0.5F));
    // Each round adds the 9 characters of "/../Packs", 540 in all, and still ends in the folder
    // that has Kick.wav. The path is valid, but far too long for the record.
    for (int i = 0; i < 60; ++i)
        pack = pack / ".." / "Packs";
    // 1800 characters of folders that don't exist, without any "..": a path can be a burden by its
    // depth alone.
    for (int i = 0; i < 300; ++i)
        deep /= "Packs";
    for (const auto& place : {pack, deep}) {
        const CFileRef file((folder.path() / "a.ovt").c_str());
        CSamplerInst made(true), instrument(true);
        // The sample that was made still has its long path; the one that is loaded below must have
        // dropped it, while its instrument counts as whole.
        ASSERT_NE(addSample(made, CFileRef((place / "Kick.wav").c_str())).file->longPath(), "");
        ASSERT_EQ(made.Save(&file), 0);
        ASSERT_EQ(instrument.Load(file), 0);
        EXPECT_TRUE(instrument.isWhole());
        EXPECT_EQ(instrument.all<CSamplerFile>().front().longPath(), "");
    }
}

TEST(Samples, afterAMissingOneAreLoadedAndTheMissingOnesReportedOnce)
{
    MovedInstrument moved({ "Set/a.wav", "Set/b.wav", "Set/c.wav", "Set/d.wav" });
    fs::remove(moved.folder() / "Set/a.wav");
    fs::remove(moved.folder() / "Set/c.wav");
    CSamplerInst instrument(true);
    ASSERT_EQ(instrument.Load(moved.file()), 0);
    ASSERT_TRUE(instrument.IncRefCount(true));
    // One message names both, in the order of the instrument. IncRefCount still returns true:
    // missing samples don't keep the others from playing.
    EXPECT_EQ(moved.host.messages, std::vector<std::string> { "17 Instrument #1 a.wav, c.wav" });
    EXPECT_EQ(loadedSamples(instrument), "0 2 0 4 ");
    instrument.DecRefCount();
}

TEST(Samples, whoseHeadersPromiseHoursAreReportedAndTheOthersPlay)
{
    // The three bytes of each frame count hold 7 bits each, the highest first: 0x40 * 128 * 128 is
    // 1048576. For 300 packets this makes 314572800 frames, or nearly two hours at 44100 Hz, from
    // 300 bytes of sound.
    constexpr int64_t numPackets = 300;
    std::string packets;
    for (int64_t i = 0; i < numPackets; ++i)
        packets += big(uint8_t(1), uint8_t(0xC0), uint8_t(0x80), uint8_t(0));  // a byte, and more than a million frames
    MovedInstrument moved({"Set/a.wav", "Set/b.caf"});
    // Takes the place of a proper sound that the instrument was saved with. The sizes of the
    // chunks are right, so that only the promised length is wrong: 32 is the rate, the format and
    // five numbers, 24 the head of the packet table, and 4 the edit count before the sound. Zero
    // bytes and frames per packet mean that the table has to be read for them. The stream is a
    // temporary, so the file is closed before anything loads it.
    std::ofstream(moved.folder() / "Set/b.caf")
        << "caff" + big(uint16_t(1), uint16_t(0)) << "desc" + big(int64_t(32), 44100.0) + "aac "
        << big(uint32_t(0), uint32_t(0), uint32_t(0), uint32_t(1), uint32_t(0))
        << "pakt" + big(int64_t(24 + packets.size()), numPackets, INT64_MAX, uint64_t(0)) + packets
        << "data" + big(4 + numPackets) << zeros(4 + numPackets);
    // Tests with compressed files load and release their instruments between this and
    // XStreamFinalize.
    XStreamInitialize(0);
    CSamplerInst instrument(true);
    ASSERT_EQ(instrument.Load(moved.file()), 0);
    ASSERT_TRUE(instrument.IncRefCount(true));
    EXPECT_EQ(moved.host.messages, std::vector<std::string> {"17 Instrument #1 b.caf"});
    EXPECT_EQ(loadedSamples(instrument), "1 0 ");
    instrument.DecRefCount();
    XStreamFinalize();
}

TEST(Samples, areReportedWhenTheyAreMissing)
{
    MovedInstrument moved({ "Set/a.wav", "Set/b.wav" });
    fs::remove(moved.folder() / "Set/b.wav");
    CSamplerInst instrument(true);
    ASSERT_EQ(instrument.Load(moved.file()), 0);
    ASSERT_TRUE(instrument.IncRefCount(true));
    EXPECT_EQ(moved.host.messages, std::vector<std::string> { "17 Instrument #1 b.wav" });
    EXPECT_EQ(loadedSamples(instrument), "1 0 ");
    instrument.DecRefCount();

    // The user puts the file back and has it tried again.
    int numAsked = 0;
    // Replaces the callback of the host, so its messages get no new entry. The file appears while
    // the question is being asked, and the answer 1 has the search tried again. Its level gives 8
    // and not the former 2, which proves that the new file is playing. Finding it ends the
    // questions, hence one.
    CMDPelionInterface::SetMDalertCB([&](EMsgID, auto&&...) {
        writeSound(moved.folder() / "Set/b.wav", samplesOf(100, 1));
        return ++numAsked;
    });
    instrument.IncRefCount(true);
    EXPECT_EQ(numAsked, 1);
    EXPECT_EQ(loadedSamples(instrument), "1 8 ");
    instrument.DecRefCount();
}

// As recordings of a phone. Their instrument knows the size of what they are decoded to.
TEST(Samples, areFoundInARenamedFolderThoughTheyAreCompressed)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    const auto sample = folder.path() / "Before/a.m4a";
    fs::create_directory(sample.parent_path());
    outputOf("ffmpeg -v error -f lavfi -i sine=duration=0.1 '" + sample.string() + "'");
    XStreamInitialize(0);
    const CFileRef file((folder.path() / "a.ovt").c_str());
    CSamplerInst saved(true), instrument(true);
    addSample(saved, CFileRef(sample.c_str()));
    ASSERT_EQ(saved.Save(&file), 0);
    // Only the folder of the sample is renamed; the instrument stays where it was saved.
    fs::rename(folder.path() / "Before", folder.path() / "After");
    ASSERT_EQ(instrument.Load(file), 0);
    instrument.IncRefCount(true);
    // Encoding changes the values, so only the presence of the sound is checked, not its level.
    EXPECT_TRUE(instrument.all<CSamplerZone>().front().file->audio());
    instrument.DecRefCount();
    XStreamFinalize();
}

// Others have it, too. What is found is saved, and would play for ever, also when the disk with the right one is back.
TEST(Samples, areNotReplacedByOthersOfTheirName)
{
    MovedInstrument moved({"Set/Soft/C3.wav", "Set/Soft/D3.wav"});
    const auto away = moved.folder() / "Set/Away";
    // "Away" is a file here, not a folder: the right sample still lies near its instrument, but
    // under a name that no search by name can meet.
    fs::rename(moved.folder() / "Set/Soft/C3.wav", away);
    // These have 50 frames instead of 100, so their size gives them away. One lies in a folder
    // that is also called Soft, one beside the old folder, and one at the top.
    for (const auto* folder : {"Other/Soft", "Set/Loud", "."})
        writeSound(moved.folder() / folder / "C3.wav", samplesOf(50, 1));
    // Each call starts from the file on disk, so a wrong find that the first call saved would
    // still be there in the second.
    const auto load = [&] {
        CSamplerInst instrument(true);
        EXPECT_EQ(instrument.Load(moved.file()), 0);
        instrument.IncRefCount(true);
        const auto loaded = loadedSamples(instrument);
        instrument.DecRefCount();
        return loaded;
    };
    EXPECT_EQ(load(), "0 2 ");
    fs::create_directory(moved.folder() / "Back");
    fs::rename(away, moved.folder() / "Back/C3.wav");
    // The right file is taken although its folder now has another name: its own name and size are
    // enough here.
    EXPECT_EQ(load(), "1 2 ");
}

// Recordings of one length are common. The disk may come back, or its folders may have been copied.
TEST(Samples, areOnlyTakenFromAFolderOfThatNameWhileTheirDiskIsAway)
{
    const TemporaryFolder folder;
    const auto other = folder.path() / "Upright/C3.wav", copy = folder.path() / "Grand/C3.wav";
    // The size is taken from the file itself, and the copy made later has the same name, length
    // and sound. Between the two candidates only the name of the folder can decide.
    CSamplerFile sample(
        writeSound(other, samplesOf(100, 1)), AudioFileInfo {.fileSize = int64_t(fs::file_size(other))});
    // A new search for each question, so that no earlier find is remembered. "" stands for nothing
    // found.
    const auto find = [&] {
        SampleSearch search(CFileRef((folder.path() / "a.ovt").c_str()));
        return std::string(search.find(sample).value_or(CFileRef()));
    };
    // On the system's own disk the folder may have been renamed, so the file in Upright will do.
    sample.SetFileRef(CFileRef("/home/nobody/Grand/C3.wav"));
    EXPECT_EQ(find(), other) << "renamed";
    // The same folder on a stick that isn't there: Upright is now refused, and only a folder named
    // Grand is accepted.
    sample.SetFileRef(CFileRef("/media/nobody/Stick/Grand/C3.wav"));
    EXPECT_EQ(find(), "");
    writeSound(copy, samplesOf(100, 1));
    EXPECT_EQ(find(), copy);
}

// As in a stranger's instrument: all others would wait until it is loaded.
TEST(Samples, inThousandsOfFoldersAreSoonMissed)
{
    const TemporaryFolder folder;
    SampleSearch search(CFileRef((folder.path() / "a.ovt").c_str()));
    const auto start = std::chrono::steady_clock::now();
    // Each path goes 1901 folders deep and begins with another one, "/0" to "/19", so what was
    // learnt about one path doesn't help with the next. Together they name 38020 folders. At about
    // 3800 characters, each path still stays below the usual limit of 4096.
    for (int i = 0; i < 20; ++i) {
        std::string path = "/" + std::to_string(i);
        for (int depth = 0; depth < 1900; ++depth)
            path += "/b";
        EXPECT_FALSE(search.find(CSamplerFile(CFileRef((path + "/C3.wav").c_str()), AudioFileInfo())));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(Samples, areFoundByTheColonPathsOfOlderInstruments)
{
    const TemporaryFolder folder;
    const auto file = writeSound(folder.path() / "Sounds/a:b.wav", samplesOf(10, 1));
    CSamplerFile sample;
    sample.setName("a/b.wav");  // the separators were the other way round
    // For a folder /x/Sounds this gives "Another Disk:x:Sounds:". The name of the disk fits none
    // here and must not matter.
    const auto folders = "Another Disk" + filesystem::exchangeSeparators((folder.path() / "Sounds").string()) + ":";
    // copy() writes no closing zero and doesn't know the size of the field: the text has to fit,
    // and the rest of the field must already be zero.
    folders.copy(sample.data.path.data(), folders.size());
    CFileRef found;
    EXPECT_TRUE(sample.GetFileRef(found));
    EXPECT_EQ(std::string(found), std::string(file));
    EXPECT_TRUE(sample.Compare(file));
    EXPECT_EQ(sample.storedFolder(), folder.path() / "Sounds");
    // The file lies just where the old path says, so it doesn't count as moved.
    EXPECT_FALSE(sample.header.flags & kFileMoved);
}

TEST(Samples, playTheSameWhateverTheirForm)
{
    SamplerHost host;
    const TemporaryFolder folder;
    // The channels have different tones, so a mix-up of left and right can't go unseen.
    const auto sine = (folder.path() / "sine.wav").string();
    outputOf("sox -n -r 8000 -c 2 " + sine + " synth 0.1 sine 400 sine 500 vol 0.5");
    outputOf("ffmpeg -v error -i " + sine + " -c:a pcm_s16le " + (folder.path() / "sowt.aiff").string());
    const struct {
        const char* name;
        const char* form;
    } cases[] = { { "8.wav", "-b 8" }, { "8.aiff", "-b 8" }, { "16.aiff", "-b 16" }, { "24.wav", "-b 24" },
                  { "24.aiff", "-b 24" }, { "32.wav", "-b 32 -e signed" }, { "32.aiff", "-b 32" },
                  { "float.wav", "-b 32 -e float" }, { "sowt.aiff", nullptr } };
    // sowt.aiff has no form, as ffmpeg wrote it above. The option -D keeps sox from adding dither.
    for (const auto& c : cases) {
        const auto path = folder.path() / c.name;
        if (c.form)
            outputOf("sox " + sine + " -D " + c.form + " " + path.string());
        CSamplerInst instrument(false);
        auto& file = *addSample(instrument, CFileRef(path.c_str())).file;
        // 0.1 seconds at 8000 Hz are 800 frames, or 1600 values for two channels. Each file is
        // compared with its own values as read directly, since fewer bits round the sine
        // differently.
        std::vector<float> expected(1600);
        ASSERT_EQ(file.ReadAudioData(instrument, expected.data()), 0) << c.name;

        TempCache cache(TempCache::kSampleFrames);
        // The instrument is released at the end of each round, so that the next one loads the
        // samples in the other form.
        for (const Long asFloats : { 0, 1 }) {
            host.asFloats = asFloats;
            ASSERT_TRUE(instrument.IncRefCount(false));
            const auto audio = file.audio();
            ASSERT_TRUE(audio) << c.name;
            EXPECT_EQ(audio->floats() != nullptr, asFloats == 1);
            float largest = 0;
            for (Long at = 0; at < 800; at += 200) {
                // The pointer leads to the wanted channel of interleaved frames, hence the steps
                // of two: frame at + i of the right channel is expected[2 * (at + i) + 1].
                const auto* right = audio->GetAudioData(1, at, 200, cache);
                const auto* backwards = right;
                ASSERT_TRUE(right) << c.name;
                for (Long i = 0; i < 200; ++i) {
                    ASSERT_EQ(right[2 * i], expected[size_t(2 * (at + i) + 1)]) << c.name << " " << at + i;
                    largest = std::max(largest, right[2 * i]);
                }
                // Backwards, the pointer leads to the last frame of the block and earlier ones lie
                // before it: 199 frames back is the frame at.
                backwards = audio->GetAudioData(0, at + 199, 200, cache, true);
                ASSERT_EQ(backwards[-2 * 199], expected[size_t(2 * at)]);
            }
            EXPECT_NEAR(largest, 0.5, 0.01) << c.name;
            // Around the samples there is silence.
            EXPECT_EQ(audio->GetAudioData(0, -2, 2, cache)[2], 0) << c.name;
            EXPECT_EQ(audio->GetAudioData(0, 800, 2, cache)[2], 0) << c.name;
            // Two frames past the end can be had, but not nine; nor is there a third channel.
            EXPECT_EQ(audio->GetAudioData(0, 800, 9, cache), nullptr);
            EXPECT_EQ(audio->GetAudioData(2, 0, 1, cache), nullptr);
            instrument.DecRefCount();
        }
    }
}

TEST(Samples, thatWereReplacedAreDescribedAnew)
{
    SamplerHost host;
    const TemporaryFolder folder;
    CSamplerInst instrument(false);
    auto& zone = addSample(instrument, writeSound(folder.path() / "a.wav", samplesOf(100, 1)));
    fs::remove(folder.path() / "a.wav");
    writeSound(folder.path() / "a.wav", samplesOf(70, 1), 24);
    EXPECT_TRUE(instrument.IncRefCount(false));
    // The length, the bits and the end of the zone must all follow the new file. A zone that kept
    // its end at 100 would go on for 30 frames after the last one.
    EXPECT_EQ(zone.file->audio()->length(), 70);
    EXPECT_EQ(zone.file->data.bits, 24);
    EXPECT_EQ(zone.data.sampleEnd, 70);
    instrument.DecRefCount();
}

TEST(Samples, thatWereReplacedByAFileOfAnUnknownFormatAreMissingInsteadOfNoise)
{
    SamplerHost host;
    const TemporaryFolder folder;
    CSamplerInst instrument(false);
    const auto& zone = addSample(instrument, writeSound(folder.path() / "a.wav", samplesOf(100, 1)));
    // Longer than the 200 bytes of sound that were there before: read by the old description, the
    // file would yield plenty of noise instead of an error.
    folder.write("a.wav", "BW64" + std::string(5000, 'x'));
    instrument.IncRefCount(false);
    EXPECT_FALSE(zone.file->audio());
    instrument.DecRefCount();
}

TEST(Samples, thatWereCompressedSoundTheSameOnceTheyAreNot)
{
    SamplerHost host;
    host.asFloats = 1;
    const TemporaryFolder folder;
    const auto path = (folder.path() / "a.caf").string();
    const auto encode = [&](const std::string& codec) {
        outputOf("ffmpeg -v error -y -f lavfi -i sine=duration=0.1 -c:a " + codec + " '" + path + "'");
    };
    XStreamInitialize(0);
    encode("adpcm_ima_qt");
    CSamplerInst instrument(false);
    const auto& zone = addSample(instrument, CFileRef(path.c_str()));
    // Under the same path, after the instrument has described the compressed file: the old
    // description must not be used to cut up the new one.
    encode("pcm_s24le");
    instrument.IncRefCount(false);
    const auto audio = zone.file->audio();
    ASSERT_TRUE(audio && audio->floats());
    // 0.1 seconds at 44100 Hz. The sine of ffmpeg has a peak of 1/8, which the maximum below must
    // meet.
    const std::span sound(audio->floats(), 4410);
    EXPECT_NEAR(std::ranges::max(sound), 0.125, 0.01) << "and not the noise of samples that are cut in wrong places";
    instrument.DecRefCount();
    XStreamFinalize();
}

// Whoever can write into their folder can do so at any moment.
TEST(Samples, thatAreExchangedWhileTheyLoadOverwriteNoOtherMemory)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    const auto mono = folder.path() / "mono.caf", stereo = folder.path() / "stereo.caf";
    for (const auto& [file, channels] : {std::pair(mono, "1 "), std::pair(stereo, "2 ")})
        outputOf("ffmpeg -v error -f lavfi -i sine=duration=1 -c:a adpcm_ima_qt -ac " + (channels + file.string()));
    XStreamInitialize(0);
    CSamplerInst instrument(false);
    const auto& zone = addSample(instrument, CFileRef(mono.c_str()));
    {
        // Lets mono and stereo change places during the loads. Sound of two channels needs twice
        // the room of one, so a size taken from one file doesn't fit the other.
        const ItemExchange exchange(mono, stereo);
        // Nothing is checked in here, as either file may be met, or a change between two steps. It
        // is enough that the loads end without harm to memory.
        for (int i = 0; i < 100; ++i) {
            instrument.IncRefCount(false);
            instrument.DecRefCount();
        }
    }
    // The exchange has ended with its block, so this load meets a file at rest and has to succeed,
    // whichever of the two it is.
    instrument.IncRefCount(false);
    EXPECT_TRUE(zone.file->audio());
    instrument.DecRefCount();
    XStreamFinalize();
}

TEST(Samples, soundTheSameWhenTheirTagsWereMovedBeforeThem)
{
    SamplerHost host;
    host.asFloats = 1;
    const TemporaryFolder folder;
    const auto tags = waveChunk("LIST", "INFOISFT" + little(uint32_t(6)) + "Editor");
    const auto format = waveFormat(1, 1, 24, 44100);
    // 300 bytes of value 1 are 100 frames of 24 bits, each 0x010101, or about 0.008 of full level.
    const auto sound = waveChunk("data", std::string(300, '\1'));
    const auto path = folder.write("a.wav", waveFile(format + sound + tags));
    CSamplerInst instrument(false);
    const auto& zone = addSample(instrument, CFileRef(path.c_str()));
    // The same chunks in another order, so the file keeps its size. At the old place of the sound
    // there is now the text "INFO", whose first three bytes would give about 0.55: far above the
    // limit below.
    folder.write("a.wav", waveFile(format + tags + sound));
    instrument.IncRefCount(false);
    const auto audio = zone.file->audio();
    ASSERT_TRUE(audio && audio->floats());
    EXPECT_LT(std::ranges::max(std::span(audio->floats(), 100)), 0.01) << "they are all equal";
    instrument.DecRefCount();
}

TEST(Samples, ofOlderInstrumentsAreDescribedOnce)
{
    SamplerHost host;
    const TemporaryFolder folder;
    const CFileRef place((folder.path() / "a.ovt").c_str());
    const auto whole = (folder.path() / "whole numbers.wav").string();
    outputOf("sox -n -r 8000 -b 32 -e signed '" + whole + "' synth 0.1 sine 400");
    {
        CSamplerInst older(true);
        const auto surround
            = writeSound(folder.path() / "surround.wav", samplesOf(600, 1), 24, bytes::fourCC("WAVE"), kBus5_1);
        // Takes away what addSample has found out, as 0 marks a record without this knowledge. The
        // 600 values make 100 frames of six channels.
        addSample(older, surround).file->data.speakers = 0;
        addSample(older, CFileRef(whole.c_str()));
        ASSERT_EQ(older.Save(&place), 0);
    }
    // The first round finds the 0, and loading describes the samples and saves that. The second
    // must find the description in the file.
    for (const bool isFirst : { true, false }) {
        CSamplerInst instrument(true);
        ASSERT_EQ(instrument.Load(place), 0);
        EXPECT_EQ(instrument.all<CSamplerFile>().front().data.speakers == 0, isFirst);
        // With the file gone, any saving in the second round would bring it back and be noticed.
        if (!isFirst)
            fs::remove(folder.path() / "a.ovt");
        ASSERT_TRUE(instrument.IncRefCount(false));
        EXPECT_EQ(fs::exists(folder.path() / "a.ovt"), isFirst) << "saved without a change";
        instrument.DecRefCount();
    }
}

TEST(Samples, tellTheirKeysAndLoops)
{
    // A file with a key and a loop in its 'smpl' chunk.
    SamplerHost host;
    const TemporaryFolder folder;
    // The key is 61, and 0x40000000 is a quarter of a semitone above it. The loop goes from 100 to
    // 900.
    const auto smpl = packed(ByteOrder::Little, 0, 0, 22675, 61, 0x40000000, 0, 0, 1, 0, 0, 0, 100, 900, 0, 0);
    const auto chunks = waveFormat(1, 1, 16, 44100) + waveChunk("smpl", smpl) + waveChunk("data", zeros(2000));
    const auto path = folder.write("Bass C3.wav", waveFile(chunks));
    const CFileRef ref(path.c_str());

    CSamplerInst instrument(false);
    auto& zone = addSample(instrument, ref);
    EXPECT_EQ(zone.data.loopStart, 100);
    // The file names the last frame of the loop, 900, while a zone has the frame after it. The
    // quarter of a semitone becomes 25 cents down.
    EXPECT_EQ(zone.data.loopEnd, 901);
    EXPECT_TRUE(zone.data.loopFlags & kLoopOn);
    EXPECT_EQ(zone.data.fineTune, -25);
    // Sources 0 and 2 give the 61 of the chunk, 1 and 3 the 60 of the C3 in the file's name.
    const struct {
        Long source;
        int key;
    } cases[] = { { 0, 61 }, { 1, 60 }, { 2, 61 }, { 3, 60 } };
    for (const auto& c : cases) {
        host.rootKeySource = c.source;
        EXPECT_TRUE(zone.file->SearchInstrument(zone.data, true, true));
        EXPECT_EQ(zone.data.rootKey, c.key) << c.source;
    }

    // A zone that is to take the loop when its sample is loaded.
    zone.data.loopFlags = kLoopOn | kLoopFromFile;
    // A wrong end, so that the right one can only come from the file. Loading also clears
    // kLoopFromFile, and the loop then belongs to the zone.
    zone.data.loopEnd = 1;
    instrument.IncRefCount(false);
    EXPECT_EQ(zone.data.loopEnd, 901);
    EXPECT_EQ(zone.data.loopFlags, kLoopOn);
    instrument.DecRefCount();

    SamplerZone found = zone.data;
    found.loopStart = 5;
    // With false the difference is only reported, with true it is taken over as well; the result
    // is the same for both.
    EXPECT_EQ(zone.UpdateZoneInfo(found, false), CSamplerZone::kDifferentLoopStart);
    EXPECT_EQ(zone.data.loopStart, 100);
    EXPECT_EQ(zone.UpdateZoneInfo(found, true), CSamplerZone::kDifferentLoopStart);
    EXPECT_EQ(zone.data.loopStart, 5);
}

TEST(Samples, areCopiedAndMoved)
{
    SamplerHost host;
    const TemporaryFolder folder;
    const CFileRef target((folder.path() / "To").c_str(), true);
    fs::create_directory(folder.path() / "To");
    const auto write = [&](const char* name, float value) {
        return writeSound(folder.path() / name, samplesOf(100, value));
    };
    // Shared by all calls below: CopyMove takes the user's answer into it, and at 0 the later
    // calls fail without a message.
    int askAgain = 1;

    const auto first = write("A/C3.wav", 1);
    CSamplerFile copied(&first);
    EXPECT_TRUE(copied.CopyMove(target, askAgain, true, true));
    EXPECT_EQ(copied.storedFolder(), folder.path() / "To");
    EXPECT_TRUE(first.Exists());
    // The same samples are there already; others of that name and size must not be taken for them.
    CSamplerFile same(&first);
    EXPECT_TRUE(same.CopyMove(target, askAgain, true, true));
    // Name, length and size are those of the file in "To", and only the level differs: the sound
    // itself has to be compared. The refused sample keeps its old place.
    const auto other = write("B/C3.wav", 0.5F);
    CSamplerFile clashing(&other);
    host.answer = 1;  // to be told of the next one, too
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(clashing.CopyMove(target, askAgain, true, true));
    EXPECT_EQ(clashing.storedFolder(), folder.path() / "B");
    EXPECT_EQ(host.messages, std::vector<std::string>(2, "13 C3.wav"));

    const auto moving = write("C/D3.wav", 1);
    CSamplerFile moved(&moving);
    // With false for the third argument the file is moved, and its folder goes, too, once it is
    // empty.
    EXPECT_TRUE(moved.CopyMove(target, askAgain, false, true));
    EXPECT_FALSE(fs::exists(folder.path() / "C"));
    EXPECT_EQ(moved.storedFolder(), folder.path() / "To");

    host.messages.clear();
    host.answer = 0;
    // This is now the place of the moved sample, so nothing is left to copy from, and the message
    // is another one.
    fs::remove(folder.path() / "To/D3.wav");
    EXPECT_FALSE(moved.CopyMove(target, askAgain, true, true));
    EXPECT_FALSE(moved.CopyMove(target, askAgain, true, true));  // the answer was 0: not asked again
    EXPECT_EQ(host.messages, std::vector<std::string> { "12 D3.wav" });
}
