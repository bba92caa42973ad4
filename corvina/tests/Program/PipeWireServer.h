// PipeWire, its session manager and a session bus of their own, for tests. While the object exists, programs that the
// test starts and its own JackClients find this server.
//
//     PipeWireServer server;
//     server.start();
//     server.addOutput("headphones");
//     server.chooseOutput("headphones");
//     EXPECT_TRUE(server.areConnected("Corvina:out 1", "headphones:playback_FL"));
#pragma once

#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>
#include <memory>
#include <vector>

#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace stage {

class PipeWireServer {
public:
    PipeWireServer()
    {
        const auto home = QString::fromStdString(m_folder.path());
        for (const char* name : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME"})
            m_environment.insert(name, home);
        for (const char* name : {"JACK_DEFAULT_SERVER", "PIPEWIRE_REMOTE"}) {
            m_environment.remove(name);
            unsetenv(name);
        }
        m_environment.insert("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + home + "/bus");
        // For Bluetooth it would ask who is logged in, and end where no login service runs, as in a container.
        m_folder.write("wireplumber/bluetooth.lua.d/51-none.lua", "bluez_monitor.enabled = false\n");
        m_bus = launch({"dbus-daemon", "--session", "--address=unix:path=" + home + "/bus"});
        EXPECT_TRUE(eventually([&] { return QFile::exists(home + "/bus"); }));
    }

    // Where the programs of this session have their settings.
    const TemporaryFolder& home() const { return m_folder; }

    // Starts it, or starts it anew: then its outputs have gone.
    void start()
    {
        startWithoutSound();
        startManager();
    }
    void startWithoutSound()
    {
        m_manager.reset();
        m_server.reset();
        m_server = launch({"pipewire"});
        EXPECT_TRUE(eventually([&] { return run({"pw-cli", "info", "0"}).contains("PipeWire:Interface:Core"); }));
    }
    // The session manager alone.
    void startManager()
    {
        m_manager.reset();
        m_manager = launch({"wireplumber"});
    }

    // `card`: the name of the sound card that it belongs to.
    void addOutput(const QString& name, const QString& card = {}) const
    {
        addNode(name, "Audio/Sink", card.isEmpty() ? QString() : "object.path=\"alsa:pcm:" + card + ":0:playback\"");
    }
    void addVirtualMicrophone(const QString& name) const { addNode(name, "Audio/Source/Virtual"); }
    void removeOutput(const QString& name) const { run({"pw-cli", "destroy", name}); }
    // As the desktop's settings do.
    void chooseOutput(const QString& name) const
    {
        run({"pw-metadata", "0", "default.configured.audio.sink", "{\"name\":\"" + name + "\"}", "Spa:String:JSON"});
    }
    // In Hz; 0: its own.
    void forceRate(int rate) const
    {
        run({"pw-metadata", "-n", "settings", "0", "clock.force-rate", QString::number(rate)});
    }
    // In frames; 0: its own.
    void forceBuffer(int frames) const
    {
        run({"pw-metadata", "-n", "settings", "0", "clock.force-quantum", QString::number(frames)});
    }

    bool areConnected(const QString& output, const QString& input) const
    {
        return run({"pw-link", "--links", "--output", output}).contains(input);
    }
    // Waits until the program plays there.
    testing::AssertionResult reaches(const QString& name) const
    {
        if (eventually([&] {
                return areConnected("Corvina:out 1", name + ":playback_FL")
                    && areConnected("Corvina:out 2", name + ":playback_FR");
            }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << run({"pw-link", "--links", "--input", "--output"}).toStdString();
    }

    // Starts a program in this session, which ends with the returned object or the test. Setpriv lets it end when the
    // test program dies.
    struct End {
        void operator()(QProcess* process) const
        {
            process->kill();
            process->waitForFinished();
            delete process;
        }
    };
    using Process = std::unique_ptr<QProcess, End>;
    [[nodiscard]] Process launch(const QStringList& command) const
    {
        Process process(new QProcess);
        process->setProcessEnvironment(m_environment);
        process->start("setpriv", QStringList {"--pdeathsig", "KILL"} + command);
        return process;
    }
    // Returns its output.
    QString run(const QStringList& command) const
    {
        QProcess process;
        process.setProcessEnvironment(m_environment);
        process.start(command.first(), command.mid(1));
        process.waitForFinished();
        return process.readAllStandardOutput();
    }

private:
    void addNode(const QString& name, const QString& mediaClass, const QString& more = {}) const
    {
        run({"pw-cli", "create-node", "adapter",
            "{ factory.name=support.null-audio-sink node.name=" + name + " media.class=" + mediaClass
                + " object.linger=true audio.position=[FL FR] " + more + " }"});
    }

    const JackServer m_other;  // for its shared memory, which hides a default server that runs on this machine
    const TemporaryFolder m_folder;
    const EnvironmentVariable m_place {"PIPEWIRE_RUNTIME_DIR", m_folder.path()};
    QProcessEnvironment m_environment = QProcessEnvironment::systemEnvironment();
    Process m_bus, m_server, m_manager;
};

}  // namespace stage
