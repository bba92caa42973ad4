// What a performer reaches for while playing.
#include <gmock/gmock.h>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/BackgroundCommand.h"
#include "platform/testing/Eventually.h"

namespace {

using namespace stage;

// While the program sounds.
void expectQuittingAsks(RunningProgram& program)
{
    // Gives each of the two answers once: the first must leave the sound alone, the second must
    // end the program with exit code 0. After this the program is gone, so it has to be the last
    // step of a test.
    program.press("ctrl+q");
    program.click("Keep Playing");
    EXPECT_TRUE(program.sounds());
    program.press("ctrl+q");
    program.click("End");
    EXPECT_EQ(program.waitForExit(), 0);
}

TEST(Performing, clickMuteAndFindingAPatchWorkFromToolBarAndKeys)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+n");  // another patch, which is silent
    program.press("ctrl+3");
    // With a silent patch chosen, the metronome is the only thing that can be heard.
    program.click("Metronome");
    EXPECT_TRUE(program.sounds());
    program.click("Mute All");
    EXPECT_TRUE(program.isSilent());
    // The metronome ran on while muted, so lifting the mute is enough to hear it again.
    program.click("Mute All");
    EXPECT_TRUE(program.sounds());
    program.press("space");
    EXPECT_TRUE(program.isSilent()) << "the transport has stopped";

    program.press("ctrl+f");
    program.type("ele");
    EXPECT_TRUE(eventually([&] {
        // The note is sent again at each attempt, since one that arrives before the patch is found
        // goes to the silent patch.
        program.keyboard.play({0x90, 60, 100});
        return program.sound.left() > 0.01;
    })) << "Electric Piano is played";
    program.press("space");
    EXPECT_TRUE(program.shows("Stop")) << "a space after the search is no part of the name";
    // The transport is stopped again, so that the metronome cannot sound on after the panic. What
    // is left to silence are the held notes.
    program.press("space");
    program.click("Panic");
    EXPECT_TRUE(program.isSilent());

    // A lone Alt can move the focus to the menu bar. The Left after it would then walk through the
    // menus and not through the patches.
    program.press("Right Alt_L Left");
    program.keyboard.play({0x90, 60, 100});
    EXPECT_TRUE(program.sounds()) << "the menu bar has not taken the keys that a pedal sends";
}

TEST(Performing, aPatchIsAlsoFoundWhileLetterKeysPlayAndInAClosedSet)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+n");  // another patch, which is silent
    // While this window is open, letter keys play notes. The search must still receive its letters
    // as text.
    program.press("ctrl+shift+k");
    ASSERT_TRUE(program.shows("Keystrum"));
    program.press("ctrl+f");
    program.type("ele");
    program.press("Return");
    program.keyboard.play({0x90, 60, 100});
    EXPECT_TRUE(program.sounds()) << "Electric Piano is played";
    // The search is opened and then left for a rename by double click, so the letters that follow
    // must go to the name.
    program.press("ctrl+f");
    program.doubleClick({"Patch List", "Electric Piano"});
    program.press("ctrl+a");
    program.type("moon");
    program.press("Return");
    EXPECT_TRUE(program.shows({"Patch List", "moon"})) << "a name is no search";
    program.press("ctrl+shift+k");
    ASSERT_TRUE(program.showsNo("Keystrum"));

    program.click("Patch list actions");
    program.click("New Set from Selection");
    program.click({"Patch List", "Untitled Set"});
    program.press("Left");
    ASSERT_TRUE(program.showsNo({"Patch List", "moon"})) << "the set is closed";
    program.press("ctrl+f");
    program.type("moo");
    // Had the second Return opened the name for editing, "sun" and the next Return would rename
    // the patch, and "moon" would be gone.
    program.press("Return Return");
    program.type("sun");
    program.press("Return");
    EXPECT_TRUE(program.shows({"Patch List", "moon"})) << "found, and not renamed";
}

TEST(Performing, noSlipOfTheFingerEndsWhatIsHeard)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+3");
    ASSERT_TRUE(program.showsNo("mixer"));
    program.press("ctrl+Down");  // to the pad, which does not die away
    program.keyboard.play({0x90, 57, 100});
    ASSERT_TRUE(eventually([&] { return program.sound.left() > 0.01; })) << "it begins softly";
    // A second passes so that the soft beginning has grown into a clear sound before the questions
    // are tried. The key stays down to the end of the test.
    program.sound.record(1);
    for (const char* keys : {"ctrl+q", "ctrl+w"}) {
        program.press(keys);
        EXPECT_TRUE(program.shows("Keep Playing")) << keys;
        EXPECT_TRUE(program.sounds());
        // Return takes the default answer, which has to be the one that keeps the sound.
        program.press("Return");
        EXPECT_TRUE(program.showsNo("Keep Playing"));
        EXPECT_TRUE(program.sounds());
    }
    program.press("ctrl+q");
    EXPECT_TRUE(program.shows("Keep Playing"));
    program.press("ctrl+period");
    EXPECT_TRUE(program.isSilent()) << "a panic is possible while a question stands";
    program.click("End");
    EXPECT_EQ(program.waitForExit(), 0);
}

TEST(Performing, noSlipOfTheFingerEndsASongInEditMode)
{
    RunningProgram program;
    const auto song = program.pathOf("Dinner.wav");
    // The song lasts 60 s, so that it does not end by itself while the questions are asked.
    outputOf("sox -n '" + song.toStdString() + "' synth 60 sine 440");
    program.openConcert();
    program.choose({"Channel strip actions", "Import Audio Files…"});
    program.type(song);
    program.press("Return");
    program.click("Play Song");
    program.press("ctrl+w");  // in place of Ctrl+S
    program.click("Keep Playing");
    // Once the concert is saved, unsaved changes cannot be the reason for the questions that
    // follow.
    program.saveAs("Break.concert");
    ASSERT_TRUE(program.sounds());
    program.press("ctrl+o");
    EXPECT_TRUE(
        program.shows("Closing it is recommended, unless you wish to copy data between concerts. What is playing "
                      "now falls silent in any case."));
    program.press("Escape");
    expectQuittingAsks(program);
}

TEST(Performing, noSlipOfTheFingerEndsALoopInEditMode)
{
    RunningProgram program;
    program.openConcert();
    program.click({"mixer", "Insert 1"});
    program.choose({"Loopback"});
    const auto record = Control {"Software Instrument [Electric Piano]: Loopback", "Record"}.number(-1);
    program.click(record);
    program.keyboard.play({0x90, 69, 100});
    program.sound.record(1);
    program.click(record);
    // The key is released after the recording has ended, so what sounds from here on is the loop
    // and not the note.
    program.keyboard.play({0x80, 69, 0});
    program.press("ctrl+w");
    program.saveAs("Loop.concert");
    expectQuittingAsks(program);
}

TEST(Performing, aFullPanicEndsNotesThatHangOutside)
{
    RunningProgram program;
    const BackgroundCommand synth = program.server.launch("jack_midi_dump Synth");
    program.openConcert();
    // Without this connection the count below would stay at zero whatever the program sends.
    ASSERT_TRUE(eventually([&] { return program.server.areConnected("Corvina", "Synth:input"); }));
    // Counts the messages that end note 60 (hexadecimal 3c) on the first channel. The whole output
    // is read each time, so the number can only grow.
    const auto numEnds = [&] { return QByteArray::fromStdString(synth.output()).count(": 80 3c"); };
    program.press("ctrl+period");
    // The plain panic sends no such messages to the outside; that is left to the full one.
    EXPECT_TRUE(staysTrue([&] { return numEnds() == 0; }));
    // Raised after each way, so that the second cannot pass on the messages of the first.
    qsizetype before = 0;
    const std::pair<const char*, std::function<void()>> ways[] {
        {"its key", [&] { program.press("ctrl+shift+period"); }},
        {"the menu",
            [&] {
                program.choose({"Concert", "Full Panic"});
            }},
    };
    for (const auto& [name, panic] : ways) {
        panic();
        EXPECT_TRUE(eventually([&] { return numEnds() > before; })) << name;
        before = numEnds();  // all channels at once
    }
}

}  // namespace
