// The keyboard window in the running program, played with real keys.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

// Plays the keyboard window with real key presses and listens to the result. The tests cover a
// held chord, the change to a new concert while the window stays open, and a stage keyboard that
// is already tied to a hardware port. Letter keys go down and up separately, so that notes can be
// held while the sound is recorded.
TEST(Keystrum, theLetterKeysHoldAChord)
{
    stage::RunningProgram program;
    program.openConcert();
    program.click({ "Patch List", "Warm Pad" });
    program.choose({ "View", "Keyboard" });
    EXPECT_TRUE(program.shows("Octave down"));
    EXPECT_TRUE(program.shows("Octave up"));
    program.click("Keystrum");
    ASSERT_TRUE(program.shows("Details"));

    outputOf("xdotool keydown h keydown l"); // A2 and D3
    ASSERT_TRUE(program.sounds());
    const auto heard = program.sound.record(2);
    outputOf("xdotool keyup h keyup l");
    // Both notes must be five times as strong as middle C at 261.6 Hz, which is not in the chord
    // and so stands for whatever else is sounding.
    for (const double frequency : { 220.0, 293.7 })
        EXPECT_GT(heard.levelOf(frequency, 1.4), 5 * heard.levelOf(261.6, 1.4)) << frequency;
    EXPECT_TRUE(program.isSilent());
    EXPECT_EQ(program.quit(), 0);
}

TEST(Keystrum, goesAlongToTheConcertInFront)
{
    stage::RunningProgram program;
    program.openConcert();
    program.press("ctrl+k");
    ASSERT_TRUE(program.shows({"Keyboard", "Octave up"}));
    program.press("ctrl+shift+n");
    program.click("Don't Close");
    program.chooseTemplate();
    program.click({"Keyboard", "Keystrum"});
    EXPECT_TRUE(program.shows({"Keystrum", "Details"}));
}

TEST(Keystrum, playsThoughTheStagesKeyboardBelongsToHardware)
{
    stage::RunningProgram program;
    program.openConcert();
    program.press("ctrl+1"); // to the layout
    program.click(Control { "Workspace", "Keyboard 1" }.at(0.5, 0.9));
    program.learn("Learn port and channel", "Keyboard out (3)", [&] {
        // 0x92 and 0x82 are note-on and note-off in the third channel, hence the 3 in the name
        // that is learnt.
        program.keyboard.play({ 0x92, 48, 100 });
        program.keyboard.play({ 0x82, 48, 0 });
    });
    program.press("ctrl+2"); // to edit
    program.choose({ "View", "Keyboard" });
    program.click("Keystrum");
    ASSERT_TRUE(program.shows("Details"));
    // The letter key must sound in spite of that assignment, as it does not come from the learnt
    // port.
    outputOf("xdotool keydown h");
    EXPECT_TRUE(program.sounds());
    outputOf("xdotool keyup h");
    EXPECT_TRUE(program.isSilent());
}

} // namespace
