// Somebody has installed the package mda-lv2.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

TEST(InstalledPlugIns, anElectricPianoIsFoundPlayedAndSaved)
{
    RunningProgram program;
    const auto folder = program.home().path() / "lv2";
    create_directory(folder);
    create_directory_symlink(std::filesystem::path("/usr/lib/lv2/mda.lv2"), folder / "mda.lv2");
    program.setEnvironment("LV2_PATH", program.pathOf("lv2"));
    program.openConcert();
    program.choose({"File", "Plug-in Manager…"});
    EXPECT_TRUE(program.shows("36 plug-ins"));
    program.press("alt+F4");

    // The menu opens while the button is held, and stays when that is released on a submenu.
    const auto place = program.find("Instrument").frame.center();
    program.mouseDown("Instrument");
    program.moveMouseBy(program.find("David Robillard").frame.center() - place);
    program.mouseUp();
    program.choose({"David Robillard", "MDA ePiano"});
    EXPECT_TRUE(program.showsValue("Instrument", "MDA ePia"));
    const auto isPiano = [&] {
        const auto note = program.playNote(69, 1);
        // It is no sine, as a sampler without an instrument is.
        return note.levelOf(440, 0.3) > 0.005 && note.levelOf(880, 0.3) > 0.01 * note.levelOf(440, 0.3);
    };
    EXPECT_TRUE(isPiano());
    const auto path = program.saveAs("Stage Piano.concert");
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    EXPECT_TRUE(program.shows("Instrument"));
    EXPECT_TRUE(isPiano());
}

}  // namespace
