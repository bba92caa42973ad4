// The way of docs/first-show.md in the real program, with nothing but the window: from a template to a stage and sounds
// of one's own.
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// Builds a show by clicks, drags and typed values, and sends MIDI from a keyboard both to teach
// controls and to play. Each test starts from a template, changes the stage, a patch or the
// tuning, and then checks what is shown and what sounds. The steps of a test build on each other:
// a control has to exist before it can learn its hardware, and has to know its hardware before
// turning that can move a parameter.
struct PreparingAGig : testing::Test {
    void chooseTemplate(const char* category)
    {
        program.start();
        program.click(category);
        program.click("Choose");
        program.waitForConcert();
    }
    testing::AssertionResult isHeard(uint8_t note)
    {
        // Sound left over from earlier would count as this note. This is EXPECT because ASSERT
        // cannot be used in a function that returns a value.
        EXPECT_TRUE(program.isSilent());
        program.keyboard.play({0x90, note, 100});
        program.keyboard.finish();
        const double peak = program.sound.record(1).peak();
        program.keyboard.play({0x80, note, 0});
        // The peak is added to both results, so that a failed EXPECT_FALSE prints it, too.
        return (peak > 0.005 ? testing::AssertionSuccess() : testing::AssertionFailure()) << peak;
    }

    RunningProgram program;
};

TEST_F(PreparingAGig, anEmptyStageIsFilledFromThePaletteAndTaught)
{
    chooseTemplate("Starting Points");
    program.press("ctrl+1");  // to the layout
    program.click(theStage().at(0.97, 0.1));
    program.press("ctrl+a Delete");
    ASSERT_TRUE(program.showsNo("Keyboard 1"));

    // The tab has to be open before its item can be dragged; x and y are fractions of the stage's
    // width and height.
    const struct {
        const char* tab;
        const char* item;
        double x, y;
    } items[] = {
        {"Shelf Controls", "Keyboard", 0.5, 0.9},
        {"Shelf Controls", "Sustain Pedal", 0.9, 0.95},
        {"Grouped Controls", "Eight Knobs", 0.25, 0.25},
        {"Grouped Controls", "Sixteen Pads", 0.75, 0.35},
        {"Panel Controls", "Patch Selector", 0.2, 0.6},
        {"Panel Controls", "Waveform", 0.45, 0.6},
        {"Panel Controls", "Text", 0.5, 0.45},
        {"Panel Controls", "Button", 0.47, 0.2},
    };
    for (const auto& [tab, item, x, y] : items) {
        program.click(tab);
        program.dragTo({"Palette", item}, theStage().at(x, y));
    }
    for (const char* name : {"Keyboard 1", "64 (Sustain), All, Channel 1-16, Absolute",
             "C1, All, Channel 1-16, Note", "selector", "waveform"})
        EXPECT_TRUE(program.shows({"Workspace", name}));

    // The button was dropped last and is still selected; shift adds the text to it, so that there
    // are two items to align.
    program.click({"Workspace", "text"}, "shift");
    program.click("Align Left");
    EXPECT_TRUE(eventually([&] {
        return program.find({"Workspace", "text"}).frame.left() == program.find({"Workspace", "button"}).frame.left();
    }));
    program.click("Group");

    program.click({"Workspace", "C1, All, Channel 1-16, Note"});  // a pad
    // 0x99 is a note-on for channel 10, as the low half of the byte counts channels from 0. Key 72
    // is the Long Whistle among General MIDI's percussion.
    program.learn("Learn the hardware control", "Long Whistle, Keyboard out, Channel 10, Note", [&] {
        program.keyboard.play({0x99, 72, 100});
        program.keyboard.play({0x89, 72, 0});
    });
    program.click({"Workspace", "64 (Sustain), All, Channel 1-16, Absolute"});
    program.learn("Learn the hardware control", "67 (Soft Pedal), Keyboard out, Channel 1, ", [&] {
        program.keyboard.play({0xB0, 67, 127});
        program.keyboard.play({0xB0, 67, 0});
    });
    program.click(Control {"Workspace", "Keyboard 1"}.at(0.5, 0.9));  // on its keys
    const auto pressLowestKey = [&] {
        program.keyboard.play({0x90, 48, 100});
        program.keyboard.play({0x80, 48, 0});
    };
    program.click("Learn port and channel");
    pressLowestKey();
    EXPECT_TRUE(program.shows("Keyboard out (1)"));
    program.click("Learn lowest key");
    pressLowestKey();
    // Key 48 is C2 where middle C, key 60, is called C3.
    EXPECT_TRUE(program.showsValue(Control("Lowest Key:").number(1), "C2"));
    program.click("Learn lowest key");

    program.click({"Workspace", "directional knob"});
    // Sends 0, 4, 8 and so on up to 124, so the knob is left near its upper end.
    const auto turn = [&] {
        for (uint8_t value = 0; value < 128; value += 4)
            program.keyboard.play({0xB0, 21, value});
    };
    program.learn("Learn the hardware control", "CC 21, ", turn);
    program.press("ctrl+2");  // to edit
    program.click({"Workspace", "directional knob"});
    // The parameter is learned from being moved, here by a drag of the fader.
    program.learn("Learn the parameter", "Volume in Electric Piano", [&] {
        program.drag({"mixer", "Volume"}, {0, 20});
    });
    // Tests the whole chain from controller 21 over the knob to the fader: at 0 the key is silent,
    // and after the turn, which ends at 124, it is heard.
    program.keyboard.play({0xB0, 21, 0});
    EXPECT_FALSE(isHeard(69));
    turn();
    EXPECT_TRUE(isHeard(69));
}

TEST_F(PreparingAGig, aSetGetsASplitWithTempoNumberAndAFaderOfItsOwn)
{
    chooseTemplate("Playing Along");
    program.choose({"Concert", "New Set"});
    program.press("ctrl+n");
    program.click({"Library", "Instrument Channel Strips"});
    program.click({"Library", "Finger Bass"});
    EXPECT_TRUE(program.showsValue("Current Patch in Action", "Finger Bass"));

    program.choose({"Channel strip actions", "New Software Instrument Channel Strip"});
    program.click("MIDI Input");
    program.click("Learn Low Key");
    program.keyboard.play({0x90, 60, 100});
    program.keyboard.play({0x80, 60, 0});
    // With the bass muted, a sound could come only from the new strip, which begins at key 60. So
    // 59 has to be silent.
    program.click({"mixer", "Mute"});  // the bass
    EXPECT_FALSE(isHeard(59));
    // The peak at velocity 20 divided by that at 120: well below 1 while velocity matters, and
    // about 1 once it is fixed.
    const auto softness = [&] { return program.playNote(60, 0.3, 20).peak() / program.playNote(60, 0.3, 120).peak(); };
    EXPECT_LT(softness(), 0.5);
    program.click("Velocity Graph");
    program.click("Fixed");
    EXPECT_NEAR(softness(), 1, 0.1);

    program.click({"Patch List", "Finger Bass"});
    program.click({"Patch Inspector", "Attributes"});
    const auto number = Control("Number:").number(1);  // its label has the same name
    EXPECT_EQ(program.find(number).value, "3") << "the next that is free";
    // The number is the one that a program change carries, without an offset: the bytes 0xC0, 77
    // below call this patch, and 0xC0, 0 calls Piano.
    program.fillIn(number, "77");
    program.click("Tempo");
    program.fillIn(Control("Tempo:").number(1), "140");
    EXPECT_TRUE(program.showsValue("Tap Tempo in Action", "140.0"));
    program.click("Volume in Master 1");
    program.click("Override Concert Mapping");
    program.learn("Learn the parameter", "Pan in Electric Piano", [&] {
        // The last Pan in the mixer.
        program.drag(Control({"mixer", "Pan"}).number(-1), {0, 20});
    });

    // Leaving the patch has to bring back the other tempo and the concert's mapping of the fader;
    // coming back has to restore the override.
    program.keyboard.play({0xC0, 0});
    EXPECT_TRUE(program.showsValue("Current Patch in Action", "Piano"));
    EXPECT_TRUE(program.showsValue("Tap Tempo in Action", "96.0"));
    EXPECT_TRUE(program.shows("Volume in Master 1"));
    program.keyboard.play({0xC0, 77});
    EXPECT_TRUE(program.shows("Pan in Electric Piano"));

    program.press("ctrl+3");  // to perform
    program.click("Play in Playback");
    EXPECT_TRUE(program.sounds());
    program.click("Play in Playback");
    EXPECT_TRUE(program.isSilent());
}

TEST_F(PreparingAGig, oneTemperamentTunesAllPatchesButThatWithItsOwn)
{
    chooseTemplate("Starting Points");
    const auto tuningOfE = [&] { return program.playNote(64, 1).centsAbove(329.63, 0.3); };
    // The later tunings are compared with a measured one instead of with 0, so that a sound which
    // is itself a little off, up to the 5 cents allowed here, does not disturb them.
    const double equal = tuningOfE();
    EXPECT_NEAR(equal, 0, 5);
    program.click({"Patch List", "Untitled Concert"});
    program.click({"Concert Inspector", "Tuning"});
    program.choose({"Equal Tempered", "Preset"});
    program.choose({"Equal Temperament", "Quarter-Comma Meantone"});
    program.click({"Patch List", "Electric Piano"});
    // A pure third, 5:4, is 386.3 cents wide and an equal one 400, which makes 13.7 cents less.
    EXPECT_NEAR(tuningOfE() - equal, -13.7, 1) << "a pure third above C";

    program.click({"Patch List", "Warm Pad"});
    // Measured anew, because this patch has another sound, which may be off by another amount.
    const double meantone = tuningOfE();
    program.choose({"Use Parent", "Equal Tempered"});
    EXPECT_NEAR(tuningOfE() - meantone, 13.7, 1);
}

}  // namespace
