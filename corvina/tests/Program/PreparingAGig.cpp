// The way of docs/first-show.md in the real program, with nothing but the window: from a template to a stage and sounds
// of one's own.
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

struct PreparingAGig : testing::Test {
    void chooseTemplate(const char* category)
    {
        program.start();
        program.click(category);
        program.click("Choose");
        program.waitForConcert();
    }
    // In the inspector that is shown; the label has the same name as the field.
    void fillIn(const char* field, const char* text)
    {
        program.doubleClick(Control(field).number(1));
        program.press("ctrl+a");
        program.type(text);
        program.press("Return");
    }
    // `use` moves what is to be learned, until a control's name begins like that.
    void learn(const char* button, const std::string& name, const std::function<void()>& use)
    {
        program.click(button);
        EXPECT_TRUE(eventually([&] {
            use();
            return program.look().outline().find("  " + name) != std::string::npos;
        })) << name;
        program.press("ctrl+l");
    }
    testing::AssertionResult isHeard(uint8_t note)
    {
        EXPECT_TRUE(program.isSilent());
        program.keyboard.play({0x90, note, 100});
        const double peak = program.sound.record(1).peak();
        program.keyboard.play({0x80, note, 0});
        return (peak > 0.005 ? testing::AssertionSuccess() : testing::AssertionFailure()) << peak;
    }

    RunningProgram program;
};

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
    program.click("Learn Low Key");
    program.click({"mixer", "Mute"});  // the bass
    EXPECT_TRUE(isHeard(60));
    EXPECT_FALSE(isHeard(59));

    program.click({"Patch List", "Finger Bass"});
    program.click({"Patch Inspector", "Attributes"});
    EXPECT_EQ(program.find(Control("Number:").number(1)).value, "3") << "the next that is free";
    fillIn("Number:", "77");
    program.click("Tempo");
    fillIn("Tempo:", "140");
    EXPECT_TRUE(program.showsValue("Tap Tempo in Action", "140.0"));
    program.click("Volume in Master 1");
    program.click("Override Concert Mapping");
    learn("Learn the parameter", "Pan in Electric Piano", [&] {
        program.drag(Control({"mixer", "Pan"}).number(-1), {0, 20});
    });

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

}  // namespace
