// Events on their way to instruments, and instruments that fall asleep.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"

namespace {

// An engine with one instrument in stream 0 of kInstStream. Time passes when a test plays frames,
// so moments in these tests are positions in frames, not on a clock.
class Notes : public testing::Test {
protected:
    // Comes first in a test, since plug is null until then. The features are chosen before Init,
    // and are set to false as well as to true, so that the choice of an earlier test does not
    // stay.
    void start(bool isReduced = false)
    {
        CMDConfiguration::SelectFeature(kFeatureReducedEngine, isReduced);
        CMDConfiguration::SelectFeature(kFeatureStreamSleep, isReduced);
        host.devices.nullDevice().setSpeed(0);
        ASSERT_EQ(engine->Init(1, false), 0);
        CPlugIn* made = nullptr;
        ASSERT_EQ(engine->NewPlug(&made, host.kTestPlug, 2, 2, -1), 0);
        // lastPlug is the object that NewPlug has just made, seen as a TestPlug, so that the test
        // can read its events and counters.
        plug = host.lastPlug;
        plug->isGenerator = 1;
        ASSERT_EQ(engine->InsertPlug(made, kInstStream, 0, 0), 0);
        engine->SetStreamOutput(kInstStream, 0, 0, 1);
        engine->SetStreamVolume(kInstStream, 0, 90, 90);
        engine->EnableStream(kInstStream, 0, 1);
        if (isReduced)
            engine->StreamSetInfo(kInstStream, 0, kStreamSleep, -1);
        engine->SetInputMonitoring(1);
    }
    // Idle and the meter reading happen once before the whole run, however many frames follow. A
    // test that must see a single period without these two calls uses engine->play directly.
    void play(Long frames)
    {
        engine->Idle();
        engine->GetActMeters(0);
        engine->play(frames);
    }
    // A length above 0 makes the engine add the end of the note by itself. The result is that of
    // MidiEvent: 0, or an error when the stream takes no events.
    Long send(int status, int data1, int data2, Long time = kAtOnce, Long length = 0, int mode = 0)
    {
        const MidiRegion event { time, length, uint8_t(status), uint8_t(data1), uint8_t(data2), 0 };
        return engine->MidiEvent(kInstStream, 0, &event, mode);
    }

    EngineHost host;
    // Declared after host, which makes it, and therefore destroyed before it.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TestPlug* plug = nullptr;
};

TEST_F(Notes, arriveInOrderOfTime)
{
    start();
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    // Moves the position to 64, which is the time that events sent at once get below.
    play(64);
    // Drops whatever the start itself brought, so that the list holds just what is sent from here
    // on.
    plug->events.clear();
    EXPECT_EQ(send(0x90, 60, 100, 300, 100), 0);
    EXPECT_EQ(send(0x90, 62, 100, 350), 0);
    EXPECT_EQ(send(0x90, 64, 100), 0);
    // Events with status 0 are both accepted, but 5 with value 0 does not reach the instrument,
    // while 126 with value 127 does.
    EXPECT_EQ(send(0, 5, 0), 0);
    EXPECT_EQ(send(0, 126, 127), 0);
    play(512);
    // Data1, data2 and time. The two events sent at once overtake the earlier calls and keep their
    // own order. The note at 300 with length 100 ends at 300 + 100 - 1 = 399, as a note of
    // velocity 0. Playing 512 frames from 64 reaches 576, so that this end is included.
    const std::tuple<int, int, Long> expected[]
        = { { 64, 100, 64 }, { 126, 127, 64 }, { 60, 100, 300 }, { 62, 100, 350 }, { 60, 0, 399 } };
    ASSERT_EQ(plug->events.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        const auto& event = plug->events[i];
        EXPECT_EQ(std::tuple(int(event.data1), int(event.data2), event.time), expected[i]) << i;
    }
    const MidiRegion event;
    EXPECT_EQ(engine->MidiEvent(kInstStream, 5, &event, 0), kParamErr) << "nothing plays there";
    EXPECT_EQ(engine->MidiEvent(kBusStream, 0, &event, 0), kParamErr);
}

TEST_F(Notes, endWithAResetWhenTheHostAsksForIt)
{
    start(true);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    play(64);
    // The low half of 0x93 is the channel, 3. The reset below has to come back on that channel, as
    // 0xB3.
    send(0x93, 60, 100);
    for (const bool waits : {false, true}) {
        plug->waits = waits;
        play(3 * 44100);
        plug->events.clear();
        engine->DrvSetInfo(kDrvResetControllers, 0);
        // The reset passes through the look-ahead first, so the run must be longer than that for
        // the event to arrive.
        play(engine->DrvGetInfo(kDrvLookAhead) + 128);
        ASSERT_EQ(plug->events.size(), 1U) << waits;
        EXPECT_EQ(plug->events[0].status, 0xB3);
        // In MIDI, controller 123 ends all notes of its channel.
        EXPECT_EQ(plug->events[0].data1, 123);
        const int before = plug->processed;
        play(44100);
        // With periods of 64 frames a second has 689 of them, so more than 600 calls mean that the
        // instrument runs for nearly the whole second, even if it waits otherwise.
        EXPECT_GT(plug->processed, before + 600) << "it needs time to move the bend back";
    }
}

TEST_F(Notes, wakeTheLiveLevelOnlyOnce)
{
    start();
    play(64);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLive), 0);
    // Mode 4 lets the note raise the live level. The level itself still reads 0 before the note
    // and 1 after the next period.
    send(0x90, 60, 100, kAtOnce, 0, 4);
    EXPECT_TRUE(engine->parts().state.midiWoke);
    play(64);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLive), 1);
    // The same mode again. What differs is that the stream is live by now, so that midiWoke must
    // be false.
    send(0x90, 62, 100, kAtOnce, 0, 4);
    EXPECT_FALSE(engine->parts().state.midiWoke) << "it is live already";
}

TEST_F(Notes, comeAtOnceToAnInstrumentThatHasNothingElseToDo)
{
    start(true);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    constexpr Long second = 44100;
    for (const bool waits : {false, true}) {
        plug->waits = waits;
        play(3 * second);
        const int before = plug->processed;
        play(second);
        // One check for both rounds: the counter stands still if the instrument waits, and moves
        // on if it does not. The loop ends with waits true, so the notes below meet an instrument
        // at rest.
        EXPECT_EQ(plug->processed == before, waits);
    }
    // The position is read once, before the first round. That round plays one device block, so the
    // second note is due in a little under 10000 frames, well within the 20000 played for it.
    for (const Long time : {kAtOnce, engine->DrvGetInfo(kDrvPosition) + 10'000}) {
        const int before = plug->processed;
        plug->events.clear();
        send(0x90, 60, 100, time);
        // A note sent at once gets a single device block, so it has to be delivered in the very
        // next period.
        play(time == kAtOnce ? engine->deviceBlock : 20'000);
        ASSERT_EQ(plug->events.size(), 1U) << time;
        EXPECT_GT(plug->processed, before);
    }
}

TEST_F(Notes, andWhateverElseIsToBeHeardWakeAnEngineThatRests)
{
    start(true);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    plug->waits = true;
    struct Metronome : TestPlug {
        Long PlugInfo(short selector) override
        {
            if (selector == kInfoStillSounds)
                return isPlaying;
            // The condition covers both comparisons, as || binds more tightly than ?:. Both
            // selectors give 1, and the rest go to TestPlug.
            return selector == kInfoAlwaysRuns || selector == kInfoNeedsLiveLevel ? 1 : TestPlug::PlugInfo(selector);
        }
        std::atomic<bool> isPlaying = false;
    };
    auto& metronome = *new Metronome;
    metronome.isGenerator = 1;
    // Hands out the same object at each call, so NewPlug may be called just once from here on.
    host.makePlug = [&] { return &metronome; };
    CPlugIn* click = nullptr;
    ASSERT_EQ(engine->NewPlug(&click, host.kTestPlug, 1, 1, -1), 0);
    engine->InsertPlug(click, kAuxStream, 0, 0);
    engine->SetStreamOutput(kAuxStream, 0, 0, 1);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->StreamSetInfo(kAuxStream, 0, kStreamSleep, -1);
    engine->StreamSetInfo(kAuxStream, 0, kStreamLive, 1);

    // The causes run inside the loop below, so the position for the later note is read then and
    // not when the list is built.
    const std::pair<const char*, std::function<void()>> causes[] {
        {"a note", [&] { send(0x90, 60, 100); }},
        {"a note that is due later", [&] { send(0x90, 60, 100, engine->DrvGetInfo(kDrvPosition) + 10'000); }},
        {"a setting", [&] { engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1); }},
        {"a bypass", [&] { metronome.SwitchBypass(true); }},
        {"a scheduled volume",
            [&] {
                host.automationPosition = 0;
                engine->SetStreamVolume(kInstStream, 0, 80, 80);
                // Must go back to -1, or the changes of the later causes would be scheduled too.
                host.automationPosition = -1;
            }},
        {"another route",
            [&] {
                engine->SetStreamOutput(kInstStream, 0, engine->DrvGetInfo(kDrvNumOutputs) > 2 ? 2 : 1, 1);
                engine->GetActMeters(0);
            }},
        {"a plug-in that plays by itself", [&] { metronome.isPlaying = true; }},
    };
    // Whether the next period plays any stream.
    const auto playsStreams = [&] {
        // A reference into the output stream: it is set to 0, and is above 0 after the period if
        // streams were played. The period is played without Idle, so that nothing but the cause
        // can wake the engine.
        auto& time = engine->GetStream(kOutputStream, 0)->processingTime;
        time = uint64_t(0);
        engine->play(engine->deviceBlock);
        return time > 0;
    };
    for (const auto& [name, happens] : causes) {
        metronome.isPlaying = false;
        // Long enough for the instrument and the metronome to come to rest again after the cause
        // before.
        play(5 * 44100);
        plug->events.clear();
        const int before = plug->processed;
        // Without this the cause would prove nothing, as the engine might have been awake anyway.
        ASSERT_FALSE(playsStreams()) << "before " << name;
        happens();
        EXPECT_TRUE(playsStreams()) << name;
        // The view compares the text; two plain pointers would compare addresses.
        if (name == std::string_view("a note")) {
            EXPECT_EQ(plug->events.size(), 1U) << "in the same period";
            EXPECT_GT(plug->processed, before);
        }
    }
}

TEST_F(Notes, areIgnoredWhileAnInstrumentSleeps)
{
    start(true);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 0);
    play(64);
    send(0x90, 60, 100);
    play(64);
    EXPECT_FALSE(plug->events.empty());
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamSleep), 0);
    // Two seconds of silence and 1024 frames to spare.
    play(2 * 44100 + 1024);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamSleep), 1) << "after two silent seconds";
    const int processed = plug->processed;
    play(640);
    EXPECT_EQ(plug->processed, processed);

    engine->StreamSetInfo(kInstStream, 0, kStreamSleep, -1);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    // Longer than the two seconds that put it to sleep before. Now the stream is live, and at 64
    // frames a period about 2067 calls are expected.
    play(3 * 44100);
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamSleep), 0) << "kept alive";
    EXPECT_GT(plug->processed, processed + 2000);
}

TEST_F(Notes, endControllersOfAnInstrumentJustWoken)
{
    start(true);
    engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
    play(64);
    // Puts the start of the tail far ahead of position 64, which makes the instrument pause
    // without playing it into silence first.
    engine->GetStream(kInstStream, 0)->tailStart = 44100;
    plug->events.clear();
    EXPECT_EQ(send(0xB0, 1, 5), 0);
    EXPECT_EQ(send(0xB0, 11, 90), 0);
    play(640);
    EXPECT_TRUE(plug->events.empty()) << "it pauses until somebody plays";
    send(0x90, 60, 100);
    play(64);
    // Three events were sent and two arrive, with controller 11 at the front: what was held back
    // during the pause comes before the note that ends it.
    ASSERT_EQ(plug->events.size(), 2U);
    EXPECT_EQ(plug->events[0].data1, 11);
}

}  // namespace
