/*
 * Feeds MIDI messages to a document's controller event manager and checks which control it
 * announces while learning, and of what type. A message travels as the engine's activity
 * notification, with a time stamp that the test moves forward itself, so rests and long presses
 * cost no real time. The manager announces a guess as messages come in and may replace it later;
 * the fixture collects the guesses, and the tests look mainly at the last one. Messages count once
 * learning has been switched on, by setLearnMode() or by the document's notification.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

using Port = WsMIDIPortReference;

constexpr uint64_t ms = 1000;

struct Message {
    int32_t value;
    uint64_t gap = 20 * ms;  // since the one before
    int32_t controllerID = 20;
};
using Movement = std::vector<Message>;

// Includes both ends: the loop stops before the last value, which is then added, so sweep(0, 127)
// gives 128 messages and equal ends give one.
Movement sweep(int32_t from, int32_t to)
{
    Movement movement;
    for (int32_t value = from; value != to; value += from < to ? 1 : -1)
        movement.push_back({value});
    movement.push_back({to});
    return movement;
}

struct Learning : testing::Test {
    ~Learning() override { UserSettings::standard().remove("AutoPassThrough"); }

    // As the engine tells of it.
    void receive(uint8_t status, int first = 0, int second = 0, uint64_t gap = 20 * ms)
    {
        auto activity =
            MIDIActivity::of({Port::Hardware, port}, eventFromMessage(status, uint8_t(first), uint8_t(second)));
        // Moves the fixture's clock and stamps the message in one go. A gap of 0 puts a message at
        // the same moment as the one before, whatever port or channel that used.
        activity.time = time += gap;
        NotificationCenter::defaultCenter().post(
            WsCorvinaEngine::MIDIActivityNotification, document.corvinaEngine(), activity);
    }
    int32_t typeAfter(const Movement& movement)
    {
        for (const auto& message : movement)
            receive(0xB0, message.controllerID, message.value, message.gap);
        // Takes the latest guess, so something must have been announced by now: back() of an empty
        // vector is undefined.
        return learned.back().type();
    }
    void post(NotificationName<> name) { NotificationCenter::defaultCenter().post(name, &document); }

    uint64_t time = 1'000 * ms;
    int port = 1;
    WsDocument document;
    const std::shared_ptr<WsControllerEventManager> manager = document.controllerEventManager();
    // Declared before the observation, whose callback appends to it, and thus destroyed after it.
    std::vector<WsController> learned;
    const Observation observation =
        NotificationCenter::defaultCenter().addObserver(WsControllerEventManager::controllerLearnedNotification,
            manager, [this](const auto& one) { learned.push_back(one.controller); });
};

}  // namespace

TEST_F(Learning, findsTheTypeOfEachKindOfControl)
{
    manager->setLearnMode(true);
    // For buttons the gap decides: 127 and then 0 is momentary after 120 ms and alternate after
    // 600 ms, and one short press among long ones is enough for momentary. For knobs it is the
    // pattern: 65, 65, 1 is direction and speed, whereas 65, 64, 63, 64, 65 moves through
    // neighbouring values and is absolute.
    const struct {
        const char* control;
        Movement movement;
        int32_t type;
    } cases[] = {
        {"button that only sends 127", {{127}}, WsController::ButtonSingle},
        {"the same, pressed again", {{127}, {127, 300 * ms}}, WsController::ButtonSingle},
        {"the same with another value", {{100}, {100, 300 * ms}}, WsController::ButtonSingle},
        {"button that is pressed and released", {{127}, {0, 120 * ms}}, WsController::ButtonMomentary},
        {"the same, after a long first press", {{127}, {0, 900 * ms}, {127, 900 * ms}, {0, 120 * ms}},
            WsController::ButtonMomentary},
        {"button that sends 127 and 0 in turn", {{127}, {0, 600 * ms}}, WsController::ButtonAlternate},
        {"the same, pressed three times", {{127}, {0, 600 * ms}, {127, 600 * ms}}, WsController::ButtonAlternate},
        {"the same, switched off", {{0}}, WsController::ButtonAlternate},
        {"knob", sweep(0, 127), WsController::Absolute},
        {"knob that is turned down", sweep(127, 0), WsController::Absolute},
        {"knob that is turned a little", {{1}, {2}, {3}}, WsController::Absolute},
        {"fader around its middle", {{65}, {64}, {63}, {64}, {65}}, WsController::Absolute},
        {"coarse knob", {{0}, {0}, {16}, {16}, {32}, {32}, {64}, {64}}, WsController::Absolute},
        {"knob that repeats its values", {{1}, {1}, {2}, {2}, {30}, {30}, {40}, {40}}, WsController::Absolute},
        {"the same, turned down from its middle", {{62}, {62}, {48}, {48}, {30}, {30}}, WsController::Absolute},
        {"fast fader", {{40}, {90}, {127}}, WsController::Absolute},
        {"two's complement", {{1}, {1}, {2}, {127}, {126}, {64}}, WsController::Relative2C},
        {"two's complement, turned to the left", {{127}, {127}, {127}}, WsController::Relative2C},
        {"signed magnitude", {{65}, {65}, {66}, {67}, {61}, {61}, {63}}, WsController::RelativeSM},
        {"direction and speed", {{1}, {1}, {2}, {65}, {66}}, WsController::DirectionAndSpeed},
        {"direction and speed, turned to the left first", {{65}, {65}, {1}}, WsController::DirectionAndSpeed},
        {"encoder that is turned by a step each way", {{1}, {127}}, WsController::Relative2C},
    };
    for (const auto& [control, movement, type] : cases) {
        EXPECT_EQ(typeAfter(movement), type) << control;
        // The cases share controller 20 and follow one another within 20 ms, so without this the
        // movement of one case would count for the next.
        manager->clearLearnQueue();
    }
}

TEST_F(Learning, takesAFaderWith14BitsForOneControl)
{
    manager->setLearnMode(true);
    // Controllers 32 to 63 carry the fine part of 0 to 31, so 48 belongs to 16. The last message
    // brings a fine value alone, 80 ms after the others, and still counts for 16.
    EXPECT_EQ(
        typeAfter({{5, 0, 16}, {0, 0, 48}, {5, 20 * ms, 16}, {64, 0, 48}, {90, 80 * ms, 48}}), WsController::Absolute);
    EXPECT_EQ(learned.back().controllerID(), 16);
    // 39 is the fine part of 7 and arrives first, yet 7 is announced, with its coarse value 70.
    // Below, 17 and 49 would pair up in the same way, but 900 ms lie between them.
    typeAfter({{0, 900 * ms, 39}, {70, 0, 7}, {40, 20 * ms, 39}});
    EXPECT_EQ(learned.back().controllerID(), 7) << "the fine value comes first";
    EXPECT_EQ(learned.back().type(), WsController::Absolute);
    EXPECT_EQ(learned.back().value(), 70);
    typeAfter({{5, 900 * ms, 17}, {5, 900 * ms, 49}});
    EXPECT_EQ(learned.back().controllerID(), 49) << "two knobs";
}

TEST_F(Learning, tellsOfAKnobEachTimeItMoves)
{
    receive(0xB0, 20, 1);
    post(WsDocument::learnEnabledNotification);
    // Timing clock and the pressure of a single key come in while learning is on and are passed
    // over; the knob message before them came too early.
    receive(0xF8);
    receive(0xA0, 60, 1);
    EXPECT_TRUE(learned.empty());
    for (int value = 0; value < 20; ++value)
        receive(0xB0, 20, value);
    ASSERT_EQ(learned.size(), 20);
    EXPECT_EQ(learned.back(), WsController({Port::Hardware, 1}, 1, 20));
    EXPECT_EQ(learned.back().value(), 19);
    EXPECT_FALSE(document.isDirty()) << "nobody has assigned it";
    EXPECT_TRUE(document.corvinaEngine()->learnedControllerOfController(learned.back()));

    post(WsDocument::learnDisabledNotification);
    receive(0x90, 60, 100);
    EXPECT_EQ(learned.size(), 20);
}

TEST_F(Learning, keepsAKeyAKeyWhenItsPressureEndsLast)
{
    manager->setLearnMode(true);
    receive(0x90, 60, 100);
    receive(0xD0, 50);
    EXPECT_EQ(learned.back().controllerID(), WsController::ChannelPressure);
    receive(0x80, 60);
    // Pressure speaks last here and had already replaced the key as the latest guess, so the
    // manager has to go back to the key by itself.
    receive(0xD0, 0);
    EXPECT_EQ(learned.back().type(), WsController::Note);
}

TEST_F(Learning, takesTheBreathOfAWindControllerThatAlsoSendsNotesPressureAndPitchBend)
{
    manager->setLearnMode(true);
    receive(0x90, 60, 100);
    for (const int breath : {20, 60, 90, 40, 0}) {
        receive(0xB0, midi::Breath, breath);
        receive(0xD0, breath);
        // The second byte of a pitch bend rests at 64. Breath 90 gives 73, a slight bend that
        // accompanies the breath and must not replace it.
        receive(0xE0, 0, 64 + breath / 10);
    }
    receive(0x80, 60);
    EXPECT_EQ(learned.back().controllerID(), midi::Breath);
    receive(0xE0, 0, 70, 900 * ms);
    EXPECT_EQ(learned.back().controllerID(), WsController::PitchBend) << "a bite without breath";
}

TEST_F(Learning, takesTheFirstOfSeveralChannelsAndCablesThatAPedalSendsThrough)
{
    manager->setLearnMode(true);
    for (const int value : {127, 0}) {
        // One press arrives four times within 2 ms: on channels 1, 2 and 3 of port 1 and on
        // channel 1 of port 2. The status byte counts channels from 0, so 0xB1 is channel 2. The
        // release follows 122 ms after the press, short enough for a momentary button.
        receive(0xB0, 82, value, 120 * ms);
        receive(0xB1, 82, value, 0);
        receive(0xB2, 82, value, 1 * ms);
        port = 2;
        receive(0xB0, 82, value, 1 * ms);
        port = 1;
    }
    EXPECT_EQ(learned.back(), WsController({Port::Hardware, 1}, 1, 82));
    EXPECT_EQ(learned.back().type(), WsController::ButtonMomentary);
    receive(0xB1, 82, 127, 300 * ms);
    EXPECT_EQ(learned.back().channelID(), 2) << "another pedal";
}

TEST_F(Learning, takesTheFootSwitchThatIsPressedWhileTheBellowsNeverRest)
{
    manager->setLearnMode(true);
    const auto blow = [&](int messages) {
        for (int i = 0; i < messages; ++i)
            receive(0xB0, midi::Expression, 60 + i % 5);
    };
    blow(20);
    EXPECT_EQ(learned.back().controllerID(), midi::Expression);
    // The press interrupts a stream that is already learned and takes its place. The release
    // follows 220 ms later, and the stream, which goes on without a pause, must not win its place
    // back.
    receive(0xB0, 80, 127);
    blow(10);
    receive(0xB0, 80, 0);
    blow(10);
    EXPECT_EQ(learned.back().controllerID(), 80);
    EXPECT_EQ(learned.back().type(), WsController::ButtonMomentary);
    receive(0xB0, midi::Expression, 90, 900 * ms);
    EXPECT_EQ(learned.back().controllerID(), midi::Expression) << "moved again after a rest";
}

TEST_F(Learning, takesTheRegisterThatIsChosenWhileTheBellowsNeverRest)
{
    manager->setLearnMode(true);
    const auto blow = [&] {
        for (int i = 0; i < 20; ++i)
            receive(0xB0, midi::Expression, 60 + i % 5);
    };
    blow();
    for (const int channel : {0, 1, 2}) {  // right hand, bass and chords
        // Choosing a register sends nine messages at one moment, bank select before program change
        // on three channels. The program change has to remain the answer, even after the bellows
        // go on.
        receive(0xB0 + channel, midi::BankSelect, 1, 0);
        receive(0xB0 + channel, midi::BankSelectLSB, 2, 0);
        receive(0xC0 + channel, 3, 0);
    }
    blow();
    EXPECT_EQ(learned.back().controllerID(), WsController::ProgramChange);
}

TEST_F(Learning, takesWhatIsMovedWhileWornFadersTremble)
{
    const auto tremble = [&] {
        for (int i = 0; i < 16; ++i) {
            // i % 4 picks one of four faders, and i / 4 % 2 flips between 63 and 64 after a round
            // of the four. With controller 70 and the pitch bend this makes 48 messages in 240 ms.
            receive(0xB0, 60 + i % 4, 63 + i / 4 % 2, 5 * ms);
            receive(0xB0, 70, i % 2, 5 * ms);
            receive(0xE0, 0, 63 + i % 2, 5 * ms);
        }
    };
    // From here controller 70 jumps to 0 in tremble(). That happens before learn mode begins, so
    // it must not count as a movement afterwards.
    receive(0xB0, 70, 64);
    tremble();
    manager->setLearnMode(true);
    tremble();
    EXPECT_TRUE(learned.empty());
    // These steps are as small as the trembling, but they go on in one direction, from 10 to 14,
    // instead of returning.
    for (int value = 10; value < 15; ++value) {
        receive(0xB0, 20, value);
        tremble();
    }
    EXPECT_EQ(learned.back().controllerID(), 20);
    // The trembling left this fader at 64, so 66 is two steps away, further than it has trembled.
    receive(0xB0, 60, 66);
    EXPECT_EQ(learned.back().controllerID(), 60) << "moved by hand";
}

TEST_F(Learning, takesTheFootSwitchThatIsPressedWhileASequencerPlays)
{
    manager->setLearnMode(true);
    const auto playSequence = [&] {
        port = 2;
        // Gaps of up to 400 ms within the sequence do not count as a rest, so its notes cannot
        // replace the foot switch; the 1500 ms at the end do count.
        for (int key = 60; key < 64; ++key) {
            receive(0xB0, midi::VelocityExtension, key);
            receive(0x90, key, 100, 60 * ms);
            receive(0x80, key, 0, 400 * ms);
        }
        port = 1;
    };
    playSequence();
    EXPECT_EQ(learned.back().type(), WsController::Note);
    receive(0xB0, 80, 127);
    port = 2;
    receive(0x90, 70, 100);
    port = 1;
    receive(0xB0, 80, 0);
    playSequence();
    EXPECT_EQ(learned.back().controllerID(), 80);
    EXPECT_EQ(learned.back().type(), WsController::ButtonMomentary);
    port = 2;
    receive(0x90, 70, 100, 1500 * ms);
    EXPECT_EQ(learned.back().type(), WsController::Note) << "pressed after a rest";
}

TEST_F(Learning, knowsSomeControlsByOneMessage)
{
    manager->setLearnMode(true);
    receive(0xFA);
    // Controller 64, the sustain pedal, is momentary after a single 127, where controller 20 in
    // the table above gives ButtonSingle.
    receive(0xB0, 64, 127);
    receive(0xE0, 0, 90);
    ASSERT_EQ(learned.size(), 3);
    EXPECT_EQ(learned[0].type(), WsController::ButtonSingle);
    EXPECT_EQ(learned[1].type(), WsController::ButtonMomentary);
    EXPECT_EQ(learned[2].type(), WsController::Absolute);
}

TEST_F(Learning, beginsAnewWithEachLearnMode)
{
    manager->setLearnMode(true);
    EXPECT_EQ(typeAfter(sweep(0, 127)), WsController::Absolute);
    manager->setLearnMode(false);
    manager->setLearnMode(true);
    EXPECT_EQ(typeAfter({{127}, {0, 100 * ms}}), WsController::ButtonMomentary) << "the hardware was set up anew";
}

TEST_F(Learning, takesAChosenControllerWithItsLastValue)
{
    const WsController fader({Port::Hardware, 1}, 1, 7, WsController::Absolute);
    manager->learnController(fader);
    EXPECT_TRUE(learned.empty());
    auto moved = fader;
    moved.setValue(90);
    document.corvinaEngine()->addSeenController(moved);
    // The first call announced nothing, as the engine had not seen the fader yet. Now it has, at
    // 90, and that value is announced although the argument does not carry it.
    manager->learnController(fader);
    ASSERT_EQ(learned.size(), 1);
    EXPECT_EQ(learned.front().value(), 90);
    // Drops what was learned but keeps what was seen, the value included.
    manager->resetControllers();
    EXPECT_FALSE(document.corvinaEngine()->learnedControllerOfController(fader));
    ASSERT_TRUE(document.corvinaEngine()->seenControllerOfController(fader)) << "screen controls stand there";
    EXPECT_EQ(document.corvinaEngine()->seenControllerOfController(fader)->value(), 90);
}
