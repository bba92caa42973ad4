// The way from one concert to the next evening's show, with what goes wrong on it.
#include <gtest/gtest.h>

#include <QDir>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

Control row(const QString& name) { return {"Patch List", name}; }

// Pulled out when it ends.
struct Organ {
    explicit Organ(const JackServer& server) : client("Organ", server.name()) {}

    JackClient client;
    // Members are built in the order they are declared, so `client` has to stay above `keys`,
    // which is built from it.
    Desk keys {client};
};

TEST(EveningShow, aSetIsTakenIntoAnotherConcert)
{
    RunningProgram program;
    program.openConcert();
    program.press("ctrl+alt+n");
    program.dragTo(row("Electric Piano"), row("Untitled Set"));
    program.click(row("Untitled Set"));
    program.exportAs("Save as Set...", "Encores.patch");

    // The first concert is thrown away unsaved, so the set can only reach the new one through
    // Encores.patch.
    program.press("ctrl+shift+n");
    program.click("Close");
    program.click("Don't Save");
    program.chooseTemplate();
    program.importPatches("Encores.patch");
    EXPECT_TRUE(program.shows(row("Encores")));
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsNo(row("Encores")));
    program.press("ctrl+shift+z");
    // Counting starts at 0, so this is the second row of that name: the new concert has an
    // Electric Piano of its own, and the one from the set comes after it.
    program.click(row("Electric Piano").number(1));
    EXPECT_GT(program.playNote(69, 1).levelOf(440), 0.005);
}

TEST(EveningShow, goesOnInFullScreenWithoutAKeyboardAndWithAnotherSoundServer)
{
    RunningProgram program;
    program.setPreferences({{"dontWarnAgain_MIDIInputLost", true}});
    program.openConcert();
    // Held by pointer, so that `reset()` can pull the organ out in the middle of the test while
    // the program runs on.
    auto organ = std::make_unique<Organ>(program.server);
    ASSERT_TRUE(eventually([&] { return program.server.areConnected("Organ:out", "Corvina:"); }));
    program.press("ctrl+Down");  // to the pad, which does not die away
    program.press("ctrl+r");
    program.press("ctrl+4");
    // "Panic" is on screen only outside full screen. Its absence here is what gives the same check
    // near the end its meaning.
    ASSERT_TRUE(program.showsNo("Panic"));
    organ->keys.play({0x90, 57, 100});
    ASSERT_TRUE(program.sounds());
    // No note-off is sent for key 57, so the silence has to come from the program's own response
    // to the lost client.
    organ.reset();
    EXPECT_TRUE(program.isSilent()) << "nobody can let go of that key";
    organ = std::make_unique<Organ>(program.server);
    ASSERT_TRUE(eventually([&] { return program.server.areConnected("Organ:out", "Corvina:"); }));
    organ->keys.play({0x90, 57, 100});
    EXPECT_TRUE(program.sounds()) << "plugged in again";
    organ.reset();
    ASSERT_TRUE(program.isSilent());

    program.keyboard.play({0x90, 57, 100});
    ASSERT_TRUE(program.sounds());
    constexpr int otherRate = 44100;
    program.replaceServer(otherRate, 512);
    ASSERT_TRUE(eventually([&] {
        return program.server.areConnected("Keyboard:out", "Corvina:")
            && program.server.areConnected("Listener:left", "Corvina:");
    })) << program.server.run("jack_lsp -c");
    program.press("Prior");
    // Each try plays and releases a note of its own, so a try that came too early leaves no key
    // held for the next.
    EXPECT_TRUE(eventually([&] {  // The first notes may come before the program has set itself to the other rate.
        program.keyboard.play({0x90, 69, 100});
        const auto heard = program.sound.record(1);
        program.keyboard.play({0x80, 69, 0});
        // The listener reckons with `rate` whatever the server runs at, so a true 440 Hz is
        // measured as 440 * rate / otherRate. A program that still computed for the old rate would
        // be measured at plain 440 and fail.
        return heard.levelOf(440.0 * rate / otherRate) > 0.005;
    }));
    const QDir recordings(program.pathOf("Music/Corvina"));
    EXPECT_TRUE(eventually([&] { return recordings.entryList(QDir::Files).size() == 2; })) << "one for each rate";
    EXPECT_TRUE(program.showsNo("Panic")) << "a message that is silenced does not end full screen";
    program.press("Escape");
    EXPECT_TRUE(program.shows("Panic"));
    program.press("ctrl+r");
    EXPECT_EQ(program.quit(), 0);
}

TEST(EveningShow, allEditsOfASittingAreUndoneAndRedone)
{
    RunningProgram program;
    program.openConcert();
    // Describes list, mixer and stage as text. It goes to the same pane and patch first, so that
    // two descriptions differ by the edits and not by what happens to be selected.
    const auto shown = [&] {
        program.press("ctrl+2");  // undo shows the pane whose edit it takes back
        program.click(row("Electric Piano"));
        return program.find(Control("Patch List").number(-1)).outline() + program.find("mixer").outline()
            + program.find(theStage()).outline();
    };
    const auto before = shown();
    program.drag({"mixer", "Volume"}, {0, 30});
    program.drag({"mixer", "Pan"}, {0, -20});
    program.press("ctrl+n");
    program.press("ctrl+alt+n");
    program.click(row("Warm Pad"));
    program.press("ctrl+d");
    program.press("Delete");
    program.dragTo(row("Warm Pad"), row("Untitled Set"));
    program.press("ctrl+1 ctrl+a Delete");
    // One for each step above that changes the concert: volume, pan, ctrl+n, ctrl+alt+n, ctrl+d,
    // Delete, the move into the set, and the deletion in the layout. The click on Warm Pad only
    // selects. An edit added above has to be counted here.
    constexpr int numEdits = 8;
    const auto after = shown();
    EXPECT_NE(after, before);

    for (int edit = 0; edit < numEdits; ++edit)
        program.press("ctrl+z");
    EXPECT_EQ(shown(), before);
    // `shown()` has switched pane and patch since the last undo, so this also checks that
    // selecting something does not discard what can be redone.
    for (int edit = 0; edit < numEdits; ++edit)
        program.press("ctrl+shift+z");
    EXPECT_EQ(shown(), after);
}

}  // namespace
