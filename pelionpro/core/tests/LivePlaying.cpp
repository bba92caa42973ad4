// Events from several threads, while patches change and the engine is recreated.
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Eventually.h"

using namespace pelion;

namespace {

// Does something again and again on a thread of its own while the stage plays, once every so many seconds.
class Player {
public:
    // The thread starts here and holds `stage` by reference, so the stage must outlive the player.
    // `act` gets the number of the round, from 0, and is first called at once, not after one
    // interval.
    Player(const Stage& stage, double interval, std::function<void(int)> act)
        : m_thread([&stage, interval, act = std::move(act)](const std::stop_token& stop) {
              // Rounds are due at fixed times counted from the start: with an interval of 0.01, at
              // 0, 0.01, 0.02 and so on. After a slow `act` the wait is skipped until the thread
              // has caught up.
              double next = stage.now();
              for (int i = 0; !stop.stop_requested(); ++i, next += interval) {
                  act(i);
                  // The second condition lets a stop end the wait before the stage's time has come
                  // that far. A round that has begun still sends its events to the end.
                  while (stage.now() < next + interval && !stop.stop_requested())
                      sleepMicroseconds(100);
              }
          })
    {
    }

private:
    // Its destructor asks for the stop and joins, so no event comes from a Player that has left
    // its scope. The inner blocks of the tests rely on this.
    std::jthread m_thread;
};

}  // namespace

TEST(LivePlaying, faderMovesAreSmooth)
{
    Stage stage;
    const int32_t tone = stage.addSampler(0);
    stage.play(0.1);
    stage.press(tone, 69);
    stage.play(0.5);
    stage.play(0.5);
    // A steady tone may have some click value of its own. It is taken once the attack is over, and
    // the moving fader is compared with it.
    const double original = stage.click();
    {
        // The volume moves in steps of one: rounds 0 to 9 send 70 to 79, rounds 10 to 19 send 80
        // down to 71, and round 20 is at 70 again. A click would thus come from how the steps are
        // applied.
        const Player fader(
            stage, 0.01, [&](int i) { stage.send(tone, 0xB0, 7, i % 20 < 10 ? 70 + i % 10 : 80 - i % 10); });
        stage.play(0.5);
    }
    EXPECT_LT(stage.click(), original + 0.002);
    EXPECT_GT(stage.measure().peak, 0.05);
}

TEST(LivePlaying, noNoteHangsAfterBurstsFromThreeThreads)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.1);
    {
        std::vector<std::unique_ptr<Player>> players;
        for (int channel = 0; channel < 3; ++channel) {
            players.push_back(std::make_unique<Player>(stage, 0.05, [&, channel](int) {
                // The 64 note-ons come before the first note-off, so that many keys are down
                // together. As a Player stops only between rounds, each note-on has been followed
                // by its note-off when the threads end.
                for (const int status : { 0x90, 0x80 }) {
                    for (int key = 32; key < 96; ++key)
                        stage.send(piano, uint8_t(status | channel), key, 100);
                }
            }));
        }
        stage.play(2);
        EXPECT_GT(stage.measure().peak, 0.05);
    }
    stage.play(1);
    EXPECT_EQ(stage.measure(0.5).peak, 0);
}

TEST(LivePlaying, patchesChangeWithoutAGap)
{
    Stage stage;
    const int32_t first = stage.addSampler(0);
    const int32_t second = stage.addSampler(1);
    PnStripSetActive(stage.document, second, false);
    stage.play(0.2);
    stage.press(first, 69);
    stage.play(0.2);

    // The second strip becomes active before the first one ceases to be, so there is no moment
    // without an active strip, while the key is still held.
    PnStripSetActive(stage.document, second, true);
    PnStripSetActive(stage.document, first, false, 5000);
    stage.play(0.5);
    EXPECT_LT(stage.click(), 0.002) << "what is held sounds on";
    EXPECT_GT(stage.measure(0.4, 0.1).peak, 0.1);
    stage.press(second, 81);
    stage.play(0.2);
    EXPECT_GT(stage.measure(0, 0.1).peak, 0.12);
    // The first strip is inactive by now, but its held note still needs this note-off to end.
    stage.release(first, 69);
    stage.release(second, 81);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0);
}

TEST(LivePlaying, thePedalStaysDownWhateverTheEngineForgets)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    CDriver* engine = PnRuntime::shared().audio.engine();
    const std::function<void()> losses[] = {
        [&] {  // the strip dozes off
            engine->StreamSetInfo(kInstStream, 0, kStreamLive, 0);
            engine->StreamSetInfo(kInstStream, 0, kStreamSleep, 0);
        },
        [&] {  // the engine begins anew
            engine->SetInputMonitoring(0);
            engine->SetInputMonitoring(1);
        },
    };
    for (const auto& lose : losses) {
        // The pedal is sent before the loss and not again after it. The note below is pressed and
        // released later, so it sounds 0.4 seconds after its release only if the pedal is still
        // known to be down.
        stage.send(piano, 0xB0, 64, 127);
        stage.play(0.1);
        lose();
        stage.play(0.5);
        stage.press(piano, 69);
        stage.play(0.1);
        stage.release(piano, 69);
        stage.play(0.5);
        EXPECT_GT(stage.measure(0.4).peak, 0.1);
        stage.send(piano, 0xB0, 64, 0);
        stage.play(0.5);
        EXPECT_EQ(stage.measure(0.4).peak, 0);
    }
}

TEST(LivePlaying, expressionAndPedalStayThroughABypassAndAnotherInstrument)
{
    Stage stage;
    const auto square = writeSquareInstrument(stage.folder.path());
    const int32_t piano = stage.addSampler(0);
    const auto set = [&](int32_t index, int32_t value) {
        EXPECT_TRUE(PnStripSetParam(stage.document, piano, -1, index, value));
        stage.play(0.3);
    };
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"bypassed on the screen",
            [&] {
                set(kPnBypass, 1);
                set(kPnExpression, 20);
                set(kPnBypass, 0);
            }},
        {"another instrument",
            [&] {
                EXPECT_EQ(PnPlugInLoadFile(stage.document, piano, 0, square), 0);
                // Goes on until no instrument waits to be loaded, or the note below might meet a
                // strip that has not got its new instrument yet.
                do {
                    stage.play(0.3);
                } while (PnRuntime::shared().instruments.progress().numWaiting > 0);
            }},
    };
    for (const auto& [name, change] : changes) {
        set(kPnExpression, 20);
        stage.send(piano, 0xB0, 64, 127);
        stage.play(0.1);
        change();
        stage.press(piano, 69);
        stage.play(0.1);
        stage.release(piano, 69);
        stage.play(0.5);
        // The two limits form a window: at 1e-4 or less the released note has ended, so the pedal
        // was lost; at 0.05 or more the expression of 20 was lost.
        EXPECT_GT(stage.measure(0.4).peak, 1e-4) << name << ": the pedal is down";
        EXPECT_LT(stage.measure(0.4).peak, 0.05) << name << ": the expression is low";
        stage.send(piano, 0xB0, 64, 0);
        stage.play(0.5);
    }
}

TEST(LivePlaying, aNoteSoundsOutBeforeAnotherInstrumentComes)
{
    Stage stage;
    const auto square = writeSquareInstrument(stage.folder.path());
    auto& instruments = PnRuntime::shared().instruments;
    const auto kept = instruments.keep({square});
    instruments.open(square);
    const int32_t piano = stage.addSampler(0);
    do {
        stage.play(0.1);
    } while (instruments.progress().numWaiting > 0);
    stage.press(piano, 69);
    stage.play(0.3);
    // Loads from the callback of `play`, so the change comes while the tone sounds, and the check
    // for clicks covers that moment.
    stage.play(0.4, [&] { EXPECT_EQ(PnPlugInLoadFile(stage.document, piano, 0, square), 0); });
    EXPECT_LT(stage.click(), 0.01);
    stage.play(0.3);
    // The key was never released. Silence thus means that the old note has ended and that the new
    // instrument does not start the held key by itself.
    EXPECT_EQ(stage.measure(0.2).peak, 0);
}

TEST(LivePlaying, aNoteForABrandNewStripSoundsHoweverLateTheMainThreadIs)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    // There is no `play` between adding the strip and these notes. Key 60 is released again at
    // once, so 440 Hz, the pitch of key 69, must be what is heard later.
    stage.send(piano, 0x90, 69, 127);
    stage.send(piano, 0x90, 60, 127);
    stage.release(piano, 60);
    sleepMicroseconds(200'000);
    EXPECT_TRUE(eventually([&] {
        stage.play(0.2);
        return stage.measure().peak > 0;
    }));
    stage.play(0.3);
    EXPECT_NEAR(stage.measure().frequency, 440, 5);
    stage.release(piano, 69);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0);
}

TEST(LivePlaying, aShortNoteBeforeItsStripWakesSoundsUnlessItWouldBeOutOfTime)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    // Plays a note of 50 ms for the strip while it has no engine, which comes so long after its end.
    const auto peakAfter = [&](int milliseconds) {
        // Without an active document the strip has no engine. The sleeps are real time: the key is
        // down for 50 ms, then `milliseconds` pass before the engine is back.
        PnDocumentSetActiveDocument(nullptr);
        stage.send(piano, 0x90, 69, 127);
        sleepMicroseconds(50'000);
        stage.release(piano, 69);
        sleepMicroseconds(uint64_t(milliseconds) * 1000);
        PnDocumentSetActiveDocument(stage.document);
        stage.play(0.5);
        return stage.measure().peak;
    };
    EXPECT_TRUE(eventually([&] { return peakAfter(0) > 0.01; })) << "a busy machine may be too late";
    // The effects cut the silence off the start, turn the sound round and cut it off the other end
    // too, so `frames` counts just the note. More than 40 ms must be left of the 50 ms for which
    // the key was down.
    const auto heard = measureSound(stage.file(), 1, "silence 1 1 0.1% reverse silence 1 1 0.1%");
    EXPECT_GT(heard.frames, 0.04 * Stage::kRate);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0) << "it ends by itself";
    EXPECT_EQ(peakAfter(400), 0);

    // The delay that made the note too late above gives sound here, since with the pedal down a
    // released note is not over yet.
    stage.send(piano, 0xB0, midi::Sustain, 127);
    EXPECT_GT(peakAfter(400), 0.01) << "the pedal still holds it";
    stage.send(piano, 0xB0, midi::Sustain, 0);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0);
}

TEST(LivePlaying, aKeyThatIsPressedAgainSoundsOnWhenItsLateNoteEnds)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    PnDocumentSetActiveDocument(nullptr);
    stage.send(piano, 0x90, 69, 127);
    // The late note lasts 200 ms, counted from when the engine is back. The key is pressed again
    // after 100 ms of that, so the end of the late note falls into the new press and must not
    // silence it.
    sleepMicroseconds(200'000);
    stage.release(piano, 69);
    PnDocumentSetActiveDocument(stage.document);
    stage.play(0.1);
    stage.press(piano, 69);
    stage.play(0.4);
    stage.play(0.3);
    EXPECT_GT(stage.measure().peak, 0.01);
    stage.release(piano, 69);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0);
}

TEST(LivePlaying, aNewStripDoesNotPlayWhatItsNumberHeardBefore)
{
    Stage stage;
    const int32_t empty = PnStripCreate(stage.document, kPnInstStrip, 0);
    stage.play(0.1);
    stage.press(empty, 69);
    stage.play(0.1);
    ASSERT_TRUE(PnStripDelete(stage.document, empty));
    stage.release(empty, 69);
    const int32_t piano = stage.addSampler(0);
    // The new strip has to get the old number, or the silence would say nothing about what was
    // left under that number.
    ASSERT_EQ(piano, empty);
    stage.play(1);
    EXPECT_EQ(stage.measure().peak, 0);
    stage.press(piano, 69);
    stage.play(1);
    EXPECT_GT(stage.measure().peak, 0.1);
}

TEST(LivePlaying, everythingChangesWhileSomebodyPlays)
{
    Stage stage;
    const int32_t steady = stage.addSampler(0);
    // The number is worked out before there is such a strip, because the players use it while the
    // strip comes and goes.
    const int32_t guest = PnInstance(kPnInstStrip, 1);
    stage.play(0.1);
    stage.press(steady, 69);
    {
        std::vector<std::unique_ptr<Player>> players;
        for (int channel = 0; channel < 3; ++channel) {
            players.push_back(std::make_unique<Player>(stage, 0.002, [&, channel](int i) {
                stage.send(guest, uint8_t((i % 2 ? 0x80 : 0x90) | channel), 40 + i % 40, 100);
                const auto set = [&](int32_t slot, int32_t index, int32_t value) {
                    PnSendCorvinaEvent(stage.document, guest, { .status = 0x50, .data1 = index, .value = value }, slot);
                };
                for (const int32_t slot : { 0, 1, 2 })
                    set(slot, 1 + i % 30, i % 20);
                set(-1, kPnBypass + i % 3, i % 2);
                PnStripGetParam(stage.document, guest, 1, 1);
            }));
        }
        for (int round = 0; round < 10; ++round) {
            ASSERT_EQ(stage.addSampler(1), guest);
            stage.play(0.05);
            PnInsertSet(stage.document, guest, 1, plugIn("GAIN"));
            PnInsertMove(stage.document, { guest, 1 }, { steady, 4 }, true);
            PnInsertCopy(stage.document, { steady, 4 }, { guest, 2 }, false);
            stage.play(0.05);
            PnInsertSet(stage.document, guest, 0, round % 2 ? -1 : plugIn("SAM1"));
            PnStripSetActive(stage.document, guest, false);
            stage.play(0.05);
            PnStripDelete(stage.document, guest);
        }
        // The document is saved and opened again while the players still send. The guest is
        // deleted by then, so their events go to a number without a strip.
        const std::vector<uint8_t> project = PnDocumentGetData(stage.document);
        EXPECT_EQ(PnDocumentOpen(project, "", stage.document), 0);
    }
    stage.play(0.1);
    stage.press(steady, 69);
    stage.play(0.3);
    EXPECT_NEAR(stage.measure(0.1).frequency, 440, 5);
}

TEST(LivePlaying, aNoteThatComesJustBeforeItsStripWakesSounds)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    // The note is dropped when the main thread is late.
    ASSERT_TRUE(eventually([&] {
        PnDocumentSetActiveDocument(nullptr);
        stage.send(piano, 0x90, 69, 127);
        PnDocumentSetActiveDocument(stage.document);
        stage.play(0.3);
        if (stage.measure(0.2).peak > 0)
            return true;
        // Lets go of the key before the next try, so that a dropped note does not stay held.
        stage.release(piano, 69);
        return false;
    }));
    stage.play(0.3);  // it may have come late
    EXPECT_NEAR(stage.measure().frequency, 440, 5);
    stage.send(piano, 0xB0, 120, 0);
    stage.play(0.1);
    EXPECT_EQ(stage.measure(0.05).peak, 0) << "all sound off";
}

TEST(LivePlaying, theEngineBeginsAnewWhileSomebodyPlays)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    PnInsertSet(stage.document, piano, 1, plugIn("GAIN"));
    PnStripSetParam(stage.document, piano, 1, 1, 84);
    stage.play(0.1);
    {
        const Player player(stage, 0.01, [&](int i) {
            stage.send(piano, i % 2 ? 0x80 : 0x90, 69, 100);
            stage.send(piano, 0xB0, 7, 60 + i % 30);
            stage.send(piano, 0xB0, 1, i % 128);
            PnStripGetParam(stage.document, piano, -1, kPnVolume);
            PnStripGetLevels(stage.document, piano, PnMeterPoint::Output);
        });
        for (const int32_t step : { -2, -1, -3 }) {
            PnAudioSetLatency(step, false);
            PnAudioSetActiveDrivers(kPnDriverNone, kPnDriverOfSystem);
            EXPECT_TRUE(eventually([&] {
                stage.play(0.2);
                return stage.measure().peak > 0.001;
            }));
        }
    }
    // The player may have ended after an even round, which leaves the key down.
    stage.release(piano, 69);
    stage.play(0.5);
    EXPECT_EQ(stage.measure(0.3).peak, 0);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 1, 1), 84);
}

// The last moment in which a new engine is not in use yet, when the strips have already got the held notes.
TEST(LivePlaying, keysThatArePressedWhileTheEngineStartsSoundAfterwards)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    stage.press(piano, 81);
    stage.play(0.2);
    CDriver* engine = PnRuntime::shared().audio.engine();
    // With no engine published, events cannot reach it, though the strip has already given it key
    // 81. The release and the new key must be kept and take effect once it is published again.
    pelion::engineAccess::publish(nullptr);
    stage.release(piano, 81);
    stage.send(piano, 0x90, 69, 127);
    pelion::engineAccess::publish(engine);
    stage.play(1);
    EXPECT_NEAR(stage.measure(0.5).frequency, 440, 2);
    EXPECT_LT(stage.click(0.5), 1e-3) << "the other key was released";
}

TEST(LivePlaying, theProgramHearsWhatEventsChanged)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, 0);
    stage.play(0.1);
    std::vector<PnStripChange> heard;
    PnApplicationRegisterStripChangeCallback(
        stage.document, [&](auto changes) { heard.insert(heard.end(), changes.begin(), changes.end()); });
    stage.send(aux, 0xB0, 7, 100);
    // Two events for the same control before the next `play` appear as a single change in the list
    // below.
    stage.send(aux, 0xB0, 7, 90);
    constexpr int32_t cutoff = 26;
    PnSendCorvinaEvent(stage.document, piano, { .status = 0x50, .data1 = cutoff, .value = 500 }, 0);
    PnSendCorvinaEvent(stage.document, piano, { .status = 0x50, .data1 = kPnBypass, .value = 1 }, -1);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 0, cutoff), 500);
    stage.play(0.1);
    // This is not the order of the events: the auxiliary strip was sent to first but comes last,
    // and the sampler's own value comes before that of its slot 0.
    const std::vector<PnStripChange> expected {
        { piano, -1, kPnBypass }, { piano, 0, cutoff }, { aux, -1, kPnVolume } };
    EXPECT_EQ(heard, expected);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 0, 0), 0);
    heard.clear();
    // Sends each parameter the value that it has now, so nothing changes and no report may come.
    for (const auto& [strip, slot, index] : expected)
        PnSendCorvinaEvent(stage.document, strip,
            {.status = 0x50, .data1 = index, .value = PnStripGetParam(stage.document, strip, slot, index)}, slot);
    stage.play(0.1);
    EXPECT_EQ(heard, std::vector<PnStripChange>()) << "they had these values already";
    stage.press(piano, 69);
    stage.play(0.2);
    EXPECT_EQ(stage.measure().peak, 0) << "it is bypassed";
}
