// Patches of an open concert change while somebody plays. What reaches their strips is seen at the volume, which
// controller 7 moves, or heard in a recording.
#include <thread>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/jack/JackClient.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

// Patches 1 to 12, each with an instrument; the first one is played.
class PatchChanges : public testing::Test, protected OpenConcert {
protected:
    // Patch n gets number n and program change 99 + n, so patch 1 answers to 100 and patch 12 to
    // 111. The tests count on this, and on patches[n - 1] being patch n.
    PatchChanges()
    {
        WsMIDIStartup(m_jack);
        WsMIDISetActiveDocument(&document);
        patches.append(patch);
        for (int number = 2; number <= 12; ++number)
            patches.append(addPatch(QString::number(number)));
        for (int i = 0; i < patches.size(); ++i) {
            instruments.append(add(WsChannelType::Instrument, patches[i]));
            const auto twin = patches[i]->engineNode();
            twin->setPatchNumber(i + 1);
            twin->setProgramChangeNumber(100 + i);
            twin->setHasProgramChangeNumber(true);
        }
        engine->updatedNodes();
    }
    // The document is withdrawn from MIDI before the engine exits, and MIDI shuts down last.
    // m_jack, handed to WsMIDIStartup, is a member and so outlives this body.
    ~PatchChanges() override
    {
        WsMIDISetActiveDocument(nullptr);
        engine->exit();
        WsMIDIShutdown();
    }

    static void send(uint8_t status, int first, int second = 0)
    {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), status, uint8_t(first), uint8_t(second));
    }

    // The number of the patch whose instrument has got the last message of controller 7.
    int playedPatch()
    {
        // A volume that an instrument already has would look like an answer, so such values are
        // passed over. The value runs from 1 to 127 and then starts at 1 again; twelve instruments
        // can't take them all, so the loop ends.
        const auto isInUse = [this](const auto& instrument) { return instrument->longVolume() >> 24 == m_volume; };
        do
            m_volume = m_volume % 127 + 1;
        while (std::ranges::any_of(instruments, isInUse));
        send(0xB0, 7, m_volume);
        // The message is handled elsewhere, so the strips are polled for at least 10 ms (500 times
        // 20 microseconds). The top byte of longVolume() holds the controller value. 0 means that
        // no instrument got it.
        for (int wait = 0; wait < 500; ++wait) {
            for (int i = 0; i < instruments.size(); ++i)
                if (instruments[i]->longVolume() >> 24 == m_volume)
                    return i + 1;
            sleepMicroseconds(20);
        }
        return 0;
    }
    // Expects 1 to 12, as number - 1 is an index. The strips and the document must both have
    // arrived at the patch; the main thread runs between attempts because the document's side may
    // need it. It runs once more at the end, so that nothing queued is left for the next step.
    bool changesTo(int number)
    {
        const auto isPlayed = [&] { return playedPatch() == number && document.currentNode() == patches[number - 1]; };
        const bool hasChanged = eventually(isPlayed, [this] { mainThread.run(); });
        mainThread.run();
        return hasChanged;
    }

    ManualMainThread mainThread;
    const std::shared_ptr<WsCorvinaEngine> engine = document.corvinaEngine();
    QList<std::shared_ptr<WsPatch>> patches;
    WsChannels instruments;

private:
    JackClient m_jack {"Corvina", "no server"};
    int m_volume = 0;
};

// The numbers which executeActionTypeValueFlipped takes as its first argument. The first four step
// from the chosen patch, the last two take their target from the value.
enum Action { PreviousPatch = 0, NextPatch = 2, TenOn = 12, TenBack = 13, PatchNumber = 15, ProgramNumber = 18 };

}  // namespace

TEST_F(PatchChanges, byButtonListProgramChangeAndAction)
{
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(1));
    const auto act = [this](Action action, int value = 127, bool flipped = true) {
        engine->executeActionTypeValueFlipped(action, value, flipped);
    };
    // Each case starts where the one before it ended, so their order matters. Steps wrap around
    // the twelve patches: ten on from 4 is 14, which is 2, and ten back from 2 is -8, which is 4
    // again. Program 103 is patch 4 and 111 is patch 12, while 99 belongs to no patch and changes
    // nothing.
    const struct {
        const char* way;
        std::function<void()> change;
        int patch;
    } cases[] = {
        {"a button", [&] { engine->setCurrentNode(engine->nextPatchAfterNode(engine->currentNode())); }, 2},
        {"the list", [&] { select(patches[6]); }, 7},
        {"a program change", [&] { send(0xC3, 103); }, 4},
        {"an unknown one", [&] { send(0xC3, 99); }, 4},
        {"an action", [&] { act(NextPatch); }, 5},
        {"a button that is let go", [&] { act(NextPatch, 0, false); }, 5},
        {"back", [&] { act(PreviousPatch); }, 4},
        {"ten on", [&] { act(TenOn); }, 2},
        {"ten back", [&] { act(TenBack); }, 4},
        {"by number", [&] { act(PatchNumber, 9, false); }, 9},
        {"by program", [&] { act(ProgramNumber, 111, false); }, 12},
        {"around", [&] { act(NextPatch); }, 1},
    };
    for (const auto& [way, change, number] : cases) {
        change();
        EXPECT_TRUE(changesTo(number)) << way;
    }
    // In this mode neither a program change nor an action may lead away from patch 1, where the
    // last case ended.
    engine->setWindowMode(WsWindowMode::Layout);
    send(0xC0, 103);
    act(NextPatch);
    EXPECT_TRUE(changesTo(1)) << "the layout is being edited";
}

TEST_F(PatchChanges, manyStepsAtOnceAreOneChange)
{
    int changes = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangedNotification, engine, [&](const auto&) { ++changes; });
    // Processing hasn't begun, yet each step goes on from the chosen node and not from the current
    // one: ten steps from patch 1 choose patch 11, which is patches[10].
    for (int i = 0; i < 10; ++i)
        engine->executeActionTypeValueFlipped(NextPatch, 127, true);
    EXPECT_EQ(engine->chosenNode(), patches[10]->engineNode());
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(11));
    EXPECT_TRUE(eventually([&] { return changes > 0; }, [&] { mainThread.run(); }));
    EXPECT_EQ(changes, 1);
}

// Its own thread may just be replacing what was played.
TEST_F(PatchChanges, theConcertCanBeLeftAtAnyMomentOfAChange)
{
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(1));
    {
        // The jthread asks for a stop and joins at the end of this block, so the last check runs
        // with no other thread updating the engine.
        const std::jthread changes([&](const std::stop_token& stop) {
            for (; !stop.stop_requested(); sleepMicroseconds(10))
                engine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
        });
        // Each round ends with the document active again; otherwise controller 7 would reach no
        // strip in the check below.
        for (int i = 0; i < 2000; ++i) {
            WsMIDISetActiveDocument(nullptr);
            WsMIDISetActiveDocument(&document);
        }
    }
    EXPECT_TRUE(changesTo(1));
}

TEST_F(PatchChanges, aPatchCanWaitForKeysAndPedal)
{
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(1));
    // The patch that is being left decides whether a change waits. Only the first one does here,
    // so later changes from patch 6 or 3 back to patch 1 happen at once.
    patches[0]->engineNode()->setDefersPatchChange(true);
    const auto stays = [this] {
        // A poll may time out with 0, so 0 is allowed while watching; changesTo(1) then shows that
        // patch 1 really does still play.
        return staysTrue([this] { return playedPatch() <= 1; }) && changesTo(1);
    };
    // Key 60 and the pedal, controller 64, each hold the change back on their own. Both have to be
    // up before a waiting patch gets its turn.
    const auto hold = [&] {
        send(0x90, 60, 100);
        send(0xB0, 64, 127);
        EXPECT_TRUE(changesTo(1));
    };
    hold();
    send(0xC0, 104);
    EXPECT_TRUE(stays());
    engine->executeActionTypeValueFlipped(NextPatch, 127, true);
    EXPECT_EQ(engine->chosenNode(), patches[5]->engineNode()) << "it leads on from the patch that waits";
    document.selectPatchWithProgramChange(100);
    EXPECT_EQ(engine->chosenNode(), patches[0]->engineNode()) << "the number of the patch that still plays leads back";
    // Program 105 is patch 6, which now waits in place of the choice that was just taken back.
    document.selectPatchWithProgramChange(105);
    EXPECT_TRUE(stays());
    send(0x80, 60);
    EXPECT_TRUE(stays()) << "the pedal is down";
    send(0xB0, 64, 0);
    EXPECT_TRUE(changesTo(6));

    select(patches[0]);
    EXPECT_TRUE(changesTo(1));
    hold();
    select(patches[2]);
    select(patches[0]);
    EXPECT_EQ(engine->chosenNode(), patches[0]->engineNode()) << "back again";
    select(patches[3]);
    // The list still owns the removed patch, so the other indices stay as they were.
    document.concert()->removeChild(patches[3]);
    EXPECT_EQ(engine->chosenNode(), patches[0]->engineNode()) << "the patch that waited has gone";
    select(patches[2]);
    engine->updatedNodes();
    EXPECT_EQ(engine->chosenNode(), patches[2]->engineNode()) << "something else was edited";
    EXPECT_TRUE(stays());
    // Panic lets go of the key and the pedal together, which sets off the waiting change to patch
    // 3.
    WsMIDIPanic(false, false);
    EXPECT_TRUE(changesTo(3));

    select(patches[0]);
    EXPECT_TRUE(changesTo(1));
    hold();
    select(patches[2]);
    // Going to the layout and back completes the change although key and pedal are still held.
    document.switchToLayoutProxyNode();
    document.restoreNode();
    EXPECT_TRUE(changesTo(3)) << "the layout was edited meanwhile";

    select(patches[0]);
    EXPECT_TRUE(changesTo(1));
    hold();
    document.concert()->removeChild(patches[0]);
    EXPECT_NE(document.currentNode(), patches[0]) << "a patch that goes waits for nobody";
    engine->setCurrentNode(nullptr);
    EXPECT_EQ(engine->currentNode(), nullptr);
}

TEST_F(PatchChanges, editsOfThePlayedPatchAreHeard)
{
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(1));
    const auto edit = [&](const std::function<void()>& change, int heard) {
        change();
        // Delivers the edit to the engine directly; eventually() has no main thread to run here.
        engine->mainThreadDeliverInDocument(&document);
        return eventually([&] { return playedPatch() == heard; });
    };
    // With a keyboard index that nothing plays on, the strip gets no controller 7, and
    // playedPatch() runs to its end and returns 0.
    EXPECT_TRUE(edit([&] { instruments[0]->keyboardLayer()->setKeyboardIndex(7); }, 0)) << "no such keyboard";
    EXPECT_TRUE(edit([&] { instruments[0]->keyboardLayer()->setKeyboardIndex(0); }, 1));
}

TEST_F(PatchChanges, theNewPartsAreThereWithinMilliseconds)
{
    engine->beginProcessing();
    EXPECT_TRUE(changesTo(1));
    uint64_t best = ~0ULL;
    for (int round = 0; round < 20; ++round) {
        // Starts with patch 2, as patch 1 is playing, so every round is a real change: program 101
        // for patch 2, 100 for patch 1.
        const int next = round % 2 ? 1 : 2;
        const uint64_t start = microsecondsNow();
        send(0xC0, 99 + next);
        // The main thread isn't run in this loop, so the strips have to change without it.
        while (playedPatch() != next) { }
        // The best of twenty rounds counts, which keeps delays by the scheduler out of the result.
        best = std::min(best, microsecondsNow() - start);
    }
    reportTime("From a program change to its parts", std::chrono::microseconds(best), Milliseconds(5));
}

// ---- Heard ----

namespace {

class PatchSound : public testing::Test, protected Stage, protected OpenConcert {
protected:
    using OpenConcert::document;

    PatchSound()
    {
        // Stage gets the concert's document in place of its own, which is deleted, so that playing
        // and measuring work on the concert.
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        WsMIDIStartup(m_jack);
        WsMIDISetActiveDocument(&document);
    }
    ~PatchSound() override
    {
        WsMIDISetActiveDocument(nullptr);
        WsMIDIShutdown();
        // OpenConcert is destroyed before Stage, being the later base, so Stage must not be left
        // with a pointer to the concert's document.
        Stage::document = nullptr;
    }

    ManualMainThread mainThread;
    WsMixerModelController controller {document};

private:
    JackClient m_jack {"Corvina", "no server"};
};

}  // namespace

TEST_F(PatchSound, aHeldKeyRingsOnAndTheNextOnePlaysTheNewPatch)
{
    const auto engine = document.corvinaEngine();
    const auto organ = addPatch("Organ");
    for (const auto& node : {patch, organ})
        EXPECT_TRUE(add(WsChannelType::Instrument, node)->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
    // Two octaves up: key 57, otherwise 220 Hz, sounds at 880 Hz. That tells the organ's note from
    // the held 440 Hz of key 69.
    organ->channels()[0]->keyboardLayer()->setTransposition(24);
    engine->beginProcessing();
    select(patch);
    const auto send = [&](uint8_t status, uint8_t key) {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), status, key, 100);
        // Lets the attack or release pass before anything is measured.
        play(0.5);
    };
    play(0.3);
    send(0x90, 69);
    EXPECT_NEAR(measure(0.3).frequency, 440, 2);
    select(organ);
    play(0.5);
    EXPECT_NEAR(measure().frequency, 440, 2);
    send(0x90, 57);
    EXPECT_GT(measure(0.3).peak, 0.1) << "both";
    // The key was pressed in the old patch, so its release has to reach that patch even though the
    // organ now plays. Only 880 Hz is left afterwards.
    send(0x80, 69);
    EXPECT_NEAR(measure(0.3).frequency, 880, 4);
    WsMIDIPanic(false, false);
    play(0.3);
    EXPECT_EQ(measure(0.1).peak, 0);
}
