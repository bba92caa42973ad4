// The program, started as it is, on a desktop whose sound server is PipeWire.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <algorithm>
#include <csignal>
#include <set>

#include "corvina/tests/Program/PipeWireServer.h"
#include "platform/base/Folders.h"
#include "platform/base/Sanitizers.h"
#include "platform/jack/JackClient.h"
#include "platform/model/archives/PropertyList.h"

namespace {

// Each test gets a server of its own and starts the program as a separate process. The process
// handle is declared after the server, so it is destroyed first.
struct PipeWire : testing::Test {
    void startServer()
    {
        server.start();
        server.addOutput("speakers");
    }
    void startProgram(const QStringList& before = {})
    {
        const auto concert = resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert";
        // What is in before comes ahead of the program's path, so {"pw-jack"} gives the command
        // line "pw-jack .../corvina .../Keyboard.concert".
        program = server.launch(before
            + QStringList {
                QCoreApplication::applicationDirPath() + "/corvina", QString::fromStdString(concert.string())});
    }

    stage::PipeWireServer server;
    stage::PipeWireServer::Process program;
};

TEST_F(PipeWire, isFoundAtTheStart)
{
    startServer();
    startProgram();
    EXPECT_TRUE(server.reaches("speakers"));
}

TEST_F(PipeWire, isFoundWhenItComesLater)
{
    startProgram();
    std::this_thread::sleep_for(std::chrono::seconds(2));  // on a busy machine this is the case above once more
    startServer();
    EXPECT_TRUE(server.reaches("speakers"));
}

TEST_F(PipeWire, isFollowedToTheOutputThatTheUserChooses)
{
    startServer();
    server.addOutput("headphones");
    startProgram();
    // The last round returns to an output that was left before. Connecting just once to each
    // output that appears would not be enough to pass.
    for (const char* output : {"speakers", "headphones", "speakers"}) {
        server.chooseOutput(output);
        EXPECT_TRUE(server.reaches(output));
    }
}

// As on a busy machine. PipeWire's library then reports that the server has gone.
TEST_F(PipeWire, isKeptWhenAnOutputGoesBeforeTheProgramHasSeenIt)
{
    startServer();
    startProgram();
    ASSERT_TRUE(server.reaches("speakers"));
    // A number that no later client gets.
    const auto client = [&] {
        // Takes the ten characters that follow the first "object.serial". If the server knows no
        // such client, the text has no such part and the result is empty, which the assertion
        // below excludes.
        return server.run({"pw-cli", "info", "Corvina"}).section("object.serial", 1, 1).left(10);
    };
    const auto before = client();
    ASSERT_FALSE(before.isEmpty());
    for (int i = 0; i < 3; ++i) {
        // While the program is stopped it can handle neither event. It meets the news of an output
        // that has already gone when it continues.
        kill(pid_t(program->processId()), SIGSTOP);
        server.addOutput("headphones");
        server.removeOutput("headphones");
        kill(pid_t(program->processId()), SIGCONT);
        // A client that had connected anew would have another serial number. The state is watched
        // for a while because the program only begins to react after SIGCONT.
        EXPECT_TRUE(staysTrue([&] { return client() == before; }, std::chrono::seconds(1)));
    }
    EXPECT_TRUE(server.reaches("speakers"));
}

// It forgets what a program has requested when that program or it itself ends.
TEST_F(PipeWire, getsTheBufferThatTheUserHasChosenAtEachStart)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "the test's own client needs what JackLibrary.cpp cannot use with sanitizers";
    constexpr int chosen = 128;
    // The preference is in the home folder before the first launch, so the program finds it at its
    // start.
    server.home().write("Corvina/Settings.plist",
        writePropertyList(QVariantMap {{"AudioLatency", chosen}}, PropertyListFormat::Xml).toStdString());
    for (int start = 0; start < 2; ++start) {
        SCOPED_TRACE(start);
        startServer();
        // From the second round on the program is already there. Only startServer() is called
        // again, so the same process has to ask for its 128 frames once more.
        if (!program)
            startProgram();
        // Made within the loop, so this client is gone before the next round calls startServer().
        JackClient listener("Listener");
        const auto port = listener.addPort("in", JackPortKind::AudioInput, {"Corvina:out 1"});
        // Both must hold at the same moment, as a fitting period says little while the port is not
        // connected to the program. The period is printed on failure.
        EXPECT_TRUE(eventually([&] { return port->isConnected() && listener.period() == chosen; }))
            << listener.period();
    }
}

// Since version 0.3.80, its virtual devices have ports like this client's: not marked as physical.
TEST_F(PipeWire, isHeardThroughAVirtualOutput)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "see above";
    // Not startServer(), which would add speakers that the program could choose instead of the
    // client below.
    server.start();
    JackClient output("Combined");
    const auto left = output.addPort("playback_FL", JackPortKind::AudioInput);
    const auto right = output.addPort("playback_FR", JackPortKind::AudioInput);
    startProgram();
    EXPECT_TRUE(server.reaches("Combined"));
}

// As when the desktop changes a sound card's profile, for example to HDMI.
TEST_F(PipeWire, isHeardElsewhereWhenOnlyTheMicrophoneOfTheChosenSoundCardIsLeft)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "see above";
    server.home().write("Corvina/Settings.plist",
        writePropertyList(QVariantMap {{"OutputAudioDriverName", "Card"}}, PropertyListFormat::Xml).toStdString());
    startServer();
    JackClient card("Card");
    // In JACK's terms a microphone is an output port, because it delivers sound to the graph. It
    // is declared outside the block below and so outlives the playback ports.
    const auto microphone = card.addPort("capture_FL", JackPortKind::AudioOutput);
    {
        // These two ports end with the block, after the program has been heard through them. What
        // is left of "Card" can only record.
        const auto left = card.addPort("playback_FL", JackPortKind::AudioInput);
        const auto right = card.addPort("playback_FR", JackPortKind::AudioInput);
        startProgram();
        ASSERT_TRUE(server.reaches("Card"));
    }
    EXPECT_TRUE(server.reaches("speakers"));
}

// Some distributions always run programs as pw-jack does. The real-time thread may still read the pages of a microphone
// that has gone.
TEST_F(PipeWire, keepsThePagesOfALostMicrophoneUnderPwJack)
{
    // Collects the start addresses of the mappings that the program has of PipeWire's shared
    // memory. Each line of the maps file begins with a range such as "7f10-7f20", of which "7f10"
    // is kept.
    const auto pages = [&] {
        QFile maps(QString("/proc/%1/maps").arg(program->processId()));
        std::set<QByteArray> addresses;
        EXPECT_TRUE(maps.open(QFile::ReadOnly));
        for (const auto& line : maps.readAll().split('\n'))
            if (line.contains("memfd:pipewire"))
                addresses.insert(line.left(line.indexOf('-')));
        return addresses;
    };
    startServer();
    startProgram({"pw-jack"});
    ASSERT_TRUE(server.reaches("speakers"));
    const auto before = pages();
    const auto keepsNewOnes = [&] {
        return std::ranges::any_of(pages(), [&](const auto& address) { return !before.contains(address); });
    };
    server.addVirtualMicrophone("Voice");
    // The check after the removal is only worth something if there are new pages by now, so this
    // waits for the connection and for the mapping.
    ASSERT_TRUE(eventually([&] { return server.areConnected("Voice:capture_FL", "Corvina:in 1") && keepsNewOnes(); }));
    server.removeOutput("Voice");
    EXPECT_TRUE(staysTrue(keepsNewOnes, std::chrono::milliseconds(500)));
}

TEST_F(PipeWire, thatPlaysNoSoundGivesWayToJack)
{
    server.startWithoutSound();
    server.addOutput("auto_null");  // its "Dummy Output"
    startProgram();
    // The program has to be a client of PipeWire before jackd comes. Otherwise it could find JACK
    // at once and would have nothing to give way from.
    ASSERT_TRUE(eventually([&] { return server.run({"pw-cli", "list-objects", "Node"}).contains("Corvina"); }));
    // The dummy driver needs no sound card, and -r does without real-time scheduling, so this runs
    // on machines that have neither.
    const auto jack = server.launch({"jackd", "-r", "-d", "dummy"});
    EXPECT_TRUE(eventually([&] {
        return server.run({"jack_lsp", "-c", "Corvina:out 1"}).contains("system:playback_1");
    }));
}

}  // namespace
