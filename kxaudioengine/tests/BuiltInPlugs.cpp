// The engine's own plug-ins: what they show, and what they do to a signal.
#include <gmock/gmock.h>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/PlugIns/MDExternalInstrumentPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDGainerPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDLowLatencySumPlug.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TestDevice.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

// The size told to the plug-in may be smaller than the buffer, which shows how it cuts a text. It
// must not exceed 64, the room there is.
std::string textOf(CPlugIn& plug, short control, Long value, short size = 64)
{
    std::array<char, 64> text {};
    plug.GetControlValueString(control, value, size, text.data());
    return text.data();
}

// One block of four frames, with constants for its inputs.
struct Block {
    // The first two are the main input, the last two the side chain. One that stays empty reaches
    // the plug-in as a null pointer.
    std::array<std::vector<float>, 4> inputs;
    std::array<std::vector<float>, 2> outputs { std::vector<float>(4), std::vector<float>(4) };

    // Takes at most four values, as there are four inputs to fill.
    explicit Block(std::vector<float> values)
    {
        for (size_t i = 0; i < values.size(); ++i)
            inputs[i].assign(4, values[i]);
    }
    // The first frames of both outputs.
    std::pair<float, float> process(MDPlug& plug, Long position)
    {
        // Input i is channel i % 2 of bus i / 2, so input 3 is the right side of the side chain.
        std::array<Channels, 2> in {};
        for (size_t i = 0; i < inputs.size(); ++i)
            in[i / 2][i % 2] = inputs[i].empty() ? nullptr : inputs[i].data();
        std::array<float*, 2> out { outputs[0].data(), outputs[1].data() };
        // Both buses are filled in, but the count is the plug-in's own, so one with a single input
        // bus is told of the first only.
        const MDPlugInputBusList from { .numBuses = plug.numInputBuses,
            .buses = { { { plug.inputBusFormat[0], in[0].data() }, { kBusStereo, in[1].data() } } } };
        const MDPlugOutputBusList to { .numBuses = 1, .buses = { { { plug.outputBusFormat[0], out.data() } } } };
        plug.Process(&from, &to, position, 4, 0, nullptr, kDeviceLevel);
        // Gains may move within a block. A test of such a ramp has to look at the outputs
        // themselves, since these are only their first frames.
        return { outputs[0][0], outputs[1][0] };
    }
};

// An aux that hears the first inputs of a device, and goes to its first outputs.
class InsertTest : public testing::Test {
protected:
    // The features, the device name and the block size are set and the box is added before the
    // scan, and the scan comes before Init in SetUp. The -3 stands for blocks of 512 / 8 = 64
    // frames.
    InsertTest()
    {
        for (const auto feature : { kFeatureSeparateInputDevice, kFeatureStreamSleep, kFeatureReducedEngine })
            CMDConfiguration::SelectFeature(feature, true);
        CMDConfiguration::SetGetStringPreferenceCB([](ESelector, int) { return "Box"; });
        host.preferences[kPrefDeviceBlock] = -3;
        host.devices.add(box);
        ScanCoreAudioDrivers();
    }
    // Init is asserted here because ASSERT_EQ returns from the function, which a constructor does
    // not allow.
    void SetUp() override
    {
        ASSERT_EQ(engine.Init(1, false), 0);
        engine.DrvSetInfo(kDrvStereoStreams, 1);
        const StreamInputDescriptor from { .kind = kInputStream };
        engine.SetStreamInput(kAuxStream, 0, &from);
        engine.SetStreamMode(kAuxStream, 0, kModeStereo);
        connect(kAuxStream);
        engine.StreamSetInfo(kAuxStream, 0, kStreamLive, 1);
        // The second pair of outputs is opened too, because the insert sends its signal there.
        for (short output = 2; output < 4; ++output)
            engine.SetStreamVolume(kOutputStream, output, 90, 90);
    }
    // Volume 90 leaves the level as it is: what the tests expect at the outputs equals what the
    // device hears.
    void connect(short kind)
    {
        engine.SetStreamOutput(kind, 0, 0, 1);
        engine.SetStreamVolume(kind, 0, 90, 90);
        engine.EnableStream(kind, 0, 1);
    }
    // Expects instead of asserting, since ASSERT_EQ cannot be used in a function that returns a
    // value.
    CPlugIn& insert(short id, short kind, Long inputs)
    {
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine.NewPlug(&plug, id, inputs, 2, -1), 0);
        EXPECT_EQ(engine.InsertPlug(plug, kind, 0, 0), 0);
        return *plug;
    }
    // The last frame that each output has played.
    std::vector<float> play(int blocks)
    {
        // Idle runs before the blocks, so what it has to do for changed controls is done when they
        // play.
        engine.Idle();
        box->play(blocks);
        std::vector<float> last;
        // The recording grows from call to call, and back() is its newest frame. At least one
        // block must have been played, for back() needs a channel that is not empty.
        for (const auto& channel : box->played)
            last.push_back(channel.back());
        return last;
    }

    EngineHost host;
    std::shared_ptr<TestDevice> box = std::make_shared<TestDevice>("Box", 4, 4);
    // Declared last and so destroyed first, while the box and the host still exist.
    MDCoreAudioDriver engine;
};

}  // namespace

TEST(BuiltInPlugs, showTheirValues)
{
    MDGainerPlug gainer;
    gainer.SetIO(2, 2, 2);
    MDIOPlug insert;
    insert.SetIO(2, 2, 2);
    MDExternalInstrumentPlug instrument;
    struct Case {
        CPlugIn& plug;
        short control;
        Long value;
        const char* text;
    };
    // The controls count from 0 and the texts show an offset: the gainer's level is value - 96
    // (120 is +24), its balance value - 100, the insert's level value - 24 and its delay value -
    // 500 (544 is +44).
    for (const auto& [plug, control, value, text] :
        { Case { gainer, 1, 120, "+24" }, { gainer, 1, 96, "0" }, { gainer, 2, 2, "Inv. L" }, { gainer, 3, 50, "-50" },
            { gainer, 4, 1, "SwapLR" }, { gainer, 0, 1, "Inv." }, { insert, 1, 0, "-24" }, { insert, 2, 2, "3-4" },
            { insert, 2, 0, "---" }, { insert, 8, 544, "+44" }, { insert, 0, 1, "---" }, { instrument, 3, 3, "3" },
            { instrument, 1, 0, "---" } })
        EXPECT_EQ(textOf(plug, control, value), text) << control << " " << value;

    std::array<char, 20> name {};
    instrument.PlugName(10, name.data());
    EXPECT_STREQ(name.data(), "External");
    // The name has 19 characters, so with its terminator it just fits into the 20.
    instrument.PlugMenuName(20, name.data());
    EXPECT_STREQ(name.data(), "External Instrument");
    EXPECT_EQ(gainer.PlugInfoText(kInfoCategory), "Utility");
    EXPECT_EQ(insert.GetControlValueLimit(2), 0) << "it is in no engine";
    EXPECT_EQ(insert.GetControlFlags(7), 0x141);
    EXPECT_EQ(insert.PlugInfo(kInfoControlCount), 9);
    EXPECT_EQ(gainer.CopyControlName(3), "Balance");
}

TEST(BuiltInPlugs, takeTypedValues)
{
    MDGainerPlug gainer;
    gainer.SetIO(2, 2, 2);
    struct Case {
        short control;
        const char* text;
        Long value;
    };
    // A value of -1 stands for a text that cannot be read, and then the call must fail as well.
    // "99" is not an error: it is held at the maximum, 120 or +24 dB.
    for (const auto& [control, text, value] : {Case {1, "-20", 76}, {1, "+6", 102}, {1, "6", 102}, {1, "99", 120},
             {1, "loud", -1}, {2, "Inv. L", 2}, {3, "-50", 50}}) {
        Long found = 0;
        EXPECT_EQ(gainer.GetControlValueFromString(control, text, found), value < 0 ? -1 : 0) << text;
        EXPECT_EQ(found, value) << text;
    }
    // The control is moved first, so that the default cannot be mistaken for the present value.
    gainer.SetControlValue(1, 20);
    EXPECT_EQ(gainer.GetControlValueDefault(1), 96) << "an emptied field returns to 0 dB";
}

TEST(BuiltInPlugs, aGainerHasTheControlsThatItsChannelsNeed)
{
    struct Case {
        Long configuration;
        Long controls;
    };
    for (const auto& [configuration, controls] : { Case { 0, 3 }, { 1, 4 }, { 2, 5 } }) {
        MDGainerPlug gainer;
        gainer.SetIO(0, 0, configuration);
        EXPECT_EQ(gainer.PlugInfo(kInfoControlCount), controls);
    }
}

TEST(BuiltInPlugs, aGainerChangesBothSides)
{
    struct Case {
        std::vector<std::pair<short, Long>> settings;
        std::pair<float, float> result;
    };
    // Control 1 at 76 is -20 dB, a tenth. Control 3 at 150 is a balance of +50, which halves the
    // left side and leaves the right one alone; at 0 the right side is silent. Control 4 swaps the
    // sides with 1, and with 2 gives both their mean, (0.5 + 0.25) / 2 = 0.375.
    const std::vector<Case> cases {
        { {}, { 0.5F, 0.25F } },
        { { { 1, 76 } }, { 0.05F, 0.025F } },
        { { { 2, 2 }, { 3, 150 } }, { -0.25F, 0.25F } },
        { { { 2, 1 }, { 3, 0 } }, { -0.5F, 0.0F } },
        { { { 4, 1 } }, { 0.25F, 0.5F } },
        { { { 4, 2 } }, { 0.375F, 0.375F } },
    };
    for (const auto& [settings, result] : cases) {
        // Each case has a new gainer, whose first block starts at the gain that is set. With a
        // used one, the first frame would still be on its way from the former gain.
        MDGainerPlug gainer;
        gainer.SetIO(0, 0, 2);
        for (const auto& [control, value] : settings)
            gainer.SetControlValue(control, value);
        Block block({ 0.5F, 0.25F });
        const auto [left, right] = block.process(gainer, 0);
        EXPECT_NEAR(left, result.first, 1e-6);
        EXPECT_NEAR(right, result.second, 1e-6);
    }
}

TEST(BuiltInPlugs, aGainerMovesToItsNewGainWithinABlock)
{
    MDGainerPlug gainer;
    gainer.SetIO(0, 0, 0);
    Block block({ 1.0F });
    block.process(gainer, 100);
    gainer.SetControlValue(2, 1);
    // Position 104 follows on the four frames from 100, so the gain goes from 1 to -1 in four
    // steps of 0.5, and the last frame has reached it.
    block.process(gainer, 104);
    EXPECT_THAT(block.outputs[0], ElementsAre(0.5F, 0.0F, -0.5F, -1.0F));
    gainer.SetControlValue(2, 0);
    // Position 1000 does not follow on 104 + 4. After such a jump there is nothing to join
    // smoothly, and the new gain holds from the first frame.
    block.process(gainer, 1000);
    EXPECT_THAT(block.outputs[0], Each(1.0F));

    MDGainerPlug stereo;
    stereo.SetIO(0, 0, 2);
    Block sides({1.0F, 0.0F});
    sides.process(stereo, 100);
    stereo.SetControlValue(4, 1);
    sides.process(stereo, 104);
    // The left output moves from the left input, 1, to the right one, 0, in steps of a quarter.
    EXPECT_THAT(sides.outputs[0], ElementsAre(0.75F, 0.5F, 0.25F, 0.0F)) << "the sides are swapped without a crack";
}

TEST(BuiltInPlugs, aSummingNodeAddsItsSideChain)
{
    MDLowLatencySumPlug sum;
    sum.SetIO(0, 0, kBusStereo);
    EXPECT_EQ(sum.numInputBuses, 2);
    Block block({ 0.5F, 0.25F, 0.125F, 0.125F });
    // Left is 0.5 + 0.125 and right 0.25 + 0.125. These fractions are exact in binary, so the sums
    // can be compared without a tolerance.
    EXPECT_EQ(block.process(sum, 0), std::pair(0.625F, 0.375F));
}

TEST_F(InsertTest, sendsTheSignalThroughTheDevice)
{
    box->heard = { 0.25F, 0.5F };
    box->loopBack = 300;
    CPlugIn& insert = InsertTest::insert(1, kAuxStream, 2);
    // One value for each pair of the box's four outputs, and 0 for none.
    EXPECT_EQ(insert.GetControlValueLimit(2), 2);
    EXPECT_EQ(textOf(insert, 2, 2), "3-4  (Out 3-4)");
    // Twelve leaves 11 characters and the terminator. The device's name is shortened, and the
    // closing bracket is kept.
    EXPECT_EQ(textOf(insert, 2, 2, 12), "3-4  (Out )");
    insert.SetControlValue(2, 2);
    // The level counts from -24 dB, so this is -6 dB, a factor of 0.501187.
    insert.SetControlValue(1, 24 - 6);
    engine.SetInputMonitoring(1);
    const auto isHalf = [](float value) { return FloatNear(value * 0.501187F, 1e-5F); };
    // The insert has taken the signal away from outputs 1-2 and sends it to 3-4. Without an input
    // chosen for the return, the strip itself is silent.
    EXPECT_THAT(play(20), ElementsAre(0.0F, 0.0F, isHalf(0.25F), isHalf(0.5F))) << "nothing comes back yet";
    insert.SetControlValue(4, 2);
    EXPECT_THAT(play(20), ElementsAre(isHalf(0.25F), isHalf(0.5F), isHalf(0.25F), isHalf(0.5F)));
}

TEST_F(InsertTest, measuresTheWayOutAndBack)
{
    box->heard = { 0.25F, 0.5F };
    box->loopBack = 300;
    box->latencies = { 100, 28 };
    CPlugIn& insert = InsertTest::insert(1, kAuxStream, 2);
    insert.SetControlValue(2, 2);
    insert.SetControlValue(4, 2);
    engine.SetInputMonitoring(1);
    // Reckoned from what the device says: a block and its latency for each way, 64 + 100 + 64 +
    // 28.
    EXPECT_EQ(insert.PlugInfo(kInfoLatency), 256);
    // Starts the measurement. The plug-in asks to be run at all times until it has its result.
    insert.SetControlValue(7, 1);
    EXPECT_EQ(insert.PlugInfo(kInfoAlwaysRuns), 1);
    play(20);
    EXPECT_EQ(insert.PlugInfo(kInfoAlwaysRuns), 0);
    // The signal took 300 frames, 44 more than the 256 reckoned. The control holds this difference
    // plus 500, and the latency now includes it.
    EXPECT_EQ(insert.GetControlValue(8), 544);
    EXPECT_EQ(insert.PlugInfo(kInfoLatency), 300);

    box->loopBack = 0;
    insert.SetControlValue(7, 1);
    // 700 blocks of 64 are 44800 frames, less than a second at 48000. The next 100 make it 51200,
    // which is past it.
    play(700);
    EXPECT_EQ(insert.PlugInfo(kInfoAlwaysRuns), 1);
    play(100);
    EXPECT_EQ(insert.PlugInfo(kInfoAlwaysRuns), 0) << "it gives up after a second";
    // A measurement that fails leaves the former result in place.
    EXPECT_EQ(insert.GetControlValue(8), 544);
}

TEST_F(InsertTest, playsAnInstrumentOutside)
{
    box->heard = { 0, 0, 0.25F, 0.5F };
    CPlugIn& instrument = insert(2, kInstStream, 0);
    connect(kInstStream);
    engine.StreamSetInfo(kInstStream, 0, kStreamSleep, -1);
    engine.StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    // The return comes from inputs 3-4, which is where the box hears the two levels expected
    // below.
    instrument.SetControlValue(3, 2);
    engine.SetInputMonitoring(1);
    engine.GetStream(kInstStream, 0)->tailStart = 0;  // else it is silent for a second, soon after another one woke
    const auto last = play(20);
    EXPECT_EQ(last[0], 0.25F);
    EXPECT_EQ(last[1], 0.5F);
}
