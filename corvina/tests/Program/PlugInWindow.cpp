// A plug-in's window in the running program.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

// Opens an instrument's window by a double-click in the running program and judges it from
// outside, by the controls that are shown and by the sound of played notes. Each test has a
// RunningProgram of its own, so no setting carries over from one to the next.
TEST(PlugInWindow, hasTheKeysAsSoonAsItOpens)
{
    RunningProgram program;
    program.openConcert();
    program.doubleClick("Instrument");
    ASSERT_TRUE(program.showsThat([](const auto& windows) {
        return windows.children.front().isFront && windows.children.front().find("Groups");
    }));
    program.press("ctrl+w");
    EXPECT_TRUE(program.showsNo("Groups"));
    EXPECT_TRUE(program.shows("Patch List"));
}

TEST(PlugInWindow, whatIsTypedIntoItIsHeardAndSavedWithTheConcert)
{
    RunningProgram program;
    program.openConcert();
    // Compares two levels within one recording, so the verdict does not depend on how loud the
    // patch is. Key 69 is the A at 440 Hz; 7 semitones higher it is 440 * 2^(7/12) = 659.3 Hz.
    const auto pitchIs = [&](double heard, double other) {
        const auto note = program.playNote(69, 1);
        return note.levelOf(heard, 0.5) > 3 * note.levelOf(other, 0.5);
    };
    ASSERT_TRUE(pitchIs(440, 659.3));

    program.doubleClick("Instrument");
    program.click({"Groups", "Pitch"});
    program.fillIn("Coarse Tune value", "7");
    EXPECT_TRUE(program.showsValue("Coarse Tune value", "+7"));
    EXPECT_TRUE(pitchIs(659.3, 440));

    program.click("Bypass");
    program.press("ctrl+z");  // the main window's keys work here, too
    EXPECT_TRUE(program.showsThat([](const auto& windows) { return !windows.find("Bypass")->isChecked; }));
    program.press("ctrl+w");
    EXPECT_TRUE(program.showsNo("Groups"));
    const auto path = program.saveAs("Fifth.concert");
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    EXPECT_TRUE(pitchIs(659.3, 440));
}

TEST(PlugInWindow, takesDecimalsOnADesktopThatWritesThemWithAComma)
{
    RunningProgram program;
    // Few machines have such a locale installed, so the test compiles one.
    const auto locales = program.pathOf("locales");
    outputOf("mkdir '" + locales.toStdString() + "' && localedef -i de_DE -f UTF-8 '" + locales.toStdString()
        + "/de_DE.UTF-8'");
    // A process gets its environment when it starts, so both variables have to be set before
    // openConcert.
    program.setEnvironment("LOCPATH", locales);
    program.setEnvironment("LC_ALL", "de_DE.UTF-8");
    program.openConcert();
    program.doubleClick("Instrument");
    // A reader that stopped at the comma would make -12 of the first entry. The std::pair in the
    // first element gives the whole list its type.
    for (const auto& [entry, value] : {std::pair("-12,5", "-12.5 dB"), {"-10", "-10.0 dB"}, {"-9.5", "-9.5 dB"}}) {
        program.fillIn("Level Fixed value", entry);
        EXPECT_TRUE(program.showsValue("Level Fixed value", value)) << entry;
    }
}

TEST(PlugInWindow, leavesThePedalsKeysToThePatchesDuringAPerformance)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+n");  // a second patch, which is silent
    // Back to the first patch, so that Next has a patch to go to and Prior one to return to.
    program.press("ctrl+Up");
    program.doubleClick("Instrument");
    program.press("ctrl+3");
    program.click({"Groups", "Pitch"});
    program.press("Next");
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.isSilent());
    program.press("Prior");
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.sounds());
}

}  // namespace
