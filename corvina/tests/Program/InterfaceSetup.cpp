// The setup panel of an audio interface, opened from the menu.
#include "corvina/tests/Program/RunningProgram.h"

namespace {

// Starts the program with a simulated audio interface, opens its setup from the File menu, mutes
// the output and closes the panel with Escape.
TEST(InterfaceSetup, opensForTheInterfaceThatIsThere)
{
    stage::RunningProgram program;
    program.setPreferences({{"simulatedInterfaces", "Duet"}});
    program.openConcert();
    program.choose({"File", "Audio Interface Setup…"});
    EXPECT_TRUE(program.showsTitle("Apogee Duet Setup"));
    program.click({"Output", "Mute"});
    // The box is looked up anew in each look at the windows, because its state may follow the
    // click late.
    EXPECT_TRUE(program.showsThat([](const ShownControl& windows) {
        const auto mute = windows.find({"Output", "Mute"});
        return mute && mute->isChecked;
    }));
    program.press("Escape");
    EXPECT_TRUE(program.showsNo({"Output", "Mute"}));
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
