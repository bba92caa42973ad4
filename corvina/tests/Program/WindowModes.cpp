// The four modes of the main window, and the keys of whoever plays in them.
#include <gmock/gmock.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// A held note counts as unbroken if the softest moment of its recording is above this level.
constexpr double audible = 0.0005;

struct WindowModes : testing::Test {
    // Tells the mode by the Panic control, which is missing only in full screen. A wrong mode is
    // reported, but the test goes on.
    void isFullScreen(bool isSo)
    {
        EXPECT_TRUE(isSo ? program.showsNo("Panic") : program.shows("Panic"));
    }

    RunningProgram program;
};

TEST_F(WindowModes, aHeldNoteGoesOnWhileTheModeChanges)
{
    program.openConcert();
    program.keyboard.play({0x90, 48, 127});
    ASSERT_TRUE(program.sounds());
    // Taken once the note is heard, so that the silence before it does not count as its softest
    // moment.
    const auto start = program.sound.now();
    program.press("ctrl+3");
    program.press("ctrl+4");
    isFullScreen(true);
    program.press("Escape");
    isFullScreen(false);
    program.press("ctrl+2");
    EXPECT_TRUE(program.shows("Patch List"));
    EXPECT_GT(program.sound.since(start).softest(), audible);
}

TEST_F(WindowModes, inFullScreenKeysStepThroughPatchesAndNoneEndsTheConcert)
{
    program.openConcert();
    program.press("ctrl+n");  // a second patch, which is silent
    program.press("ctrl+4");
    isFullScreen(true);
    program.press("Prior");  // back to the first one
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.sounds());

    // In the window ctrl+n added a patch, as above. Here these keys may neither leave full screen
    // nor stop the note.
    for (const char* keys : {"ctrl+w", "ctrl+n", "ctrl+shift+n", "ctrl+o", "ctrl+q"})
        program.press(keys);
    isFullScreen(true);
    EXPECT_TRUE(program.sounds());
    program.press("ctrl+period");
    EXPECT_TRUE(program.isSilent()) << "but a panic is one";
    // The silent patch proves that the key was followed: the same note sounded on the first one.
    program.press("Next");
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.isSilent());
    program.press("ctrl+Up");
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.sounds()) << "the menu's key is the same as before";

    program.press("Escape");
    isFullScreen(false);
    // A second Escape must not switch back to full screen.
    program.press("Escape");
    isFullScreen(false);
    program.quit();
}

TEST_F(WindowModes, aConcertIsRevertedAndReopenedToPerform)
{
    program.openConcert();
    program.saveAs("Songs.concert");
    program.press("ctrl+n");
    EXPECT_TRUE(program.shows("Untitled Patch"));
    program.choose({"File", "Revert to Saved"});
    program.click("Revert");
    EXPECT_TRUE(program.showsNo("Untitled Patch"));
    program.waitForConcert();
    EXPECT_TRUE(program.showsTitle("Songs.concert"));
    EXPECT_EQ(program.quit(), 0);
    // Set between quitting and starting, so that the new process finds them when it chooses what
    // to open.
    program.setPreferences({{"StartupAction", 3}, {"RecentConcerts", QStringList(program.pathOf("Songs.concert"))}});
    program.start();
    EXPECT_TRUE(program.showsTitle("Songs.concert"));
    isFullScreen(true);
    program.keyboard.play({0x90, 48, 127});
    EXPECT_TRUE(program.sounds());
}

}  // namespace
