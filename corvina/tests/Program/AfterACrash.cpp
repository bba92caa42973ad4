// The program is killed while a concert has changes that are not saved, and started again.
#include <QDir>
#include <QThread>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// Changes a concert in the running program, waits until a copy on disk has the last change, kills
// the program and looks at what comes back. The order matters: without isCopied before the kill, a
// test could fail just because the copy was not written yet.
struct AfterACrash : testing::Test {
    // A small delay keeps the wait in isCopied short.
    AfterACrash() { program.setPreferences({{"autosavingDelay", 0.5}}); }

    // The last change, so that a copy with it has all.
    void addSet(const QString& name)
    {
        // The name is not typed but given by the program, so callers pass the one it will choose,
        // such as "Untitled Set 2" when there is a first set.
        program.press("ctrl+alt+n");
        // In a helper this leaves only the helper, and the test goes on. The isCopied that follows
        // in the tests then fails as well.
        ASSERT_TRUE(program.shows({"Patch List", name}));
    }
    // Looks for a set by its name, so the name has to be new since the last copy. Otherwise an
    // older copy would do, too.
    testing::AssertionResult isCopied(const QString& set)
    {
        const QDir copies(program.pathOf("Pelion/Autosaved Concerts"));
        // The folder of a set has something and a space before its name. As the pattern covers the
        // whole name, "* Untitled Set" does not take "Untitled Set 2" for the first one.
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
        // Started without a path, so the program itself has to offer what it kept.
        program.start();
        program.click("Reopen");
        program.waitForConcert();
    }
    // Selects the same patch and the same knob before it looks, because the outlines depend on the
    // selection. Two results can therefore be compared, even across a restart.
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
    // The pan is moved while the knob learns, which ties the two. The volume was moved before that
    // and stays a plain change.
    program.drag({"mixer", "Pan"}, {0, 20});
    program.press("ctrl+l");
    addSet("Untitled Set");
    // Taken after the last change, so it describes the state that the copy must hold.
    const auto before = shown();
    ASSERT_TRUE(isCopied("Untitled Set"));

    killAndReopen();
    // The star marks changes that are not saved. The name is still that of the file, so ctrl+s
    // further down goes there without a question.
    EXPECT_TRUE(program.showsTitle("Gig.concert*"));
    EXPECT_EQ(shown(), before);
    // Note 69 is the A of 440 Hz, so this shows that the strips sound again and are not just
    // drawn.
    EXPECT_TRUE(eventually([&] { return program.playNote(69, 0.5).levelOf(440) > 0.001; }));
    // A new patch and its undoing show that the restored concert can be edited like one that was
    // opened.
    program.press("ctrl+n");
    EXPECT_TRUE(program.shows({"Patch List", "Untitled Patch"}));
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsNo({"Patch List", "Untitled Patch"}));
    program.press("ctrl+s");
    EXPECT_TRUE(program.showsTitle("Gig.concert"));
    EXPECT_EQ(program.quit(), 0);

    // Opens the file itself, to see that saving after the crash wrote the restored state.
    program.openConcert(path);
    EXPECT_EQ(shown(), before);
}

// An evening is prepared in the mixer, patch by patch. Two of these share a strip, and a knob has learned each volume.
TEST_F(AfterACrash, patchesStillSoundAsTheyWereBalanced)
{
    program.openConcert();
    program.press("ctrl+1");  // to the layout
    program.dragTo({"Palette", "Round Knob"}, theStage().at(0.2, 0.3));
    program.press("ctrl+2");  // to edit
    program.press("ctrl+n");
    program.click({"Library", "Instrument Channel Strips"});
    program.click({"Library", "Finger Bass"});
    ASSERT_TRUE(program.shows({"Patch List", "Finger Bass"}));
    program.click({"Patch List", "Electric Piano"});
    program.click(Control({"mixer", "Electric Piano"}).at(0.5, 0.5));
    program.press("ctrl+c");
    program.click({"Patch List", "Warm Pad"});
    program.click(Control({"mixer", "Warm Pad"}).at(0.5, 0.5));
    // Puts the copied strip into Warm Pad as a shared one, next to the strip that patch has
    // already.
    program.press("ctrl+alt+v");
    ASSERT_TRUE(program.shows({"mixer", "Electric Piano"}));
    program.click({"mixer", "Warm Pad", "Mute"});  // so that only the shared strip is heard there

    constexpr std::array patches {"Finger Bass", "Electric Piano", "Warm Pad"};
    // Holds what was heard after the last balancing. A second call of balance overwrites it, and
    // later comparisons use the new values.
    std::array<double, patches.size()> levels {};
    const auto level = [&] { return program.playNote(69, 1).levelOf(440); };
    const auto levelOf = [&](const char* patch) {
        program.click({"Patch List", patch});
        return level();
    };
    // Moves the fader patch by patch and notes the level. Electric Piano is measured before the
    // fader is moved in Warm Pad, and its level must still come back later, so each patch has to
    // keep its own volume for the shared strip.
    const auto balance = [&](bool teachesKnob) {
        for (size_t i = 0; i < patches.size(); ++i) {
            const double before = levelOf(patches[i]);
            if (teachesKnob) {
                program.click({"Workspace", "round knob"});
                program.click("Learn the parameter");
            }
            // The drags are 10, 15 and 20 long, so the patches are not all changed alike.
            program.drag(Control({"mixer", "Volume"}).number(-1), {0, 10 + 5 * int(i)});
            if (teachesKnob)
                program.press("ctrl+l");
            levels[i] = level();
            // A drop of more than 5 percent makes the later check meaningful. If the old level
            // came back, the ratio would be above 1.05, while only 1.03 is allowed.
            EXPECT_LT(levels[i], 0.95 * before) << patches[i];
        }
    };
    const auto expectThatLevelsAreBack = [&](const char* when) {
        for (size_t i = 0; i < patches.size(); ++i)
            EXPECT_NEAR(levelOf(patches[i]) / levels[i], 1, 0.03) << patches[i] << ' ' << when;
    };
    balance(true);
    expectThatLevelsAreBack("with a knob that has learned them");
    program.press("ctrl+1");
    const auto path = program.saveAs("Gig.concert");
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    program.press("ctrl+2");
    expectThatLevelsAreBack("in the saved concert");

    // Now without teaching the knob again, so these volumes differ from the ones in the saved file
    // and exist only in the copy.
    balance(false);
    // The set comes last and serves as the mark that isCopied can look for.
    addSet("Untitled Set");
    ASSERT_TRUE(isCopied("Untitled Set"));
    killAndReopen();
    expectThatLevelsAreBack("after a crash");
}

TEST_F(AfterACrash, aConcertThatWasNeverSavedSurvivesOneCrashAfterTheOther)
{
    program.openConcert();
    addSet("Untitled Set");
    ASSERT_TRUE(isCopied("Untitled Set"));
    killAndReopen();
    // Killed again with no change in between, so what was reopened must have stayed recoverable
    // without a new edit.
    killAndReopen();
    EXPECT_TRUE(program.showsTitle("Untitled Concert*"));
    // The number 2 also shows that the first set is back, as the name would be free otherwise.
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
        // A new name in each round, so that isCopied cannot be content with the copy of an earlier
        // one.
        const auto set = crash == 1 ? QString("Untitled Set") : QString("Untitled Set %1").arg(crash);
        addSet(set);
        ASSERT_TRUE(isCopied(set));
        QProcess keys;  // which the driver would wait for until all is saved
        keys.start("xdotool", {"key", "ctrl+s"});
        // The kill comes 30, 60, 90 and 120 ms after the keys are sent, to meet the saving at
        // different stages.
        QThread::msleep(ulong(30 * crash));
        program.kill();
        keys.waitForFinished();
        program.start({path});
        // Depending on how far the saving got, the program may ask whether to reopen or just open
        // the file. Both are fine as long as the newest set is there in the end.
        ASSERT_TRUE(program.showsThat([&](const ShownControl& windows) {
            if (windows.find("Reopen"))
                program.click("Reopen");
            return windows.find({"Patch List", set}).has_value();
        })) << crash;
        program.waitForConcert();
    }
}

}  // namespace
