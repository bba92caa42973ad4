// Zones and groups by themselves: their settings, and their way over the clipboard.
#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/SamplerHost.h"

using bytes::fourCC;

namespace {

// Sends a value through the static setter and reads it back through the getter. 12345 marks a
// getter that wrote nothing, so a result of 12345 means that the object does not know the code.
template <typename Object>
Long setAndGet(Object& object, uint32_t code, Long value)
{
    Object::CallParameterSetter(&object, code, &value);
    Long stored = 12345;
    Object::CallParameterGetter(&object, code, &stored);
    return stored;
}

}  // namespace

// One zone takes all rows of the table in turn, so each row starts from what the earlier ones
// left. With the high key at 60, a low key of 90 is stored as 60; once the low key is 20, a high
// key of 10 is stored as 20. Do not reorder the rows.
TEST(SamplerObjects, keepSettingsInTheirRanges)
{
    CSamplerZone zone(0);
    const struct {
        uint32_t code;
        Long value;
        Long stored;
    } ofZone[] = {
        { fourCC("Xkrh"), 60, 60 }, { fourCC("Xkrl"), 90, 60 }, { fourCC("Xkrl"), 20, 20 },
        { fourCC("Xkrh"), 10, 20 }, { fourCC("Xkrh"), 200, 127 }, { fourCC("Xkrl"), -1, 0 },
        { fourCC("Xvrh"), 50, 50 }, { fourCC("Xvrl"), 51, 50 }, { fourCC("Xpit"), -80, -50 },
        { fourCC("Xpif"), 80, 50 }, { fourCC("Xlpt"), -80, -50 }, { fourCC("Xouv"), 127, 12 },
        { fourCC("Xoup"), -101, -100 }, { fourCC("Xous"), 7, 6 }, { fourCC("Xpik"), -5, 0 },
        { fourCC("Xlpx"), 10000, 9999 }, { fourCC("Xe1A"), 1, 12345 },
    };
    for (const auto& c : ofZone)
        EXPECT_EQ(setAndGet(zone, c.code, c.value), c.stored) << c.code << " " << c.value;

    CSamplerGroup group(0);
    // Groups know the envelope codes that zones refuse, and refuse the zone's "Xpik", which leaves
    // 12345. The fields are compared as well, so a getter that merely clamps what it returns would
    // not pass.
    EXPECT_EQ(setAndGet(group, fourCC("Xe2R"), -20000), -9999);
    EXPECT_EQ(setAndGet(group, fourCC("Xe1S"), 60), 50);
    EXPECT_EQ(setAndGet(group, fourCC("Xfoc"), -60), -50);
    EXPECT_EQ(setAndGet(group, fourCC("Xpik"), 60), 12345);
    EXPECT_EQ(group.data.release2, -9999);
    EXPECT_EQ(group.data.sustain1, 50);

    Long value = 1;
    // A null object or a null value has to be ignored. The volume is still the 12 to which the
    // table's 127 was limited, not the 1 offered here.
    CSamplerZone::CallParameterSetter(nullptr, fourCC("Xouv"), &value);
    CSamplerZone::CallParameterSetter(&zone, fourCC("Xouv"), nullptr);
    CSamplerZone::CallParameterGetter(&zone, fourCC("Xouv"), nullptr);
    EXPECT_EQ(zone.data.volume, 12);
}

TEST(SamplerObjects, combineConditionsUpToTheFirstEmptyOne)
{
    CSamplerGroup group(0);
    // Each kind sets the bit of its number, and the first 0 ends the list: { 2, 0, 5 } gives 1 <<
    // 2 = 0x4 and never reaches the 5. A kind of 35 counts as 35 - 32 = 3, so with 1 it gives
    // 0x0A.
    const struct {
        std::array<uint8_t, 3> kinds;
        uint32_t mask;
    } cases[] = { { { 0, 3, 5 }, 0 }, { { 2, 0, 5 }, 0x4 }, { { 35, 1, 3 }, 0x0A } };
    for (const auto& c : cases) {
        group.data.selectBy1 = c.kinds[0];
        group.data.selectBy2 = c.kinds[1];
        group.data.selectBy3 = c.kinds[2];
        group.CompileSelectByBitMask();
        EXPECT_EQ(group.selectMask, c.mask);
    }
    // Compiling also writes the reduced kind back into the settings: the 35 has become 3.
    EXPECT_EQ(group.data.selectBy1, 3);
}

TEST(SamplerObjects, giveTheirCopiesOnlyNamesOfTheirOwn)
{
    CSamplerZone zone(3);
    // An unnamed zone is called after its own index plus one. The copy at index 8 is therefore
    // "Zone #9" and does not take over the "Zone #4" of its source.
    EXPECT_EQ(CSamplerZone(8, &zone).name(), "Zone #9");
    zone.setName("Flügel 日本");
    EXPECT_EQ(CSamplerZone(8, &zone).name(), "Flügel 日本");
    CSamplerGroup group(0);
    group.setName("Tür");
    // The header holds one byte for the umlaut, where UTF-8 would need two, and name() converts it
    // back.
    EXPECT_EQ(group.header.name[1], '\x9F');  // older programs read Mac Roman
    const CSamplerGroup copy(5, &group);
    EXPECT_EQ(copy.name(), "Tür");
    // Copying also changes the source, which remembers the reference of its newest copy.
    EXPECT_EQ(group.copyReference, copy.reference);
}

TEST(SamplerObjects, travelOverTheClipboard)
{
    const TemporaryFolder folder;
    CSamplerInst instrument(false);
    auto& zone = addSample(instrument, writeSound(folder.path() / "a.wav", std::vector<float>(100)));
    zone.group = instrument.AddObject(std::make_unique<CSamplerGroup>(0));
    zone.setName("Bösendorfer");
    // Nearly every setting differs from its default, so a field that is lost on the way shows up
    // in the comparison of the whole structure below.
    zone.data.flags = kZoneReverse | kZoneVelocityOn | kZoneOwnOutput;
    zone.data.keyLow = 10;
    zone.data.keyHigh = 20;
    zone.data.velocityLow = 30;
    zone.data.volume = -6;
    zone.data.pan = -100;
    zone.data.output = 5;
    zone.data.fineTune = -3;
    zone.data.sampleStart = 7;
    zone.data.loopFlags = kLoopOn | kLoopEqualPower;
    zone.data.loopStart = 8;
    zone.data.loopEnd = 90;
    zone.data.loopCrossfade = 300;
    const auto bytes = zone.CopySerialization().value();
    EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 8), "oZZXanZX");

    CSamplerZone pasted(1);
    CFileRef sample;
    ASSERT_TRUE(pasted.SetContentWithSerialization(bytes, &sample, true, &instrument));
    EXPECT_EQ(pasted.name(), "Bösendorfer copy");
    EXPECT_EQ(std::string(sample), folder.path() / "a.wav");
    EXPECT_EQ(pasted.group, zone.group);
    // The index of the group is not compared, since the link itself was checked by its pointer
    // just above. It is made equal because memcmp looks at every byte of the structure.
    pasted.data.groupIndex = zone.data.groupIndex;
    EXPECT_EQ(std::memcmp(&pasted.data, &zone.data, sizeof zone.data), 0);

    // Into another instrument, which has a group with the same id.
    CSamplerInst other(false);
    // An equal id is not enough to join a group: the data name the instrument they came from, and
    // a zone pasted elsewhere stays without a group.
    other.AddObject(std::make_unique<CSamplerGroup>(0));
    CSamplerZone elsewhere(1);
    ASSERT_TRUE(elsewhere.SetContentWithSerialization(bytes, nullptr, false, &other));
    EXPECT_EQ(elsewhere.group, nullptr);

    // Damaged data change nothing.
    for (size_t length = 0; length < bytes.size(); ++length) {
        // Every shorter length is tried, from 0 to one byte less than the whole. The zone must
        // keep its default name and its high key of 127 rather than the 20 in the data, so nothing
        // may be stored before all of it has been checked.
        CSamplerZone untouched(1);
        EXPECT_FALSE(untouched.SetContentWithSerialization(std::span(bytes).first(length), nullptr, true, nullptr));
        EXPECT_EQ(untouched.name(), "Zone #2");
        EXPECT_EQ(untouched.data.keyHigh, 127);
    }

    auto& group = *zone.group;
    // With the 5 characters of " copy" this name would have 63. The suffix is then left out as a
    // whole, and the name is not cut.
    group.setName(std::string(58, 'x'));
    group.data.voices = 3;
    group.data.trigger = kTriggerKeyRelease;
    group.data.flags = kGroupNew | kGroupReleaseDecay;
    group.data.releaseDecayTime = 1000;
    group.data.cutoff = -5;
    group.data.hold1 = 11;
    group.data.sustain2 = -12;
    group.data.selectBy1 = kSelectByController;
    group.data.selectController = 64;
    group.data.selectControllerHigh = 63;
    const auto ofGroup = group.CopySerialization().value();
    CSamplerGroup pastedGroup(9);
    ASSERT_TRUE(pastedGroup.SetContentWithSerialization(ofGroup, true));
    EXPECT_EQ(pastedGroup.name(), group.name());  // no room for " copy"
    EXPECT_EQ(std::memcmp(&pastedGroup.data, &group.data, sizeof group.data), 0);
    EXPECT_FALSE(pastedGroup.SetContentWithSerialization(std::span(ofGroup).first(ofGroup.size() - 1), true));
}

TEST(SamplerObjects, describeThemselves)
{
    const TemporaryFolder folder;
    CSamplerInst instrument(false);
    const auto file = writeSound(folder.path() / "a.wav", std::vector<float>(100));
    auto& zone = addSample(instrument, file);
    zone.data.rootKey = 60;
    EXPECT_EQ(zone.CopyDescription(),
              "OVT24 SamplerZone: Zone #1\n Audio File:a.wav, from 0 to 100\n " + std::string(file)
                  + "\n Group: No Group\n Key Range: 0, 127\n Velocity Range: Off, 1, 127\n"
                    " Pitch: root 60, fine 0, tune 0\n Output: vol 0 dB, pan 0, volscale 0\n"
                    " Playback: pitched On, one shot Off, reverse Off\n"
                    " Loop: Off, from 0 to 100, tune 0, Xfade 0, equal power Off\n\n");
    // The file is looked up whenever a description is made, so removing it shows at once, although
    // the instrument still holds the sample.
    std::filesystem::remove(std::string(file));
    EXPECT_NE(zone.CopyDescription().find("File Not found\n"), std::string::npos);
    EXPECT_EQ(CSamplerGroup(0).CopyDescription(),
              "OVT24 SamplerGroup: Group #1\n Key Range: 0, 127\n Velocity Range: 0, 127\n"
              " Output: vol 0 dB, pan 0, routing Main \n Voices: Voices 0 , triggers on Key Down, decay Off, time 0 \n"
              " Filter Offsets: cutoff 0, resonance 0 \n Envelope 1: A 0, H 0, D 0, S 0, R 0 \n"
              " Envelope 2 (Amp): A 0, H 0, D 0, S 0, R 0 \n");
}
