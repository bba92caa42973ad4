// What comes while the user is in the middle of something else.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

// Interrupts typing, mostly with a patch change from MIDI, and checks that nothing typed lands in
// the wrong patch. The fixture opens a concert for each test; plays waits until a patch's row is
// selected, and playsPatch sends the change first. Tests wait for that selection before they type
// on, since the interruption must come between two keys.
Control row(const QString& name) { return {"Patch List", name}; }

struct Interruptions : testing::Test {
    Interruptions() { program.openConcert(); }

    testing::AssertionResult plays(const QString& patch)
    {
        return program.showsThat([&](const auto& windows) {
            const auto found = windows.find(row(patch));
            return found && found->isSelected;
        });
    }
    testing::AssertionResult playsPatch(uint8_t number, const QString& name)
    {
        // 0xC0 is a program change in the first channel. Its numbers start at 0, which selects
        // Electric Piano here, and 1 selects Warm Pad.
        program.keyboard.play({0xC0, number});
        return plays(name);
    }

    RunningProgram program;
};

// As at the end of a desktop's session. Other threads go on until the last moment.
TEST_F(Interruptions, theLossOfTheDisplayEndsTheProgramWithoutDestroyingWhatItUses)
{
    outputOf("xdotool getactivewindow windowkill");
    // The program must end by itself with a failure code; a crash would give another result.
    EXPECT_EQ(program.waitForExit(), EXIT_FAILURE);
}

TEST_F(Interruptions, aNameThatIsTypedWhenThePatchChangesDeletesNoPatch)
{
    for (const auto& name : {row("Electric Piano"), Control({"mixer", "Electric Piano"}).number(1)}) {
        SCOPED_TRACE(name.text());
        ASSERT_TRUE(playsPatch(0, "Electric Piano"));
        program.doubleClick(name);
        program.press("End");
        program.type("s");
        ASSERT_TRUE(playsPatch(1, "Warm Pad"));
        // With the field closed, these keys reach the list, where BackSpace can delete the
        // selected patch, as the end of this test shows.
        program.press("BackSpace BackSpace Return");
        EXPECT_TRUE(program.look().find(row("Warm Pad"))) << "it is played";
        // Takes back the "s" that was added to the name before the change.
        program.press("ctrl+z");
        EXPECT_TRUE(program.shows(row("Electric Piano")));
    }
    program.click(row("Warm Pad"));
    program.press("BackSpace");
    EXPECT_TRUE(program.showsNo(row("Warm Pad"))) << "typing has ended";
}

TEST_F(Interruptions, aPedalStepsOnAfterAPatchChangeHasClosedTheFieldOfAName)
{
    program.doubleClick(row("Electric Piano"));
    ASSERT_TRUE(playsPatch(1, "Warm Pad"));
    program.press("Up");
    EXPECT_TRUE(plays("Electric Piano"));
}

TEST_F(Interruptions, aNumberThatIsTypedWhenThePatchChangesIsNotGivenToTheNewOne)
{
    const auto number = Control("Number:").number(1);  // its label has the same name
    ASSERT_TRUE(playsPatch(1, "Warm Pad"));
    program.click({"Patch Inspector", "Attributes"});
    // Remembers the new patch's own number, to tell later whether the typing has changed it.
    const auto before = program.find(number).value;
    ASSERT_TRUE(playsPatch(0, "Electric Piano"));
    program.doubleClick(number);
    program.press("ctrl+a");
    program.type("7");
    ASSERT_TRUE(playsPatch(1, "Warm Pad"));
    program.type("7");
    program.press("Return");
    EXPECT_TRUE(program.showsValue(number, before));
    // The first 7 belongs to the patch in which it was typed, so program 7 now selects Electric
    // Piano.
    ASSERT_TRUE(playsPatch(7, "Electric Piano"));

    program.doubleClick(number);
    program.press("ctrl+a 5 ctrl+Down ctrl+a 6 Return");
    EXPECT_TRUE(program.showsValue(number, "6")) << "the user has gone on to the next patch";
}

TEST_F(Interruptions, aCommandThatEndsTypingIsUndoneWithoutTheName)
{
    program.doubleClick(row("Electric Piano"));
    program.press("ctrl+a");
    program.type("Lead");
    program.press("ctrl+n");
    ASSERT_TRUE(program.shows(row("Untitled Patch")));
    // The new patch and the name are two steps: the first undo removes the patch and leaves
    // "Lead", the second brings the old name back.
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsNo(row("Untitled Patch")));
    EXPECT_TRUE(program.shows(row("Lead")));
    program.press("ctrl+z");
    EXPECT_TRUE(program.shows(row("Electric Piano")));
}

}  // namespace
