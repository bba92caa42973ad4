// What a strip keeps for an instrument that cannot play yet.
#include "pelionpro/core/Strips/LiveStrip.h"

#include <gmock/gmock.h>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/midi/Midi.h"

namespace {

using Message = std::array<int, 3>;

// Takes the place of a playing driver: it records the channel messages that a strip sends and
// makes no sound.
struct Engine : CDriver {
    Long MidiEvent(short, short, const MidiRegion* event, int) override
    {
        if (midi::isChannelStatus(event->status))
            messages.push_back({event->status, event->data1, event->data2});
        return 0;
    }
    // Empties the list, so that each check sees just what was sent since the last call.
    std::vector<Message> take() { return std::exchange(messages, {}); }
    std::vector<Message> messages;
};

}  // namespace

TEST(LiveStrips, sendWhatCameWhileTheySleptInOrder)
{
    using testing::ElementsAre;
    Engine engine;
    pelion::LiveStrip strip(kPnInstStrip);
    strip.setStream(kInstStream, 0);
    const auto play = [&](int status, int data1, int data2) {
        strip.play({.status = uint8_t(status), .data1 = uint8_t(data1), .data2 = uint8_t(data2)}, &engine);
    };
    play(0xC1, 7, 0);
    play(0xC1, 8, 0);
    play(0xB1, midi::BankSelectLSB, 3);
    play(0xB1, midi::DataIncrement, 0);
    EXPECT_THAT(engine.take(), ElementsAre());

    // Of the two programs the later one is left, and the relative data increment is not kept. The
    // bank goes before the program, because a MIDI program change picks from the bank selected
    // before it. Expression comes first with 127, though nobody sent it.
    const Message expression {0xB0, midi::Expression, 127}, bank {0xB1, midi::BankSelectLSB, 3}, program {0xC1, 8, 0};
    strip.isAwake = true;
    strip.resume(engine);
    EXPECT_THAT(engine.take(), ElementsAre(expression, bank, program));
    strip.resume(engine);
    EXPECT_THAT(engine.take(), ElementsAre(expression, bank)) << "the user may have chosen another program since";

    play(0x91, 60, 100);
    play(0xB1, midi::Sustain, 127);
    engine.take();
    // The strip is asleep again from here. The modulation is held back, while the note-off and the
    // raised pedal still go to the engine at once.
    strip.isAwake = false;
    play(0xB1, midi::Modulation, 9);
    play(0x81, 60, 0);
    play(0xB1, midi::Sustain, 0);
    const Message noteOff {0x81, 60, 0}, pedalUp {0xB1, midi::Sustain, 0};
    EXPECT_THAT(engine.take(), ElementsAre(noteOff, pedalUp)) << "or the note would hang while the strip falls asleep";
}

// Such as with another buffer size. All drums at once would be a bang.
TEST(LiveStrips, playHeldKeysButNoHitsOfTriggersAgainWhenTheEngineStartsAnew)
{
    Engine engine;
    pelion::LiveStrip strip(kPnInstStrip);
    strip.setStream(kInstStream, 0);
    strip.isAwake = true;
    const auto play = [&](int status, int data1, int data2) {
        strip.play({.status = uint8_t(status), .data1 = uint8_t(data1), .data2 = uint8_t(data2)}, &engine);
    };
    // Acts out a restart: the held keys are put aside, then the strip resumes on the engine.
    const auto playsAgain = [&] {
        engine.take();
        strip.keepHeldNotes();
        strip.resume(engine);
        return engine.take().size() > 1;  // more than the expression
    };
    play(0x90, 36, 100);
    play(0x90, 49, 100);
    EXPECT_TRUE(playsAgain());
    play(0x90, 36, 100);
    play(0x90, 49, 100);
    EXPECT_TRUE(playsAgain()) << "a wireless link may repeat each message";
    // Key 36 now comes for the third time without a note-off, so the sender counts as a trigger,
    // and key 49 is not played again either. A single repeat, as above, still passes for a held
    // key.
    play(0x90, 36, 100);
    EXPECT_FALSE(playsAgain());
    EXPECT_FALSE(strip.isHolding());
    play(0x80, 36, 0);
    EXPECT_TRUE(playsAgain()) << "it sends note-offs after all";
}

TEST(LiveStrips, forgetWhatWasToReturnWhenTheyGetNewValues)
{
    pelion::LiveStrip strip(kPnInstStrip);
    // These values wait to return to the strip. New values must clear them, or they would turn up
    // in what is saved.
    for (const int32_t index : {int32_t(kPnVolume), int32_t(kPnBypass), kPnSendMute + 1})
        strip.returnLater(index, 1);
    const pelion::StripValues values;
    strip.setValues(values);
    EXPECT_EQ(strip.valuesToSave(), values);
}

// Damaged concerts can have controls with any index.
TEST(LiveStrips, returnToNoValueThatTheyDoNotHave)
{
    const Stage stage;
    const int32_t strip = PnStripCreate(stage.document, kPnInstStrip, 0);
    // The index that has no value comes first, which shows that it is skipped and does not keep
    // the valid one from being stored.
    for (const int32_t index : {kPnVolume + 1, int32_t(kPnVolume)})
        PnStripReturnLater(stage.document, strip, index, 1);
    EXPECT_THAT(PnStripTakeReturns(stage.document, strip), testing::ElementsAre(testing::Pair(kPnVolume, 1)));
}
