// The program, started as it is, on a desktop whose sound server is PipeWire.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QFile>
#include <QProcess>

#include "platform/base/Folders.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// PipeWire and its session manager in a session bus of their own.
class PipeWire : public testing::Test {
protected:
    PipeWire()
    {
        const auto home = QString::fromStdString(m_folder.path());
        for (const char* name : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME"})
            m_environment.insert(name, home);
        for (const char* name : {"JACK_DEFAULT_SERVER", "PIPEWIRE_REMOTE", "PIPEWIRE_RUNTIME_DIR"})
            m_environment.remove(name);
        m_environment.insert("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + home + "/bus");
        start({"dbus-daemon", "--session", "--address=unix:path=" + home + "/bus"});
        EXPECT_TRUE(eventually([&] { return QFile::exists(home + "/bus"); }));
    }
    ~PipeWire() override
    {
        for (; !m_processes.empty(); m_processes.pop_back()) {
            m_processes.back()->kill();
            m_processes.back()->waitForFinished();
        }
    }

    void startServerWithoutSound()
    {
        start({"pipewire"});
        ASSERT_TRUE(eventually([&] { return run({"pw-cli", "info", "0"}).contains("PipeWire:Interface:Core"); }));
    }
    void startServer()
    {
        startServerWithoutSound();
        // For Bluetooth it would ask who is logged in, and end where no login service runs, as in a container.
        m_folder.write("wireplumber/bluetooth.lua.d/51-none.lua", "bluez_monitor.enabled = false\n");
        start({"wireplumber"});
        addOutput("speakers");
    }
    void addOutput(const QString& name)
    {
        run({"pw-cli", "create-node", "adapter",
            "{ factory.name=support.null-audio-sink node.name=" + name
                + " media.class=Audio/Sink object.linger=true "
                  "audio.position=[FL FR] }"});
    }
    // As the desktop's settings do.
    void chooseOutput(const QString& name)
    {
        run({"pw-metadata", "0", "default.configured.audio.sink", "{\"name\":\"" + name + "\"}", "Spa:String:JSON"});
    }
    void startProgram()
    {
        const auto concert = resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert";
        start({QCoreApplication::applicationDirPath() + "/corvina", QString::fromStdString(concert.string())});
    }

    testing::AssertionResult reachesTheSpeakers() const { return reaches("speakers"); }
    testing::AssertionResult reaches(const QString& name) const
    {
        const auto isLinked = [&](const QString& output, const QString& speaker) {
            return run({"pw-link", "--links", "--output", output}).contains(speaker);
        };
        if (eventually([&] {
                return isLinked("Corvina:out 1", name + ":playback_FL")
                    && isLinked("Corvina:out 2", name + ":playback_FR");
            }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << run({"pw-link", "--links", "--input", "--output"}).toStdString();
    }

    // setpriv lets it end when the test program dies.
    void start(const QStringList& command)
    {
        auto& process = *m_processes.emplace_back(std::make_unique<QProcess>());
        process.setProcessEnvironment(m_environment);
        process.start("setpriv", QStringList {"--pdeathsig", "KILL"} + command);
    }
    QString run(const QStringList& command) const
    {
        QProcess process;
        process.setProcessEnvironment(m_environment);
        process.start(command.first(), command.mid(1));
        process.waitForFinished();
        return process.readAllStandardOutput();
    }

private:
    const JackServer m_other;  // for its shared memory, which hides a default server that runs on this machine
    const TemporaryFolder m_folder;
    QProcessEnvironment m_environment = QProcessEnvironment::systemEnvironment();
    std::vector<std::unique_ptr<QProcess>> m_processes;
};

TEST_F(PipeWire, isFoundAtTheStart)
{
    startServer();
    startProgram();
    EXPECT_TRUE(reachesTheSpeakers());
}

TEST_F(PipeWire, isFoundWhenItComesLater)
{
    startProgram();
    std::this_thread::sleep_for(std::chrono::seconds(2));  // on a busy machine this is the case above once more
    startServer();
    EXPECT_TRUE(reachesTheSpeakers());
}

TEST_F(PipeWire, isFollowedToTheOutputThatTheUserChooses)
{
    startServer();
    addOutput("headphones");
    startProgram();
    for (const char* output : {"speakers", "headphones", "speakers"}) {
        chooseOutput(output);
        EXPECT_TRUE(reaches(output));
    }
}

TEST_F(PipeWire, thatPlaysNoSoundGivesWayToJack)
{
    startServerWithoutSound();
    startProgram();
    ASSERT_TRUE(eventually([&] { return run({"pw-cli", "list-objects", "Node"}).contains("Corvina"); }));
    start({"jackd", "-r", "-d", "dummy"});
    EXPECT_TRUE(eventually([&] { return run({"jack_lsp", "-c", "Corvina:out 1"}).contains("system:playback_1"); }));
}

}  // namespace
