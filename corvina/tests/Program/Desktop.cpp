// The program as a part of the desktop: its command line, its file panels, its window.
#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;
using testing::StartsWith;

TEST(Desktop, helpAndVersionNeedNoScreen)
{
    const auto answerTo = [](const std::string& option) {
        // Without DISPLAY no window can be opened, and timeout ends a program that hangs. The last
        // word is printed only if the exit status is 0, so the text tells about that as well.
        return outputOf("env -u DISPLAY timeout 60 '" + RunningProgram::path().toStdString() + "' " + option
            + " 2>&1 && echo succeeded");
    };
    // The expression must match the whole output, so a warning on the error stream fails it, too.
    EXPECT_THAT(answerTo("--version"), testing::MatchesRegex("Corvina [0-9.]+\nsucceeded\n"));
    EXPECT_THAT(answerTo("--help"), testing::AllOf(StartsWith("Usage: corvina"), testing::EndsWith("succeeded\n")));
}

TEST(Desktop, opensAConcertAsTheShellCompletesItAndReportsOtherArguments)
{
    RunningProgram program;
    program.openConcert();
    program.saveAs("Songs.concert");
    ASSERT_EQ(program.quit(), 0);

    // Exists but is no concert, unlike the next argument, which fails because of its name.
    program.home().write("README");
    // Qt reads a name in an older encoding like this.
    program.start({"README", "Gr\uFFFD\uFFFDe.concert", "Songs.concert/"});
    // The messages come one after the other in the order of the arguments, and "OK" leads to the
    // next.
    EXPECT_TRUE(program.shows("The document \"README\" could not be opened."));
    program.click("OK");
    EXPECT_TRUE(program.shows("Its name or that of a folder above it is not UTF-8. Please rename it."));
    program.click("OK");
    // The bad arguments do not stop the good one, and the slash at its end does not get into the
    // title.
    EXPECT_TRUE(program.showsTitle("Songs.concert"));
}

TEST(Desktop, filePanelsBeginWithMusicAndShowConcertsAsFiles)
{
    RunningProgram program;
    // Creates the Music folder as well, and the next line one inside it that the panel has to
    // show.
    program.home().write("Music/notes.txt");
    program.home().write("Music/Tour/notes.txt");
    program.openConcert();
    program.press("ctrl+s");
    program.find("Cancel");
    program.type("Songs");
    program.press("Return");
    ASSERT_TRUE(program.showsTitle("Songs.concert"));
    const auto music = program.home().path() / "Music";
    // Only a name was typed, so the file being here shows where the panel began.
    ASSERT_TRUE(std::filesystem::exists(music / "Songs.concert"));
    // A concert is a folder, so it has to be copied with all that is in it.
    std::filesystem::copy(music / "Songs.concert", music / "Encore.concert", std::filesystem::copy_options::recursive);

    program.press("ctrl+o");
    program.click("Close");
    EXPECT_TRUE(program.shows({"Open", "Tour"}));
    EXPECT_TRUE(program.shows({"Open", "Concert"})) << "its kind";
    EXPECT_TRUE(program.showsNo("notes.txt"));
    EXPECT_THAT(program.look().outline(), testing::HasSubstr("Concerts (*.concert)"));
    // A double click must open the concert and not lead into its folder.
    program.doubleClick("Encore.concert");
    EXPECT_TRUE(program.showsTitle("Encore.concert"));

    program.press("ctrl+o");
    program.click("Close");
    program.click("Songs.concert");
    program.click({"Open", "Open"});
    EXPECT_TRUE(program.showsTitle("Songs.concert"));
}

TEST(Desktop, theWindowHasAnIconAndItsToolBarCannotBeHidden)
{
    RunningProgram program;
    program.openConcert();
    const auto windows = program.look().children;
    EXPECT_TRUE(windows.front().hasIcon);
    program.rightClick("View");  // in the menu bar
    // An open menu would be a window of its own and change the title in front. That nothing opens
    // can only be seen by watching for a while.
    EXPECT_TRUE(staysTrue([&] { return program.title() == windows.front().title; }, std::chrono::milliseconds(500)))
        << "no menu opens";
    EXPECT_TRUE(program.shows("Panic"));
}

// Nobody answers a question while the session ends.
TEST(Desktop, theEndOfTheSessionKeepsWhatIsNotSaved)
{
    RunningProgram program;
    program.openConcert();
    program.saveAs("Songs.concert");
    program.drag({"mixer", "Volume"}, {0, 40});
    // Read before quitting, while the question does not yet cover the window.
    const auto volume = program.find({"mixer", "Volume"}).value;
    program.press("ctrl+q");
    ASSERT_TRUE(program.shows("Do you want to save the changes you made in \"Songs.concert\"?"));
    ::kill(pid_t(program.processId()), SIGTERM);
    // The program has to end properly although its question is still open.
    ASSERT_EQ(program.waitForExit(), 0);

    program.start();
    program.click("Reopen");
    program.waitForConcert();
    // The change is back but still counts as not saved.
    EXPECT_TRUE(program.showsTitle("Songs.concert*"));
    EXPECT_TRUE(program.showsValue({"mixer", "Volume"}, volume));
}

TEST(Desktop, theEndOfTheSessionWaitsForAnAnswerWhenNothingCanBeKept)
{
    RunningProgram program;
    // A file with this name keeps the folder from being created, so no copy can be written. It has
    // to be there before the concert is opened.
    program.home().write("Pelion/Autosaved Concerts");  // in place of the folder
    program.openConcert();
    // Gives the concert a change, without which there would be nothing to ask about.
    program.click({"mixer", "Mute"});
    ::kill(pid_t(program.processId()), SIGTERM);
    // The same signal as above now leads to a question, as ending at once would lose the change.
    EXPECT_TRUE(program.shows("Do you want to save the changes you made in \"Untitled Concert\"?"));
    program.click("Don't Save");
    EXPECT_EQ(program.waitForExit(), 0);
}

}  // namespace
