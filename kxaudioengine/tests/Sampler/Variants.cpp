// The hybrid samplers, the sampler's editor, and the extension.
#include <gtest/gtest.h>

#include <fstream>

#include "frameworks/KxDSP/KxDSPEditor.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Sampler/Controls/TextEntry.h"
#include "kxaudioengine/Sampler/MDHybridSampler.h"
#include "kxaudioengine/Sampler/VSL.h"
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/OpenedItems.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using enum MDHybridSampler::Macro;
using enum MDHybridSampler::Variant;

// A hybrid that is ready to play. Its own methods take the numbers of macros, and own() looks at
// the sampler's control that a macro has moved.
struct LoadedHybrid : MDHybridSampler {
    explicit LoadedHybrid(Variant variant) : MDHybridSampler(variant)
    {
        SetIO(0, 2, 0);
        EXPECT_EQ(Load(4096, 44100, 64), 0);
    }
    // The qualified call goes past the hybrid's GetControlValue, which would take the number for
    // that of a macro.
    Long own(short control) { return MDSampler::GetControlValue(control); }
    std::string text(short macro)
    {
        return textWrittenBy(
            [&](short size, char* to) { GetControlValueString(macro, GetControlValue(macro), size, to); });
    }
    // Upward zero crossings in 4096 frames of key 69.
    int periodsPlayed()
    {
        // Key 69 is the root key of the fixture's tone, so it sounds at its recorded pitch.
        const MidiRegion note {.time = 0, .status = 0x90, .data1 = 69, .data2 = 127};
        std::vector<float> sound(4096);
        float* channel = sound.data();
        const MDPlugOutputBusList outputs {1, {{{kBusMono, &channel}}}};
        MidiEvent(&note, false);
        Process(nullptr, &outputs, 0, 4096, 0, nullptr, kDeviceLevel);
        // A tone of 882 Hz gives 882 × 4096 / 44100, about 82 periods. A silent sampler gives 0,
        // so the count also tells whether anything was played.
        int periods = 0;
        for (size_t i = 1; i < sound.size(); ++i)
            periods += sound[i - 1] < 0 && sound[i] >= 0;
        return periods;
    }
};

struct SamplerVariants : testing::Test {
    // A tone of 882 Hz at key 69.
    std::unique_ptr<CSamplerInst> makeInstrument()
    {
        std::vector<float> samples(20'000);
        // A period of 50 samples at 44100 Hz makes the 882 Hz.
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * double(i) / 50));
        auto instrument = std::make_unique<CSamplerInst>(true);
        addSample(*instrument, writeSound(folder.path() / "Tone.wav", samples)).data.rootKey = 69;
        // The instrument is in the file from here on, but the caller must keep the returned object
        // for as long as a sampler is to find it loaded.
        EXPECT_EQ(instrument->Save(&file), 0);
        return instrument;
    }

    SamplerHost host;
    TemporaryFolder folder;
    // Declared after the folder, from whose path it is made: members are initialised in this
    // order.
    const CFileRef file {(folder.path() / "Tone.ovt").c_str()};
};

TEST_F(SamplerVariants, macrosDriveTheSamplersControls)
{
    // One macro may move several controls, each on its own scale: a glide of 70 sets control 15 to
    // 17 and control 17 to 9. The same macro can mean something else in another variant: a volume
    // of 10 gives 200 in control 29 for the basic one, but 64 in control 57 for the morphing one.
    // Where the organ has no such macro, the control stays 0.
    const struct {
        MDHybridSampler::Variant variant;
        short macro;
        Long value;
        short control;
        Long expected;
    } cases[] = {
        {kBasic, kGlide, 70, 15, 17},
        {kBasic, kGlide, 70, 17, 9},
        {kBasic, kGlide, 126, 15, 126},
        {kOrgan, kGlide, 70, 15, 0},
        {kBasic, kCutoffType, 5, 22, 4},
        {kOrgan, kCutoff, 300, 26, 300},
        {kMorph, kMorphAttack, 87, 43, 74},
        {kMorph, kMorphAttack, 87, 51, 80},
        {kBasic, kDecay, 999, 52, 126},
        {kMorph, kMorphAmount, 64, 94, 504},
        {kBasic, kWheelToVibrato, 9, 86, 1134},
        {kOrgan, kRelease, 50, 47, 0},
        {kBasic, kVolume, 10, 29, 200},
        {kMorph, kVolume, 10, 57, 64},
    };
    for (const auto& [variant, macro, value, control, expected] : cases) {
        // A fresh sampler for each case, so that no control keeps what an earlier macro has set.
        LoadedHybrid sampler(variant);
        sampler.SetControlValue(macro, value);
        EXPECT_EQ(sampler.own(control), expected) << macro << " to " << control;
    }
    LoadedHybrid organ(kOrgan);
    // A macro that is disabled in this variant ignores the value: it still reads 0 afterwards.
    organ.SetControlValue(kBass, 2);
    EXPECT_EQ(organ.GetControlValue(kBass), 0);
    EXPECT_EQ(organ.text(kBass), "Disabled");
}

TEST_F(SamplerVariants, eachHybridPlaysAnInstrumentAndFindsItAgainByItsSettings)
{
    auto instrument = makeInstrument();
    std::array<uint8_t, 248> settings;
    // The basic variant comes last because its settings stay in the array and are used after the
    // loop.
    for (const auto variant : {kOrgan, kMorph, kBasic}) {
        LoadedHybrid sampler(variant), copy(variant);
        EXPECT_EQ(sampler.PlugInfo(kInfoNumConfigurations), 1);
        EXPECT_EQ(sampler.outputBusFormat[0], kBusStereo);
        sampler.SetControlValue(kVolume, 40);
        // Value 1 chooses the instrument made above, the one that the copy must then find with
        // nothing but the settings.
        sampler.SetControlValue(kWaveform, 1);
        EXPECT_EQ(sampler.own(kControlVolume), 40);
        ASSERT_EQ(sampler.GetSettings(settings.data()), 248);
        ASSERT_EQ(copy.SetSettings(settings.data(), 248, 0), 0);
        EXPECT_EQ(copy.GetControlValue(kVolume), 40);
        // The copy was never given an instrument directly, so these 82 periods prove that the
        // settings led it to the right one.
        EXPECT_NEAR(copy.periodsPlayed(), 82, 2) << variant;
    }
    // The array holds the settings of the basic variant, which an organ must refuse.
    EXPECT_EQ(LoadedHybrid(kOrgan).SetSettings(settings.data(), 248, 0), kParamErr);

    // With the instrument gone, the settings can only name it, which the text of kWaveform shows
    // at the end.
    instrument = nullptr;
    // Each macro has eight bytes from offset 88 on, two big-endian numbers of four bytes. With 261
    // in the first and 100 in the second, the cutoff has to come out as 787, so the stored 100 is
    // not taken over as it stands.
    bytes::storeBig<uint32_t>(&settings[88 + 8 * kCutoff], 261);
    bytes::storeBig<uint32_t>(&settings[92 + 8 * kCutoff], 100);
    LoadedHybrid old(kBasic);
    ASSERT_EQ(old.SetSettings(settings.data(), 248, 0), 0);
    EXPECT_EQ(old.GetControlValue(kCutoff), 787);
    EXPECT_EQ(old.text(kWaveform), "MISSING: Tone");
}

TEST_F(SamplerVariants, theEditorHasItsOwnScaleForRates)
{
    PlayedSampler played;
    auto& editor = *static_cast<KxDSPEditor*>(played.sampler.MakeEditorNSView(0, TGroupID(0)));
    EXPECT_EQ(played.sampler.PlugInfo(kInfoHasEditor), 1);
    EXPECT_EQ(editor.limit(kControlLFO1Rate), 254);
    // The scale is not linear: the editor's middle, 127 of 254, is a rate of 34, not 63. Each pair
    // is tried in both directions, and on two different controls, so that move() can't pass merely
    // because the value was already there.
    for (const auto& [own, shown] : {std::pair(34, 127), {127, 254}, {12, 44}, {0, 0}}) {
        played.sampler.SetControlValue(kControlLFO1Rate, own);
        EXPECT_EQ(editor.position(kControlLFO1Rate), shown);
        editor.move(kControlLFO2Rate, shown);
        EXPECT_EQ(played.sampler.GetControlValue(kControlLFO2Rate), own);
    }
    // A typed text takes the same way as the mouse: it becomes a position first, and move() turns
    // that into the control's value, 12 for "1/4".
    editor.move(kControlLFO3Rate, editor.positionOfText(kControlLFO3Rate, "1/4").value());
    EXPECT_EQ(played.sampler.GetControlValue(kControlLFO3Rate), 12);

    // Positions 0 to 24 stand for -12 to 12, so "-9" is found at position 3.
    const auto decibels = [](const std::string& entry) {
        return positionOfText(entry, 24, [](Long position) { return std::to_string(position - 12); });
    };
    EXPECT_EQ(decibels("-9"), 3);
    // Text that is only partly a number must yield no position at all, rather than the number that
    // could be read from its beginning.
    for (const char* mistyped : {"--9", "-2-9", "9+", "-", " ", ""})
        EXPECT_EQ(decibels(mistyped), std::nullopt) << mistyped;
}

// Transposes by the number that is its state.
struct Transposer {
    // Belongs to the sampler that plays the instrument; null while there is none.
    void* client = nullptr;
    VSLInterface::Return giveBack = nullptr;
    uint8_t semitones = 0;
};
Transposer& of(void* handle) { return *static_cast<Transposer*>(handle); }
// The entries are matched by their place in the struct, so their order must not change. The handle
// is a Transposer made by the first function and deleted by the second. The last one is called
// with a null state to ask for its size, which is 1 byte.
const VSLInterface kTransposing {
    VSLInterface::kVersion,
    [](void*, int32_t, VSLInterface::Return) -> void* { return new Transposer; },
    [](void* handle) { delete &of(handle); },
    [](void* handle, void* client, int32_t, VSLInterface::Return to) {
        // Events can only be given back after this call has said to whom and through which
        // function.
        of(handle).client = client, of(handle).giveBack = to;
    },
    [](void* handle) { return of(handle).client; },
    [](void* handle, const OVTMidiEvent* event) {
        // The moved event lives on the stack, so it is valid only until giveBack returns.
        const OVTMidiEvent moved {
            event->time, event->status, uint8_t(event->data1 + of(handle).semitones), event->data2};
        of(handle).giveBack(of(handle).client, &moved);
    },
    [](void*, int32_t, int32_t) {},
    [](void*, int32_t) {},
    [](void* handle, const void* state, int32_t) { of(handle).semitones = *static_cast<const uint8_t*>(state); },
    [](void* handle, void* state) { return state ? (*static_cast<uint8_t*>(state) = of(handle).semitones, 1) : 1; },
};

TEST_F(SamplerVariants, theExtensionGetsTheEventsAndItsStateIsSaved)
{
    auto instrument = makeInstrument();
    // The last byte is the one that the extension receives as its state, as the 5 expected below
    // shows. It is saved before this test installs the extension.
    instrument->AddObject(std::make_unique<CSamplerVSLData>(1))->data = {1, 0, 0, 0, 5};
    ASSERT_EQ(instrument->Save(), 0);
    gVSL_Interface = &kTransposing;
    const auto reopen = [&] {
        instrument = std::make_unique<CSamplerInst>(true);
        ASSERT_EQ(instrument->Load(file), 0);
    };
    reopen();
    // Two checks in one: the 5 has arrived from the file, and the 12 put in its place must survive
    // the next save and load.
    EXPECT_EQ(std::exchange(of(instrument->vslHandle).semitones, 12), 5);
    ASSERT_EQ(instrument->Save(), 0);
    reopen();
    {
        // The sampler ends with this block, before the test looks at whether the extension was
        // released from its client.
        PlayedSampler played;
        played.sampler.SetControlValue(kControlInstrument, 1);
        played.press(69, 127, 0.02);
        played.play(0.1);
        // The note comes at 0.02 s, so there is silence until just before it.
        EXPECT_EQ(played.peak(0, 0.019), 0);
        // Twelve semitones up from key 69 double the 882 Hz.
        EXPECT_NEAR(played.frequency(0.03), 1764, 2);
    }
    EXPECT_EQ(of(instrument->vslHandle).client, nullptr);
    // The instrument goes first, while the table is still installed, because its handle came from
    // there.
    instrument = nullptr;
    gVSL_Interface = nullptr;
}

// Whatever lies there is code that would run.
TEST(SamplerExtension, isNotLoadedFromTheFolderIntoWhichAUserUnpacksSounds)
{
    const TemporaryFolder ofUser, ofAllUsers;
    const EnvironmentVariable user {"XDG_DATA_HOME", ofUser.path()}, all {"XDG_DATA_DIRS", ofAllUsers.path()};
    // The file is no library, so nothing of it can run; only the attempt to open it counts.
    for (const auto& folder : {ofUser.path(), ofAllUsers.path()})
        std::ofstream(folder / "VSL.bundle") << "no library";
    // The watching begins after the files are written, so that writing them doesn't count as
    // opening.
    OpenedItems openedOfUser(ofUser.path()), openedOfAll(ofAllUsers.path());
    InitVSL();
    EXPECT_EQ(openedOfUser.take(), std::set<std::string>());
    EXPECT_EQ(openedOfAll.take(), std::set<std::string> {"VSL.bundle"});
}

}  // namespace
