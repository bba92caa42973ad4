// The patch list in the running program, with real drags, and beside a file manager.
#include <gtest/gtest.h>

#include <filesystem>
#include <optional>

#include "corvina/tests/Program/FileManager.h"
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

Control row(const QString& name) { return {"Patch List", name}; }

TEST(PatchListOnDesktop, takesKeysFromTheStartAndRowsAreDragged)
{
    RunningProgram program;
    program.openConcert();
    program.press("Down");
    ASSERT_TRUE(program.shows({"mixer", "Warm Pad"}));

    program.dragTo(row("Warm Pad"), row("Electric Piano").at(0.5, 0.2));
    EXPECT_TRUE(program.showsThat([](const ShownControl& windows) {
        return windows.find(row("Warm Pad"))->frame.y() < windows.find(row("Electric Piano"))->frame.y();
    }));

    program.press("ctrl+c");
    program.press("Delete");
    EXPECT_TRUE(program.showsNo(row("Warm Pad")));
    program.press("ctrl+v");
    ASSERT_TRUE(program.shows({"mixer", "Warm Pad"}));
    EXPECT_TRUE(eventually([&] {  // its samples are loaded anew
        program.keyboard.play({0x90, 69, 100});
        return program.sound.record(0.6).levelOf(440) > 0.001;
    }));
}

TEST(PatchListOnDesktop, aDragTakesThePressedPatchAlsoAfterAProgramChange)
{
    RunningProgram program;
    program.openConcert();
    const auto end = program.find(row("Warm Pad"));
    program.keyboard.play({0xC0, 1});
    ASSERT_TRUE(program.shows({"mixer", "Warm Pad"}));
    program.mouseDown(row("Electric Piano"));
    ASSERT_TRUE(program.shows({"mixer", "Electric Piano"}));
    program.keyboard.play({0xC0, 1});
    ASSERT_TRUE(program.shows({"mixer", "Warm Pad"}));
    program.moveMouseBy({0, end.frame.bottom() - program.find(row("Electric Piano")).frame.center().y() - 2});
    program.mouseUp();
    EXPECT_TRUE(program.showsThat([](const ShownControl& windows) {
        return windows.find(row("Electric Piano"))->frame.y() > windows.find(row("Warm Pad"))->frame.y();
    }));
    EXPECT_TRUE(program.shows({"mixer", "Warm Pad"})) << "it plays on";
}

TEST(PatchListOnDesktop, aFileManagerReceivesAndReturnsAPatch)
{
    RunningProgram program;
    const TemporaryFolder home;
    const auto folder = home.path() / "Patches";
    program.openConcert();
    const auto from = program.find(row("Warm Pad")).frame.center();
    std::optional<FileManager> manager(std::in_place, home, "Patches", from + QPoint(300, 0));

    const auto hasArrived = [&] {
        return std::filesystem::exists(folder / "Warm Pad.patch/Warm Pad/base.plist")
            || std::filesystem::exists(folder / "Warm Pad.patch/Warm Pad/base.plistZ");
    };
    // It asks for the files with the time of day, which must not change during a drag for Qt to answer by itself.
    constexpr double untilAnotherSecond = 1.1;
    ASSERT_TRUE(eventually([&] {  // the file manager shows its window before it takes drops
        manager->drag(from, manager->blankPlace(), [&] { manager->bringToFront(); }, untilAnotherSecond);
        return !staysTrue([&] { return !hasArrived(); }, std::chrono::seconds(5));
    }));
    EXPECT_TRUE(eventually([&] {  // until the file manager shows it
        manager->drag(manager->firstIcon(), from);
        return program.look().findAll(row("Warm Pad")).size() > 1;
    }));
    EXPECT_TRUE(std::filesystem::exists(folder / "Warm Pad.patch")) << "it was copied";

    manager.reset();  // the program's window is in front again
    const auto numPatches = program.look().findAll(row("Warm Pad")).size();
    program.press("ctrl+c ctrl+v");
    EXPECT_TRUE(program.showsThat(
        [&](const ShownControl& windows) { return windows.findAll(row("Warm Pad")).size() > numPatches; }));
}

}  // namespace
