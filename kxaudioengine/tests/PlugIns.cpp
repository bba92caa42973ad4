/*
 * Checks how plug-ins take their format, find their place in a stream, and learn of tempo and
 * control changes. One test sets up a bare TestPlug and another only formats numbers; the others
 * have a host make an engine, which must pass Init before NewPlug and InsertPlug. No test here
 * plays any frames, so the effects are those of the calls themselves, read directly from the
 * plug-in or its stream.
 */
#include <gtest/gtest.h>

#include "kxaudioengine/tests/EngineHost.h"

TEST(PlugIns, takeTheBusesOfTheirConfiguration)
{
    TestPlug plug;
    plug.configurations = { { { 2 }, { 2, 1, 2 } } };
    plug.SetIO(0, 0, 0);
    // One bit for each channel, from the lowest: channels 0 and 1 are a stereo pair, 2 is mono,
    // and 3 and 4 are a pair again.
    EXPECT_EQ(plug.stereoOutputMask, 0b11011U);
    EXPECT_EQ(plug.outputChannels, 5);
    EXPECT_EQ(plug.inputChannels, 2);
    // One output channel and no input, so there is no input bus at all.
    plug.SetIO(0, 1, -1);
    EXPECT_EQ(plug.numInputBuses, 0);
    EXPECT_EQ(plug.outputBusFormat[0], kBusMono);
    plug.SetIO(2, 2, -1);
    EXPECT_EQ(plug.inputBusFormat[0], kBusStereo);
}

TEST(PlugIns, standWhereTheHostPutsThem)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    std::array<CPlugIn*, 4> plugs {};
    for (auto& plug : plugs)
        ASSERT_EQ(engine->NewPlug(&plug, host.kTestPlug, 1, 1, -1), 0);
    engine->InsertPlug(plugs[0], kInstStream, 0, 0);
    engine->InsertPlug(plugs[1], kInstStream, 0, 9);
    engine->InsertPlug(plugs[2], kInstStream, 0, 1);
    engine->InsertPlug(plugs[3], kInstStream, 0, 12345);
    const auto& stream = *engine->GetStream(kInstStream, 0);
    // Positions order the chain but need not be filled: the plug-in at 1 goes before the one put
    // at 9 earlier, and they stand at indexes 1 and 2. Position 12345 leads to the pan chain, so
    // the chain has three.
    ASSERT_EQ(stream.chain.size(), 3U);
    EXPECT_EQ(stream.chain[1].get(), plugs[2]);
    EXPECT_EQ(stream.chain[2].get(), plugs[1]);
    EXPECT_EQ(stream.panChain.front().get(), plugs[3]);
    EXPECT_EQ(static_cast<TestPlug*>(plugs[0])->primed, 1);

    EXPECT_EQ(engine->RemovePlug(plugs[0], kInstStream, 1), -1) << "it stands elsewhere";
    // The failed calls leave the plug-in where it is, which is why it can still be removed from
    // stream 0 next.
    EXPECT_EQ(engine->InsertPlug(plugs[0], kInstStream, 99, 0), kParamErr);
    EXPECT_EQ(engine->RemovePlug(plugs[0], kInstStream, 0), 0);
    EXPECT_EQ(engine->InsertPlug(plugs[0], kBusStream, 0, 0), 0);
    EXPECT_EQ(static_cast<MDPlug*>(plugs[0])->onBus, 1);

    CPlugIn* widening = nullptr;
    ASSERT_EQ(engine->NewPlug(&widening, host.kTestPlug, 1, 2, -1), 0);
    // A plug-in with more outputs than inputs is refused in the chain of the output stream, but
    // taken in the pan chain.
    EXPECT_EQ(engine->InsertPlug(widening, kOutputStream, 0, 0), -1);
    EXPECT_EQ(engine->InsertPlug(widening, kOutputStream, 0, 12345), 0);
    // Starts as a valid pointer, so that null afterwards shows that NewPlug cleared it.
    CPlugIn* none = widening;
    EXPECT_EQ(engine->NewPlug(&none, 999, 2, 2, -1), -1);
    EXPECT_EQ(none, nullptr);
}

TEST(PlugIns, getTheTempoThatWasSetBeforeTheyCame)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    engine->SetTempo(84);
    CPlugIn* plugIn = nullptr;
    ASSERT_EQ(engine->NewPlug(&plugIn, host.kTestPlug, 1, 1, -1), 0);
    engine->InsertPlug(plugIn, kInstStream, 0, 0);
    EXPECT_EQ(static_cast<TestPlug*>(plugIn)->tempo, 84);
    // Reaches a plug-in that already stands in a stream within the call, without a period being
    // played.
    engine->SetTempo(140);
    EXPECT_EQ(static_cast<TestPlug*>(plugIn)->tempo, 140);
}

TEST(PlugIns, changeTheirControlsAtOnceOrInTime)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    CPlugIn* plugIn = nullptr;
    ASSERT_EQ(engine->NewPlug(&plugIn, host.kTestPlug, 1, 1, -1), 0);
    auto& plug = *host.lastPlug;
    EXPECT_EQ(plug.SetControlValueAuto(1, 5, 100), -1) << "without a stream";
    engine->InsertPlug(plugIn, kInstStream, 0, 0);
    EXPECT_EQ(plug.SetControlValueAuto(1, 5, 100), 0);
    // The change for 100 is queued at 96, and the limit is exclusive: nothing is taken before 96,
    // although a change waits exactly there.
    EXPECT_EQ(plug.controlChanges.takeBefore(96), nullptr);
    EXPECT_EQ(plug.controlChanges.nextTimeBefore(1000), 96);

    char text[32];
    EXPECT_EQ(plug.GetControlValueString(0, 1, sizeof text, text), 0);
    EXPECT_STREQ(text, "bypassed");
    EXPECT_EQ(plug.CopyControlName(0), std::nullopt);
    EXPECT_EQ(plug.CopyControlUnitString(3), "U3");

    plug.SetControlValue(0, 1);
    plug.SetControlValue(0, 0);
    // Control 0 is the bypass. The one priming so far comes from InsertPlug; leaving the bypass
    // primes again only after the plug-in has processed, as the second pass shows.
    EXPECT_EQ(plug.primed, 1) << "it had not processed yet";
    plug.hasProcessed = 1;
    plug.SetControlValue(0, 1);
    EXPECT_EQ(plug.GetControlValue(0), 1);
    plug.SetControlValue(0, 0);
    EXPECT_EQ(plug.primed, 2);
}

TEST(PlugIns, writeFixedPointNumbers)
{
    struct Case {
        Long value;
        Long decimals;
        const char* text;
    };
    // The sign of -5 has to survive a whole part of 0. INT32_MIN has no positive counterpart in 32
    // bits, so it cannot simply be negated first.
    for (const auto& [value, decimals, expected] : { Case { 1234, 2, "12.34" }, Case { 5, 2, "0.05" },
             Case { -5, 1, "-0.5" }, Case { 7, 0, "7" }, Case { 0, 3, "0.000" }, Case { INT32_MIN, 0, "-2147483648" } }) {
        // Room for the longest case, 11 characters and the final null.
        char text[16];
        MDFixedToString(text, value, decimals);
        EXPECT_STREQ(text, expected);
    }
}
