// What a performer reaches for while playing.
#include <gmock/gmock.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

TEST(Performing, clickMuteAndFindingAPatchWorkFromToolBarAndKeys)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+n");  // another patch, which is silent
    program.press("ctrl+3");
    program.click("Metronome");
    EXPECT_TRUE(program.sounds());
    program.click("Mute All");
    EXPECT_TRUE(program.isSilent());
    program.click("Mute All");
    EXPECT_TRUE(program.sounds());
    program.press("space");
    EXPECT_TRUE(program.isSilent()) << "the transport has stopped";

    program.press("ctrl+f");
    program.type("ele");
    program.press("Return");
    program.keyboard.play({0x90, 60, 100});
    EXPECT_TRUE(program.sounds()) << "Electric Piano is played";
    program.click("Panic");
    EXPECT_TRUE(program.isSilent());

    program.press("Right Alt_L Left");
    program.keyboard.play({0x90, 60, 100});
    EXPECT_TRUE(program.sounds()) << "the menu bar has not taken the keys that a pedal sends";
}

}  // namespace
