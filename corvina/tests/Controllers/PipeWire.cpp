// The program, started as it is, on a desktop whose sound server is PipeWire.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <csignal>

#include "corvina/tests/Program/PipeWireServer.h"
#include "platform/base/Folders.h"
#include "platform/base/Sanitizers.h"
#include "platform/jack/JackClient.h"
#include "platform/model/archives/PropertyList.h"

namespace {

struct PipeWire : testing::Test {
    void startServer()
    {
        server.start();
        server.addOutput("speakers");
    }
    void startProgram()
    {
        const auto concert = resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert";
        program = server.launch(
            {QCoreApplication::applicationDirPath() + "/corvina", QString::fromStdString(concert.string())});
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
        return server.run({"pw-cli", "info", "Corvina"}).section("object.serial", 1, 1).left(10);
    };
    const auto before = client();
    ASSERT_FALSE(before.isEmpty());
    for (int i = 0; i < 3; ++i) {
        kill(pid_t(program->processId()), SIGSTOP);
        server.addOutput("headphones");
        server.removeOutput("headphones");
        kill(pid_t(program->processId()), SIGCONT);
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
    server.home().write("Corvina/Settings.plist",
        writePropertyList(QVariantMap {{"AudioLatency", chosen}}, PropertyListFormat::Xml).toStdString());
    for (int start = 0; start < 2; ++start) {
        SCOPED_TRACE(start);
        startServer();
        if (!program)
            startProgram();
        JackClient listener("Listener");
        const auto port = listener.addPort("in", JackPortKind::AudioInput, {"Corvina:out 1"});
        EXPECT_TRUE(eventually([&] { return port->isConnected() && listener.period() == chosen; }))
            << listener.period();
    }
}

TEST_F(PipeWire, thatPlaysNoSoundGivesWayToJack)
{
    server.startWithoutSound();
    startProgram();
    ASSERT_TRUE(eventually([&] { return server.run({"pw-cli", "list-objects", "Node"}).contains("Corvina"); }));
    const auto jack = server.launch({"jackd", "-r", "-d", "dummy"});
    EXPECT_TRUE(eventually([&] {
        return server.run({"jack_lsp", "-c", "Corvina:out 1"}).contains("system:playback_1");
    }));
}

}  // namespace
