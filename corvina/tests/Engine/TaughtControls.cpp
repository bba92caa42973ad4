// Hardware controls that are taught with a few movements, and then played: whatever they send, the stage does what the
// hand does.
#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

using enum WsController::Type;

// Simulates MIDI controls in virtual time: a control is taught with some movements, learn mode
// ends, and further movements are played against the mapping table. Teaching goes through the
// notifications of the document's event manager, whose result is assigned to the control, while
// playing hands the raw values straight to the mapping code. Both move the same clock forward, so
// the pauses between movements count as much as the values. The tests then check how many presses
// or steps came out, and which type the control has in the end, as that may still be corrected
// while it is played. Times are in microseconds.
constexpr uint64_t ms = 1000;
constexpr WsMIDIPortReference desk {WsMIDIPortReference::Hardware, 1};
// MIDI pairs controllers 0 to 31 with 32 to 63 for the lower seven bits, so the fine values of
// controller 16 arrive on 48.
constexpr int32_t knob = 16, fineKnob = knob + 32;

// The gap comes before the message. In the first message of a movement it is therefore the pause
// after the movement before, and in a release it is how long the button was held.
struct Message {
    int32_t value;
    uint64_t gap = 10 * ms;  // since the one before
    int32_t controllerID = knob;
};
using Movement = std::vector<Message>;

// One movement of the hand, by its number.
using Hardware = std::function<Movement(int number)>;

constexpr uint64_t untilNext = 600 * ms, longPause = 2'500 * ms;

// Three equal messages, 10 ms apart after the first. An encoder that moves by one for each message
// must end three steps away from where it was.
Movement steps(int32_t value) { return {{value, untilNext}, {value}, {value}}; }

// All the way up, or down again.
Movement fullWay(int number, bool hasFineValues)
{
    // Even numbers go up from 0 to 126 and odd ones down from 126 to 0, in 43 steps of 3. The last
    // value is thus 126 or 0, which is what the test of the faders expects as the final position.
    Movement movement;
    for (int32_t step = 0; step < 128; step += 3) {
        const int32_t value = number % 2 ? 126 - step : step;
        movement.push_back({value, step ? 10 * ms : untilNext});
        // The fine value has no gap, so it carries the same time as its coarse value. The factor
        // makes it jump about: 3 gives 111, and 6 gives 94.
        if (hasFineValues)
            movement.push_back({value * 37 % 128, 0, fineKnob});
    }
    return movement;
}

// Call teach() once or more, then perform(), then play() as often as needed. The clock runs on
// through all of them and is not reset, so a test that needs a new start makes a new concert.
struct TaughtConcert : MappedConcert {
    TaughtConcert()
    {
        addMapping(*patch, control, valueOf(piano, kPnVolume));
        changeTo(patch);
    }

    void teach(const Movement& movement)
    {
        // Learn mode stays on between calls, so several movements are taught in one go until
        // perform() ends it.
        manager->setLearnMode(true);
        for (const auto& message : movement) {
            const auto event = eventFromMessage(0xB0, uint8_t(message.controllerID), uint8_t(message.value));
            auto activity = MIDIActivity::of(desk, event);
            // The clock moves before the message is sent, so the message carries the time after
            // its gap.
            activity.time = time += message.gap;
            engine->addSeenController(*activity.controller);
            NotificationCenter::defaultCenter().post(WsCorvinaEngine::MIDIActivityNotification, engine, activity);
        }
    }
    void perform()
    {
        manager->setLearnMode(false);
        // Four seconds lie between teaching and the stage, on top of the first gap of the movement
        // that is played next.
        time += 4'000 * ms;
        rebuild();
    }

    struct Result {
        // Messages that flipped the control. A message adds one at most, so a release that wrongly
        // counts as a press shows up as 2 for a single tap.
        int presses = 0;
        // How far the position moved from the start, with its sign. Encoders are judged by this,
        // and faders by the final position.
        float way = 0;
        float position = 0;
    };
    Result play(const Movement& movement)
    {
        Result result;
        // Fetched anew for each movement, as the rebuild at the end of the one before may have
        // replaced it.
        const auto table = engine->mappingEngine().table();
        const auto* played = table->controlWithIdentity(control);
        // Starting from 60 leaves room on both sides, so that three steps to the left are not cut
        // off at the end of the range.
        const float start = played->state->position = 60;
        for (const auto& message : movement) {
            // Time passes also for messages that are skipped below, such as the fine values of a
            // fader that was learned by its coarse controller.
            time += message.gap;
            if (message.controllerID != played->controller->controllerID())
                continue;
            // The value is passed on raw, as Absolute. What it means has to come from the type of
            // the controller in the table and from the state of the control.
            const WsController sent(desk, 1, message.controllerID, Absolute, message.value);
            const auto move = mapping::takeMessage(*played, sent, time);
            result.presses += move && move->position && move->isFlipped;
        }
        // The state is read before the rebuild, while the table in use is still the one that took
        // the messages.
        result.position = played->state->position;
        result.way = result.position - start;
        rebuild();
        return result;
    }
    // Read from the document and not from the table, so it shows whether a correction made while
    // playing has arrived there.
    LearnedType type() const
    {
        return document.hardwareSetup()->uncheckedControllerForPluginIdentity(control)->learnedType();
    }

    uint64_t time = 10'000 * ms;
    // The members are initialised in this order and before the body of the constructor, which
    // needs the control for its mapping.
    const Key control = addControl(1);
    const std::shared_ptr<WsControllerEventManager> manager = document.controllerEventManager();
    // Carries what was learned into the document. Without it the control would keep no learned
    // controller, and neither play() nor type() would have anything to show for the teaching.
    const Observation observation = NotificationCenter::defaultCenter().addObserver(
        WsControllerEventManager::controllerLearnedNotification, manager,
        [this](const auto& learned) { document.hardwareSetup()->assignController(control, learned.controller); });
};

}  // namespace

TEST(TaughtControls, doOnStageWhatTheHandDoes)
{
    enum Effect { Presses, Positions, Steps };
    // Each control is given by a function of the movement's number. Numbers run on from teaching
    // to playing, so a control that alternates goes on with the right value wherever the teaching
    // stopped.
    const struct {
        const char* name;
        Effect effect;
        int32_t type;
        Hardware hardware;
    } controls[] = {
        {"button that only sends 127", Presses, ButtonSingle,
            [](int) {
                return Movement {{127, untilNext}};
            }},
        {"button that sends 127 and 0 in turn", Presses, ButtonAlternate,
            [](int number) {
                return Movement {{number % 2 ? 0 : 127, number > 1 ? longPause : untilNext}};
            }},
        {"the same, taught while it was on", Presses, ButtonAlternate,
            [](int number) {
                return Movement {{number % 2 ? 127 : 0, number > 1 ? longPause : untilNext}};
            }},
        {"momentary button", Presses, ButtonMomentary,
            [](int) {
                return Movement {{127, untilNext}, {0, 100 * ms}};
            }},
        {"foot switch that is held for a while", Presses, ButtonMomentary,
            [](int number) {
                // Only the first movement, which is always a taught one, is held for 700 ms. A
                // long hold while learning must not make it a toggling button.
                return Movement {{127, untilNext}, {0, number ? 150 * ms : 700 * ms}};
            }},
        {"foot switch that works the wrong way round", Presses, ButtonMomentary,
            [](int number) {
                // Here 0 is the press and 127 the release. From number 3 on it is held for 900 ms
                // after a pause of 7.5 seconds, and these movements are played, never taught.
                return Movement {{0, number > 2 ? 3 * longPause : untilNext}, {127, number > 2 ? 900 * ms : 200 * ms}};
            }},
        {"pad that sends how hard it is hit", Presses, ButtonMomentary,
            [](int number) {
                return Movement {{100 - 5 * number, untilNext}, {0, 100 * ms}};
            }},
        {"button that is always held for a while", Presses, ButtonMomentary,
            [](int) {
                return Movement {{127, 3 * longPause}, {0, 700 * ms}};
            }},
        {"pad that is hit hard, then softly", Presses, ButtonMomentary,
            [](int number) {
                // Number 4 is among the played movements for each count of taught ones, so a hit
                // as soft as 5 has to count as a press too.
                return Movement {{number == 4 ? 5 : number % 2 ? 30 : 110, untilNext}, {0, 60 * ms}};
            }},
        {"the same, hit softly first", Presses, ButtonMomentary,
            [](int number) {
                return Movement {{number % 2 ? 110 : 30, untilNext}, {0, 60 * ms}};
            }},
        {"momentary button over a link that repeats messages", Presses, ButtonMomentary,
            [](int) {
                return Movement {{127, untilNext}, {127, 4 * ms}, {0, 100 * ms}, {0, 4 * ms}};
            }},
        {"the same, with late copies", Presses, ButtonMomentary,
            [](int) {
                // The copies come 30 ms late instead of 4 ms, and still each tap is one press.
                return Movement {{127, untilNext}, {127, 30 * ms}, {0, 100 * ms}, {0, 30 * ms}};
            }},
        {"button that only sends 127, over such a link", Presses, ButtonSingle,
            [](int) {
                return Movement {{127, untilNext}, {127, 4 * ms}};
            }},
        {"button that sends 127 and 0 in turn, over such a link", Presses, ButtonAlternate,
            [](int number) {
                const int32_t value = number % 2 ? 0 : 127;
                return Movement {{value, number > 1 ? longPause : untilNext}, {value, 4 * ms}};
            }},
        {"fader", Positions, Absolute, [](int number) { return fullWay(number, false); }},
        {"fader with 14 bits", Positions, Absolute, [](int number) { return fullWay(number, true); }},
        {"encoder, two's complement", Steps, Relative2C, [](int number) { return steps(number % 2 ? 127 : 1); }},
        {"encoder, turned to the left first", Steps, Relative2C,
            [](int number) { return steps(number % 2 ? 1 : 127); }},
        {"encoder, signed magnitude", Steps, RelativeSM, [](int number) { return steps(number % 2 ? 63 : 65); }},
        {"encoder, direction and speed", Steps, DirectionAndSpeed,
            [](int number) { return steps(number % 2 ? 65 : 1); }},
    };
    for (const auto& [name, effect, type, hardware] : controls) {
        // One movement may leave the type open. Two's complement and direction with speed both
        // begin with 1, 1, 1, and only the first played turn to the left, 127 or 65, tells them
        // apart. It must already count as three steps down.
        for (const int taught : {1, 2, 3}) {
            SCOPED_TRACE(std::string(name) + ", taught with movements: " + std::to_string(taught));
            TaughtConcert concert;
            int number = 0;
            while (number < taught)
                concert.teach(hardware(number++));
            concert.perform();
            for (; number < taught + 5; ++number) {
                const auto movement = hardware(number);
                const auto result = concert.play(movement);
                const int32_t value = movement.front().value;
                if (effect == Presses)
                    EXPECT_EQ(result.presses, 1) << number;
                else if (effect == Positions)
                    EXPECT_EQ(result.position, number % 2 ? 0 : 126) << number;
                else
                    EXPECT_EQ(result.way, value == 1 || (type == RelativeSM && value == 65) ? 3 : -3) << number;
            }
            // Checked only after five played movements, which leaves time for a first guess to be
            // corrected.
            EXPECT_EQ(concert.type().type, type);
        }
    }
}

// Learn can end while the button is still down. It would have become a fader.
TEST(TaughtControls, areButtonsAlsoIfTheyWereReleasedAfterLearning)
{
    TaughtConcert concert;
    concert.teach({{127, untilNext}});
    concert.perform();
    // Leaves the control as if the release had come in between, without playing a message that
    // would move the clock or count as a press.
    concert.engine->mappingEngine().table()->controlWithIdentity(concert.control)->state->lastValue = 0;
    for (int press = 0; press < 3; ++press)
        EXPECT_EQ(concert.play({{127, untilNext}, {0, 100 * ms}}).presses, 1) << press;
    EXPECT_EQ(concert.type().type, ButtonMomentary);
}

// As a toggling button would send the same.
TEST(TaughtControls, areMomentaryAgainAtTheFirstShortTapAfterTheyWereHeldForLong)
{
    TaughtConcert concert;
    const Movement tap {{127, untilNext}, {0, 120 * ms}}, hold {{127, untilNext}, {0, 3'000 * ms}};
    concert.teach(tap);
    concert.perform();
    // The presses are not checked here, since these holds can be read as toggling. Only the tap
    // afterwards has to be clear.
    for (int i = 0; i < 8; ++i)
        concert.play(hold);
    EXPECT_EQ(concert.play(tap).presses, 1);
    EXPECT_EQ(concert.type().type, ButtonMomentary);
}

// As one does to skip a patch. A momentary button that is held for a while after a pause sends the same, but is not
// taught so evenly.
TEST(TaughtControls, toggleWithEachPressAlsoInQuickPairs)
{
    TaughtConcert concert;
    // Four messages at an even 800 ms, taught in a single call.
    concert.teach({{127, untilNext}, {0, 800 * ms}, {127, 800 * ms}, {0, 800 * ms}});
    concert.perform();
    for (int pair = 0; pair < 6; ++pair) {
        // Each half of the pair is played by itself, so a press that is missing in one cannot be
        // made up for by the other.
        EXPECT_EQ(concert.play({{127, 4'000 * ms}}).presses, 1) << pair;
        EXPECT_EQ(concert.play({{0, untilNext}}).presses, 1) << pair;
    }
    EXPECT_EQ(concert.type().type, ButtonAlternate);
}

// The first pair of presses may look like a momentary button that is held.
TEST(TaughtControls, toggleWithEachPressAlsoWhereATempoIsTapped)
{
    for (const int taught : {1, 2, 3}) {
        for (const int first : {0, 127}) {
            for (const uint64_t beat : {600 * ms, 370 * ms}) {
                SCOPED_TRACE(std::to_string(taught) + " from " + std::to_string(first) + ", " + std::to_string(beat));
                TaughtConcert concert;
                int32_t value = first;
                // Returns the current value and flips it for the next call, so 127 and 0 keep
                // alternating from teaching through all the series.
                const auto next = [&] { return std::exchange(value, 127 - value); };
                for (int i = 0; i < taught; ++i)
                    concert.teach({{next(), 1'000 * ms}});
                concert.perform();
                for (int series = 0; series < 4; ++series) {
                    int presses = concert.play({{next(), 9'000 * ms}}).presses;
                    for (int i = 1; i < 5; ++i)
                        presses += concert.play({{next(), beat}}).presses;
                    // Five messages give five presses at most, so from the second series on none
                    // may be lost, while the first may lose one. As five is odd, each series
                    // starts with the other value than the one before.
                    EXPECT_GE(presses, series ? 5 : 4) << series;
                }
            }
        }
    }
}

// The buttons of a foot controller can be switched from one kind to the other during a show.
TEST(TaughtControls, toggleWithEachPressIfTheyWereMomentaryBefore)
{
    const Movement tap {{127, untilNext}, {0, 120 * ms}};
    TaughtConcert concert;
    concert.teach(tap);
    concert.perform();
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(concert.play(tap).presses, 1);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(concert.play({{127, 40'000 * ms}}).presses, 1) << i;
        // The first 0 comes after 40 seconds, the later ones after 3, and each must count as a
        // press of its own.
        EXPECT_EQ(concert.play({{0, i ? 3'000 * ms : 40'000 * ms}}).presses, 1) << i;
    }
    // Back to short taps: the 127 has to be the only press again, and the 0 just a release.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(concert.play(tap).presses, 1) << i;
}

TEST(TaughtControls, keepTheTypeThatTheUserHasChosen)
{
    TaughtConcert concert;
    concert.teach({{127}});
    auto chosen = *concert.document.hardwareSetup()->uncheckedControllerForPluginIdentity(concert.control);
    // A single 127 leaves the type a guess. Setting it by hand makes it certain, and from then on
    // playing must not change it.
    EXPECT_FALSE(chosen.learnedType().isCertain());
    chosen.setType(ButtonSingle);
    concert.document.hardwareSetup()->assignController(concert.control, chosen);
    concert.perform();
    // A button that only sends 127 has no use for a 0. With a guessed type, the same message would
    // count as a press and turn the control into ButtonAlternate, as the next test shows.
    EXPECT_EQ(concert.play({{0, untilNext}}).presses, 0);
    EXPECT_EQ(concert.type(), (LearnedType {ButtonSingle, LearnedType::Certain}));
}

TEST(TaughtControls, areStillCorrectedAfterTheConcertWasSaved)
{
    TaughtConcert concert;
    concert.teach({{127}});
    const auto saved = *concert.document.hardwareSetup()->uncheckedControllerForPluginIdentity(concert.control);
    // The guess must still be marked as one after saving and reading, or the type would count as
    // chosen by the user and stay as it is.
    const auto read =
        controllerIn(KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(QVariant::fromValue(saved))));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->learnedType(), (LearnedType {ButtonSingle, LearnedType::Guessed}));

    // Taken before the correction happens. Playing may change the learned type in the document,
    // but this must neither mark the concert as changed nor add a step to undo.
    const bool wasDirty = concert.document.isDirty();
    const auto undo = concert.document.undoManager()->undoActionName();
    concert.perform();
    EXPECT_EQ(concert.play({{0, untilNext}}).presses, 1);
    EXPECT_EQ(concert.type().type, ButtonAlternate);
    EXPECT_EQ(concert.document.isDirty(), wasDirty);
    EXPECT_EQ(concert.document.undoManager()->undoActionName(), undo);
}
