// A performance that is recorded with the program's own command, beside what a listener hears.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RecordedShows.h"
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// Records with the program's own command and compares the files in its home with what should be in
// them, or with what a listener heard at the same time. A recording is started and stopped by the
// same key, and its file is awaited before anything is played that has to be in it. The last test
// looks at D-Bus instead of at files.
class RecordingAShow : public testing::Test {
protected:
    std::vector<std::filesystem::path> files() const { return recordedShows(program.home().path()); }

    RunningProgram program;
};

TEST_F(RecordingAShow, isWhatWasHeardThroughPatchChangesAndIsWholeWhenTheProgramQuits)
{
    program.openConcert();
    // Before the recording starts, because `difference` has to find the whole file within what was
    // heard.
    const auto start = program.sound.now();
    // The held key repeats for a second, which must not stop the recording or start a second one.
    outputOf("xdotool keydown ctrl keydown r sleep 1 keyup r keyup ctrl");  // repeats
    ASSERT_TRUE(eventually([&] { return files().size() == 1; }));
    program.keyboard.play({0x90, 69, 100});
    program.sound.record(1);
    program.press("ctrl+Down");
    program.keyboard.play({0x90, 57, 100});
    program.sound.record(1);
    program.press("ctrl+r");
    program.sound.record(0.5);
    const auto recorded = samplesOf(files().front());
    EXPECT_GT(recorded.size(), size_t(2 * rate));
    EXPECT_LE(difference(recorded, program.sound.since(start).samples()), lastBit);

    program.press("ctrl+r");
    ASSERT_TRUE(eventually([&] { return files().size() == 2; }));
    program.sound.record(1);
    program.press("ctrl+q");
    // Answers the question that quitting during a recording brings up.
    program.click("End");
    EXPECT_EQ(program.waitForExit(), 0);
    EXPECT_GT(samplesOf(files().back()).size(), size_t(rate));
}

TEST_F(RecordingAShow, canBeHeardWhenTheProgramIsKilled)
{
    program.openConcert();
    program.press("ctrl+r");
    program.keyboard.play({0x90, 69, 100});
    ASSERT_TRUE(program.sounds());
    program.sound.record(5);
    program.kill();
    ASSERT_EQ(files().size(), 1);
    const auto recorded = samplesOf(files().front());
    // Of the 5 seconds recorded, more than 2 have to be in the file; the kill may cost the end.
    EXPECT_GT(recorded.size(), size_t(2 * rate));
    EXPECT_GT(*std::ranges::max_element(recorded), 0.01F);
}

TEST_F(RecordingAShow, goesOnInANewFileWhenTheConcertIsReverted)
{
    program.openConcert();
    program.saveAs("Songs.concert");
    // The new patch is a change, so that there is something to revert.
    program.press("ctrl+r ctrl+n");
    ASSERT_TRUE(eventually([&] { return files().size() == 1; }));
    const auto first = files().front();
    program.choose({"File", "Revert to Saved"});
    program.click("Revert");
    ASSERT_TRUE(eventually([&] { return files().size() == 2; }));
    program.waitForConcert();
    program.sound.record(1);
    program.press("ctrl+r");
    program.sound.record(0.5);
    auto others = files();
    // Finds the new file by leaving out the first one, whatever the order of their names.
    std::erase(others, first);
    EXPECT_GT(samplesOf(others.front()).size(), size_t(rate));
}

// Otherwise a laptop that nobody touches during a talk, or while music plays in a break, suspends and falls silent.
TEST_F(RecordingAShow, keepsTheComputerAwakeInEditMode)
{
    const QString address = "unix:path=" + program.pathOf("bus");
    QProcess bus, monitor;
    bus.start("dbus-daemon", {"--session", "--address=" + address});
    // Monitor and program can connect only when the bus has made its socket.
    ASSERT_TRUE(eventually([&] { return QFile::exists(program.pathOf("bus")); }));
    QFile calls(program.pathOf("calls"));
    monitor.setStandardOutputFile(calls.fileName());
    monitor.start("dbus-monitor", {"--address", address, "interface='org.freedesktop.ScreenSaver'"});
    // The monitor's first output shows that it is listening, so no call of the program is missed.
    ASSERT_TRUE(eventually([&] { return calls.size() > 0; }));
    program.setEnvironment("DBUS_SESSION_BUS_ADDRESS", address);
    const auto song = program.pathOf("Dinner.wav");
    outputOf("sox -n '" + song.toStdString() + "' trim 0 60");  // silent, unlike the keys below
    program.openConcert();
    program.choose({"Channel strip actions", "Import Audio Files…"});
    program.type(song);
    program.press("Return");
    ASSERT_TRUE(program.shows({"mixer", "Dinner"}));
    ASSERT_TRUE(calls.open(QIODevice::ReadOnly));
    for (const auto& [start, end] : {std::pair("Record", "Record"), {"Play", "Stop"}, {"Play Song", "Stop"}}) {
        program.click(start);
        // readAll returns what was added since the last read, so a call made for an earlier button
        // is not counted again. That is also why each start is followed by its end.
        EXPECT_TRUE(eventually([&] { return calls.readAll().contains("member=Inhibit"); })) << start;
        program.click(end);
    }
    EXPECT_TRUE(eventually([&] {
        program.keyboard.play({0x90, 69, 100});
        program.sound.record(1);
        return calls.readAll().contains("member=Inhibit");
    })) << "keys";
    // The monitor goes first, as it depends on the bus. Waiting makes sure that neither process
    // still runs when its QProcess is destroyed.
    for (auto* process : {&monitor, &bus}) {
        process->kill();
        process->waitForFinished();
    }
}

}  // namespace
