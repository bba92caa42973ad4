// The program is killed while a concert has changes that are not saved, and started again.
#include <QDir>
#include <QThread>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

struct AfterACrash : testing::Test {
    AfterACrash() { program.setPreferences({{"autosavingDelay", 0.5}}); }

    // The last change, so that a copy with it has all.
    void addSet(const QString& name)
    {
        program.press("ctrl+alt+n");
        ASSERT_TRUE(program.shows({"Patch List", name}));
    }
    testing::AssertionResult isCopied(const QString& set)
    {
        const QDir copies(program.pathOf("Pelion/Autosaved Concerts"));
        const auto hasSet = [&](const QString& copy) {
            return copies.exists(copy + "/autosave.plist")
                && !QDir(copies.filePath(copy + "/Nodes")).entryList({"* " + set}, QDir::Dirs).isEmpty();
        };
        const auto isThere = [&] { return std::ranges::any_of(copies.entryList({"*.concert"}), hasSet); };
        return eventually(isThere) ? testing::AssertionSuccess()
                                   : testing::AssertionFailure() << "no copy has " << qUtf8Printable(set);
    }
    void killAndReopen()
    {
        program.kill();
        program.start();
        program.click("Reopen");
        program.waitForConcert();
    }
    std::string shown()
    {
        program.press("ctrl+2");
        program.click({"Patch List", "Warm Pad"});
        program.click({"Workspace", "round knob"});
        return program.find("Patch List").outline() + program.find("mixer").outline()
            + program.find(theStage()).outline() + program.find("Screen Control Inspector").outline();
    }

    RunningProgram program;
};

TEST_F(AfterACrash, allChangesAreBackAndTheConcertGoesOnUnderItsName)
{
    program.openConcert();
    const auto path = program.saveAs("Gig.concert");
    program.press("ctrl+1");  // to the layout
    program.dragTo({"Palette", "Round Knob"}, theStage().at(0.2, 0.3));
    program.press("ctrl+2");  // to edit
    program.click({"Patch List", "Warm Pad"});
    program.drag({"mixer", "Volume"}, {0, 30});
    program.click({"Workspace", "round knob"});
    program.click("Learn the parameter");
    program.drag({"mixer", "Pan"}, {0, 20});
    program.press("ctrl+l");
    addSet("Untitled Set");
    const auto before = shown();
    ASSERT_TRUE(isCopied("Untitled Set"));

    killAndReopen();
    EXPECT_TRUE(program.showsTitle("Gig.concert*"));
    EXPECT_EQ(shown(), before);
    EXPECT_TRUE(eventually([&] { return program.playNote(69, 0.5).levelOf(440) > 0.001; }));
    program.press("ctrl+n");
    EXPECT_TRUE(program.shows({"Patch List", "Untitled Patch"}));
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsNo({"Patch List", "Untitled Patch"}));
    program.press("ctrl+s");
    EXPECT_TRUE(program.showsTitle("Gig.concert"));
    EXPECT_EQ(program.quit(), 0);

    program.openConcert(path);
    EXPECT_EQ(shown(), before);
}

TEST_F(AfterACrash, aConcertThatWasNeverSavedSurvivesOneCrashAfterTheOther)
{
    program.openConcert();
    addSet("Untitled Set");
    ASSERT_TRUE(isCopied("Untitled Set"));
    killAndReopen();
    killAndReopen();
    EXPECT_TRUE(program.showsTitle("Untitled Concert*"));
    addSet("Untitled Set 2");
    ASSERT_TRUE(isCopied("Untitled Set 2"));
    killAndReopen();
    EXPECT_TRUE(program.shows({"Patch List", "Untitled Set 2"}));
    const auto path = program.saveAs("Gig.concert");
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    EXPECT_TRUE(program.shows({"Patch List", "Untitled Set 2"}));
}

TEST_F(AfterACrash, noChangeIsLostWhenTheProgramIsKilledWhileItSaves)
{
    program.openConcert();
    const auto path = program.saveAs("Gig.concert");
    for (int crash = 1; crash <= 4; ++crash) {
        const auto set = crash == 1 ? QString("Untitled Set") : QString("Untitled Set %1").arg(crash);
        addSet(set);
        ASSERT_TRUE(isCopied(set));
        QProcess keys;  // which the driver would wait for until all is saved
        keys.start("xdotool", {"key", "ctrl+s"});
        QThread::msleep(ulong(30 * crash));
        program.kill();
        keys.waitForFinished();
        program.start({path});
        ASSERT_TRUE(program.showsThat([&](const ShownControl& windows) {
            if (windows.find("Reopen"))
                program.click("Reopen");
            return windows.find({"Patch List", set}).has_value();
        })) << crash;
        program.waitForConcert();
    }
}

}  // namespace
