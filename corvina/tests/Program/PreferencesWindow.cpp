// The preferences window, while somebody plays.
#include <gmock/gmock.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;
// Changes settings in the preferences window and checks their effect outside it: at the sound
// server, which is asked for its buffer size and connections, and in the sound of a key that is
// struck and released. The helpers wait and try again, because a change takes effect some time
// after the click.
struct PreferencesWindow : testing::Test {
    // In the pop-up that shows `present` just now.
    void choose(const char* present, const char* item)
    {
        // The pop-up is found by the value it shows, so each call has to name what the call before
        // it chose.
        program.click(present);
        program.click(item);
    }
    bool hasPeriod(int frames)
    {
        // The whole output is compared, newline included, so 512 does not match a longer number
        // that begins with it.
        return eventually([&] { return program.server.run("jack_bufsize") == std::to_string(frames) + '\n'; });
    }
    void expectSound(uint8_t note, const char* when)
    {
        // What is played while the engine restarts is lost.
        EXPECT_TRUE(eventually([&] {
            program.keyboard.play({0x90, note, 100});
            return within(std::chrono::seconds(3), [&] { return program.sound.left() > 0.005; });
        })) << when;
        program.keyboard.play({0x80, note, 0});
        EXPECT_TRUE(program.isSilent()) << when;
    }

    RunningProgram program;
};

TEST_F(PreferencesWindow, changesBuffersAndDevicesOfAConcertThatIsPlayed)
{
    program.openConcert();
    program.press("ctrl+comma");
    program.click("Audio");
    program.keyboard.play({0x90, 48, 127});
    ASSERT_TRUE(program.sounds());
    choose("1024 Samples", "512 Samples");
    program.click("Apply");
    EXPECT_TRUE(hasPeriod(512));
    // This key went down before the buffer changed. If it went on sounding, the check for silence
    // in expectSound would fail.
    program.keyboard.play({0x80, 48, 0});
    expectSound(60, "with the new buffer");

    // What is left in the pane applies when the user leaves it.
    choose("512 Samples", "256 Samples");
    program.click("Global");
    EXPECT_TRUE(hasPeriod(256));
    expectSound(62, "after the pane");

    program.click("Audio");
    const auto isConnected = [&] { return program.server.areConnected("Listener:left", "Corvina:"); };
    // Has to hold first, or the loss of the connection below would prove nothing.
    ASSERT_TRUE(isConnected());
    choose("System Setting", "No Audio Device");
    program.click("Apply");
    EXPECT_TRUE(eventually([&] { return !isConnected(); }));
    choose("No Audio Device", "System Setting");
    program.click("Apply");
    EXPECT_TRUE(eventually(isConnected));
    expectSound(64, "back on the sound server");
}

TEST_F(PreferencesWindow, opensInPlaceOfTheTemplatesAndGivesThemBack)
{
    program.start();
    ASSERT_TRUE(program.shows("Choose"));
    program.press("ctrl+comma");
    EXPECT_TRUE(program.shows("Show All Warnings Again"));
    EXPECT_TRUE(program.showsNo("Open an Existing Concert…"));
    program.press("Escape");
    // Works only if the templates are back after Escape.
    program.chooseTemplate();
    program.press("ctrl+comma");
    EXPECT_TRUE(program.shows("Show All Warnings Again"));
    program.press("Escape");
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
