// The plan that follows from the host's settings.
#include <gtest/gtest.h>

#include <algorithm>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

// Each test makes its settings through the engine's host calls, compiles, and then reads the
// finished plan from engine->parts(). Four buses are enabled beforehand, while instruments, aux
// streams and connections are left to the test. Stream indexes count from 0, whereas the remarks
// in the tests count from 1, so index 2 of kBusStream is bus 3.
class Routing : public testing::Test {
protected:
    void SetUp() override
    {
        // Plug-ins are made by the engine, not by the test, so the callback leaves a pointer to
        // the newest one in host.lastPlug. insert() picks it up from there right after NewPlug().
        CMDPelionInterface::SetNewAudioUnitPlugInCB([this](Long) {
            host.lastPlug = new TestPlug;
            host.lastPlug->isGenerator = makeInstruments;
            return host.lastPlug;
        });
        ASSERT_EQ(engine->Init(1, false), 0);
        // This is a global that outlives a test: workIsSpreadOverTheProcessors leaves it at 4,
        // which would spread the streams of later tests over several levels.
        gCPU2InUse = 0;
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        for (short bus = 0; bus < 4; ++bus)
            engine->EnableStream(kBusStream, bus, 1);
    }

    // An instrument that plays into an output number; buses begin at 2.
    TestPlug& addInstrument(short index, short output)
    {
        // The callback reads the flag while NewPlug() runs inside insert(), so it has to be set
        // before that call and cleared after it. Otherwise effects inserted later would become
        // generators, too.
        makeInstruments = true;
        TestPlug& plug = insert(kInstStream, index);
        makeInstruments = false;
        // Numbers 0 and 1 are outputs and go with a last argument of 1. From 2 on they are buses
        // and go with -1, so 4 means the bus of index 2.
        engine->SetStreamOutput(kInstStream, index, output, output < 2 ? 1 : -1);
        engine->EnableStream(kInstStream, index, 1);
        return plug;
    }
    TestPlug& insert(short kind, short index, Long latency = 0)
    {
        CPlugIn* plug = nullptr;
        // An EXPECT and not an ASSERT, because the ASSERT macros return without a value and so
        // cannot stand in a function that returns a reference.
        EXPECT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        // The latency is set before the plug-in is inserted, so it is already there whenever the
        // engine first asks for it.
        host.lastPlug->latency = latency;
        EXPECT_EQ(engine->InsertPlug(plug, kind, index, 99), 0);
        return *host.lastPlug;
    }
    // Compile::Later leaves the work to the next Idle(), as in a running host. Tests look their
    // streams up again with planned() after each call, since a compilation can change what the
    // plan holds.
    const RoutingPlan& compile()
    {
        engine->CompileRouting(Compile::Later);
        engine->Idle();
        return engine->parts().plan.get();
    }
    const PlannedStream& planned(StreamKind kind, size_t index)
    {
        return *engine->parts().plan.get().ofKind[size_t(kind)][index];
    }
    // Addresses stand for the order of processing. That works for streams of one plan which lie in
    // one array in that order; pointers from two plans must not be compared this way.
    bool isBefore(const PlannedStream& a, const PlannedStream& b) { return &a < &b; }

    // The host has to be declared before the engine: it makes the engine, and as members are
    // destroyed in reverse order, it also outlives it.
    EngineHost host;
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    bool makeInstruments = false;
};

TEST_F(Routing, everyStreamComesAfterThoseThatFeedIt)
{
    addInstrument(0, 4);
    addInstrument(1, 0);
    // Output 3 is the bus of index 1. The aux stream then takes that bus as its input instead of
    // being an output of it, so the order must follow inputs as well as outputs.
    engine->SetStreamOutput(kBusStream, 2, 3, -1);
    const StreamInputDescriptor fromBus { .kind = kBusStream, .index = 1 };
    engine->SetStreamInput(kAuxStream, 0, &fromBus);
    engine->SetStreamOutput(kAuxStream, 0, 2, -1);
    engine->SetStreamOutput(kBusStream, 0, 0, 1);
    compile();

    // Instrument 1, bus 3, bus 2, aux 1, bus 1, output 1.
    const PlannedStream* const way[] = { &planned(kInstStream, 0), &planned(kBusStream, 2), &planned(kBusStream, 1),
        &planned(kAuxStream, 0), &planned(kBusStream, 0), &planned(kOutputStream, 0) };
    for (size_t i = 1; i < std::size(way); ++i)
        EXPECT_TRUE(isBefore(*way[i - 1], *way[i])) << i;
    for (const auto* stream : way) {
        EXPECT_TRUE(stream->active);
        EXPECT_EQ(stream->level, 0) << stream->stream->shortName;
    }
    // Nothing was put into instrument 2. Bus index 3 was enabled in SetUp(), but nothing feeds it,
    // so being enabled is not enough to be active.
    EXPECT_FALSE(planned(kInstStream, 2).active);
    EXPECT_FALSE(planned(kBusStream, 3).active);
    EXPECT_EQ(way[3]->input, way[2]);
}

// Bus 4 reaches bus 2 directly and through bus 3.
TEST_F(Routing, twoWaysToABusAreNoLoop)
{
    addInstrument(0, 5);
    engine->SetStreamOutput(kBusStream, 3, 4, -1);
    // Sends count the buses from 0, unlike SetStreamOutput(), which counts them from 2. The 1 here
    // is therefore the bus of index 1, the same one that line three of these settings reaches as
    // output 3.
    engine->SetStreamSendOutput(kBusStream, 3, 0, 1, -1, 0);
    engine->SetStreamOutput(kBusStream, 2, 3, -1);
    engine->SetStreamOutput(kBusStream, 1, 2, -1);
    engine->SetStreamOutput(kBusStream, 0, 0, -1);
    compile();
    for (size_t bus = 0; bus < 4; ++bus) {
        // An offset other than 0 would mean that the bus was taken for part of a loop and is heard
        // later, as in aLoopIsHeardOneLiveBlockLater.
        EXPECT_EQ(planned(kBusStream, bus).delayOffset, 0) << bus;
        EXPECT_EQ(planned(kBusStream, bus).level, 0) << bus;
        if (bus > 0)
            EXPECT_TRUE(isBefore(planned(kBusStream, bus), planned(kBusStream, bus - 1))) << bus;
    }
    for (const auto* output : engine->parts().plan.get().ofKind[kOutputStream])
        EXPECT_TRUE(isBefore(planned(kBusStream, 0), *output)) << "a plug-in may write to it";
}

TEST_F(Routing, keptInstrumentsPlayLiveWithAllThatTheyFeed)
{
    addInstrument(0, 2);
    addInstrument(1, 0);
    engine->SetStreamOutput(kBusStream, 0, 0, 1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    const auto& plan = compile();
    EXPECT_EQ(planned(kInstStream, 0).level, kDeviceLevel);
    EXPECT_EQ(planned(kBusStream, 0).level, kDeviceLevel);
    EXPECT_EQ(planned(kOutputStream, 1).level, kDeviceLevel);
    EXPECT_EQ(planned(kInstStream, 1).level, 0);
    // Without a live instrument the outputs are in levels[0] as well. Here they have moved to the
    // device level with instrument 0 and its bus, so instrument 1 is the one stream left.
    EXPECT_EQ(plan.levels[0].size(), 1U);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLive), 1);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 1, kStreamLive), 0);
    EXPECT_TRUE(engine->GetStream(kInstStream, 0)->isPlanned);
}

TEST_F(Routing, aLoopIsHeardOneLiveBlockLater)
{
    // The instrument plays into bus index 1, which leads to bus index 0, and a send leads from
    // there back to bus index 1.
    addInstrument(0, 3);
    engine->SetStreamOutput(kBusStream, 1, 2, -1);
    engine->SetStreamOutput(kBusStream, 0, 0, 1);
    engine->SetStreamSendOutput(kBusStream, 0, 0, 1, -1, 0);
    compile();
    // The loop may be cut at either bus, so the sum is tested: one offset is -64 and the other 0.
    // Both buses move to the device level, but the instrument, which is outside the loop, stays at
    // level 0.
    const auto& back = planned(kBusStream, 0).delayOffset + planned(kBusStream, 1).delayOffset;
    EXPECT_EQ(back, -64) << "one of the two";
    EXPECT_EQ(planned(kBusStream, 0).level, kDeviceLevel);
    EXPECT_EQ(planned(kBusStream, 1).level, kDeviceLevel);
    EXPECT_EQ(planned(kInstStream, 0).level, 0);
}

TEST_F(Routing, signalsOfDifferentLatencyArriveTogether)
{
    host.preferences[kPrefCompensateAll] = 1;
    addInstrument(0, 2);
    // The instrument reaches bus index 2 in two ways: through bus index 0, which gets the slow
    // plug-in, and by this send through bus index 1, which has none.
    engine->SetStreamSendOutput(kInstStream, 0, 0, 1, -1, 0);
    engine->SetStreamOutput(kBusStream, 0, 4, -1);
    engine->SetStreamOutput(kBusStream, 1, 4, -1);
    engine->SetStreamOutput(kBusStream, 2, 0, -1);
    addInstrument(1, 1);
    TestPlug& slow = insert(kBusStream, 0, 100);
    compile();
    compile();
    // The slower way decides: 100 frames through bus index 0 against 0 through bus index 1. The
    // quick way therefore gets a delay line of 100 - 0 = 100 frames, and the slow way gets none.
    EXPECT_EQ(planned(kBusStream, 2).upstreamDelay, 100);
    EXPECT_EQ(planned(kBusStream, 0).destinations[0].delay, nullptr);
    ASSERT_NE(planned(kBusStream, 1).destinations[0].delay, nullptr);
    EXPECT_EQ(planned(kBusStream, 1).destinations[0].delay->delay(), 100);
    // The plug-in's own latency is kept for its bypass, so that switching it off does not shift
    // the sound against the other way.
    EXPECT_EQ(planned(kBusStream, 0).chain[0].bypassDelay->delay(), 100);
    EXPECT_EQ(planned(kOutputStream, 0).alignment, nullptr);
    ASSERT_NE(planned(kOutputStream, 1).alignment, nullptr);
    // Instrument 1 goes straight to output 1 without any latency, so that output waits 100 frames
    // for output 0.
    EXPECT_EQ(planned(kOutputStream, 1).alignment->delay(), 100);
    EXPECT_EQ(engine->DrvGetInfo(kDrvPlugInDelay), 100);

    // The pointer is compared, not just the length: a new line of the same length would start out
    // empty.
    const auto* line = planned(kBusStream, 1).destinations[0].delay;
    compile();
    EXPECT_EQ(planned(kBusStream, 1).destinations[0].delay, line) << "sound in it would be lost";
    slow.latency = 0;
    compile();
    EXPECT_EQ(planned(kBusStream, 1).destinations[0].delay, nullptr);
    EXPECT_EQ(planned(kOutputStream, 1).alignment, nullptr);
}

TEST_F(Routing, anInstrumentDoesNotMixWhatOthersHear)
{
    CMDPelionInterface::SetNewAudioUnitPlugInCB([&](Long) {
        host.lastPlug = new TestPlug;
        host.lastPlug->isGenerator = 1;
        // No input, and output buses of 2, 2, 2 and 1 channels, which begin at channels 0, 2, 4
        // and 6.
        host.lastPlug->configurations = { { {}, { 2, 2, 2, 1 } } };
        return host.lastPlug;
    });
    CPlugIn* plug = nullptr;
    ASSERT_EQ(engine->NewPlug(&plug, host.kTestPlug, 0, 2, -1), 0);
    engine->InsertPlug(plug, kInstStream, 0, 0);
    engine->EnableStream(kInstStream, 0, 1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    // The source is a bus of the plug-in itself and not a stream. Buses count from 0 here, so bus
    // 2 has channels 4 and 5.
    const StreamInputDescriptor second { .kind = 0, .index = 0, .plugIn = plug, .bus = 2 };
    engine->SetStreamInput(kAuxStream, 0, &second);
    engine->SetStreamMode(kAuxStream, 0, kModeStereo);
    compile();
    // Bits 0 and 1 are the first bus, the instrument's main output. Bits 4 and 5 are bus 2, which
    // the aux stream now plays. Channels 2, 3 and 6 have no listener of their own and are still
    // mixed in.
    EXPECT_EQ(planned(kInstStream, 0).chain[0].extraOutputExclude, 0b110011U);
    EXPECT_EQ(planned(kAuxStream, 0).level, kDeviceLevel) << "with its instrument";
    EXPECT_NE(planned(kAuxStream, 0).memoryRight, nullptr);
    EXPECT_NE(planned(kAuxStream, 0).memoryRight, planned(kAuxStream, 0).memory);
}

TEST_F(Routing, workIsSpreadOverTheProcessors)
{
    for (short i = 0; i < 8; ++i) {
        addInstrument(i, 0);
        // Equal times make the expected split a matter of counting: 8 instruments over three
        // levels give 3, 3 and 2.
        engine->GetStream(kInstStream, i)->processingTime = uint64_t(1000);
    }
    compile();
    // With no further processors in use everything is in one level: 8 instruments and 2 outputs.
    EXPECT_EQ(engine->parts().plan.get().levels[0].size(), 10U);
    gCPU2InUse = 4;
    compile();
    const auto& levels = engine->parts().plan.get().levels;
    std::vector<size_t> instruments;
    for (int level = 0; level < 3; ++level) {
        instruments.push_back(size_t(std::count_if(levels[size_t(level)].begin(), levels[size_t(level)].end(),
            [](const auto* stream) { return stream->kind == kInstStream; })));
    }
    EXPECT_EQ(instruments, (std::vector<size_t> { 3, 3, 2 }));
    // The level with just two instruments is the one that ends with an output.
    EXPECT_EQ(levels[2].back()->kind, kOutputStream) << "what they feed comes last";
    EXPECT_TRUE(levels[3].empty());
}

TEST_F(Routing, outputsCanBeRepeatedByOthers)
{
    auto big = host.makeEngine();
    big->parts().sizes.numOutputs = 6;
    host.preferences[kPrefMirrorPair] = 2;
    ASSERT_EQ(big->Init(1, false), 0);
    big->CompileRouting(Compile::Later);
    big->CompileRouting(Compile::Now);
    const auto& outputs = big->parts().plan.get().ofKind[kOutputStream];
    // Pairs count from 0, so pair 2 is the outputs of index 4 and 5.
    EXPECT_EQ(outputs[0]->mirror, outputs[4]);
    EXPECT_EQ(outputs[1]->mirror, outputs[5]);
    // Pair 3 would begin at index 6, but the six outputs end at index 5, so nothing is repeated.
    host.preferences[kPrefMirrorPair] = 3;
    big->CompileRouting(Compile::Later);
    big->CompileRouting(Compile::Now);
    EXPECT_EQ(big->parts().plan.get().ofKind[kOutputStream][0]->mirror, nullptr);
}

}  // namespace
