// Instrument files and samples on the disk.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "platform/base/LargestSizes.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Command.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/FileSizeLimit.h"

namespace fs = std::filesystem;

namespace {

// An instrument with real sounds: the distribution's own, as WAVE files and, converted by another program, in other
// forms.
class SoundInstrument {
public:
    // Needs sox, ffmpeg and the ALSA sounds on the machine. The files differ in container, sample
    // format, byte order and number of channels, so that each way of reading is used.
    SoundInstrument()
    {
        XStreamInitialize(0);  // as the engine does
        const std::string from = "sox /usr/share/sounds/alsa/";
        // Dividing by an empty name adds a slash at the end, so the commands can append the file
        // name directly.
        const std::string to = " " + (folder.path() / "").string();
        outputOf(from + "Front_Left.wav" + to + "Left_C2.aiff");
        outputOf(from + "Front_Right.wav -b 8" + to + "Right_C3.wav");
        outputOf(from + "Rear_Left.wav -b 24" + to + "Rear_C4.aif");
        outputOf(from + "Side_Left.wav -e float -b 32" + to + "Side_C5.wav");
        outputOf(from + "Side_Right.wav -e signed -b 32 -c 2" + to + "Side_C6.wav");
        outputOf("ffmpeg -v error -i /usr/share/sounds/alsa/Rear_Right.wav -ar 44100 -ac 2 -b:a 256k" + to
                 + "Rear_C7.m4a");
        // The first file is used where it lies and has no note in its name. The others end in one,
        // from which their root keys are expected to come.
        std::vector<fs::path> sounds { "/usr/share/sounds/alsa/Front_Center.wav" };
        for (const auto* name : { "Left_C2.aiff", "Right_C3.wav", "Rear_C4.aif", "Side_C5.wav", "Side_C6.wav",
                 "Rear_C7.m4a" })
            sounds.push_back(folder.path() / name);
        auto* group = instrument.AddObject(std::make_unique<CSamplerGroup>(0));
        for (const auto& path : sounds)
            addSample(instrument, CFileRef(path.c_str())).group = group;
    }
    ~SoundInstrument() { XStreamFinalize(); }
    CFileRef pathTo(const char* name) const { return CFileRef((folder.path() / name).c_str()); }

    // The instrument comes last, so it is destroyed before the folder with its files and before
    // the host.
    SamplerHost host;
    TemporaryFolder folder;
    CSamplerInst instrument { true };
};

// What an instrument holds, but for what differs from run to run.
std::string describe(const CSamplerInst& instrument)
{
    // Sample files and default parameters are left out, so two instruments with equal descriptions
    // can still differ in those.
    std::string text;
    for (const auto& zone : instrument.all<CSamplerZone>())
        text += zone.CopyDescription();
    for (const auto& group : instrument.all<CSamplerGroup>())
        text += group.CopyDescription();
    return text;
}

// Writes an instrument file byte by byte, as other machines did.
class ForeignFile {
public:
    explicit ForeignFile(ByteOrder order, bool isOther = false) : m_order(order), m_writer(order), m_isOther(isOther) {}

    struct Number {
        size_t offset;
        int32_t value;
    };
    using Numbers = std::initializer_list<Number>;
    // An object whose record has 32-bit numbers at some places, and single bytes at others.
    void add(uint8_t type, uint32_t flags, const std::string& name, size_t size, Numbers numbers = {},
             Numbers singles = {}, uint8_t version = 1)
    {
        m_writer.write<uint8_t>(0);
        m_writer.write<uint8_t>(version);
        m_writer.write<uint8_t>(0);
        // The other kind of file is marked in three places: the top bit of the type, a bit in the
        // size, and the signature. A reader has to remove both bits before it uses the numbers.
        m_writer.write<uint8_t>(uint8_t(type | (m_isOther ? 0x80 : 0)));
        m_writer.write<uint32_t>(uint32_t(size) | (m_isOther ? 0x8000 : 0));
        m_writer.write<uint32_t>(7);
        m_writer.write<uint32_t>(flags);
        m_writer.write<uint32_t>(m_isOther ? bytes::fourCC("SOBJ") : bytes::fourCC("SOBT"));
        m_writer.writeText(name);
        // The name must not be longer than 64 bytes, or this difference would wrap around to a
        // huge number.
        m_writer.writeZeros(64 - name.size());
        std::vector<uint8_t> record(size);
        for (const auto& number : numbers)
            bytes::store<int32_t>(record.data() + number.offset, number.value, m_order);
        for (const auto& single : singles)
            record[single.offset] = uint8_t(single.value);
        m_writer.writeBytes(record);
    }
    std::string contents() const { return { m_writer.data().begin(), m_writer.data().end() }; }

private:
    ByteOrder m_order;
    ByteWriter m_writer;
    bool m_isOther;
};

}  // namespace

TEST(InstrumentFiles, holdInstrumentsOfRealSounds)
{
    SoundInstrument sounds;
    // Taking a reference loads the samples, which the comparison below needs. DecRefCount() at the
    // end must match it, or the memory count would not return to 0.
    ASSERT_TRUE(sounds.instrument.IncRefCount(true));
    EXPECT_EQ(sounds.host.messages, std::vector<std::string>());
    for (const auto& file : sounds.instrument.all<CSamplerFile>()) {
        // Each file is decoded a second time, apart from the instrument, and has to give exactly
        // the same samples. The buffer has room for all channels of each frame.
        CAudioFileIO judge(CFileRef(file.storedFolder().c_str(), file.name().c_str()), 0);
        const auto& info = judge.info();
        std::vector<float> samples(size_t(info.numFrames) * size_t(info.numChannels));
        ASSERT_EQ(judge.Read(samples.data(), 0, info.numFrames), 0);
        ASSERT_TRUE(file.audio()) << file.name();
        EXPECT_TRUE(std::ranges::equal(samples, std::span(file.audio()->floats(), samples.size()))) << file.name();
        // Two silent buffers would be equal as well, so there must be some real sound.
        EXPECT_GT(*std::ranges::max_element(samples), 0.1F);
    }
    std::string keys;
    for (const auto& zone : sounds.instrument.all<CSamplerZone>())
        keys += std::to_string(zone.data.rootKey) + " ";
    // The first key is the default for a name without a note. The rest go from C2 to C7, 12 keys
    // apart: 48, 60, 72 and so on up to 108.
    EXPECT_EQ(keys, "60 48 60 72 84 96 108 ");

    const auto file = sounds.pathTo("a.ovt");
    ASSERT_EQ(sounds.instrument.Save(&file), 0);
    const auto saved = contentsOf(file.GetPath());
    // The instrument takes 84 + 40 = 124 bytes. Then come seven zones, one group and seven sample
    // files, each with a header of 84 bytes, which makes 4612 in all.
    EXPECT_EQ(saved.size(), 124U + 7 * (84 + 108) + (84 + 120) + 7 * (84 + 336));
    // The signature follows four single bytes and three 32-bit numbers, 16 bytes. The flags are
    // the last of those numbers, so byte 15 is their lowest one in big-endian order.
    EXPECT_EQ(saved.substr(16, 4), "SOBT");
    EXPECT_EQ(saved[15], 0x40);
    ASSERT_EQ(sounds.instrument.Save(), 0);
    EXPECT_EQ(contentsOf(file.GetPath()), saved);

    CSamplerInst loaded(true);
    ASSERT_EQ(loaded.Load(file), 0);
    EXPECT_EQ(describe(loaded), describe(sounds.instrument));
    EXPECT_TRUE(loaded.IncRefCount(false));
    EXPECT_EQ(sounds.host.messages, std::vector<std::string>());
    EXPECT_GE(loaded.all<CSamplerFile>().front().audio()->length(), 1000);
    // Loading and saving must not change a byte, or files would drift a little each time they are
    // opened.
    ASSERT_EQ(loaded.Save(), 0);
    EXPECT_EQ(contentsOf(file.GetPath()), saved);
    loaded.DecRefCount();
    sounds.instrument.DecRefCount();
    // The count is shared by all instruments, so it can be tested only after both have let go of
    // their samples.
    EXPECT_EQ(CSamplerFile::mAllocatedMem, 0);
}

TEST(InstrumentFiles, ofBothByteOrdersAndSignaturesLoad)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    for (const auto order : { ByteOrder::Big, ByteOrder::Little }) {
        for (const bool isOther : { false, true }) {
            ForeignFile foreign(order, isOther);
            foreign.add(0, 0, "Inst", 40, { { 4, 1 } });
            // The byte 0x9F is a u with two dots in the Mac's old character set, and the name has
            // to come out as UTF-8. The 0xFA is a signed byte, the volume of -6. The numbers at 88
            // and 92 are indexes of the group and the sample file.
            foreign.add(1, 0, "Fl\x9Fgel", 108, { { 12, 10 }, { 16, 99 }, { 88, 1 }, { 92, 0 }, { 104, 44 } },
                        { { 1, 61 }, { 4, 0xFA }, { 6, 20 }, { 7, 30 }, { 80, 2 } });
            // There is no group 5 and no sample file 7, so this zone must load without them.
            foreign.add(1, 0, "Without a sample", 108, { { 88, 5 }, { 92, 7 } });
            // The link is the index of the next group. Of 0xF3 just the lower four bits, 3, arrive
            // as the channel.
            foreign.add(2, 0, "Linked", 120, { { 80, 1 }, { 116, -9 } }, { { 84, 2 }, { 90, 0xF3 } });
            foreign.add(2, 0, "Last", 120, { { 80, -1 } });
            // This record is longer than the 336 bytes that Save() writes, but the fields at its
            // beginning are in the same places.
            foreign.add(3, 0, "a.wav", 400, { { 0, 44 }, { 4, 1000 }, { 8, 48000 } });
            foreign.add(4, 0, "Default Param", 304, { { 0, 3000 } }, { { 4, 7 } });
            const auto path = folder.write("a.ovt", foreign.contents());

            CSamplerInst instrument(false);
            ASSERT_EQ(instrument.Load(CFileRef(path.c_str())), 0);
            // Zones, groups, sample files, default parameters and VSL data, in this order.
            EXPECT_EQ(instrument.data.counts, (std::array<int32_t, 5> { 2, 2, 1, 1, 0 }));
            const auto& zone = instrument.all<CSamplerZone>()[0];
            EXPECT_EQ(zone.name(), "Flügel");
            EXPECT_EQ(zone.header.id, 7);
            EXPECT_EQ(zone.data.sampleStart, 10);
            EXPECT_EQ(zone.data.sampleEnd, 99);
            EXPECT_EQ(zone.data.endFade, 44);
            EXPECT_EQ(zone.data.volume, -6);
            EXPECT_EQ(zone.group, instrument.FindObject(kSamplerGroup, 1));
            ASSERT_TRUE(zone.file);
            EXPECT_EQ(zone.file->data.sampleRate, 48000);
            EXPECT_EQ(instrument.all<CSamplerZone>()[1].file, nullptr);
            const auto& group = instrument.all<CSamplerGroup>()[0];
            EXPECT_EQ(group.linked, instrument.FindObject(kSamplerGroup, 1));
            EXPECT_EQ(group.data.hold1, -9);
            EXPECT_EQ(group.data.selectChannel, 3);
            EXPECT_EQ(instrument.all<CSamplerDefaults>()[0].data.numSlots, 100);

            // It keeps its signature.
            ASSERT_EQ(instrument.Save(), 0);
            EXPECT_EQ(contentsOf(instrument.file().GetPath()).substr(16, 4), isOther ? "SOBJ" : "SOBT");
            CSamplerInst again(false);
            ASSERT_EQ(again.Load(instrument.file()), 0);
            EXPECT_EQ(describe(again), describe(instrument));
        }
    }
}

TEST(InstrumentFiles, thatAreDamagedDoNoHarm)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    const auto sound = writeSound(folder.path() / "a.wav", std::vector<float>(100, 0.5F), 8);
    const auto file = CFileRef((folder.path() / "a.ovt").c_str());
    {
        CSamplerInst instrument(false);
        auto* group = instrument.AddObject(std::make_unique<CSamplerGroup>(0));
        group->data.selectBy1 = kSelectByChain;
        // A chain that leads back to itself: anything that follows the links until they end would
        // go on forever.
        group->linked = group;
        addSample(instrument, sound).group = group;
        instrument.AddObject(std::make_unique<CSamplerDefaults>());
        instrument.AddObject(std::make_unique<CSamplerVSLData>(10));
        ASSERT_EQ(instrument.Save(&file), 0);
    }
    const auto whole = contentsOf(file.GetPath());
    // Says yes to a file that is too new, so that loading continues where a damaged version number
    // raises that question. Every other question is answered with no.
    CMDPelionInterface::SetMDalertCB([](EMsgID message, auto&&...) { return message == kMsgInstrumentTooNew; });

    // Loads the file, reads samples to which a voice could get, and now and then saves what was left of the instrument.
    int uses = 0;
    const auto elsewhere = CFileRef((folder.path() / "b.ovt").c_str());
    const auto use = [&](const std::string& contents) {
        folder.write("a.ovt", contents);
        CSamplerInst instrument(false);
        const auto status = instrument.Load(file);
        instrument.IncRefCount(true);
        float sum = 0;
        for (int key = 0; key < 128; ++key) {
            // The list for a key ends with an entry that has no zone.
            for (const auto* entry = instrument.matrix()->entries(key); entry->zone; ++entry) {
                TempCache cache(TempCache::kSampleFrames);
                const auto& zone = entry->zone->data;
                // The ends of the sample and of the loop are where a damaged number would lead
                // outside the sound. Loading has to have put them in order before a voice reads
                // there.
                for (const auto at : { zone.sampleStart, zone.sampleEnd, zone.loopStart, zone.loopEnd })
                    sum += *entry->zone->audio->GetAudioData(0, at, 1, cache);
            }
        }
        EXPECT_EQ(std::isnan(sum), false);
        instrument.DecRefCount();
        if (++uses % 100 == 0) {
            // Saving has to work for whatever was left, except where a damaged flag says that
            // samples are inside the file. Those could not be written back, so then it must fail.
            EXPECT_EQ(instrument.Save(&elsewhere) == 0, !instrument.hasEmbeddedSamples());
        }
        return status;
    };
    // Below 124 bytes the object for the instrument itself is incomplete. From there on loading
    // succeeds, and objects that are cut off are left out.
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_EQ(use(whole.substr(0, length)), length < 124 ? kNoInstrument : 0) << length;
    // The seed is fixed, so a failure can be repeated: every run damages the same bytes in the
    // same way.
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        auto damaged = whole;
        // One to eight bytes are changed. Two out of three times the new value is random, and
        // otherwise it is 0 or 0xFF, which make the very small, very large and negative numbers
        // that random bytes seldom form.
        for (auto count = random() % 8 + 1; count > 0; --count)
            damaged[random() % damaged.size()] = char(random() % 3 ? random() : 0xFF * (random() % 2));
        // Any status is allowed here. What counts is that use() gets through loading, reading and
        // saving.
        use(damaged);
    }
}

TEST(InstrumentFiles, surviveWhatGoesWrong)
{
    SoundInstrument sounds;
    const auto file = sounds.pathTo("a.ovt");
    // The instrument has not been loaded or saved yet, so there is no path to fall back on.
    EXPECT_EQ(sounds.instrument.Save(), kParamErr);
    ASSERT_EQ(sounds.instrument.Save(&file), 0);
    const auto saved = contentsOf(file.GetPath());

    // A full disk.
    sounds.instrument.AddObject(std::make_unique<CSamplerGroup>(1));
    {
        // The saved instrument has more than 4000 bytes, so writing stops partway and not at the
        // start.
        const FileSizeLimit limit(1000);
        EXPECT_NE(sounds.instrument.Save(), 0);
        const auto other = sounds.pathTo("b.ovt");
        EXPECT_NE(sounds.instrument.Save(&other, &other), 0);
    }
    // The old file must survive whole, which rules out writing over it directly. The instrument
    // keeps its path and stays marked as modified, so the change still counts as unsaved, and no
    // partial second file remains.
    EXPECT_EQ(contentsOf(file.GetPath()), saved);
    EXPECT_EQ(sounds.instrument.file(), file);
    EXPECT_TRUE(sounds.instrument.header.flags & kObjectModified);
    EXPECT_FALSE(sounds.pathTo("b.ovt").Exists());

    // A file that the host uses.
    CMDPelionInterface::SetCheckFileUsageCB([](const CFileRef&) -> short { return kFileBusy; });
    EXPECT_EQ(sounds.instrument.Save(&file), kFileBusy);
    // The callback is static and would make saving fail in later tests, too.
    CMDPelionInterface::SetCheckFileUsageCB(nullptr);
    EXPECT_EQ(contentsOf(file.GetPath()), saved);
}

// Loading an instrument from a shared folder can save it again, as when its samples have moved.
TEST(InstrumentFiles, replaceALinkThatSomebodyElseHasPutInTheirPlace)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    fs::permissions(folder.path(), fs::perms(0755));
    const fs::path lyrics = folder.write("lyrics.txt", "mine"), path = folder.path() / "Square.ovt";
    const CFileRef file(path.c_str());
    ASSERT_EQ(CSamplerInst(true).Save(&file), 0);
    CSamplerInst loaded(true);
    ASSERT_EQ(loaded.Load(file), 0);
    // The path is exchanged after loading, so the instrument still takes it for the file it came
    // from.
    fs::remove(path);
    fs::create_symlink(lyrics, path);
    if (!giveToStranger(path))
        GTEST_SKIP() << "only the administrator can make links for others";
    // Saving has to put a new file in place of the link. Writing through the link would overwrite
    // the lyrics.
    EXPECT_EQ(loaded.Save(), 0);
    EXPECT_EQ(contentsOf(lyrics), "mine");
    EXPECT_FALSE(fs::is_symlink(path));
}

// Opening an instrument may save it again by itself. That must not cost what this version cannot read.
TEST(InstrumentFiles, keepWhatIsNotUnderstood)
{
    SamplerHost host;
    const TemporaryFolder folder;
    writeSound(folder.path() / "a.wav", std::vector<float>(100));
    const auto build = [&](uint32_t flags, uint8_t version) {
        ForeignFile foreign(ByteOrder::Big);
        foreign.add(0, flags, "Inst", 40);
        foreign.add(1, 0, "Zone", 108, { { 16, 100 }, { 88, -1 }, { 92, 0 } }, { { 7, 127 } });
        foreign.add(1, 0, "Zone", 108, { { 16, 100 }, { 88, -1 }, { 92, flags ? -1 : 1 } }, { { 7, 127 } });
        // With the flag, the sound follows the record and counts in the object's size: 100 frames
        // of 16 bits in one channel are 200 bytes.
        foreign.add(3, flags, "b.wav", flags ? 336 + 200 : 336, { { 4, 100 }, { 8, 44100 }, { 12, 16 }, { 20, 1 } },
                    { { 80, 'x' } });
        foreign.add(3, 0, "a.wav", 336);
        // With version 2 this group is newer than what can be read, while the zones and files
        // around it are still of version 1.
        foreign.add(2, 0, "Newer", 120, {}, {}, version);
        return folder.write("a.ovt", foreign.contents());
    };

    host.answer = 1;  // to be told of the next one, too
    const auto newer = build(0, 2);
    const auto contents = contentsOf(newer);
    // The second round shows that the first one did not write the file: without the newer group in
    // it there would be no second message.
    for (int i = 0; i < 2; ++i) {
        CSamplerInst instrument(false);
        EXPECT_EQ(instrument.Load(CFileRef(newer.c_str())), 0);
        EXPECT_EQ(instrument.data.counts[0], 2);
        // The newer group is not taken in, so saving this instrument would drop it from the file.
        EXPECT_EQ(instrument.data.counts[1], 0);
    }
    EXPECT_EQ(host.messages, std::vector<std::string>(2, "16 a.ovt"));
    EXPECT_EQ(contentsOf(newer), contents);

    // Samples inside the instrument file play, and cannot be lost by saving.
    const auto embedded = build(kObjectEmbeddedAudio, 1);
    CSamplerInst instrument(false);
    EXPECT_EQ(instrument.Load(CFileRef(embedded.c_str())), 0);
    instrument.IncRefCount(false);
    const auto& sample = *instrument.all<CSamplerZone>()[0].file;
    ASSERT_TRUE(sample.audio());
    EXPECT_EQ(sample.audio()->length(), 100);
    // A file written now would hold no samples, so saving is refused while they exist nowhere
    // else.
    EXPECT_EQ(instrument.Save(), kFileWritePermission);
    instrument.DecRefCount();
}

TEST(InstrumentFiles, haveValuesOutOfRangeRepairedWhenTheyLoad)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    const auto file = CFileRef((folder.path() / "a.ovt").c_str());
    CSamplerInst saved(false);
    auto& zone = addSample(saved, writeSound(folder.path() / "a.wav", std::vector<float>(100, 0.5F)));
    zone.group = saved.AddObject(std::make_unique<CSamplerGroup>(0));
    zone.data.keyLow = 90;
    zone.data.keyHigh = 60;
    zone.data.pan = 120;
    zone.group->data.voices = 99;
    zone.group->data.release2 = zone.data.loopCrossfade = INT32_MAX;
    saved.AddObject(std::make_unique<CSamplerDefaults>())->data.numSlots = 1000;
    // Saving writes the values as they are, so the repairs below are the work of loading.
    ASSERT_EQ(saved.Save(&file), 0);

    CSamplerInst loaded(false);
    ASSERT_EQ(loaded.Load(file), 0);
    const auto& repaired = *loaded.all<CSamplerZone>().begin();
    // The low key was above the high one and is brought down to it: 90 and 60 become 60 and 60.
    EXPECT_EQ(repaired.data.keyLow, 60);
    EXPECT_EQ(repaired.data.pan, 100);
    // Not every value goes to the nearest limit. The pan of 120 becomes 100, but 99 voices become
    // 0.
    EXPECT_EQ(repaired.group->data.voices, 0);
    EXPECT_EQ(repaired.group->data.release2, 9999);
    EXPECT_EQ(repaired.data.loopCrossfade, 9999);
    EXPECT_EQ((*loaded.all<CSamplerDefaults>().begin()).data.numSlots, SamplerDefaults::kNumSlots);
}

TEST(InstrumentFiles, thatAreTooLargeAreNeitherLoadedNorSaved)
{
    const SamplerHost host;
    const TemporaryFolder folder;
    const auto file = CFileRef((folder.path() / "a.ovt").c_str());
    CSamplerInst large(false);
    large.AddObject(std::make_unique<CSamplerGroup>(0));
    ASSERT_EQ(large.Save(&file), 0);
    auto contents = contentsOf(file.GetPath());
    // The group was written last, so the final header and record of the file are a complete object
    // that can be repeated.
    const auto group = contents.substr(contents.size() - sizeof(SamplerObject) - sizeof(SamplerGroup));
    // The instrument and its first group are there already, so this many more groups exceed the
    // limit in both the file and the object in memory.
    for (size_t i = 0; i < largest::objectsInInstrument; ++i) {
        contents += group;
        large.AddObject(std::make_unique<CSamplerGroup>(0));
    }
    const auto stranger = folder.write("b.ovt", contents);
    EXPECT_EQ(CSamplerInst(false).Load(CFileRef(stranger.c_str())), kFileTooLarge);
    EXPECT_EQ(large.Save(), kFileTooLarge);
    // The file still has the instrument and one group, 124 + 204 = 328 bytes.
    EXPECT_LT(contentsOf(file.GetPath()).size(), 1000) << "it was not replaced";
}
