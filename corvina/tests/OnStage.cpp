// The program as a musician uses it: started on a machine that has never seen it, played through a MIDI port, worked
// with mouse and keys, and heard.
#include <gtest/gtest.h>

#include <filesystem>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// A is 69 in MIDI numbers. The other notes here follow from it: 57 is an octave lower and sounds
// at 220 Hz, 81 an octave higher at 880 Hz.
constexpr uint8_t a3 = 69;  // 440 Hz

// GoogleTest builds a new fixture for each test, so no test inherits a running program or a
// concert from the one before.
struct OnStage : testing::Test {
    // The first patch is an electric piano, which dies away while a key is held. The pad does not.
    void choosePad()
    {
        // A failed ASSERT leaves just this helper. The calling test goes on, but it is already
        // marked as failed.
        program.press("ctrl+Down");
        ASSERT_TRUE(playsPad());
    }
    testing::AssertionResult playsPad() { return program.shows({"mixer", "Warm Pad"}); }

    // Sends note-on for the first MIDI channel and no note-off, so the key stays down while the
    // test goes on to change patches or mix.
    void hold(uint8_t note) { program.keyboard.play({0x90, note, 100}); }

    RunningProgram program;
    // Refers into program and must therefore be declared after it.
    Listener& sound = program.sound;
};

TEST_F(OnStage, playsTheFirstKeyThatIsPressed)
{
    program.openConcert();
    EXPECT_EQ(program.title(), "Untitled Concert");
    const auto heard = program.playNote(a3, 1);
    EXPECT_GT(heard.levelOf(440, 0.5), 0.005);
    // 466 Hz is the semitone above, 440 * 2^(1/12). Asking for ten times less there shows that the
    // pitch is right and not merely that something sounds.
    EXPECT_LT(heard.levelOf(466, 0.5), heard.levelOf(440, 0.5) / 10);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, letsAChordRingOnWhenThePatchChanges)
{
    program.openConcert();
    program.press("ctrl+3");  // to perform
    hold(57);
    hold(61);
    ASSERT_TRUE(program.sounds());
    // Taken before the key press, so that the search for a gap covers the change itself.
    const auto beforeChange = sound.now();
    program.press("Right");
    EXPECT_GT(sound.record(0.6).levelOf(220), 0.0002);
    EXPECT_GT(sound.since(beforeChange).softest(), silence / 10) << "no gap";

    hold(81);
    const auto heard = sound.record(2.3);
    EXPECT_GT(heard.levelOf(880, 1.7), 0.0015);
    EXPECT_GT(heard.levelOf(880, 1.7), 0.8 * heard.levelOf(880, 0.5)) << "the piano would die away";
    program.press("ctrl+2");  // to edit: nobody is asked whether the performance ends
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, changesPatchesByProgramChange)
{
    program.openConcert();
    // Compares the level late in the note with that soon after its start. The piano must fall
    // below 0.6 and the pad stay above 0.8, so the two can't be confused.
    const auto fading = [&] {
        const auto heard = program.playNote(a3, 1.9);
        return heard.levelOf(440, 1.4) / heard.levelOf(440, 0.4);
    };
    EXPECT_LT(fading(), 0.6);
    // A program change on the first MIDI channel. Programs count from 0, so 1 is the second patch.
    program.keyboard.play({0xC0, 1});
    EXPECT_TRUE(playsPad());
    EXPECT_GT(fading(), 0.8);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, mixesWhileAKeyIsHeldAndTakesItBack)
{
    program.openConcert();
    choosePad();
    hold(a3);
    ASSERT_TRUE(program.sounds());
    sound.record(1);  // it swells
    const double left = sound.left(), right = sound.right();
    // Polls, because the sound needs time to return. Both sides must reach 80% of the first
    // measurement, as the next step is judged against the same two numbers.
    const auto undoBringsItBack = [&] {
        program.press("ctrl+z");
        return eventually([&] { return sound.left() > left * 0.8 && sound.right() > right * 0.8; });
    };

    program.click({"mixer", "Warm Pad", "Mute"});
    EXPECT_TRUE(program.isSilent());
    EXPECT_TRUE(undoBringsItBack()) << "mute";

    program.drag(Control {"mixer", "Warm Pad", "Volume"}.at(0.5, 0.25), {0, 60});
    EXPECT_TRUE(eventually([&] { return sound.left() < left * 0.6 && sound.right() < right * 0.6; }));
    EXPECT_TRUE(undoBringsItBack()) << "fader";

    program.drag({"mixer", "Warm Pad", "Pan"}, {0, 100});
    // A pan lowers one side and leaves the other, which tells it from the fader above, where both
    // sides must fall.
    EXPECT_TRUE(eventually([&] { return sound.right() < right * 0.7 && sound.left() > left * 0.8; }));
    EXPECT_TRUE(undoBringsItBack()) << "pan";
    // The three changes were undone, so the title must have no asterisk.
    EXPECT_TRUE(program.showsTitle("Untitled Concert"));

    program.click("Add a channel strip");
    program.click("Software Instrument");
    program.click("Create");
    EXPECT_TRUE(program.showsTitle("Untitled Concert*"));
    program.click(Control("Solo").number(1));
    EXPECT_TRUE(program.isSilent());
    EXPECT_TRUE(undoBringsItBack()) << "solo of the new channel";
}

TEST_F(OnStage, addsNamesAndChoosesPatchesAndPlaysWithTheMouse)
{
    // Of the 128 MIDI notes 75 are white. Note 69 has 40 white ones below it, so its middle is at
    // 40.5 / 75 of the width. The height of 0.9 is below the black keys.
    const auto keyOfA3 = Control {"Keyboard", "Keyboard"}.at(40.5 / 75, 0.9);  // of 75 white keys
    program.openConcert();
    program.choose({"View", "Keyboard"});
    const auto start = sound.now();
    program.mouseDown(keyOfA3);
    const auto first = sound.recordFromOnset(start, 0.5);
    EXPECT_GT(first.levelOf(440), 0.001);
    EXPECT_LT(first.levelOf(466), first.levelOf(440) / 10);
    program.mouseUp();

    program.choose({"Concert", "New Patch"});
    ASSERT_TRUE(program.showsTitle("Untitled Concert*"));
    program.doubleClick({"Patch List", "Untitled Patch"});  // the library has the keyboard, to choose a sound at once
    program.type("Strings");
    program.press("Return");
    EXPECT_TRUE(program.shows({"Patch List", "Strings"}));
    EXPECT_TRUE(program.isSilent());
    program.mouseDown(keyOfA3);
    EXPECT_LT(sound.record(0.3).peak(), silence) << "the new patch has no instrument";
    program.mouseUp();

    program.click({"Patch List", "Warm Pad"});
    ASSERT_TRUE(playsPad());
    program.mouseDown(keyOfA3);
    EXPECT_TRUE(program.sounds());
    program.mouseUp();

    EXPECT_TRUE(std::filesystem::exists(program.saveAs("Live.concert").toStdString() + "/Nodes/2 Strings"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, soundsTheSameWhenAConcertIsOpenedAgain)
{
    program.openConcert();
    choosePad();
    const auto path = program.saveAs("Live.concert");
    // Must be audible by itself, which is checked below: two silent recordings would be equally
    // near to each other.
    const double before = program.playNote(a3, 1).levelOf(440, 0.5);
    ASSERT_EQ(program.quit(), 0);

    program.openConcert(path);
    EXPECT_EQ(program.title(), "Live.concert");
    EXPECT_GT(before, 0.005);
    EXPECT_NEAR(program.playNote(a3, 1).levelOf(440, 0.5), before, before / 10);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, bringsChangesBackAfterACrash)
{
    // A short delay, so that the wait for the autosaved file is short.
    program.setPreferences({{"autosavingDelay", 0.2}});
    const auto copy = program.home().path() / "Pelion/Autosaved Concerts/Untitled.concert";
    program.openConcert();
    choosePad();
    program.click({"mixer", "Mute"});
    // The kill gives the program no chance to write, so the file has to be there before.
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(copy / "autosave.plist"); }));
    program.kill();

    program.start();
    program.press("Return");
    program.waitForConcert();
    hold(a3);
    EXPECT_LT(sound.record(1).peak(), silence) << "still muted";
    program.click({"mixer", "Mute"});
    EXPECT_TRUE(program.sounds());
    EXPECT_TRUE(std::filesystem::exists(copy)) << "until it is saved";
}

TEST_F(OnStage, playsOnWhenAConcertCannotBeRead)
{
    program.home().write("Broken.concert/concert.plist", "no concert");
    program.start({program.pathOf("Broken.concert")});
    program.click("OK");
    program.chooseTemplate();
    EXPECT_GT(program.playNote(a3, 1).levelOf(440, 0.5), 0.005);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(OnStage, quitsWithoutSavingWhenToldSoOnce)
{
    program.openConcert();
    program.press("ctrl+n Return");
    ASSERT_TRUE(program.showsTitle("Untitled Concert*"));
    program.press("ctrl+q");
    // The exit must follow from this one click; a second question would keep the program waiting.
    program.click("Don't Save");
    EXPECT_EQ(program.waitForExit(), 0);
}

}  // namespace
