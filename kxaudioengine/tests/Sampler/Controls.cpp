// The sampler's controls as a host sees them: names, values and texts.
#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/PlayedSampler.h"

namespace {

// Calls one of the sampler's functions that write into a buffer. The buffer starts out as zeros,
// so a function that writes nothing yields an empty string. The size passed on may be smaller than
// the buffer, to see how a text is shortened, but must not exceed 64.
template <typename Get>
std::string textOf(Get get, short size = 64)
{
    std::array<char, 64> text {};
    get(size, text.data());
    return text.data();
}

// Wraps a sampler so that tests can use std::string and absolute values. The sampler's own
// interface counts positions from 0, and an absolute value is the position plus the control's
// minimum. The volume, for instance, begins at -60, so -7 is position 53.
class Controls {
public:
    explicit Controls(int category = 0) : sampler(0, category)
    {
        MDSampler::UpdateNumInstruments();  // the host of another test had its own
    }
    std::string name(int control, short size = 64)
    {
        return textOf([&](short room, char* text) { sampler.GetControlName(short(control), room, text); }, size);
    }
    std::string unit(int control)
    {
        return textOf([&](short room, char* text) { sampler.GetControlUnit(short(control), room, text); });
    }
    std::string path(int control)
    {
        return textOf([&](short room, char* text) { sampler.GetControlPath(short(control), room, text); });
    }
    // Of an absolute value.
    std::string text(int control, Long value, short size = 64)
    {
        const Long position = value - gSamplerControl[size_t(control)].minimum;
        return textOf([&](short room, char* text) { sampler.GetControlValueString(short(control), position, room, text); },
                      size);
    }
    // The reverse of the step in text(): the sampler returns a position, and adding the minimum
    // gives the absolute value.
    Long value(int control)
    {
        return sampler.GetControlValue(short(control)) + gSamplerControl[size_t(control)].minimum;
    }
    Long find(int control, const std::string& text)
    {
        // The -99 would show up in a test if the sampler reported success without setting a
        // position. A text that is refused gives -1, which is no position either.
        Long position = -99;
        return sampler.GetControlValueFromString(short(control), text, position) == 0 ? position : -1;
    }

    // Declared before the sampler, so that it exists when the sampler is constructed and is
    // destroyed after it.
    SamplerHost host;
    MDSampler sampler;
};

}  // namespace

TEST(SamplerControls, haveTheirNames)
{
    Controls controls;
    EXPECT_EQ(controls.sampler.PlugInfo(kInfoControlCount), 156);
    EXPECT_EQ(controls.name(kControlEnv2Attack), "Env2 (Amp) Attack");
    // A size of 9 leaves room for 8 characters and the closing zero. The name changes to a shorter
    // form that fits and is not just cut off.
    EXPECT_EQ(controls.name(kControlEnv2Attack, 9), "Amp Atck");
    EXPECT_EQ(controls.name(slotControl(0, kSlotAmountVia)), "Amount 1 Via");
    // Slots count from 0 in the code and from 1 in their names. The two digits take the place of
    // the space, so both names are 12 characters long.
    EXPECT_EQ(controls.name(slotControl(9, kSlotAmountVia)), "Amount10 Via");
    // Beyond the last control of either kind of sampler, as they have 156 and 157.
    EXPECT_EQ(controls.name(157), "");
    EXPECT_EQ(controls.path(slotControl(9, kSlotBypass)), "Modulation 10");
    EXPECT_EQ(controls.sampler.GetControlFlags(kControlPitcher), 17 << 24);
    EXPECT_EQ(controls.sampler.GetControlFlags(kControlCutoffOnOff), 0x64);

    // Category 2 is an instrument of its own with fewer things to tell apart, so its names need no
    // envelope number and its volume has no path.
    Controls strings(2);
    EXPECT_EQ(textOf([&](short size, char* text) { strings.sampler.PlugName(size, text); }), "Strings");
    EXPECT_EQ(strings.sampler.PlugInfo(kInfoControlCount), 157);
    EXPECT_EQ(strings.sampler.GetNumBuses(0, 0), 1);
    EXPECT_EQ(strings.name(kControlEnv2Attack), "Attack");
    EXPECT_EQ(strings.name(kControlVolume), "Volume");
    EXPECT_EQ(strings.path(kControlVolume), "");
    // The cutoff turns the filter on and off.
    strings.sampler.SetAbsControlValue(kControlCutoffOnOff, 500);
    EXPECT_EQ(strings.value(kControlCutoff), 500);
    EXPECT_EQ(strings.value(kControlFilter), 1);
    // At 1000, which is written as 100.0, the filter goes off again, although the value is set
    // through the plain cutoff control this time.
    strings.sampler.SetAbsControlValue(kControlCutoff, 1000);
    EXPECT_EQ(strings.value(kControlFilter), 0);
}

TEST(SamplerControls, writeTheirValues)
{
    Controls controls;
    // Nothing is set here: each text is asked for a value that the control need not have. Texts
    // that depend on other controls therefore show the sampler's initial settings, as with the
    // slot amounts. The note names follow from 12 keys to the octave with key 60 in octave 3: key
    // 1 is a C# and 60 - 1 = 59 keys lower, in octave -2.
    const struct {
        int control;
        Long value;
        const char* text;
    } cases[] = {
        { kControlLFO1Rate, 12, "1/4" }, { kControlLFO1Rate, 34, "DC" }, { kControlLFO1Rate, 35, "0.125" },
        { kControlLFO1Rate, 127, "35.00" }, { kControlLevelFixed, -60, "-30.0" }, { kControlBendDown, -1, "Linked" },
        { kControlBendDown, 24, "24(2)" }, { kControlBendDown, 7, "7" }, { kControlMonoMode, 2, "Legato" },
        { kControlVolume, -6, "-6" }, { kControlTranspose, 5, "+5" }, { kControlCutoff, 1000, "100.0" },
        { kControlRandomDetune, 0, "OFF" }, { kControlRandomDetune, 50, "+/- 50" }, { kControlPitcher, 0, "Porta" },
        { kControlCoarseTuneRemote, 60, "C  3" }, { kControlCoarseTuneRemote, 1, "C#-2" },
        { kControlEnv2Attack, 40, "98.406" }, { kControlEnv2Attack, 127, "10000" },
        { kControlEnv2Sustain, 127, "100.00" }, { kControlLFO1Delay, -1, "-9999" },
        { kControlHoldVia, 64, "Ctrl #64" }, { kControlHoldVia, 11, "Ctrl #11 (Expression)" },
        { kControlFilterType, 4, "BP" }, { kControlXFadeType, 2, "Eq.Pow" }, { kControlInstrument, -1, "---" },
        { slotControl(1, kSlotDestination), kDestEnv2Attack, "Env2 Attack (Amp)" },
        { slotControl(1, kSlotSource), kSourceVelocity, "Velocity" },
        { slotControl(1, kSlotAmount), 1000, "1200" },  // slot 2 leads to the pitch
        { slotControl(2, kSlotAmount), 1000, "+100.0" },
    };
    for (const auto& c : cases)
        EXPECT_EQ(controls.text(c.control, c.value), c.text) << c.control << " " << c.value;
    // 12 characters fit, but the full text has 17, so the short form is used.
    EXPECT_EQ(controls.text(slotControl(1, kSlotDestination), kDestEnv2Attack, 13), "Env2 Attck");
    EXPECT_EQ(controls.unit(slotControl(1, kSlotAmount)), "cent");

    // The destination has to be set first, since both the text and the unit of an amount depend on
    // the one stored in the same slot.
    const auto amountFor = [&](eModDest destination, Long amount) {
        controls.sampler.SetAbsControlValue(slotControl(4, kSlotDestination), destination);
        return controls.text(slotControl(4, kSlotAmount), amount) + controls.unit(slotControl(4, kSlotAmount));
    };
    EXPECT_EQ(amountFor(kDestEnv2Attack, -500), "-605.54ms");
    EXPECT_EQ(amountFor(kDestRelativeVolume, 500), "+24dB");
    EXPECT_EQ(amountFor(kDestLFO2Speed, -15), "-0.8%");
    EXPECT_EQ(amountFor(kDestSampleStart, 1000), "100.00%");
}

TEST(SamplerControls, understandWhatIsTyped)
{
    Controls controls;
    // Typed texts lead back to the values that writeTheirValues shows: 35 is the fastest rate in
    // Hertz, at 127, and not the number of a position.
    EXPECT_EQ(controls.find(kControlLFO1Rate, "35"), 127);
    EXPECT_EQ(controls.find(kControlLFO1Rate, "1/4"), 12);
    EXPECT_EQ(controls.find(kControlLFO1Rate, "dc"), 34);
    EXPECT_EQ(controls.find(kControlVolume, "-7"), 53);
    // A comma is taken as a decimal point, and the value is in tenths: 33.3 becomes 333.
    EXPECT_EQ(controls.find(kControlCutoff, "33,3"), 333);
    // The beginning of a name is enough, and capitals do not matter.
    EXPECT_EQ(controls.find(kControlMonoMode, "leg"), 2);
    EXPECT_EQ(controls.find(kControlMonoMode, "nothing"), -1);
    EXPECT_EQ(controls.find(slotControl(0, kSlotSource), "wheel"), -1);
    // Controller 64 is the absolute value 64. Sources begin at -17, so its position is 64 + 17 =
    // 81.
    EXPECT_EQ(controls.find(slotControl(0, kSlotSource), "#64"), 64 + 17);
}

TEST(SamplerControls, stayInTheirRangesAndPairs)
{
    Controls controls;
    auto& sampler = controls.sampler;
    // Positions run from 0 to 63 here. Both neighbours of that range are refused and leave the 16
    // voices as they were.
    EXPECT_EQ(sampler.SetControlValue(kControlVoices, 64), kParamErr);
    EXPECT_EQ(sampler.SetControlValue(kControlVoices, -1), kParamErr);
    EXPECT_EQ(controls.value(kControlVoices), 16);
    const int low = slotControl(2, kSlotAmount);
    const int high = slotControl(2, kSlotAmountVia);
    // The lower end of a pair pushes the upper one along, so that they cannot cross.
    sampler.SetAbsControlValue(low, 300);
    EXPECT_EQ(controls.value(high), 300);
    sampler.SetAbsControlValue(high, -10);
    // Lowering the upper end to -10 has taken the lower one down from 300. The huge value is then
    // ignored; had it been limited to the range instead, the lower end would not still be at -10.
    sampler.SetAbsControlValue(low, std::numeric_limits<Long>::max());
    EXPECT_EQ(controls.value(low), -10);
    for (const Long refused : { 1, 3, 14, 19, 27 }) {
        sampler.SetAbsControlValue(slotControl(2, kSlotDestination), refused);
        EXPECT_EQ(controls.value(slotControl(2, kSlotDestination)), 0);
    }
    for (const Long refused : { 0, -2, -6, -9, -15 }) {
        sampler.SetAbsControlValue(slotControl(2, kSlotSource), refused);
        EXPECT_EQ(controls.value(slotControl(2, kSlotSource)), -1);
    }

    // A new instrument can be chosen once the host has asked how many there are.
    CSamplerInst instrument(true);
    // The sampler goes by the number of instruments it last counted, so position 1 is unknown
    // until GetControlValueLimit() counts again. Position 0 is no instrument, with the value -1,
    // and position 1 is the first one, with the value 0.
    EXPECT_EQ(sampler.SetControlValue(kControlInstrument, 1), kParamErr);
    EXPECT_EQ(sampler.GetControlValueLimit(kControlInstrument), 1);
    EXPECT_EQ(sampler.SetControlValue(kControlInstrument, 1), 0);
    EXPECT_EQ(controls.text(kControlInstrument, 0), "Instrument #1");
    EXPECT_EQ(MDSampler::IsInstrumentInUse(&instrument), 1);
    // Detaching releases the instrument but remembers that the sampler had it, and
    // LoadFrozenInstruments() gives it back.
    EXPECT_TRUE(MDSampler::DetachInstrumentAndReloadLater(&instrument));
    EXPECT_FALSE(instrument.isInUse());
    MDSampler::LoadFrozenInstruments();
    EXPECT_TRUE(instrument.isInUse());
    // The instrument was declared after the controls and is destroyed before them. Choosing none
    // lets go of it while it still exists.
    sampler.SetControlValue(kControlInstrument, 0);
}
