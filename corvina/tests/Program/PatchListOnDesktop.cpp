// The patch list in the running program, with real drags, and beside a file manager.
#include <gtest/gtest.h>

#include <filesystem>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/BackgroundCommand.h"
#include "platform/testing/Command.h"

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

TEST(PatchListOnDesktop, aFileManagerReceivesAndReturnsAPatch)
{
    RunningProgram program;
    const TemporaryFolder home;
    const auto folder = home.path() / "Patches";
    std::filesystem::create_directory(folder);
    // Nothing but the folder's icons, so that the first one lies in the window's corner.
    home.write(".config/pcmanfm/default/pcmanfm.conf",
        "[ui]\nwin_width=300\nwin_height=200\nview_mode=icon\nside_pane_mode=hidden;places\ntoolbar=hidden;\n");
    program.openConcert();
    const auto from = program.find(row("Warm Pad")).frame.center();

    const BackgroundCommand manager(
        "env -i DISPLAY=$DISPLAY XAUTHORITY=$XAUTHORITY HOME=" + home.path().string() + " pcmanfm " + folder.string());
    const std::string window = "xdotool search --sync --onlyvisible --name '^Patches$' ";
    const QPoint corner = from + QPoint(300, 0);
    outputOf(window + "windowmove --sync " + std::to_string(corner.x()) + ' ' + std::to_string(corner.y())
        + " windowactivate --sync");
    const auto pointer = [](QPoint to) {
        outputOf("xdotool mousemove " + std::to_string(to.x()) + ' ' + std::to_string(to.y()) + " sleep 0.2");
    };
    const auto drag = [&](QPoint start, QPoint end, const std::string& meanwhile) {
        pointer(start);
        outputOf("xdotool mousedown 1");
        pointer(start + QPoint(20, 5));
        outputOf(meanwhile);
        for (const auto step : {(start + end) / 2, end - QPoint(6, 0), end - QPoint(3, 0), end})
            pointer(step);
        outputOf("xdotool mouseup 1");
    };

    const auto hasArrived = [&] {
        return std::filesystem::exists(folder / "Warm Pad.patch/Warm Pad/base.plist")
            || std::filesystem::exists(folder / "Warm Pad.patch/Warm Pad/base.plistZ");
    };
    ASSERT_TRUE(eventually([&] {  // the file manager shows its window before it takes drops
        drag(from, corner + QPoint(150, 120), window + "windowactivate --sync");
        return !staysTrue([&] { return !hasArrived(); }, std::chrono::seconds(5));
    }));
    EXPECT_TRUE(eventually([&] {  // until the file manager shows it
        drag(corner + QPoint(55, 85), from, "true");
        return program.look().findAll(row("Warm Pad")).size() > 1;
    }));
    EXPECT_TRUE(std::filesystem::exists(folder / "Warm Pad.patch")) << "it was copied";
}

}  // namespace
