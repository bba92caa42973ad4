// The program itself, from its start to its end.
#include <gtest/gtest.h>
#include <signal.h>

#include <QProcess>

#include "platform/model/files/PropertyListFile.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

struct StartAndQuit : testing::Test {
    // Puts the home and the XDG folders into the temporary folder, so that the program finds no
    // settings of the user and leaves none. Both outputs are merged, which lets says and readAll
    // see errors as well.
    void prepare(QProcess& process, const std::string& server) const
    {
        const auto home = QString::fromStdString(folder.path().string());
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("QT_QPA_PLATFORM", "offscreen");
        environment.insert("JACK_DEFAULT_SERVER", QString::fromStdString(server));
        for (const char* variable : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
            environment.insert(variable, home);
        process.setProcessEnvironment(environment);
        process.setProgram(QCoreApplication::applicationDirPath() + "/corvina");
        process.setProcessChannelMode(QProcess::MergedChannels);
    }

    // Waits for a line of the program's log.
    static bool says(QProcess& process, const QByteArray& line)
    {
        // Output can arrive in pieces that split the line, so it is joined before the search. The
        // loop also ends when the program does or is silent for too long. What was read is gone
        // for a later call.
        QByteArray log;
        while (!log.contains(line) && process.waitForReadyRead())
            log += process.readAll();
        return log.contains(line);
    }

    // The server connects ports in its own time.
    static bool lists(const JackServer& server, const std::string& connection)
    {
        return eventually([&] { return server.run("jack_lsp -c").find(connection) != std::string::npos; });
    }

    // Gives -1 when the program does not end in time or dies of the signal, so 0 means that it
    // handled the signal and left in order.
    static int quit(QProcess& process)
    {
        ::kill(pid_t(process.processId()), SIGTERM);
        return process.waitForFinished() && process.exitStatus() == QProcess::NormalExit ? process.exitCode() : -1;
    }

    QVariantMap settings() const { return readPropertyListFile(folder.path() / "Corvina/Settings.plist").toMap(); }

    const TemporaryFolder folder;
};

TEST_F(StartAndQuit, playsOnTheServerAndLeavesNothingThere)
{
    JackServer server(44100);
    // Declared after the server, so that an assertion that leaves early ends the programs first.
    QProcess program, again;
    prepare(program, server.name());
    program.start();
    ASSERT_TRUE(says(program, "Initializing MIDI..."));
    // The tool lists connections indented under their port, so the text matches only if ours is
    // the first below it.
    EXPECT_TRUE(lists(server, "system:playback_1\n   Corvina:out 1\n")) << server.run("jack_lsp -c");
    EXPECT_TRUE(lists(server, "system:capture_2\n   Corvina:in 2\n"));

    // Same home and server as the first program, which is still running.
    prepare(again, server.name());
    again.start();
    EXPECT_TRUE(again.waitForFinished());
    EXPECT_EQ(again.exitCode(), 0);
    EXPECT_EQ(again.readAll(), "") << "a second start only tells the first";

    // Ports and settings are looked at after the end, when the program can no longer change them.
    EXPECT_EQ(quit(program), 0);
    EXPECT_EQ(server.run("jack_lsp").find("Corvina"), std::string::npos);
    EXPECT_EQ(settings()["sampleRate"], 44100.0) << "what the server plays at, in place of the default";
}

TEST_F(StartAndQuit, doesWithoutAServer)
{
    folder.write("Pelion/Corvina Callbacks/launch.scpt", "function action() end");
    QProcess program;
    // No server has this name. The log line of the launch script shows that the start goes on
    // regardless, and with no server no sample rate is stored.
    prepare(program, "corvina-test-nobody");
    program.start();
    ASSERT_TRUE(says(program, "Execute launch script..."));
    EXPECT_EQ(quit(program), 0);
    EXPECT_FALSE(settings().contains("sampleRate"));
}

}  // namespace
