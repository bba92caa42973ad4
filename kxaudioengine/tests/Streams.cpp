/*
 * Checks how the engine looks up its streams and how routing, levels, pan and inputs end up in
 * them. The fixture tests start from a freshly initialised engine, make the calls of a host that
 * names streams by kind and number, and then read the resulting stream directly: its destinations,
 * its gains, its input or its memory. Several tests change a setting halfway and repeat a call, so
 * the order of the lines within a test matters. The pan laws are plain functions and are checked
 * without an engine.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kxaudioengine/Engine/Host/CDriverTrack.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/Streams/MDCDriverTrack.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

class Streams : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(engine->Init(1, false), 0); }
    // Dereferences without a check, so use it only for a stream that exists. For others, call
    // GetStream and compare with nullptr.
    MDStream& stream(StreamKind kind, Long index) { return *engine->GetStream(kind, index); }

    // Must stay above the engine, whose initialiser calls it. Members are destroyed in reverse
    // order, so the engine goes before its host.
    EngineHost host;
    std::unique_ptr<NullDriver> engine = host.makeEngine();
};

TEST_F(Streams, areFoundByKindAndIndex)
{
    EXPECT_EQ(stream(kBusStream, 3).shortName, "Bus 4");
    EXPECT_EQ(engine->GetStream(kBusStream, 4), nullptr);
    EXPECT_EQ(engine->GetStream(kOutputStream, -1), nullptr);
    EXPECT_EQ(engine->GetStream(-1, 0), nullptr);
    EXPECT_EQ(engine->GetStream(kBusStream, 1000), nullptr) << "the hidden one";

    CDriverTrack* far = engine->NewTrack(300);
    // Whether track 300 can be found depends on track 255: it is hidden until 255 exists, and
    // hidden again once 255 is disposed of, although 300 itself still lives.
    EXPECT_EQ(engine->GetStream(kAudioStream, 300), nullptr);
    CDriverTrack* last = engine->NewTrack(255);
    ASSERT_NE(engine->GetStream(kAudioStream, 300), nullptr);
    EXPECT_EQ(engine->DisposeTrack(last), 0);
    EXPECT_EQ(engine->GetStream(kAudioStream, 300), nullptr);
    EXPECT_EQ(engine->DisposeTrack(far), 0);
    EXPECT_EQ(engine->DisposeTrack(nullptr), -1);
}

TEST_F(Streams, goToTheOutputsAndBusesThatANumberNames)
{
    auto& instrument = stream(kInstStream, 0);
    EXPECT_EQ(instrument.mainOutput().destination, nullptr) << "silent until it is set";
    EXPECT_EQ(instrument.mainOutput().volume.gainLeft, 0.0F);

    engine->SetStreamOutput(kInstStream, 0, 0, 1);
    EXPECT_EQ(instrument.mainOutput().destination, &stream(kOutputStream, 0));
    EXPECT_EQ(instrument.mainOutput().secondDestination, &stream(kOutputStream, 1));
    // Numbers 0 and 1 name the two outputs and 3 names bus 1, so the buses count on from 2. With
    // -1 as the second number, both destinations are the same stream.
    engine->SetStreamOutput(kInstStream, 0, 3, -1);
    EXPECT_EQ(instrument.mainOutput().destination, &stream(kBusStream, 1));
    EXPECT_EQ(instrument.mainOutput().secondDestination, &stream(kBusStream, 1));
    engine->SetStreamOutput(kInstStream, 0, -1, -1);
    EXPECT_EQ(instrument.mainOutput().destination, nullptr);

    // Send n is kept in sends[n + 1], so send 1 is found in sends[2]. The last argument becomes
    // postPan.
    engine->SetStreamSendOutput(kInstStream, 0, 1, 1, -1, 0);
    EXPECT_EQ(instrument.sends[2].destination, &stream(kOutputStream, 1));
    // From here on the same number 1 that named output 1 names bus 1.
    engine->DrvSetInfo(kDrvStereoStreams, 1);
    engine->SetStreamSendOutput(kInstStream, 0, 1, 1, -1, 1);
    EXPECT_EQ(instrument.sends[2].destination, &stream(kBusStream, 1)) << "now numbers name buses";
    EXPECT_TRUE(instrument.sends[2].postPan);
    EXPECT_EQ(engine->SetStreamSendOutput(kInstStream, 0, 2, 0, 0, 0), 0) << "there are two sends";
}

TEST_F(Streams, volumesGrowWithTheSquareOfTheLevel)
{
    // Sets both sides of send 0 and returns the left gain that is in force right after the call.
    const auto gain = [&](Long level) {
        engine->SetStreamSendVolume(kInstStream, 0, 0, level, level);
        return float(stream(kInstStream, 0).sends[1].volume.gainLeft);
    };
    EXPECT_FLOAT_EQ(gain(90), 1);
    EXPECT_FLOAT_EQ(gain(kUnityLevel), 1);
    // On the 7-bit scale 90 is unity, so 127 gives (127 / 90)² = 1.991.
    EXPECT_NEAR(gain(127), 1.991, 0.001);
    // 200 does not fit into 7 bits and counts on the scale of kUnityLevel, which is about 1.51e9:
    // (200 / 1.51e9)² = 1.75e-14.
    EXPECT_NEAR(gain(200), 1.75e-14, 1e-16);

    // With an automation position the level is queued instead of applied, so the gain of the
    // previous call remains. Position 1001 is stored as time 1000, and takeBefore() excludes its
    // limit: 1000 finds nothing, 1001 finds the change. The queued level is already converted from
    // 90 to kUnityLevel.
    host.automationPosition = 1001;
    EXPECT_NEAR(gain(90), 1.75e-14, 1e-16) << "waits for its time";
    auto& volume = stream(kInstStream, 0).sends[1].volume;
    EXPECT_EQ(volume.changes.takeBefore(1000), nullptr);
    EventCell* change = volume.changes.takeBefore(1001);
    ASSERT_NE(change, nullptr);
    EXPECT_EQ(change->time, 1000);
    EXPECT_EQ(change->first, kUnityLevel);
}

TEST(Pan, keepsTheCentreOrThePower)
{
    EXPECT_FLOAT_EQ(panGains(64, 0).left, 1);
    EXPECT_FLOAT_EQ(panGains(32, 0).right, 0.5);
    EXPECT_NEAR(panGains(64, 2).left, 1, 1e-5);
    // The root is about 0.841, which puts the centre 1.5 dB down under law 1, while laws 0 and 2
    // leave it at 1.
    EXPECT_NEAR(panGains(64, 1).right, std::sqrt(0.7079458), 1e-5);
    for (const char law : { 0, 1, 2 }) {
        // A root of a negative number would be NaN, and EXPECT_NEAR fails on NaN as well.
        EXPECT_NEAR(panGains(0, law).right, 0, 1e-3);
        EXPECT_NEAR(panGains(127, law).left, 0, 1e-3) << "and no root of a negative number";
    }
}

TEST_F(Streams, tracksPlayAtTheirVolumeTimesTheirPan)
{
    CDriverTrack* track = engine->NewTrack(0);
    const auto& volume = stream(kAudioStream, 0).mainOutput().volume;
    EXPECT_EQ(stream(kAudioStream, 0).mainOutput().secondDestination, &stream(kOutputStream, 1));
    track->SetVolume(kUnityLevel);
    track->SetPan(32, 0);
    EXPECT_FLOAT_EQ(volume.gainLeft, 1);
    // The pan factor at 32 is 0.5, and it is squared together with the level: 0.5² = 0.25.
    EXPECT_FLOAT_EQ(volume.gainRight, 0.25);
    track->SetVolume(200);
    track->SetPan(2, 0);
    // 200 times the small pan factor falls below 128. Taken for a 7-bit level, the product would
    // become clearly audible.
    EXPECT_EQ(volume.gainRight, 0.0F) << "a tiny level is not a 7-bit one";
    EXPECT_EQ(engine->TrackRecordEnable(0, 1), engineError::kTrackWithoutInput);
    engine->DisposeTrack(track);
}

TEST_F(Streams, forgetATrackThatGoes)
{
    CDriverTrack* track = engine->NewTrack(0);
    const StreamInputDescriptor input { .kind = kAudioStream, .index = 0 };
    ASSERT_EQ(engine->SetStreamInput(kAuxStream, 0, &input), 0);
    EXPECT_NE(stream(kAuxStream, 0).input, nullptr);
    engine->DisposeTrack(track);
    EXPECT_EQ(stream(kAuxStream, 0).input, nullptr);
}

TEST_F(Streams, anAuxHearsAnExtraOutputOfAnInstrument)
{
    CPlugIn* plugIn = nullptr;
    ASSERT_EQ(engine->NewPlug(&plugIn, host.kTestPlug, 2, 2, -1), 0);
    auto& plug = *host.lastPlug;
    EXPECT_TRUE(plug.extraOutputs.empty());
    engine->DisposePlug(plugIn);

    // A generator with outputs for 8 channels, the first bus being stereo.
    CMDPelionInterface::SetNewAudioUnitPlugInCB([&](Long) {
        host.lastPlug = new TestPlug;
        host.lastPlug->isGenerator = 1;
        // No inputs, and output buses of 2 + 2 + 1 + 1 + 1 + 1 = 8 channels. The first two are the
        // main output, which leaves the 6 extra ones that are expected below.
        host.lastPlug->configurations = { { {}, { 2, 2, 1, 1, 1, 1 } } };
        return host.lastPlug;
    });
    ASSERT_EQ(engine->NewPlug(&plugIn, host.kTestPlug, 0, 2, -1), 0);
    ASSERT_EQ(host.lastPlug->extraOutputs.size(), 6U);

    auto& aux = stream(kAuxStream, 0);
    const auto hear = [&](Long channel, Long bus) {
        const StreamInputDescriptor input { .kind = kInstStream, .index = channel, .plugIn = plugIn, .bus = bus };
        EXPECT_EQ(engine->SetStreamInput(kAuxStream, 0, &input), 0);
        return aux.memory;
    };
    EXPECT_EQ(hear(1, 0), nullptr) << "a channel of the main output";
    EXPECT_EQ(hear(0, 1), host.lastPlug->extraOutputs[0]);
    // Bus 1 is stereo and takes extra outputs 0 and 1, so bus 2 begins at 2.
    EXPECT_EQ(hear(0, 2), host.lastPlug->extraOutputs[2]);
    // Bus 5 begins at extra output 5, so its channel 3 would be number 8 of 6. The call still
    // returns 0, but the aux gets no memory.
    EXPECT_EQ(hear(3, 5), nullptr) << "past the last";
    // Connects the aux again, as otherwise its memory would be null already and the check after
    // DisposePlug would prove nothing.
    EXPECT_EQ(hear(0, 1), host.lastPlug->extraOutputs[0]);
    engine->DisposePlug(plugIn);
    EXPECT_EQ(aux.memory, nullptr);
}

TEST_F(Streams, selectorsTellWhatTheEngineHas)
{
    EXPECT_EQ(engine->DrvGetInfo(kDrvNumInstruments), 16);
    EXPECT_EQ(engine->DrvGetInfo(kDrvNumPlugIns), EngineHost::kTestPlug + 1);
    EXPECT_EQ(engine->DrvGetInfo(kDrvMonoStreams), 1);
    EXPECT_EQ(engine->DrvSetInfo(kDrvSurroundFormat, 9), kParamErr);
    // The refused format has left the old value in place.
    EXPECT_EQ(engine->DrvGetInfo(kDrvSurroundFormat), 5);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 3, kStreamInstrumentId), 0x20003);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 3, kStreamIsReWireDevice), 1);
    // For an unknown stream, reading gives 0 and only writing reports an error.
    EXPECT_EQ(engine->StreamGetInfo(kBusStream, 99, kStreamHostValue), 0);
    EXPECT_EQ(engine->StreamSetInfo(kBusStream, 99, kStreamHostValue, 1), -1);
    EXPECT_EQ(engine->StreamSetInfo(kBusStream, 0, kStreamInputGain, 1), -1);
}

}  // namespace
