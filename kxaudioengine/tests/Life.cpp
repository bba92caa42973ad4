// Sizes, rates, errors, and an engine that ends before it was whole.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"
#include "platform/testing/Eventually.h"

TEST(Life, blocksFollowTheDeviceAndThePreference)
{
    struct Case {
        int preference;
        Long deviceBlock;
        int factor;
        Long levelBlock;
        Long memBlockLen;
    };
    // Level blocks are whole multiples of the device block: 2048 is 4 times 512, while 768 gives 3
    // times 768, or 2304. Memory blocks are whole multiples of the level block: 66816 is 29 times
    // 2304, the first multiple to reach 65536. With a factor of 4 the last case gets 4 times
    // 65536.
    for (const auto& [preference, deviceBlock, factor, levelBlock, memBlockLen] :
        { Case { 2, 512, 1, 2048, 65536 }, Case { 2, 768, 1, 2304, 66816 }, Case { 0, 64, 4, 512, 262144 } }) {
        EngineHost host;
        host.preferences = { { kPrefProcessBlock, preference }, { kPrefNumBuses, 1 } };
        auto engine = host.makeEngine();
        engine->deviceBlock = deviceBlock;
        ASSERT_EQ(engine->Init(factor, false), 0);
        EXPECT_EQ(engine->parts().sizes.levelBlock[0], levelBlock);
        EXPECT_EQ(engine->parts().sizes.memBlockLen, memBlockLen);
        EXPECT_EQ(engine->parts().sizes.levelBlock[7], deviceBlock);
    }
}

TEST(Life, anEngineCanEndAtAnyTime)
{
    EngineHost host;
    host.makeEngine()->Exit();
    auto engine = host.makeEngine();
    // Without outputs Init() fails, but the same engine can be initialized once it has some.
    engine->parts().sizes.numOutputs = 0;
    EXPECT_EQ(engine->Init(1, false), engineError::kNoOutputs);
    engine->parts().sizes.numOutputs = 2;
    EXPECT_EQ(engine->Init(1, false), 0);
    EXPECT_EQ(engine->Exit(), 0);
    // The streams are gone after the first Exit(), and a second one still returns 0.
    EXPECT_EQ(engine->GetStream(kOutputStream, 0), nullptr);
    EXPECT_EQ(engine->Exit(), 0);
    // release() gives up ownership first, so the unique_ptr does not delete an engine that has
    // already been disposed of.
    engine.release()->DisposeDriver();
}

TEST(Life, threadsTellOnRequestHowTheyAreScheduled)
{
    EngineHost host;
    const auto engine = host.makeEngine();
    // Set before Init(), so that it is in place when the threads start. It is global and is
    // cleared at the end of the test.
    settings::setValue("MD_DebugThreadInfo", true);
    LogCapture log;
    std::string text;
    ASSERT_EQ(engine->Init(1, false), 0);
    EXPECT_TRUE(eventually([&] {
        // What is taken from the log is gathered, so the line is found even if it arrives over
        // several polls.
        text += log.take();
        return text.find("Thread info: processLevel=0, max_priority=") != std::string::npos;
    }));
    settings::setValue("MD_DebugThreadInfo", {});
}

TEST(Life, levelsBeginAheadOfTheDevice)
{
    EngineHost host;
    for (const bool safetyBuffer : { false, true }) {
        auto engine = host.makeEngine();
        engine->m_ownPreferences.options = safetyBuffer;
        ASSERT_EQ(engine->Init(1, false), 0);
        gCPU2InUse = 0;
        // The second round shows that the lead is set anew by each preparation and does not add up
        // after a start.
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(engine->PrepareForMonitoring(), 0);
            const auto& position = engine->parts().state.levelPos;
            EXPECT_EQ(position[0], 3072);
            EXPECT_EQ(position[2], 1024);
            EXPECT_EQ(position[6], safetyBuffer ? 64 : 0);
            EXPECT_EQ(position[7], 0);
            EXPECT_EQ(engine->Started(), 0);
        }
    }
}

TEST(Life, primingComesBeforeTheStart)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    // Taking back a priming that never happened is no error.
    EXPECT_EQ(engine->UnPrime(), 0);
    EXPECT_EQ(engine->Primed(), 0);
    EXPECT_EQ(engine->Prime(), 0);
    EXPECT_EQ(engine->Primed(), 1);
    engine->PrepareForStart(1);
    // The value 2 holds only between PrepareForStart() and EndPrepareForStart().
    EXPECT_EQ(engine->parts().state.synchronous, 2);
    engine->EndPrepareForStart();
    EXPECT_EQ(engine->parts().state.synchronous, 0);
    EXPECT_EQ(engine->DrvGetInfo(kDrvLookAhead), engine->DrvGetInfo(kDrvPosition) + 512);
    EXPECT_EQ(engine->UnPrime(), 0);
    EXPECT_EQ(engine->Primed(), 0);
}

TEST(Life, ratesAreThoseOfTheDevice)
{
    EngineHost host;
    auto engine = host.makeEngine();
    // With false the index runs through a fixed list that ends at index 11. With true it runs
    // through the rates added for the device, so index 0 gives 0 as long as none has been added.
    EXPECT_EQ(engine->GetSupportedSampleRate(11, false), 192000);
    EXPECT_EQ(engine->GetSupportedSampleRate(12, false), 0);
    EXPECT_EQ(engine->GetSupportedSampleRate(0, true), 0);
    engine->AddAvailableHWSampleRate(44100);
    engine->AddAvailableHWSampleRate(48000);
    // The device has no 47000 and runs at 48000, while the engine goes on reporting the rate that
    // was asked for.
    engine->SetSampleRate(47000);
    EXPECT_EQ(engine->DrvGetInfo(kDrvDeviceRate), 48000);
    EXPECT_EQ(engine->GetSampleRate(), 47000);
    // 47000 less 50000 would be negative, so the rate stops at its lower limit of 5000.
    engine->SetVariPitchDelta(-50000);
    EXPECT_EQ(engine->parts().state.currentRate, 5000);
    // With the two rates above, 42 are offered, but only indices 0 to 31 are filled; the rest are
    // dropped.
    for (int i = 0; i < 40; ++i)
        engine->AddAvailableHWSampleRate(96000 + i);
    EXPECT_EQ(engine->GetSupportedSampleRate(32, true), 0);
    EXPECT_NE(engine->GetSupportedSampleRate(31, true), 0);
}

TEST(Life, idleActsOnEachErrorOnce)
{
    EngineHost host;
    auto engine = host.makeEngine();
    std::vector<EMsgID> messages;
    CMDPelionInterface::SetMDalertCB([&](EMsgID message, const MessageArgument&, const MessageArgument&) {
        messages.push_back(message);
        return 0;
    });
    auto& errors = engine->parts().errors;
    errors.write(engineError::kDeviceReplaced);
    errors.write(kMemFullErr);
    errors.write(kMemFullErr);
    // Idle() turns the replaced device into a message and goes on to the next error, which it
    // returns. The equal error after that stays in the ring.
    EXPECT_EQ(engine->Idle(), kMemFullErr);
    EXPECT_EQ(engine->Idle(), kMemFullErr) << "the second one of a pair waits for the next call";
    EXPECT_EQ(engine->Idle(), 0);
    EXPECT_EQ(messages, std::vector { kMsgDeviceReplaced });
    // Errors 16 to 20 find no room and are lost, so the oldest ones survive. As they all differ,
    // one call works through them and returns the last, 15.
    for (int i = 0; i < 20; ++i)
        errors.write(i + 1);
    EXPECT_EQ(engine->Idle(), 15) << "the ring holds 15";
    // The callback refers to the local vector of messages, so it must be gone before the test
    // returns.
    CMDPelionInterface::SetMDalertCB(nullptr);
}
