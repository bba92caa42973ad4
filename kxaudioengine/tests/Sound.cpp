// What comes out of the device, in a file.
#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <span>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/base/Clock.h"
#include "platform/testing/Command.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

constexpr Long kSecond = 44100;

// Drives an engine by hand and measures what its device writes to a file. Tones play on instrument
// streams whose outputs 0 and 1 are the device and whose outputs from 2 on are the buses, so
// output 2 is bus 0. Sends count the buses from 0. A level of 90 leaves the sound as it is; others
// give the square of level / 90, so 45 is a quarter.
class SoundTest : public testing::Test {
protected:
    void SetUp() override
    {
        host.devices.nullDevice().setSpeed(0);
        // Changes of volume take 441 frames. The tests play 4410 before they measure, so that the
        // ramp is over.
        engine->m_ownPreferences.rampMilliseconds = 10;
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        for (short bus = 0; bus < 4; ++bus) {
            engine->EnableStream(kBusStream, bus, 1);
            engine->SetStreamMode(kBusStream, bus, kModeStereo);
            // Both sides at unity: a tone of 0.5 that goes through a bus arrives as 0.5.
            engine->SetStreamVolume(kBusStream, bus, 90, 90);
            engine->SetStreamOutput(kBusStream, bus, 0, 1);
        }
    }

    // Creates a Plug and puts it into a stream. NewPlug calls host.makePlug, which leaves the
    // pointer with its real type here, so that a test can change the plug-in while it plays.
    template <typename Plug, typename... Arguments>
    Plug& insert(short kind, short index, Arguments... arguments)
    {
        Plug* made = nullptr;
        host.makePlug = [&] { return made = new Plug(arguments...); };
        CPlugIn* plug = nullptr;
        // The host is asked for its test plug-in, but gets whatever makePlug returns.
        EXPECT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        EXPECT_EQ(engine->InsertPlug(plug, kind, index, 99), 0);
        return *made;
    }
    TonePlug& addTone(short index, short output)
    {
        TonePlug& tone = insert<TonePlug>(kInstStream, index);
        // The device needs both sides of its pair; a bus is given by one number, and -1 stands for
        // no second.
        engine->SetStreamOutput(kInstStream, index, output, output < 2 ? 1 : -1);
        engine->SetStreamVolume(kInstStream, index, 90, 90);
        engine->EnableStream(kInstStream, index, 1);
        engine->StreamSetInfo(kInstStream, index, kStreamLive, 1);
        return tone;
    }
    void play(Long frames)
    {
        // Lets the engine deal with the changes made so far, so that they apply to the frames that
        // follow.
        engine->Idle();
        engine->GetActMeters(0);
        engine->play(frames);
    }
    // Makes the changes one by one while the engine plays. Returns the largest click in the tone: the largest deviation
    // of a sample from the value that continues the sine of the two samples before it.
    double largestClick(const std::vector<std::function<void()>>& changes)
    {
        EXPECT_TRUE(host.devices.nullDevice().record(file));
        // Written by the device's thread and read by this one, hence atomic.
        std::atomic<Long> played = 0;
        std::jthread device([&](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                // Plays without Idle(), which belongs to the thread that makes the changes.
                engine->play(engine->deviceBlock);
                played += engine->deviceBlock;
                sleepMicroseconds(200);
            }
        });
        const auto listen = [&] {
            // Waits for 2500 more frames, about 57 ms of sound. That is far more than the ramp of
            // 441, so each change is over before the next begins.
            for (const Long end = played + 2500; played < end;)
                sleepMicroseconds(1000);
        };
        listen();
        for (const auto& change : changes) {
            change();
            engine->Idle();
            listen();
        }
        device.request_stop();
        // The thread has to be finished before the recording stops, or it would still play into
        // it.
        device.join();
        EXPECT_TRUE(host.devices.nullDevice().stopRecording());
        // The left channel as bare 32-bit floats. The span below only looks into this string, so
        // the string must stay.
        const std::string bytes = outputOf("sox '" + file.string() + "' -t f32 - remix 1");
        const std::span sound(reinterpret_cast<const float*>(bytes.data()), bytes.size() / sizeof(float));
        // For a sine each sample is 2 cos(w) times the one before, minus the one before that. At
        // 441 Hz the factor is about 1.996. An undisturbed tone thus deviates by almost nothing,
        // whatever its level or phase, whereas a sudden jump by 0.25 shows as about 0.25.
        const double next = 2 * std::cos(2 * std::numbers::pi * 441 / 44100);
        // A recording without sound would have no clicks either.
        EXPECT_GT(sound.size(), 4000U);
        double click = 0;
        for (size_t i = 2; i < sound.size(); ++i)
            click = std::max(click, std::abs(sound[i] - next * sound[i - 1] + sound[i - 2]));
        return click;
    }
    // Plays the next frames into a file and measures one channel of it, the left one for 1.
    Sound record(Long frames, int channel = 1)
    {
        // Started before play(), so that the first of the frames is in the file.
        EXPECT_TRUE(host.devices.nullDevice().record(file));
        play(frames);
        EXPECT_TRUE(host.devices.nullDevice().stopRecording());
        return measureSound(file, channel);
    }

    EngineHost host;
    // Made after the host and destroyed before it. The path below likewise depends on the folder
    // before it.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TemporaryFolder folder;
    const std::filesystem::path file = folder.path() / "sound.wav";
};

TEST_F(SoundTest, aToneGoesThroughAChannelAndABusToTheDevice)
{
    TonePlug& tone = addTone(0, 3);
    engine->SetInputMonitoring(1);
    const Sound left = record(kSecond);
    // The engine plays whole blocks, so the length may differ a little.
    EXPECT_NEAR(left.frames, kSecond, 64);
    EXPECT_NEAR(left.frequency, 441, 2);
    EXPECT_NEAR(left.peak, 0.5, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.5, 1e-3);

    tone.amplitude = 0;
    // Without these frames the recording would still contain the fading tone.
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond / 10).peak, 0);
}

TEST_F(SoundTest, everyWayHasItsVolume)
{
    addTone(0, 2);
    engine->SetInputMonitoring(1);
    // Left at unity, right at a quarter: 0.5 and 0.125.
    engine->SetStreamVolume(kInstStream, 0, 90, 45);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.5, 1e-3);
    // The first 20 ms are left out because the right side is still on its ramp there. The left one
    // doesn't change, so it needs no such care.
    EXPECT_NEAR(measureSound(file, 2, "trim 0.02").peak, 0.125, 1e-3);

    // Beside the main output the signal takes its first send, to bus 2.
    engine->SetStreamSendOutput(kInstStream, 0, 0, 1, -1, 0);
    // The send is turned the other way round: left 0.5 + 0.125 and right 0.125 + 0.5, both 0.625.
    engine->SetStreamSendVolume(kInstStream, 0, 0, 45, 90);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.625, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.625, 1e-3);

    // With bus 1 closed only the main way is left, 0.5 and 0.125, of which the master lets a
    // quarter through.
    engine->SetStreamVolume(kBusStream, 1, 0, 0);
    engine->SetStreamVolume(kMasterStream, 0, 45, 45);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.125, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.031, 1e-3);
}

TEST_F(SoundTest, aSingleOutputPlaysBothSides)
{
    addTone(0, 0);
    // Both sides go to the same output. Each brings half, so the sum is 0.5 and not 1.
    engine->SetStreamOutput(kInstStream, 0, 0, 0);
    engine->SetInputMonitoring(1);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.5, 1e-3) << "no louder than one of a pair";
    // Without its left half, 0.25 remains.
    engine->SetStreamVolume(kInstStream, 0, 0, 90);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.25, 1e-3) << "panned to the right";
}

TEST_F(SoundTest, anAuxHearsABus)
{
    addTone(0, 2);
    engine->SetStreamVolume(kBusStream, 0, 0, 0);
    const StreamInputDescriptor bus { .kind = kBusStream, .index = 0 };
    engine->SetStreamInput(kAuxStream, 0, &bus);
    engine->SetStreamMode(kAuxStream, 0, kModeStereo);
    engine->SetStreamOutput(kAuxStream, 0, 0, 1);
    // Only the left side is open, so nothing may come out on the right later.
    engine->SetStreamVolume(kAuxStream, 0, 90, 0);
    engine->SetStreamPreGain(kAuxStream, 0, 0.5F);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->SetInputMonitoring(1);
    EXPECT_EQ(record(kSecond / 10).peak, 0) << "its fader is down, and that of the bus counts for both";
    // The bus's own strip is taken out of the way, and with it its closed fader. The signal on the
    // bus still reaches the aux, where the gain of 0.5 makes 0.25 of it.
    engine->EnableStream(kBusStream, 0, 0);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.25, 1e-3);
    EXPECT_EQ(measureSound(file, 2).peak, 0);
}

TEST_F(SoundTest, waysOfDifferentLatencyArriveTogether)
{
    host.preferences[kPrefCompensateAll] = 1;
    addTone(0, 2);
    // The same tone upside down, on a way past the bus. The two cancel only if they arrive at the
    // same frame.
    addTone(1, 0).amplitude = -0.5F;
    // Delays only the first tone, by 777 frames, so the engine has to delay the second as much.
    GainPlug& late = insert<GainPlug>(kBusStream, 0, 1.0F, 777);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    EXPECT_LT(record(kSecond / 10).peak, 1e-6) << "one tone cancels the other";
    EXPECT_EQ(engine->DrvGetInfo(kDrvPlugInDelay), 777);
    late.SetControlValue(0, 1);
    EXPECT_LT(record(kSecond / 10).peak, 1e-6) << "a bypass keeps the latency";
    late.SetControlValue(0, 0);
    play(kSecond / 10);
    // Without the second tone the first is heard at its full 0.5, so the silence before was
    // cancellation and not a lack of sound.
    engine->SetStreamVolume(kInstStream, 1, 0, 0);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.5, 1e-3);
}

TEST_F(SoundTest, aLiveInstrumentGoesPastSlowPlugIns)
{
    CMDConfiguration::SelectFeature(kFeatureLowLatencyMode, true);
    host.preferences[kPrefCompensateAll] = 1;
    host.preferences[kPrefLowLatency] = 1;
    engine->SetLinkedStream(kOutputStream, 0, 1);
    // Stands on the output, which all sound passes; the instrument below has a second plug-in with
    // the same delay of 4410 frames.
    insert<GainPlug>(kOutputStream, 0, 1.0F, kSecond / 10);
    addTone(0, 0);
    GainPlug& late = insert<GainPlug>(kInstStream, 0, 0.5F, kSecond / 10);
    engine->SetStreamSendOutput(kInstStream, 0, 0, 0, -1, 0);
    engine->SetStreamSendVolume(kInstStream, 0, 0, 90, 90);
    engine->Idle();
    engine->SetInputMonitoring(1);
    // The effect would have halved the tone, and the send would have added to it. Exactly 0.5
    // means that the tone took neither.
    EXPECT_NEAR(record(kSecond / 20).peak, 0.5, 1e-3) << "without its effect and its send";
    EXPECT_NEAR(measureSound(file, 2).peak, 0.5, 1e-3);
    EXPECT_EQ(late.flags, kPlugTooLate);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLowLatencyOffset), -kSecond / 10);

    host.preferences[kPrefLowLatency] = 0;
    // Half a second outlasts both delays together, 8820 frames. Then 0.25 comes through the effect
    // to the main output, and 0.25 through the send and bus 0.
    play(kSecond / 2);
    EXPECT_NEAR(record(kSecond / 20).peak, 0.5, 1e-3) << "half from each way";
    EXPECT_EQ(late.flags, 0);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLowLatencyOffset), 0);
}

TEST_F(SoundTest, extraOutputsAreMixedInUnlessAnAuxHearsThem)
{
    DrumPlug& drums = insert<DrumPlug>(kInstStream, 0);
    engine->SetStreamOutput(kInstStream, 0, 0, 1);
    engine->SetStreamVolume(kInstStream, 0, 90, 90);
    engine->EnableStream(kInstStream, 0, 1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    // 0.1 and 0.2, the mono channel at -3 dB, and one side of the last bus each.
    EXPECT_NEAR(record(kSecond / 10).peak, 0.1 + 0.3 * 0.7079 + 0.5, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.2 + 0.3 * 0.7079 + 0.4, 1e-3);

    // An aux can also listen to one output of a plug-in, here the mono channel of 0.3.
    const StreamInputDescriptor secondBus { .plugIn = &drums, .bus = 1 };
    engine->SetStreamInput(kAuxStream, 0, &secondBus);
    engine->SetStreamOutput(kAuxStream, 0, 0, 1);
    // Turned hard to the left, the channel adds its full 0.3 there and nothing on the right: 0.9
    // and 0.6.
    engine->SetStreamVolume(kAuxStream, 0, 90, 0);
    engine->EnableStream(kAuxStream, 0, 1);
    play(kSecond / 5);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.1 + 0.3 + 0.5, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.2 + 0.4, 1e-3);
    // The inner function copies the pointer, since it is called after hear() has returned. What it
    // points to has to outlive largestClick().
    const auto hear = [&](const StreamInputDescriptor* bus) {
        return [=, this] { engine->SetStreamInput(kAuxStream, 0, bus); };
    };
    EXPECT_LT(largestClick({hear(nullptr), hear(&secondBus)}), 0.01);

    drums.SetControlValue(0, 1);
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond / 10).peak, 0) << "no extra output sounds on";
}

TEST_F(SoundTest, aPlugInHearsItsSideChain)
{
    addTone(0, 2);
    // A silent tone keeps bus 1 running. What is heard there can thus only come from the side
    // chain.
    addTone(1, 3).amplitude = 0;
    // The side chain must take the signal before this fader.
    engine->SetStreamVolume(kBusStream, 0, 0, 0);
    ListenPlug& listen = insert<ListenPlug>(kBusStream, 1);
    listen.SetSideChain(kBusStream, 0, 0);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.25, 1e-3) << "though its own bus is silent";
}

TEST_F(SoundTest, effectsRingOutAfterTheirSource)
{
    TonePlug& tone = addTone(0, 2);
    insert<RingPlug>(kBusStream, 0);
    const StreamInputDescriptor otherBus { .kind = kBusStream, .index = 1 };
    engine->SetStreamInput(kAuxStream, 0, &otherBus);
    // Bus 1 only carries the signal to the aux. Its own strip is closed and switched off, so that
    // it adds nothing to the output.
    engine->SetStreamVolume(kBusStream, 1, 0, 0);
    engine->EnableStream(kBusStream, 1, 0);
    engine->SetStreamSendOutput(kInstStream, 0, 0, 1, -1, 0);
    engine->SetStreamSendVolume(kInstStream, 0, 0, 90, 90);
    insert<RingPlug>(kAuxStream, 0);
    // The bus is heard on the left and the aux on the right, so one recording measures both.
    engine->SetStreamOutput(kAuxStream, 0, 1, -1);
    engine->SetStreamVolume(kAuxStream, 0, 90, 90);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->SetStreamOutput(kBusStream, 0, 0, -1);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    tone.amplitude = 0;
    play(5 * kSecond);
    // The ring loses a factor of 0.99998 with each frame; after 220,500 frames 0.5 has become
    // about 0.006.
    const double expected = 0.5 * std::pow(0.99998, 5 * kSecond);
    EXPECT_NEAR(record(kSecond / 10).peak, expected, 1e-4) << "the bus";
    EXPECT_NEAR(measureSound(file, 2).peak, expected, 1e-4) << "the aux";
    // By now the ring is down to about 1e-8, and the engine has to have stopped playing it
    // altogether: exactly 0 is expected.
    play(15 * kSecond);
    EXPECT_EQ(record(kSecond / 10).peak, 0) << "nobody can hear it any more";
    EXPECT_EQ(measureSound(file, 2).peak, 0);
}

// As the reverb of a former patch.
TEST_F(SoundTest, anEffectThatStillSoundsFadesWhileItsAuxFallsAsleep)
{
    CMDConfiguration::SelectFeature(kFeatureReducedEngine, true);
    CMDConfiguration::SelectFeature(kFeatureStreamSleep, true);
    addTone(0, 2);
    const StreamInputDescriptor bus {.kind = kBusStream, .index = 0};
    engine->SetStreamMode(kAuxStream, 0, kModeStereo);
    engine->SetStreamInput(kAuxStream, 0, &bus);
    engine->SetStreamOutput(kAuxStream, 0, 3, -1);
    engine->SetStreamVolume(kAuxStream, 0, 90, 90);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->StreamSetInfo(kAuxStream, 0, kStreamLive, 1);
    // Leaves the aux as the only way from bus 0 to the output.
    engine->EnableStream(kBusStream, 0, 0);
    insert<RingPlug>(kAuxStream, 0);
    engine->SetInputMonitoring(1);
    play(kSecond);
    const double loud = record(kSecond / 10).peak;
    ASSERT_GT(loud, 0.1);
    // Two seconds to fall asleep. The measurements lie at 1.0 s, where the effect is still plainly
    // there, at 1.9 s, where it is nearly faded out, and at 2.05 s, after the end.
    engine->StreamSetInfo(kAuxStream, 0, kStreamSleep, 2000);
    play(kSecond);
    EXPECT_GT(record(kSecond / 10).peak, loud / 20);
    play(kSecond * 8 / 10);
    const double last = record(kSecond / 20).peak;
    EXPECT_GT(last, 0);
    EXPECT_LT(last, loud / 20) << "nothing that could be heard to end";
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond / 10).peak, 0);
}

TEST_F(SoundTest, anEffectMaySoundAfterAnySilence)
{
    CMDConfiguration::SelectFeature(kFeatureReducedEngine, true);
    TonePlug& tone = addTone(0, 2);
    engine->SetInputMonitoring(1);
    // Longer than any wait after which an engine might take an effect for finished.
    constexpr Long delay = 9 * kSecond;
    for (const auto& [kind, name] : {std::pair(kBusStream, "a bus"), std::pair(kOutputStream, "an output")}) {
        EchoPlug& echo = insert<EchoPlug>(short(kind), 0, delay);
        play(kSecond);
        tone.amplitude = 0.5;
        play(kSecond / 2);
        tone.amplitude = 0;
        // The tone lasts half a second, so its echo comes from 9.0 to 9.5 s after its start. The
        // recording begins at 0.5 + 8.75 = 9.25 s, in the middle of it.
        play(delay - kSecond / 4);
        EXPECT_NEAR(record(kSecond / 10).peak, 0.5, 0.01) << name;
        // Plays the rest of the echo before the plug-in is taken away, so that the next round
        // starts from silence.
        play(kSecond);
        engine->RemovePlug(&echo, short(kind), 0);
    }
}

TEST_F(SoundTest, aPanPlugInStandsBeforeTheMainOutput)
{
    addTone(0, 0);
    CPlugIn* pan = nullptr;
    host.makePlug = [] { return new GainPlug(0.5F); };
    ASSERT_EQ(engine->NewPlug(&pan, host.kTestPlug, 2, 2, -1), 0);
    // The position decides that it is the pan plug-in, which acts on the main output alone.
    ASSERT_EQ(engine->InsertPlug(pan, kInstStream, 0, 12345), 0);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.25, 1e-3);
    // Bus 0 gets the tone as it was before the pan: 0.5 from there and 0.25 from the main output
    // make 0.75.
    engine->SetStreamSendOutput(kInstStream, 0, 0, 0, -1, 0);
    engine->SetStreamSendVolume(kInstStream, 0, 0, 90, 90);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.75, 1e-3) << "the send takes the signal before it";
}

TEST_F(SoundTest, monoStreamsMakePairs)
{
    engine->DrvSetInfo(kDrvStereoStreams, 0);
    addTone(0, 2);
    // With mono streams each side goes to a bus of its own, 2 and 3 being buses 0 and 1.
    engine->SetStreamOutput(kInstStream, 0, 2, 3);
    engine->SetStreamVolume(kInstStream, 0, 90, 45);
    // Linked, the two buses act as a pair, so the one plug-in inserted in bus 0 halves both sides:
    // 0.5 to 0.25 on the left, and 0.125 to 0.0625 on the right.
    engine->SetLinkedStream(kBusStream, 0, 1);
    engine->SetStreamOutput(kBusStream, 0, 0, -1);
    engine->SetStreamOutput(kBusStream, 1, 1, -1);
    insert<GainPlug>(kBusStream, 0, 0.5F);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);
    EXPECT_NEAR(record(kSecond / 10).peak, 0.25, 1e-3);
    EXPECT_NEAR(measureSound(file, 2).peak, 0.0625, 1e-3);
}

TEST_F(SoundTest, aLoopOfBusesFeedsBack)
{
    // So slow that the level hardly changes in the time of one round, and the echoes simply add
    // up.
    addTone(0, 2).frequency = 0.001;
    const auto sendToBus = [&](short from, short to) {
        engine->SetStreamSendOutput(kBusStream, from, 0, to, -1, 0);
        engine->SetStreamSendVolume(kBusStream, from, 0, 64, 64);
    };
    sendToBus(0, 1);
    sendToBus(1, 0);
    // Bus 1 only passes the signal on; its send works although its fader is closed.
    engine->SetStreamVolume(kBusStream, 1, 0, 0);
    engine->SetInputMonitoring(1);
    play(kSecond);
    // Each send passes (64 / 90)², about 0.51, and a round has two of them: about 0.26.
    const double gain = std::pow(64.0 / 90, 4);
    // The tone still rises, so the peak is at the end of the recording, 1.2 s after the start:
    // about 0.0038. The rounds add up to 1 / (1 - gain), about 1.34 times that.
    const double source = 0.5 * std::sin(2 * std::numbers::pi * 0.001 * 1.2);
    EXPECT_NEAR(record(kSecond / 5).peak / (source / (1 - gain)), 1, 0.01);
}

TEST_F(SoundTest, aLoopThatGrowsStaysNearFullScaleAndEndsWhenItIsOpened)
{
    TonePlug& tone = addTone(0, 2);
    const auto sendToBus = [&](short from, short to, short level) {
        engine->SetStreamSendOutput(kBusStream, from, 0, to, -1, 0);
        engine->SetStreamSendVolume(kBusStream, from, 0, level, level);
    };
    // (127 / 90)² is about 2, so each round is four times as loud as the one before. (9 / 90)² is
    // 0.01.
    constexpr short plus6 = 127, minus40 = 9;
    sendToBus(0, 1, plus6);
    sendToBus(1, 0, plus6);
    for (const short output : {0, 1})
        engine->SetStreamVolume(kOutputStream, output, minus40, minus40);
    engine->SetInputMonitoring(1);
    play(kSecond);
    tone.amplitude = 0;
    play(3 * kSecond);
    // Divided by the outputs' 0.01, the limits of 0.01 and 0.1 stand for 1 and 10 inside the loop:
    // it neither dies away nor grows without end.
    const double peak = record(kSecond / 10).peak;
    EXPECT_GT(peak, 0.01) << "it goes round by itself";
    EXPECT_LT(peak, 0.1);
    // A send at 0 opens the circle, and what was going round has to vanish.
    sendToBus(1, 0, 0);
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond / 10).peak, 0);
}

// It saturated at a constant level, beside which nothing was heard.
TEST_F(SoundTest, aLoopThatGrowsIsHeardAndHasNoOffset)
{
    TonePlug& tone = addTone(0, 2);
    // Slow enough to push the loop to one side for seconds, where it could stick at a constant
    // level.
    tone.frequency = 0.1;
    for (const auto& [from, to] : {std::pair<short, short>(0, 1), {1, 0}}) {
        engine->SetStreamSendOutput(kBusStream, from, 0, to, -1, 0);
        engine->SetStreamSendVolume(kBusStream, from, 0, 127, 127);
    }
    for (const short output : {0, 1})
        engine->SetStreamVolume(kOutputStream, output, 9, 9);
    engine->SetInputMonitoring(1);
    play(kSecond);
    tone.amplitude = 0;
    play(2 * kSecond);
    EXPECT_GT(record(kSecond).peak, 0.005);
    // The mean over the whole second shows an offset that the peak can't tell from sound. At the
    // outputs' 0.01 the limit of 0.0005 is 0.05 inside the loop.
    const std::string bytes = outputOf("sox '" + file.string() + "' -t f32 - remix 1");
    const std::span sound(reinterpret_cast<const float*>(bytes.data()), bytes.size() / sizeof(float));
    EXPECT_NEAR(std::accumulate(sound.begin(), sound.end(), 0.0) / double(sound.size()), 0, 0.0005);
}

TEST_F(SoundTest, aLoopOfAuxesFallsSilentWhenItIsInterrupted)
{
    TonePlug& tone = addTone(0, 2);
    for (const short aux : {0, 1}) {
        const StreamInputDescriptor bus {.kind = kBusStream, .index = aux};
        engine->SetStreamMode(kAuxStream, aux, kModeStereo);
        engine->SetStreamInput(kAuxStream, aux, &bus);
        // Aux 0 hears bus 0 and plays into bus 1 (output 3); aux 1 hears bus 1 and plays into bus
        // 0 (output 2). At level 100 each adds about a quarter, so the loop grows.
        engine->SetStreamOutput(kAuxStream, aux, short(3 - aux), -1);
        engine->SetStreamVolume(kAuxStream, aux, 100, 100);
        engine->EnableStream(kAuxStream, aux, 1);
        engine->StreamSetInfo(kAuxStream, aux, kStreamLive, 1);
    }
    engine->SetInputMonitoring(1);
    play(kSecond);
    tone.amplitude = 0;
    play(kSecond);
    EXPECT_GT(record(kSecond / 10).peak, 0.5) << "it goes round by itself";
    // Empties the loop once; the routing stays.
    engine->DrvSetInfo(kDrvInterruptLoops, 1);
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond).peak, 0);
    // A tone of only 0.1 gets above 0.5 just by going round, so the loop is closed again.
    tone.amplitude = 0.1F;
    play(kSecond / 10);
    EXPECT_GT(record(kSecond / 10).peak, 0.5) << "the loop is still there";
}

// Its last echo was cut off, and came when the next strip fed it.
TEST_F(SoundTest, anAuxPlaysItsEchoToTheEndWhenTheLastStripThatFeedsItIsTakenAway)
{
    TonePlug& tone = addTone(0, 2);
    const StreamInputDescriptor bus {.kind = kBusStream, .index = 0};
    engine->SetStreamMode(kAuxStream, 0, kModeStereo);
    engine->SetStreamInput(kAuxStream, 0, &bus);
    engine->SetStreamOutput(kAuxStream, 0, 3, -1);
    engine->SetStreamVolume(kAuxStream, 0, 90, 90);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->StreamSetInfo(kAuxStream, 0, kStreamLive, 1);
    engine->EnableStream(kBusStream, 0, 0);
    // Halves the tone and delays it by a second, so the aux still has a second to play when its
    // source ends.
    insert<GainPlug>(kAuxStream, 0, 0.5F, kSecond);
    engine->SetInputMonitoring(1);
    play(2 * kSecond);
    ASSERT_GT(record(kSecond / 10).peak, 0.2);
    tone.amplitude = 0;
    play(kSecond / 10);
    const auto feedFrom = [&](short bus) { engine->SetStreamOutput(kInstStream, 0, bus, -1); };
    // Output 4 is bus 2, so nothing feeds bus 0 any more. The recording ends about 0.3 s after the
    // tone did, well within the echo.
    feedFrom(4);
    play(kSecond / 10);
    EXPECT_GT(record(kSecond / 10).peak, 0.2) << "the echo";
    play(2 * kSecond);
    EXPECT_EQ(record(kSecond / 10).peak, 0);
    // Feeds the aux again, with silence. An echo held back when the strip was taken away would
    // come out now, and the recording is long enough to catch it.
    feedFrom(2);
    play(kSecond / 10);
    EXPECT_EQ(record(kSecond).peak, 0) << "nothing is left of it";
}

TEST_F(SoundTest, samplesThatCannotBeSoundAreSilenced)
{
    TonePlug& tone = addTone(0, 2);
    // (3 / 90)² is about 0.0011, which brings even an amplitude of 900 down to about 1.
    constexpr short minus60 = 3;  // about
    for (const short output : {0, 1})
        engine->SetStreamVolume(kOutputStream, output, minus60, minus60);
    engine->SetInputMonitoring(1);
    // A loud but possible sound passes, while huge values, NaN and infinity give silence. The last
    // case shows that nothing of them stays behind in the engine.
    for (const auto& [amplitude, isHeard] :
        {std::pair(900.0F, true), {1e13F, false}, {NAN, false}, {INFINITY, false}, {0.5F, true}}) {
        tone.amplitude = amplitude;
        play(kSecond / 10);
        EXPECT_EQ(record(kSecond / 10).peak > 0, isHeard) << amplitude;
    }
}

TEST_F(SoundTest, noChangeClicks)
{
    host.preferences[kPrefCompensateAll] = 1;
    addTone(0, 3);
    // A silent tone that keeps bus 0 running, on which the latency changes below.
    addTone(1, 2).amplitude = 0;
    GainPlug& gain = insert<GainPlug>(kInstStream, 0, 0.5F);
    engine->SetInputMonitoring(1);
    play(kSecond / 10);  // on a busy machine, the tone begins late, in the middle of a wave
    // Set by one change and removed by the next, so the changes of a case must run in their order.
    GainPlug* onBus = nullptr;
    // The level is copied because the change runs long after volume() has returned.
    const auto volume = [&](short level) { return [=, this] { engine->SetStreamVolume(kInstStream, 0, level, 90); }; };
    const auto output = [&](short first, short second) {
        return [=, this] { engine->SetStreamOutput(kInstStream, 0, first, second); };
    };
    const auto enable = [&](short index, short on) {
        return [=, this] { engine->EnableStream(kInstStream, index, on); };
    };
    // Each case returns to the state that it began with, as the next one starts from there: the
    // volume ends at 90, the output at 3.
    const struct {
        const char* name;
        std::vector<std::function<void()>> changes;
    } cases[] = {
        { "volume", { volume(30), volume(100), volume(90) } },
        { "bypass", { [&] { gain.SetControlValue(0, 1); }, [&] { gain.SetControlValue(0, 0); } } },
        { "bypass for a moment",
            { [&] {
                // On and off again within 1 ms, so the second switch comes while the ramp of 10 ms
                // may still be under way.
                gain.SetControlValue(0, 1);
                sleepMicroseconds(1000);
                gain.SetControlValue(0, 0);
            } } },
        { "another instrument", { [&] { addTone(2, 4).amplitude = 0; }, enable(2, 0) } },
        { "latency",
            { [&] { onBus = &insert<GainPlug>(kBusStream, 0, 1.0F, 777); },
                [&] { engine->RemovePlug(onBus, kBusStream, 0); } } },
        { "send",
            { [&] {
                 // The send is given its target first and its level after that; neither step may
                 // be heard as a jump.
                 engine->SetStreamSendOutput(kInstStream, 0, 0, 2, -1, 0);
                 engine->SetStreamSendVolume(kInstStream, 0, 0, 90, 90);
             },
                [&] { engine->SetStreamSendOutput(kInstStream, 0, 0, -1, -1, 0); } } },
        { "plug-in",
            { [&] { onBus = &insert<GainPlug>(kBusStream, 1, 0.25F); },
                [&] { engine->RemovePlug(onBus, kBusStream, 1); } } },
        { "output", { output(0, 1), output(5, -1), output(3, -1) } },
        { "end and return", { enable(0, 0), enable(0, 1) } },
    };
    // Both tones share the engine, so the limit holds for the whole left output, not only for the
    // stream that is changed.
    for (const auto& [name, changes] : cases)
        EXPECT_LT(largestClick(changes), 0.002) << name;
}

}  // namespace
