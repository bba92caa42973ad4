// Instruments of patches that are not played sleep, and wake without a trace of what they played before.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

class Sleep : public testing::Test {
protected:
    void SetUp() override
    {
        // The features are chosen before Init, so the engine starts with them.
        CMDConfiguration::SelectFeature(kFeatureStreamSleep, true);
        CMDConfiguration::SelectFeature(kFeatureReducedEngine, true);
        ASSERT_EQ(engine->Init(1, false), 0);
        ASSERT_EQ(engine->NewPlug(&plugIn, host.kTestPlug, 2, 2, -1), 0);
        engine->InsertPlug(plugIn, kInstStream, 0, 0);
        // Marked as an instrument before the stream is enabled and the engine first decides about
        // its sleep.
        host.lastPlug->isGenerator = 1;
        engine->EnableStream(kInstStream, 0, 1);
    }
    MDStream& stream() { return *engine->GetStream(kInstStream, 0); }
    Long tail() { return stream().activity.load().tail; }
    void set(short selector, Long value) { EXPECT_EQ(engine->StreamSetInfo(kInstStream, 0, selector, value), 0); }
    bool sleeps() { return engine->StreamGetInfo(kInstStream, 0, kStreamSleep); }

    EngineHost host;
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    CPlugIn* plugIn = nullptr;
};

TEST_F(Sleep, newInstrumentsSleepUntilTheyAreWoken)
{
    EXPECT_TRUE(sleeps());
    // While it sleeps the plug-in's state counts as kept; waking clears this.
    EXPECT_EQ(stream().kept, 1);
    set(kStreamSleep, -1);
    EXPECT_FALSE(sleeps());
    EXPECT_EQ(stream().kept, 0) << "so the host asks for it after waking";
    set(kStreamLive, 1);
    engine->Idle();
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, 0, kStreamLive), 1);
}

TEST_F(Sleep, theTailLastsAsLongAsTheHostSays)
{
    set(kStreamSleep, -1);
    set(kStreamLive, 1);
    set(kStreamSleep, 100'000);
    EXPECT_TRUE(sleeps());
    // The host gives milliseconds: 100,000 ms × 44.1 frames are 4,410,000 frames.
    EXPECT_EQ(tail(), 4'410'000);
    set(kStreamSleep, 1);
    // A tail of 1 ms would be about 44 frames, but a second request must not shorten the countdown
    // that is under way.
    EXPECT_EQ(tail(), 4'410'000) << "it falls asleep already";

    // Compared after waking: a plug-in that never quite fell asleep must not be primed again, as
    // that could cut off its sound.
    const int primed = host.lastPlug->primed;
    set(kStreamSleep, -1);
    EXPECT_FALSE(sleeps());
    EXPECT_EQ(tail(), -1) << "no countdown is left that would fade the sound out later";
    EXPECT_EQ(host.lastPlug->primed, primed) << "what still sounds sounds on";
    EXPECT_EQ(stream().kept, 1);
}

TEST_F(Sleep, wakingEndsTheNotesOfBefore)
{
    set(kStreamSleep, -1);
    auto& queue = *stream().liveEvents;
    // Each note-on is taken out of the queue again as if it had been played, so 60 and 64 count as
    // held.
    for (const int key : { 60, 64 }) {
        queue.push({ kAtOnce, 0, 0x91, uint8_t(key), 100, 0 });
        queue.first();
        queue.pop(true);
    }
    // These two still wait in the queue: the release of 60, and a new note, 72, which must not
    // sound after waking.
    queue.push({ kAtOnce, 0, 0x81, 60, 5, 0 });
    queue.push({ kAtOnce, 0, 0x91, 72, 100, 0 });
    // Set directly, so that the test needn't play until the stream is asleep.
    stream().activity = Activity { kAsleep, -1 };
    host.preferences[kPrefResetSustain] = 1;
    // Only what waking sends is to be counted below.
    host.lastPlug->events.clear();
    host.lastPlug->isPrimed = 1;
    set(kStreamSleep, -1);

    const auto& events = host.lastPlug->events;
    // The waiting release of 60, a note-on of velocity 0 that ends 64, all notes off (123), and
    // the sustain pedal (64) that the preference asks for. Key 72 is dropped.
    ASSERT_EQ(events.size(), 4U);
    EXPECT_EQ(events[0].data1, 60);
    EXPECT_EQ(events[0].data2, 5) << "the player's own release";
    EXPECT_EQ(events[1].status, 0x91);
    EXPECT_EQ(events[1].data1, 64);
    EXPECT_EQ(events[1].data2, 0);
    EXPECT_EQ(events[2].data1, 123);
    EXPECT_EQ(events[3].data1, 64);
    EXPECT_EQ(events[3].status, 0xB1);
    EXPECT_EQ(queue.first(), nullptr);
}

}  // namespace
