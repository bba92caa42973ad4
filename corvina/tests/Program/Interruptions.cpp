// What comes while the user is in the middle of something else.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

Control row(const QString& name) { return {"Patch List", name}; }

struct Interruptions : testing::Test {
    Interruptions() { program.openConcert(); }

    RunningProgram program;
};

TEST_F(Interruptions, aCommandThatEndsTypingIsUndoneWithoutTheName)
{
    program.doubleClick(row("Electric Piano"));
    program.press("ctrl+a");
    program.type("Lead");
    program.press("ctrl+n");
    ASSERT_TRUE(program.shows(row("Untitled Patch")));
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsNo(row("Untitled Patch")));
    EXPECT_TRUE(program.shows(row("Lead")));
    program.press("ctrl+z");
    EXPECT_TRUE(program.shows(row("Electric Piano")));
}

}  // namespace
