// The Channel EQ in its node and in the surround wrapper, held against sox.
#include <gtest/gtest.h>

#include <complex>
#include <fstream>
#include <random>

#include "frameworks/KxDSP/ChannelEQ.h"
#include "frameworks/KxDSP/KxDSPEditor.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "kxaudioengine/Engine/PlugIns/MDMultiMonoPlug.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using Samples = std::vector<float>;
using enum ChannelEQ::Band;
using enum ChannelEQ::BandControl;

// The Channel EQ is the first plug-in of the DSP library, whose ids follow the engine's own.
constexpr short kEQ = kNumOwnPlugIns;
constexpr short kPeakGain = ChannelEQ::control(LowPeak, Gain);
// The gain value that changes nothing, half of the highest value, 480.
constexpr Long kFlat = 240;
// Radians per frame for each hertz at 44.1 kHz: 440 Hz advances by about 0.0627.
constexpr double kTurnsPerHertz = 2 * std::numbers::pi / 44100;

Samples noise(unsigned seed)
{
    // Without the + 1, seeds 0 and 1 would give the same noise, since the generator replaces a
    // zero seed by 1. A seed gives the same samples each time, so a test can call this again to
    // get the input that a slot has had. The level leaves headroom for a boost of 18 dB, about
    // eightfold.
    std::minstd_rand random(seed + 1);
    Samples samples(8192);
    std::ranges::generate(samples, [&] { return std::uniform_real_distribution(-0.03F, 0.03F)(random); });
    return samples;
}

class Equalizer : public testing::Test {
protected:
    Equalizer() { EXPECT_EQ(engine->Init(1, false), 0); }

    MDPlug& make(TAudioBusFormat format)
    {
        CPlugIn* plugIn = nullptr;
        // The EQ itself takes mono and stereo. Wider formats get it inside the surround wrapper,
        // whose ids repeat the order of the plug-ins from kFirstMultiMonoPlugIn on.
        const auto id = short(format > kBusStereo ? kFirstMultiMonoPlugIn + kEQ : kEQ);
        EXPECT_EQ(engine->NewPlug(&plugIn, id, channelCount(format), channelCount(format), -1), 0);
        return dynamic_cast<MDPlug&>(*plugIn);
    }
    static void type(MDPlug& eq, Long control, const std::string& text)
    {
        Long value = 0;
        // The text goes through the control's own parser, so units and decimal commas are tested
        // on the way. A failed ASSERT leaves only this helper, and the test goes on.
        ASSERT_EQ(eq.GetControlValueFromString(short(control), text, value), 0) << text;
        eq.SetControlValue(short(control), value);
    }
    // By channel slot.
    static std::vector<Samples> play(MDPlug& plug, std::vector<Samples> input)
    {
        // The input is taken by value because a plug-in that works in place overwrites it. The
        // slots must be equally long, as the first one gives the number of frames.
        auto output = input;
        std::array<float*, kNumChannelSlots> in {}, out {};
        for (size_t slot = 0; slot < input.size(); ++slot) {
            // A value far above the test signals, so frames that the plug-in leaves unwritten
            // stand out.
            std::ranges::fill(output[slot], 9.0F);
            in[slot] = input[slot].data();
            out[slot] = output[slot].data();
        }
        const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{plug.inputBusFormat[0], in.data()}}}};
        const MDPlugOutputBusList outputs {1, {{{plug.outputBusFormat[0], out.data()}}}};
        plug.Process(&inputs, &outputs, 0, Long(input[0].size()), 0, nullptr, kDeviceLevel);
        // A plug-in that works in place leaves its result in the input buffers, and the output
        // still holds the filler.
        return plug.inPlace ? input : output;
    }
    static std::vector<Samples> noises()
    {
        std::vector<Samples> all;
        for (unsigned slot = 0; slot < kNumChannelSlots; ++slot)
            all.push_back(noise(slot));
        return all;
    }
    Samples throughSox(const Samples& input, const std::string& effect) const
    {
        const auto file = folder.path() / "in.f32";
        // The stream is a temporary that closes at the end of this statement, so the file is
        // complete before sox reads it. Both directions use raw 32-bit floats, 4 bytes a sample.
        std::ofstream(file).write(reinterpret_cast<const char*>(input.data()), std::ssize(input) * 4);
        const auto bytes = outputOf("sox -r 44100 -c 1 '" + file.string() + "' -t f32 - " + effect);
        const auto* samples = reinterpret_cast<const float*>(bytes.data());
        return {samples, samples + bytes.size() / 4};
    }

    EngineHost host;
    // Declared after `host`, so the engine is destroyed first, while its device still exists.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TemporaryFolder folder;
};

double relativeError(const Samples& samples, const Samples& expected)
{
    double error = 0, energy = 0;
    for (size_t i = 0; i < expected.size(); ++i) {
        error += std::pow(samples.at(i) - expected[i], 2);
        energy += std::pow(expected[i], 2);
    }
    // The root of error energy over signal energy: 0.001 means that the difference lies 60 dB
    // below the expected sound. If sox returns nothing, 0 / 0 gives NaN, which fails EXPECT_LT
    // instead of passing. Samples shorter than expected make `at` throw.
    return std::sqrt(error / energy);
}

TEST_F(Equalizer, eachBandAndItsCurveMatchSoxInMonoStereoAndSixChannels)
{
    // Each band is set up by typing into a mono EQ. Its settings are then loaded into all three
    // formats, so this also tests that settings pass between the plain EQ and the surround
    // wrapper. The cuts have no gain, hence the null. The texts differ on purpose in sign, unit
    // and decimal mark.
    const struct {
        ChannelEQ::Band band;
        const char *frequency, *gain, *q, *effect;
    } cases[] = {
        {LowCut, "200", nullptr, "1", "highpass 200 1q"},
        {LowShelf, "200", "+9 dB", "1", "bass 9 200 1q"},
        {LowPeak, "200", "-12,5", "0.1", "equalizer 200 0.1q -12.5"},
        {HighPeak, "2k", "18", "10", "equalizer 2000 10q 18"},
        {HighShelf, "2000", "-6", "1", "treble -6 2000 1q"},
        {HighCut, "2 kHz", nullptr, "1", "lowpass 2000 1q"},
    };
    for (auto [band, frequency, gain, q, effect] : cases) {
        SCOPED_TRACE(effect);
        MDPlug& mono = make(kBusMono);
        type(mono, ChannelEQ::control(band, On), "on");
        type(mono, ChannelEQ::control(band, Frequency), frequency);
        type(mono, ChannelEQ::control(band, Q), q);
        if (gain)
            type(mono, ChannelEQ::control(band, Gain), gain);
        // Neither 200 nor 2000 Hz is a step: sox gets the one that the control has taken.
        const double hertz =
            20 * std::pow(1000, mono.GetControlValue(short(ChannelEQ::control(band, Frequency))) / 1e3);
        // The control covers 20 Hz to 20 kHz in 1000 equal ratios. 200 Hz would need step 333.3,
        // and step 333 is 199.5 Hz.
        std::string exact = effect;
        // Relies on the order of the bands: those up to LowPeak are typed in at 200 Hz, the others
        // at 2000.
        const std::string typed = band <= LowPeak ? "200" : "2000";
        // One step is a factor of 1.0069, so the nearest one is at most about 0.35 % away. A
        // larger error means that the text was misread.
        ASSERT_NEAR(hertz / std::stod(typed), 1, 0.004);
        exact.replace(exact.find(typed), typed.size(), std::to_string(hertz));

        const auto settings = settingsOf(mono);
        for (const auto format : {kBusMono, kBusStereo, kBus5_1}) {
            MDPlug& eq = make(format);
            ASSERT_EQ(eq.SetSettings(settings.data(), Long(settings.size()), 0), 0);
            const auto heard = play(eq, noises());
            for (unsigned slot = 0; slot < kNumChannelSlots; ++slot) {
                // Slots that the format lacks are skipped, as nothing meaningful was played into
                // them.
                if (hasSlot(format, int(slot)))
                    EXPECT_LT(relativeError(heard[slot], throughSox(noise(slot), exact)), 1e-3) << format << slot;
            }
        }

        // The response of sox to one impulse holds its whole frequency response. It is long enough
        // for low and narrow bands to die away.
        Samples impulse(16384);
        impulse[0] = 0.1F;
        const auto response = throughSox(impulse, exact);
        Long count = 0;
        float *x = nullptr, *y = nullptr;
        mono.GetXYPath(0, count, &x, &y);
        ASSERT_EQ(count, 128);
        // Every seventh point is enough, 19 of the 128, as each needs a sum over the whole
        // response.
        for (Long point = 0; point < count; point += 7) {
            std::complex<double> sum;
            // The Fourier sum at the frequency of this point: x runs from 0 to 1 over the same 20
            // Hz to 20 kHz as the control. The factor 10 makes up for the impulse of 0.1.
            for (size_t i = 0; i < response.size(); ++i)
                sum += 10.0 * response[i] * std::polar(1.0, kTurnsPerHertz * 20 * std::pow(1000, x[point]) * double(i));
            // The curve has 0 dB at 0.5 and is 48 dB high, so 0.75 means +12 dB. It ends at -24
            // dB, and so the measured value is limited there as well.
            EXPECT_NEAR((y[point] - 0.5) * 48, std::max(20 * std::log10(std::abs(sum)), -24.0), 0.1) << point;
        }
    }
}

TEST_F(Equalizer, startsExactlyFlatAndGlidesToNewValues)
{
    MDPlug& eq = make(kBusMono);
    Long count = 0;
    float *x = nullptr, *y = nullptr;
    eq.GetXYPath(0, count, &x, &y);
    EXPECT_EQ(std::count(y, y + count, 0.5F), 128);
    // Compared sample by sample without tolerance: a flat EQ must not even round.
    // surroundChannelsFollowTheirGroups depends on this to tell which channels were changed.
    EXPECT_EQ(play(eq, {noise(0)})[0], noise(0));

    Samples heard;
    const std::pair<Long, Long> moves[] = {{kPeakGain, 360}, {ChannelEQ::control(LowCut, On), 1},
        {ChannelEQ::control(LowPeak, Frequency), 1000}, {ChannelEQ::kOutputGain, 0}, {kPeakGain, kFlat}};
    for (const auto& [control, value] : moves) {
        Samples sine(3000);
        // The phase runs on from one stretch to the next, so a break in the sound can only come
        // from the EQ.
        for (size_t i = 0; i < sine.size(); ++i)
            sine[i] = float(0.1 * std::cos(kTurnsPerHertz * 440 * double(heard.size() + i)));
        eq.SetControlValue(short(control), value);
        std::ranges::copy(play(eq, {sine})[0], std::back_inserter(heard));
    }
    double click = 0;
    // For a steady sine, each sample is 2 cos(w) times the last one minus the one before, whatever
    // its level and phase. The remainder is therefore close to zero while values glide, and it
    // jumps where the sound breaks.
    for (size_t i = 2; i < heard.size(); ++i)
        click = std::max(click, std::abs(heard[i] - 2 * std::cos(kTurnsPerHertz * 440) * heard[i - 1] + heard[i - 2]));
    EXPECT_LT(click, 0.004);
    // With the peak flat again, the output gain at 0 leaves -24 dB: 0.1 * 10^(-24 / 20) = 0.0063.
    // The last 500 frames hold about five periods of 440 Hz, so the maximum finds the crest.
    EXPECT_NEAR(*std::max_element(heard.end() - 500, heard.end()), 0.0063, 0.0002);
}

TEST_F(Equalizer, aBandThatWasFlatJoinsALowToneWithoutAClick)
{
    for (const auto band : {LowPeak, HighPeak, HighShelf}) {
        MDPlug& eq = make(kBusMono);
        Samples sine(4000);
        for (size_t i = 0; i < sine.size(); ++i)
            sine[i] = float(0.1 * std::cos(kTurnsPerHertz * 55 * double(i)));
        // Lets the flat EQ run on the tone first, so that the band has a past to join. 4000 frames
        // are 4.99 periods of 55 Hz, so the second run starts nearly where this one ends.
        play(eq, {sine});
        eq.SetControlValue(ChannelEQ::control(band, Gain), 2 * kFlat);
        const auto heard = play(eq, {sine})[0];
        double click = 0;
        for (size_t i = 2; i < heard.size(); ++i)
            click = std::max<double>(click, std::abs(heard[i] - 2 * heard[i - 1] + heard[i - 2]));
        // The tone's own second difference is about 0.1 * 0.00784^2 = 0.000006. The limit leaves
        // room for the boost but not for a step.
        EXPECT_LT(click, 0.00005) << band;
    }
}

TEST_F(Equalizer, refusesEveryCutOrFlippedSetting)
{
    MDPlug& eq = make(kBusStereo);
    const auto flat = settingsOf(eq);
    // Out of range values are limited, here to 480. The settings loaded below are flat, so the
    // check after the loop shows that refused ones have not changed this gain.
    eq.SetControlValue(kPeakGain, 9999);
    EXPECT_EQ(eq.GetControlValue(kPeakGain), 480);
    for (size_t at = 0; at < flat.size(); ++at) {
        auto flipped = flat;
        // Flips one bit in each byte in turn, while `at` also serves as the length of a cut copy,
        // from 0 up to one byte short.
        flipped[at] ^= 0x10;
        EXPECT_NE(eq.SetSettings(flipped.data(), Long(flipped.size()), 0), 0) << at;
        EXPECT_NE(eq.SetSettings(flat.data(), Long(at), 0), 0) << at;
    }
    EXPECT_EQ(eq.GetControlValue(kPeakGain), 480);
}

TEST_F(Equalizer, surroundChannelsFollowTheirGroups)
{
    MDPlug& eq = make(kBus5_1);
    EXPECT_EQ(eq.PlugInfo(kInfoControlCount), 1626);
    const auto pathOf = [&](Long control) {
        return textWrittenBy([&](short size, char* text) { eq.GetControlPath(short(control), size, text); });
    };
    EXPECT_EQ(pathOf(kPeakGain), "Group A:Low Peak");
    // The wrapper numbers its controls by group: 100 times the group plus the control of the EQ.
    // 1400 is thus group 14, which carries the name of channel 8.
    EXPECT_EQ(pathOf(1400 + kPeakGain), std::string(GetChannelLabel(8)) + ":Low Peak");
    EXPECT_EQ(eq.GetControlValueLimit(100 + kPeakGain), 0) << "group B is not in use";

    static std::vector<std::pair<Long, Long>> reports;
    // The list is static because the callback is a plain function pointer and cannot capture. It
    // is emptied in case the test runs again in the same process.
    reports.clear();
    eq.SetAutomationCallBack(
        [](void*, Long control, TAutoCallbackHint hint) { reports.emplace_back(control, hint); }, nullptr);
    auto* editor = static_cast<KxDSPEditor*>(eq.MakeEditorNSView(0, TGroupID(0)));
    editor->move(kPeakGain, 300);
    EXPECT_EQ(reports, (decltype(reports) {{kPeakGain, 2}}));

    // The left channel joins the flat one; its partner keeps what it had, and the editor lives on.
    eq.SetChannelGroup(TChannelID(0), TGroupID(14));
    editor->move(ChannelEQ::control(LowPeak, Q), 85);
    eq.SetChannelBypass(TChannelID(7), 1);
    const auto changedSlots = [](MDPlug& plug) {
        std::vector<unsigned> slots;
        const auto heard = play(plug, noises());
        for (const unsigned slot : {0U, 1U, 4U, 5U, 7U, 8U}) {
            // An exact comparison works here because a flat or bypassed channel returns its
            // samples unchanged.
            if (heard[slot] != noise(slot))
                slots.push_back(slot);
        }
        return slots;
    };
    // Slot 0 has joined the flat group 14, slot 7 is bypassed and slot 8 belongs to the flat
    // group. The others still follow group A with its raised peak.
    EXPECT_EQ(changedSlots(eq), (std::vector<unsigned> {1, 4, 5}));

    const auto settings = settingsOf(eq);
    MDPlug& copy = make(kBus5_1);
    ASSERT_EQ(copy.SetSettings(settings.data(), Long(settings.size()), 0), 0);
    EXPECT_EQ(changedSlots(copy), (std::vector<unsigned> {1, 4, 5}));
    EXPECT_EQ(settingsOf(copy), settings);
    EXPECT_TRUE(copy.SettingsCompatible(settings.data()));

    // Total size, type code, and the offset of a group.
    for (const size_t at : {0U, 20U, 60U + 4 * 14}) {
        // The offsets start at byte 60 with 4 bytes each, so group 14 has its own at 60 + 56 =
        // 116.
        auto damaged = settings;
        damaged[at] = 0x7F;
        EXPECT_EQ(copy.SetSettings(damaged.data(), Long(damaged.size()), 0), kParamErr) << at;
    }
    auto negativeGroup = settings;
    negativeGroup[28] = 0x80;
    copy.SetSettings(negativeGroup.data(), Long(negativeGroup.size()), 0);
    // The copy had this channel in group 14, so 0 shows that the settings were taken and the
    // negative group was replaced by the first one.
    EXPECT_EQ(copy.GetChannelGroup(TChannelID(0)), 0);
}

TEST_F(Equalizer, speed)
{
    ChannelEQ eq;
    auto left = noise(0), right = noise(1), outLeft = left, outRight = right;
    float* inputs[] = {left.data(), right.data()};
    float* outputs[] = {outLeft.data(), outRight.data()};
    const auto playBlocks = [&] {
        // 640,000 frames, about 14.5 seconds at 44.1 kHz. The same 64 frames are read each time,
        // so memory access hardly counts.
        for (int block = 0; block < 10'000; ++block)
            eq.Process({0, 64, inputs, outputs});
    };
    reportTime("10,000 blocks of 64 frames, flat", timeOf(playBlocks), std::chrono::milliseconds(2));
    for (int band = 0; band < NumBands; ++band) {
        eq.SetControlValue(ChannelEQ::control(ChannelEQ::Band(band), On), 1);
        // Turning a band on is not enough, because a peak or shelf with a flat gain changes
        // nothing.
        eq.SetControlValue(ChannelEQ::control(ChannelEQ::Band(band), Gain), 300);
    }
    reportTime("10,000 blocks of 64 frames, six bands", timeOf(playBlocks), std::chrono::milliseconds(30));
}

}  // namespace
