// The way of docs/first-show.md in the real program, with nothing but the window: from a template to sounds of one's
// own.
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

struct PreparingAGig : testing::Test {
    RunningProgram program;
};

TEST_F(PreparingAGig, theBackingTrackOfTheTemplatePlaysAtOnePress)
{
    program.start();
    program.click("Playing Along");
    program.click("Choose");
    program.waitForConcert();
    program.press("ctrl+3");  // to perform
    program.click("Play in Playback");
    EXPECT_TRUE(program.sounds());
    program.click("Play in Playback");
    EXPECT_TRUE(program.isSilent());
}

}  // namespace
