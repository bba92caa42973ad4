// The program as a musician uses it: started on a machine that has never seen it, played through a MIDI port, worked
// with mouse and keys, and heard. Other people's tools send the notes and record the sound.
#include <gtest/gtest.h>
#include <signal.h>

#include <QProcess>

#include "platform/base/Clock.h"
#include "platform/testing/Command.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

class OnStage : public testing::Test {
protected:
    OnStage()
    {
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("JACK_DEFAULT_SERVER", QString::fromStdString(server.name()));
        for (const char* variable : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
            environment.insert(variable, QString::fromStdString(home.path().string()));
        program.setProcessEnvironment(environment);
        program.setProgram(PROGRAM);
        program.setProcessChannelMode(QProcess::ForwardedChannels);
    }

    void start(const QStringList& files = {})
    {
        program.setArguments(files);
        program.start();
        ASSERT_TRUE(program.waitForStarted());
        ASSERT_TRUE(eventually([&] { return !windowTitle().empty(); })) << "no window has come up";
    }

    // Waits up to ten seconds.
    template <typename Condition>
    static bool eventually(Condition holds)
    {
        for (int i = 0; i < 200; ++i) {
            if (holds())
                return true;
            sleepMicroseconds(50'000);
        }
        return false;
    }

    std::string windowTitle() const
    {
        const auto search = "xdotool search --onlyvisible --pid " + std::to_string(program.processId());
        return outputOf("xdotool getwindowname $(" + search + " | head -n 1) 2>/dev/null");
    }

    // Keys as xdotool names them, "ctrl+Down", typed by whoever sits before the screen.
    static void press(const std::string& keys) { outputOf("xdotool key " + keys); }

    int quit()
    {
        press("ctrl+q");
        return program.waitForFinished(10'000) && program.exitStatus() == QProcess::NormalExit ? program.exitCode()
                                                                                              : -1;
    }

    const TemporaryFolder home;
    JackServer server;
    QProcess program;
};

TEST_F(OnStage, comesUpWithANewConcert)
{
    start();
    EXPECT_EQ(windowTitle(), "Untitled Concert\n");
    EXPECT_TRUE(eventually(
        [&] { return server.run("jack_lsp -c").find("system:playback_1\n   Corvina:out 1\n") != std::string::npos; }));
    EXPECT_EQ(quit(), 0);
}

}  // namespace
