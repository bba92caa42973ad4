// What a sampler keeps in projects and in instruments.
#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/PlayedSampler.h"

namespace {

using Record = std::array<uint8_t, 1000>;

// The sampler reports a control's position, counted from 0. Adding the minimum from
// gSamplerControl turns it into the value: a control with a minimum of -100 that stands at
// position 30 has the value -70. The index is not checked here, so control has to be one that the
// table contains.
Long valueOf(MDSampler& sampler, int control)
{
    return sampler.GetControlValue(short(control)) + gSamplerControl[size_t(control)].minimum;
}

// Collects values for comparing two samplers as a whole. Controls 0 and 1 are left out, so entry n
// of the result belongs to control n + 2.
std::vector<Long> valuesOf(MDSampler& sampler)
{
    std::vector<Long> values;
    for (int control = 2; control < kNumSamplerControls; ++control)
        values.push_back(valueOf(sampler, control));
    return values;
}

struct Pair {
    Long id;
    Long value;
};
// Builds a settings record by hand. The fixed part takes 88 bytes: the flag for little-endian
// order is at offset 6, the category at 7, the count at 8, three codes start at 12 and the name at
// 24. Pairs of 8 bytes follow, so the first one ends at 96. The count is written as given and need
// not match the pairs, so a test can claim more than there are.
Record recordOf(ByteOrder order, const std::string& instrument, const std::vector<Pair>& pairs, uint32_t count,
                int8_t category = 0)
{
    ByteWriter writer(order);
    writer.write<Long>(1000);
    writer.write<uint16_t>(2);
    writer.write<uint8_t>(order == ByteOrder::Little);
    writer.write<int8_t>(category);
    writer.write<uint32_t>(count);
    for (const auto code : { bytes::fourCC("TRVA"), bytes::fourCC("SAMP"), bytes::fourCC("SAM1") })
        writer.write<uint32_t>(code);
    writer.writeText(instrument);
    // The name always fills 64 bytes, which keeps the pairs at offset 88. It must not be longer
    // than that, since the unsigned difference would wrap around to a huge number.
    writer.writeZeros(64 - instrument.size());
    for (const auto& [id, value] : pairs) {
        writer.write<Long>(id);
        writer.write<Long>(value);
    }
    // What the pairs don't fill stays zero. There is room for 114 of them, as 88 + 114 * 8 = 1000,
    // and the copy does not check this.
    Record record {};
    std::ranges::copy(writer.data(), record.begin());
    return record;
}

}  // namespace

TEST(SamplerSettings, surviveASave)
{
    SineInstrument sine;
    const TemporaryFolder folder;
    const CFileRef file((folder.path() / "Flügel.ovt").c_str());
    ASSERT_EQ(sine.instrument.Save(&file), 0);
    sine.begin();
    auto& sampler = sine.played.sampler;
    for (int control = 4; control < 153; ++control) {
        const auto& info = gSamplerControl[size_t(control)];
        // A third of the way up from the minimum, which is within the range of every control: 0 to
        // 127 gives 42.
        if (info.id != SamplerControlInfo::kNotStored)
            sampler.SetAbsControlValue(control, (2 * info.minimum + info.maximum) / 3);
    }
    Record record;
    // Without a buffer the call still returns the size, so that a caller can make room first.
    EXPECT_EQ(sampler.GetSettings(nullptr), 1000);
    EXPECT_EQ(sampler.GetSettings(record.data()), 1000);
    // Zero stands for big-endian order, as in recordOf().
    EXPECT_EQ(record[6], 0);
    EXPECT_EQ(std::string(record.begin() + 20, record.begin() + 24), "SAM1");

    MDSampler other;
    // The second sampler gets nothing but the record, so it has to find the instrument by the name
    // in it.
    ASSERT_EQ(other.SetSettings(record.data(), 1000, 0), 0);
    EXPECT_EQ(other.PlugInfoText(kInfoFileName), "Flügel.ovt");
    EXPECT_EQ(valuesOf(other), valuesOf(sampler));
    other.SetControlValue(kControlInstrument, 0);
}

TEST(SamplerSettings, keepTheNameOfAMissingInstrument)
{
    SamplerHost host;
    MDSampler sampler;
    auto record = recordOf(ByteOrder::Big, "Gone.ovt", {}, 0);
    // A missing instrument is no error: the settings load, and the host gets a message with the
    // name.
    ASSERT_EQ(sampler.SetSettings(record.data(), 1000, 0), 0);
    EXPECT_EQ(host.messages, std::vector<std::string> { "20 Gone.ovt" });
    std::array<char, 32> text {};
    sampler.GetControlValueString(kControlInstrument, 0, 32, text.data());
    EXPECT_STREQ(text.data(), "MISSING: Gone");
    // The name has to come back out in full, with its extension. If it were dropped here, saving a
    // project while the instrument is away would lose the link to it.
    Record again;
    sampler.GetSettings(again.data());
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(again.data()) + 24), "Gone.ovt");
}

TEST(SamplerSettings, fitTheSamplersThatTheyAreMadeFor)
{
    SamplerHost host;
    // The last argument is the category at offset 7. The same record is accepted or refused
    // depending only on the second argument of the sampler's constructor.
    const auto record = recordOf(ByteOrder::Big, "", {}, 0, 7);
    EXPECT_EQ(MDSampler(0, 0).SetSettings(record.data(), 1000, 0), 0);
    EXPECT_EQ(MDSampler(0, 1).SetSettings(record.data(), 1000, 0), 0);
    EXPECT_EQ(MDSampler(0, 2).SetSettings(record.data(), 1000, 0), kParamErr);
}

TEST(SamplerSettings, areReadNoFartherThanTheyGo)
{
    SamplerHost host;
    for (const auto order : { ByteOrder::Big, ByteOrder::Little }) {
        // The count claims over four billion pairs, so only the size passed to SetSettings can end
        // the reading.
        const auto whole = recordOf(order, "", { { gSamplerControl[kControlVoices].id, 20 } }, 0xFFFFFFFF);
        for (const Long size : { 0, 50, 88, 95, 96, 1000 }) {
            // At least 24 bytes are there even when the size says 0, so data() points to real
            // memory and the refusal comes from the size alone.
            const std::vector<uint8_t> cut(whole.begin(), whole.begin() + std::max(size, 24));
            MDSampler sampler;
            EXPECT_EQ(sampler.SetSettings(cut.data(), size, 0), size < 88 ? kParamErr : 0);
            // Sizes 88 and 95 hold the fixed part but no whole pair: they are accepted, and the
            // voices stay at their default of 16. From 96 on the first pair counts.
            EXPECT_EQ(valueOf(sampler, kControlVoices), size >= 96 ? 20 : 16) << size;
        }
    }
}

TEST(SamplerSettings, ofOlderSamplersBecomeModulations)
{
    SamplerHost host;
    const auto load = [](MDSampler& sampler, const std::vector<Pair>& pairs) {
        const auto record = recordOf(ByteOrder::Big, "", pairs, uint32_t(pairs.size()));
        EXPECT_EQ(sampler.SetSettings(record.data(), 1000, 0), 0);
    };
    const auto slotOf = [](MDSampler& sampler, int slot) {
        std::vector<Long> values;
        for (const auto control : { kSlotDestination, kSlotSource, kSlotVia, kSlotAmount, kSlotAmountVia })
            values.push_back(valueOf(sampler, slotControl(slot, control)));
        return values;
    };
    using Slot = std::vector<Long>;
    // One sampler takes all the records in turn, so each load also shows that nothing stays behind
    // from the one before.
    MDSampler sampler;
    load(sampler, { { 47, 0 }, { 70, 0 }, { 71, 127 } });
    // The three old pairs together make one amount of 1000 in slot 1. The next record has the same
    // pairs in another order, and the slot is back at 343.
    EXPECT_EQ(slotOf(sampler, 1), (Slot { kDestPitch, kSourceLFO1, 1, 0, 1000 }));
    load(sampler, { { 71, 127 }, { 47, 0 }, { 70, 0 } });  // in another order they mean nothing
    EXPECT_EQ(slotOf(sampler, 1), (Slot { kDestPitch, kSourceLFO1, 1, 0, 343 }));
    // What one record left over is not taken for a part of the next.
    load(sampler, { { 71, 127 } });
    EXPECT_EQ(slotOf(sampler, 1), (Slot { kDestPitch, kSourceLFO1, 1, 0, 343 }));

    // Old and new controls don't match one to one: five pairs turn into two filter controls, a key
    // control and a whole slot.
    load(sampler, { { 28, 3 }, { 43, 40 }, { 49, 1 }, { 59, 0 }, { 58, -50 } });
    EXPECT_EQ(valueOf(sampler, kControlFilterType), 2);
    EXPECT_EQ(valueOf(sampler, kControlFilterFat), 1);
    EXPECT_EQ(valueOf(sampler, kControlTimeKey), 10);
    EXPECT_EQ(slotOf(sampler, 6), (Slot { kDestPan, kSourceLFO2, 1, 500, 500 }));

    load(sampler, { { 134, 5 }, { 135, 9 }, { 136, 100 }, { 137, -3 }, { 138, 44 }, { 139, -200 } });
    // With no via source, both amounts of a slot are the same, here 100 and below -200.
    EXPECT_EQ(slotOf(sampler, 9), (Slot { kDestCutoff, 5, kSourceNone, 100, 100 }));
    EXPECT_EQ(slotOf(sampler, 8), (Slot { kDestPitch, kSourceVelocity, kSourceNone, -200, -200 }));
}

TEST(SamplerSettings, areStoredInInstruments)
{
    SineInstrument sine;
    sine.begin();
    auto& sampler = sine.played.sampler;
    sampler.SetAbsControlValue(kControlVoices, 7);
    sampler.SetAbsControlValue(kControlLFO1Delay, -3000);
    sampler.StoreParamToInstrument(false);
    // The counts start with type 1 at index 0, hence the -1.
    EXPECT_EQ(sine.instrument.data.counts[kSamplerDefaults - 1], 1);
    const auto values = valuesOf(sampler);
    // Back to the built-in defaults first, or the comparison below would hold even if nothing were
    // recalled.
    sampler.RecallDefaultParam(true);
    EXPECT_EQ(valueOf(sampler, slotControl(6, kSlotDestination)), kDestPan);
    EXPECT_EQ(valueOf(sampler, kControlVoices), 16);
    // Only the instrument is passed, yet the sampler that plays it changes: the call reaches the
    // players of an instrument.
    MDSampler::RecallDefaultSettingsForInstrument(&sine.instrument);
    EXPECT_EQ(valuesOf(sampler), values);

    // A new player of the instrument gets them, too. Storing anew and deleting need the user's consent.
    MDSampler other;
    other.SetControlValue(kControlInstrument, 1);
    EXPECT_EQ(valuesOf(other), values);
    other.SetControlValue(kControlInstrument, 0);
    sampler.SetAbsControlValue(kControlVoices, 8);
    sampler.StoreParamToInstrument(true);
    sampler.DeleteParamFromInstrument();
    // Each of the two calls has asked the host, and its answer so far is no consent, so the stored
    // settings are still there. Answer 2 below lets the deletion happen.
    EXPECT_EQ(sine.host.messages, (std::vector<std::string> { "18", "19" }));
    EXPECT_EQ(sine.instrument.data.counts[kSamplerDefaults - 1], 1);
    sine.host.answer = 2;
    sampler.DeleteParamFromInstrument();
    EXPECT_EQ(sine.instrument.data.counts[kSamplerDefaults - 1], 0);
}

TEST(SamplerSettings, takeTheNearestPositionForValuesOfOtherMakers)
{
    CSamplerInst instrument(false);
    EXPECT_EQ(MDSampler::SetSamplerParam(&instrument, kControlEnv2Release, 10000), 0);
    // The result is what the nearest position leaves over: 98 is the closest to 100, so 2 remain.
    // For control 0 below, the whole value of 5 comes back.
    EXPECT_EQ(MDSampler::SetSamplerParam(&instrument, kControlEnv2Release, 100), 100 - 98);
    EXPECT_EQ(MDSampler::SetSamplerParam(&instrument, kControlEnv2Sustain, 50), 0);
    EXPECT_EQ(MDSampler::SetSamplerParam(&instrument, kControlVoices, 100), 0);
    EXPECT_EQ(MDSampler::SetSamplerParam(&instrument, 0, 5), 5);
    const auto& slots = instrument.all<CSamplerDefaults>()[0].data;
    EXPECT_EQ(slots.ids[0], gSamplerControl[kControlEnv2Release].id);
    // Positions are stored, not the values asked for. The second release has replaced the first in
    // slot 0, so the sustain is in slot 1 and the voices are in slot 2, where 100 has become 64.
    EXPECT_EQ(slots.values[0], 40);
    EXPECT_EQ(slots.values[1], 90);
    EXPECT_EQ(slots.values[2], 64);
}
