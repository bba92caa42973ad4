// An instrument in memory: its lists and names, and what real-time threads see of it.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "kxaudioengine/Sampler/Samples/RootKeyOfName.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"

namespace {

// An instrument with one sample of 100 frames at 44100 Hz that is always there.
class SmallInstrument {
public:
    // The members are built in the order of their declaration, so the folder is there before the
    // sound is written into it, and m_file is ready when the body hands its address on.
    SmallInstrument() : m_file(writeSound(m_folder.path() / "a.wav", std::vector<float>(100, 0.5F)))
    {
        // The instrument takes the object over, and the plain pointer that comes back is what the
        // fixture goes on using.
        sample = instrument.AddObject(std::make_unique<CSamplerFile>(&m_file));
        addZone();  // keeps the sample in use
    }
    ~SmallInstrument()
    {
        // entryOf and some tests leave a use count behind. All of them are given back here, before
        // the members go.
        while (instrument.isInUse())
            instrument.DecRefCount();
    }
    CSamplerZone& addZone(int low = 0, int high = 127, CSamplerGroup* group = nullptr)
    {
        // The zone gets its number before it is added. The constructor's own zone is the first, so
        // tests find it under number 0.
        auto* zone = instrument.AddObject(std::make_unique<CSamplerZone>(instrument.GetNextIndex(kSamplerZone)));
        zone->file = sample;
        zone->group = group;
        // The end is exclusive: 0 to 100 covers all the frames of the file.
        zone->data.sampleEnd = 100;
        zone->data.keyLow = int8_t(low);
        zone->data.keyHigh = int8_t(high);
        return *zone;
    }
    CSamplerGroup& addGroup()
    {
        return *instrument.AddObject(std::make_unique<CSamplerGroup>(instrument.GetNextIndex(kSamplerGroup)));
    }
    // The zone's entry for a key, or null.
    const ZoneMatrix::Entry* entryOf(const CSamplerZone& zone, int key)
    {
        // Takes one use at most, however often a test asks, and leaves a use that the test has
        // taken itself alone.
        if (!instrument.isInUse())
            instrument.IncRefCount(false);
        // Compiles at each call, so a test may change a zone's fields and ask again at once. The
        // entry returned comes from this compile, so read it before the next one.
        instrument.CompileMatrix();
        // Finds the entry by the zone's reference and its audio, as many zones may lie on the same
        // key.
        return instrument.matrix()->continuationOf(key, zone.reference, sample->audio().get());
    }

    // Declared before the instrument, so it is built earlier and outlives it.
    SamplerHost host;
    CSamplerInst instrument { false };
    CSamplerFile* sample;

private:
    TemporaryFolder m_folder;
    CFileRef m_file;
};

}  // namespace

// A zone plays only where its own range and its group's overlap: 60 to 64 and 62 to 70 leave 62 to
// 64.
TEST(Instruments, listZonesUnderTheKeysThatPlayThem)
{
    SmallInstrument small;
    auto& group = small.addGroup();
    group.data.keyLow = 62;
    group.data.keyHigh = 70;
    auto& zone = small.addZone(60, 64, &group);
    std::string keys;
    // Gathers the keys in one string, so that a failure shows each key that is missing or too
    // many.
    for (int key = 0; key < 128; ++key)
        keys += small.entryOf(zone, key) ? std::to_string(key) + " " : "";
    EXPECT_EQ(keys, "62 63 64 ");

    // With the fixture's first zone, which has all keys, 131 zones now want key 10. The list for a
    // key stops at 128.
    for (int i = 0; i < 130; ++i)
        small.addZone(10, 10);
    small.instrument.CompileMatrix();
    int count = 0;
    // A key's list has no stored length here: an entry with a null zone ends it, even when the
    // list is full.
    for (const auto* entry = small.instrument.matrix()->entries(10); entry->zone; ++entry)
        ++count;
    EXPECT_EQ(count, 128);

    // A zone without samples, a deleted one.
    zone.header.flags |= kObjectDeleted;
    // Key 63 gave an entry above, so it is the flag that takes the zone out of the matrix.
    EXPECT_EQ(small.entryOf(zone, 63), nullptr);
}

TEST(Instruments, playZonesAtTheirLevelAndPitch)
{
    SmallInstrument small;
    auto& zone = small.addZone(20, 30);
    // Volumes are in decibels: 10 to the power of -6 / 20 is 0.501187.
    zone.data.volume = -6;
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->leftGain, 0.501187F);
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->rightGain, 0.501187F);
    // The scale is added in full at the low key and fades to nothing at the high one: key 20 gets
    // -6 + 6 = 0 dB, key 25 gets -6 + 3 = -3 dB and key 30 stays at -6 dB.
    zone.data.volumeKeyScale = 6;  // falls from the low key to the high one
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->leftGain, 1.0F);
    EXPECT_FLOAT_EQ(small.entryOf(zone, 25)->leftGain, float(std::pow(10, -3 / 20.0)));
    EXPECT_FLOAT_EQ(small.entryOf(zone, 30)->leftGain, 0.501187F);

    zone.data.volumeKeyScale = zone.data.volume = 0;
    // Pan only turns down the far side, here the left one by 50 percent. The near side keeps its
    // full gain.
    zone.data.pan = 50;
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->leftGain, 0.5F);
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->rightGain, 1.0F);
    auto& group = small.addGroup();
    zone.group = &group;
    // The group's decibels multiply the zone's gain by 10 to the power of 6 / 20, about 1.995. Its
    // pan to the left halves the right side, as the zone's pan halves the left, so both sides end
    // at 0.5 times that.
    group.data.volume = 6;
    group.data.pan = -50;
    const auto louder = float(std::pow(10, 0.3));
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->leftGain, 0.5F * louder);
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->rightGain, 0.5F * louder);
    // The group's volume still counts: the right side loses the factor 0.5 but keeps the 6 dB.
    zone.data.flags |= kZoneOwnOutput;  // skips the group's pan
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->rightGain, louder);
    // Clears the flag first, so that the group's output counts again. The zone's pan is still 50
    // and the group's -50, yet both sides come out at full gain: a single channel leaves out both
    // pans.
    zone.data.flags = 0;
    group.data.output = 5;  // "11", a single channel
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->leftGain, louder);
    EXPECT_FLOAT_EQ(small.entryOf(zone, 20)->rightGain, louder);

    auto& pitched = small.addZone();
    // Tunes the loop only. The rate at key 72 stays exactly an octave above the root key 60, 2 *
    // 44100 = 88200.
    pitched.data.loopTune = -50;
    EXPECT_FLOAT_EQ(small.entryOf(pitched, 72)->rate, 88200);
    EXPECT_FLOAT_EQ(small.entryOf(pitched, 60)->loopRate, float(44100 * std::exp2(-50 / 1200.0)));
    // Fine tune counts in cents and coarse tune in semitones: 50 - 100 = -50 cents, the same ratio
    // as for the loop above.
    pitched.data.fineTune = 50;
    pitched.data.coarseTune = -1;
    EXPECT_FLOAT_EQ(small.entryOf(pitched, 60)->rate, float(44100 * std::exp2(-50 / 1200.0)));
    pitched.data.fineTune = pitched.data.coarseTune = 0;
    // Without pitch, key 72 plays at the file's own rate, though it lies an octave above the root
    // key.
    pitched.data.flags = kZonePitchOff;
    EXPECT_FLOAT_EQ(small.entryOf(pitched, 72)->rate, 44100);
}

TEST(Instruments, keepZonesInsideTheirSamples)
{
    SmallInstrument small;
    auto& zone = small.addZone();
    // All four positions lie behind the 100 frames. The start falls back to 0, not to the end,
    // which would leave nothing to play. The end and both loop points stop at 100, so the loop is
    // empty.
    zone.data.sampleStart = 150;
    zone.data.sampleEnd = 200;
    zone.data.loopStart = 170;
    zone.data.loopEnd = 180;
    // Reads the data through the entry, as a player does, and before the next compile.
    const auto& played = small.entryOf(zone, 60)->zone->data;
    EXPECT_EQ(played.sampleStart, 0);
    EXPECT_EQ(played.sampleEnd, 100);
    EXPECT_EQ(played.loopStart, 100);
    EXPECT_EQ(played.loopEnd, 100);
    zone.data.sampleStart = -5;
    EXPECT_EQ(small.entryOf(zone, 60)->zone->data.sampleStart, 0);
}

TEST(Instruments, letLinkedGroupsTakeTurns)
{
    // Links by the groups' numbers, -1 for none; then who has the first turn, and who had the one before.
    const struct {
        std::vector<int> links;
        int first;
        std::vector<int> previous;
    } cases[] = {
        { { 1, -1 }, 1, { 1, 0 } },
        { { 1, 2, -1 }, 2, { 2, 0, 1 } },
        { { 1, 2, 3, 0 }, 0, { 3, 0, 1, 2 } },
        { { 0 }, 0, { 0 } },
    };
    for (const auto& c : cases) {
        // A new instrument for each case, so that the groups' numbers start at 0 again.
        SmallInstrument small;
        std::vector<CSamplerGroup*> groups;
        for (size_t i = 0; i < c.links.size(); ++i) {
            groups.push_back(&small.addGroup());
            groups.back()->data.selectBy1 = kSelectByChain;
        }
        // Needs a loop of its own: a link may point to a group with a higher number, which exists
        // only once all are added.
        for (size_t i = 0; i < groups.size(); ++i)
            groups[i]->linked = c.links[i] < 0 ? nullptr : groups[size_t(c.links[i])];
        // The entry does not matter here. The call takes the instrument into use and compiles the
        // matrix.
        small.entryOf(small.addZone(), 60);
        const auto& matrix = *small.instrument.matrix();
        EXPECT_EQ(matrix.numChainGroups, Long(groups.size()));
        for (size_t i = 0; i < groups.size(); ++i) {
            EXPECT_EQ(matrix.groups()[i].isChainActive.get(), int(i) == c.first) << i;
            // Subtracting the start of the array turns the pointer into the group's number.
            EXPECT_EQ(matrix.groups()[i].previous - matrix.groups().data(), c.previous[i]) << i;
        }
    }
}

TEST(Instruments, layZonesOutInRows)
{
    // Zones of groups get their rows first, then those without a group. low and high do not
    // overlap and share row 0, while across touches both and needs row 1. loose overlaps the first
    // zone in row 2 and so moves on to row 3.
    SmallInstrument small;
    auto& group = small.addGroup();
    auto& loose = small.addZone(0, 60);
    auto& low = small.addZone(0, 59, &group);
    auto& high = small.addZone(60, 127, &group);
    auto& across = small.addZone(50, 70, &group);
    small.instrument.CompileMatrix();
    EXPECT_EQ(low.displayRow, 0);
    EXPECT_EQ(high.displayRow, 0);
    EXPECT_EQ(across.displayRow, 1);
    EXPECT_EQ(loose.displayRow, 3);  // row 2 is that of the instrument's first zone, which has all keys
}

// A host edits, reloads and frees an instrument while another thread plays it.
TEST(Instruments, changeWhileTheyPlay)
{
    SmallInstrument small;
    auto& zone = small.addZone();
    small.instrument.IncRefCount(false);
    std::atomic<bool> isDone = false;
    std::atomic<int> wrong = 0;
    std::atomic<int> passes = 0;
    std::thread player([&] {
        // One reader serves the thread for its whole life. Each round then opens a pass, which has
        // to last as long as anything from the matrix is being read.
        Reader reader(ZoneMatrix::players());
        while (!isDone) {
            const Pass pass(reader);
            // Null is to be expected: the host thread gives up the last use in every tenth round,
            // and there may be no matrix until it takes a new one.
            const auto* matrix = small.instrument.matrix();
            for (const auto* entry = matrix ? matrix->entries(60) : nullptr; entry && entry->zone; ++entry) {
                const auto* samples = entry->zone->audio->floats();
                // Every frame of the file is 0.5, so any other value means memory that was freed
                // or a range outside the sample. The errors are counted and checked after the
                // thread has ended.
                for (Long i = entry->zone->data.sampleStart; i < entry->zone->data.sampleEnd; ++i)
                    wrong += samples[i] != 0.5F;
            }
            ++passes;
        }
    });
    // 300 edits may be over before the player has really started, so the loop also waits for 1000
    // passes.
    for (int i = 0; i < 300 || passes < 1000; ++i) {
        zone.data.sampleStart = i % 100;
        small.instrument.CompileMatrix();
        // Gives up the only use, which has to bring the count of sample memory back to 0 at once,
        // although the player is still running.
        if (i % 10 == 0) {
            small.instrument.DecRefCount();
            EXPECT_EQ(CSamplerFile::mAllocatedMem, 0);
            small.instrument.IncRefCount(false);
        }
    }
    isDone = true;
    // Joins before the results are read and before the instrument goes, which the thread refers
    // to.
    player.join();
    EXPECT_EQ(wrong, 0);
    small.instrument.DecRefCount();
    // One release more than uses were taken. The instrument must still count as unused.
    small.instrument.DecRefCount();
    EXPECT_FALSE(small.instrument.isInUse());
}

TEST(Instruments, nameCopies)
{
    // A name that no other zone has stays as it is. Otherwise an ending such as " copy", " copy 1"
    // or " 7" comes off, and the first free one of "copy", "copy 1", "copy 2" and so on is added.
    // Gaps are filled: with "copy 3" taken but not "copy 2", the result is "copy 2".
    const struct {
        std::vector<const char*> others;
        const char* name;
        const char* unique;
    } cases[] = {
        { {}, "Zone", "Zone" },
        { { "Zone" }, "Zone", "Zone copy" },
        { { "Zone", "Zone copy" }, "Zone", "Zone copy 1" },
        { { "Zone", "Zone copy", "Zone copy 1" }, "Zone", "Zone copy 2" },
        { { "Zone", "Zone copy", "Zone copy 1", "Zone copy 3" }, "Zone", "Zone copy 2" },
        { { "Zone", "Zone copy", "Zone copy 3" }, "Zone copy", "Zone copy 1" },
        { { "Zone copy 1" }, "Zone copy 1", "Zone copy" },
        { { "Zone 7" }, "Zone 7", "Zone copy" },
    };
    for (const auto& c : cases) {
        SmallInstrument small;
        for (const auto* other : c.others)
            small.addZone().setName(other);
        auto& zone = small.addZone();
        zone.setName(c.name);
        // The zone is already in the list and has its name, so it must not count as its own
        // double.
        small.instrument.EnsureUniqueNameForObject(&zone);
        EXPECT_EQ(zone.name(), c.unique);
    }
    // Names without room for more stay apart, too.
    SmallInstrument small;
    std::set<std::string> names;
    for (int i = 0; i < 12; ++i) {
        auto& zone = small.addZone();
        zone.setName(std::string(63, 'x'));
        small.instrument.EnsureUniqueNameForObject(&zone);
        // insert reports false for a name that an earlier round has produced.
        EXPECT_TRUE(names.insert(zone.name()).second) << zone.name();
    }
}

TEST(Instruments, sortTheirLists)
{
    SmallInstrument small;
    auto& a = small.addZone(10, 20);
    auto& b = small.addZone(5, 30);
    auto& c = small.addZone(1, 40, &small.addGroup());
    // The fixture's own zone, with all keys and no group.
    auto& d = *small.instrument.FindObject(kSamplerZone, 0);
    // The names are one letter each, so that the joined names spell the order. Sorting by name
    // ignores case, or "D" would come before "b".
    a.setName("b"), b.setName("A"), c.setName("c"), d.setName("D");
    b.data.rootKey = 61;
    a.data.flags = kZoneVelocityOn;
    const auto order = [&](CSamplerInst::ESortOption option) {
        small.instrument.SortObjects(kSamplerZone, option);
        std::string names;
        for (const auto& zone : small.instrument.all<CSamplerZone>())
            names += zone.name();
        return names;
    };
    EXPECT_EQ(order(CSamplerInst::kSortByName), "AbcD");
    // The result is 0 when nothing has to move.
    EXPECT_EQ(small.instrument.SortObjects(kSamplerZone, CSamplerInst::kSortByName), 0);
    EXPECT_EQ(order(CSamplerInst::kSortByID), "DbAc");
    // The root key decides first, and "A" has 61, so it comes last. The others share a root key
    // and follow their low keys 0, 1 and 10.
    EXPECT_EQ(order(CSamplerInst::kSortByKey), "DcbA");
    // Only the root keys are turned round: "A" comes first, while the zones with equal root keys
    // keep their order.
    EXPECT_EQ(order(CSamplerInst::kSortByKeyDescending), "ADcb");
    EXPECT_EQ(order(CSamplerInst::kSortByVelocityDescending), "bADc");
    // Each of these changes the order that the one before has left.
    b.data.flags = kZoneVelocityOn;
    b.data.velocityLow = b.data.velocityHigh = 10;
    EXPECT_EQ(order(CSamplerInst::kSortByVelocity), "AbDc") << "zones without a range come last";
    EXPECT_EQ(order(CSamplerInst::kSortByVelocityDescending), "bADc") << "here too";
    a.group = &small.addGroup();
    // Zones without a group come first, then "c" in the group added first, then "b" in the newer
    // one.
    EXPECT_EQ(order(CSamplerInst::kSortByGroup), "ADcb");
    EXPECT_EQ(order(CSamplerInst::kSortByVoices), "ADcb");  // does not suit zones
    // The zones are not in the order of their numbers now, so the sort has something to move.
    EXPECT_GT(small.instrument.SortObjects(kAllSamplerTypes, CSamplerInst::kSortByID), 0);
}

TEST(Instruments, endDeletedAndUnusedObjects)
{
    SmallInstrument small;
    auto& group = small.addGroup();
    auto& other = small.addGroup();
    other.linked = &group;
    auto& zone = small.addZone(0, 127, &group);
    // The two uses are the zone's group and the link of the other group.
    EXPECT_EQ(small.instrument.CheckZoneUsesObject(&group, false), 2);
    // The flag alone hides the group from searches. What points to it is cleared by
    // CheckDeletedObjects, after which the test no longer touches the group.
    group.header.flags |= kObjectDeleted;
    EXPECT_EQ(small.instrument.FindIndex(kSamplerGroup, &group), -1);
    small.instrument.CheckDeletedObjects();
    EXPECT_EQ(zone.group, nullptr);
    EXPECT_EQ(other.linked, nullptr);
    // Only the other group is left to remove, as no zone is in it.
    EXPECT_EQ(small.instrument.RemoveUnusedGroups(), 1);
    small.instrument.SetObjectFlags(kSamplerZone, kObjectDeleted, 0);
    small.instrument.CheckDeletedObjects();
    // The sample is gone as well, as no zone uses it any more.
    for (const auto count : small.instrument.data.counts)
        EXPECT_EQ(count, 0);
}

TEST(Instruments, knowTheZonesPlayedLast)
{
    SmallInstrument small;
    auto& group = small.addGroup();
    group.data.velocityLow = 64;
    small.addZone(0, 59);
    small.addZone(60, 60, &group);
    auto& soft = small.addZone(60, 60);
    soft.data.flags = kZoneVelocityOn;
    soft.data.velocityHigh = 50;
    // Sets the last note by hand, so nothing has to be played. Key 60 rules out the zone up to 59,
    // and velocity 20 rules out the group that starts at 64 but suits the zone that ends at 50.
    small.instrument.playing.lastKey = 60;
    small.instrument.playing.lastVelocity = 20;
    const auto zones = small.instrument.CopyLastPlayedZonesReferences();
    ASSERT_EQ(zones.size(), 2U);  // and the instrument's first zone
    EXPECT_EQ(zones[1], &soft);
}

TEST(RootKeys, areReadFromNames)
{
    // Without a lowest octave given, octaves start at -2, so C3 is (3 + 2) * 12 = 60 and G8 is
    // 127, the highest key. A8 would be 129 and gives none. Letters inside a word are no note, as
    // in "Web2", but a capital after small letters is, as in "PianoC3".
    const struct {
        const char* name;
        // With 0 the whole name is searched. Any other value picks the number or note around that
        // character: in "100 C3 40", 8 lies in "40", while 3 is a space and gives none.
        int position;
        int key;  // -1: none
    } cases[] = {
        {"Piano_C3.aif", 0, 60},
        {"Piano_60.aif", 0, 60},
        {"Strings-1.aif", 0, -1},
        {"Bass A#1.aif", 0, 46},
        {"C-1.wav", 0, 12},
        {"c_2", 0, 48},
        {"h 2", 0, 59},
        {"#F4", 0, 78},
        {"100 C3 40", 0, 60},
        {"100 C3 40", 1, 100},
        {"100 C3 40", 8, 40},
        {"100 C3 40", 3, -1},
        {"Piano 1234567890", 0, -1},
        {"G8", 0, 127},
        {"A8", 0, -1},
        {"", 0, -1},
        {"3", 0, -1},
        {"Take 20", 0, -1},
        {"Track99 E-2", 0, 4},
        {"PianoC3", 0, 60},
        {"Snare 1", 0, -1},
        {"Crash_2", 0, -1},
        {"Snare1", 0, -1},
        {"CRASH2", 0, -1},
        {"rhodes_c3", 0, 60},
        {"Piano Eb3", 0, 63},
        {"PianoEb3", 0, 63},
        {"Web2", 0, -1},
        {"Re2", 0, -1},
        {"Batería 1", 0, -1},
        {"Straße2", 0, -1},
        {"ピアノC3", 0, 60},
        {"ピアノc3", 0, 60},
        {"Piano–C_3", 0, 60},
        {"bb2", 0, 58},
        {"Cb-2", 0, -1},
        {"Shaker 120 BPM", 0, -1},
        {"Kick 36 24bit 96k", 0, 36},
        {"Intro 60s.wav", 0, -1},
        {"Outro 30 sec.wav", 0, -1},
        {"Piano_60_s.wav", 0, 60},
        {"Tour 2027-01-01 21.45.36.aif", 0, -1},
        {"Loop 2027-01-01 21.45.36 2.wav", 0, -1},
        {"Snare 38.2.wav", 0, 38},
        {"cello_Gs2_forte.wav", 0, 56},
        {"As3", 0, 70},
        {"Cembalo Fis2.wav", 0, 54},
        {"Es3", 0, 63},
        {"This2", 0, -1},
        {"Res2", 0, -1},
        {"Gas2", 0, -1},
        {"CDs2", 0, -1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(rootKeyOfName(c.name, c.position).value_or(-1), c.key) << c.name << " " << c.position;
}

TEST(RootKeys, followTheOctaveOfMiddleC)
{
    // Shifts the note names by an octave against the table above: C4 is (4 + 1) * 12 = 60, and C-2
    // now lies below key 0. Plain numbers such as 36 stay as they are.
    constexpr int lowestOctave = -1;
    for (const auto& [name, key] : {std::pair("C4", 60), {"C-1", 0}, {"G9", 127}, {"C-2", -1}, {"Bass 36", 36}})
        EXPECT_EQ(rootKeyOfName(name, 0, lowestOctave).value_or(-1), key) << name;
}
