/*
 * Runs clients against JACK servers that the tests start, freeze, stop and kill, while
 * command-line tools and the class Program play the other programs. Parts note in atomics what the
 * client tells them, and the test's thread polls these with eventually() or staysTrue(), because
 * changes arrive some time after their cause. The server is declared first and a part after its
 * client, so a part would be destroyed while the client still calls it: a test that adds one
 * removes it at its end.
 */
#include "platform/jack/JackClient.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <pthread.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <set>
#include <tuple>

#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/jack/JackLibrary.h"
#include "platform/jack/TakenOff.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Counts what the client tells a part. The members are atomic because the test reads them while
// the client's threads write. Parts that need a particular behaviour derive from it and leave
// hear() as it is, so their cycles are counted too.
struct CountingPart : JackPart {
    void hear(const JackCycle& cycle) override
    {
        ++cycles;
        lastFrames = cycle.frames;
        lastTime = cycle.time;
    }
    // Also called for a server that is already there when the part is added: one server that is
    // restarted twice makes three arrivals and two losses.
    void serverComes() override { ++arrivals; }
    void serverIsGone() override { ++losses; }

    std::atomic<int> cycles = 0;
    std::atomic<uint32_t> lastFrames = 0;
    std::atomic<uint64_t> lastTime = 0;
    std::atomic<int> arrivals = 0;
    std::atomic<int> losses = 0;
};

// Holds up the program as soon as its port has no connection.
struct BusyPart : JackPart {
    // Keeps the calling thread here until the test sets mayGoOn or eventually() gives up, so the
    // client cannot look at its ports in the meantime. Once mayGoOn is set, later calls pass
    // without a stop.
    void portsChanged() override
    {
        if (!port->connections().empty())
            return;
        // Stored before isBusy, so a test that has seen isBusy reads the time that belongs to it.
        noticedAt = microsecondsNow();
        isBusy = true;
        (void)eventually([this] { return mayGoOn.load(); });
    }
    // Not atomic, so it has to be set before the part is added to a client.
    std::shared_ptr<JackPort> port;
    std::atomic<uint64_t> noticedAt = 0;
    std::atomic<bool> isBusy = false, mayGoOn = false;
};

// Can keep the client from looking at its ports again, as a busy machine does.
struct HoldingPart : CountingPart {
    // Sets isHeld before it waits, which tells the test that the client has got here. There is no
    // time limit: the test must clear `holds`, or the client stays here. isHeld keeps its value
    // after that, so a test that holds the client repeatedly has to reset it.
    void portsChanged() override
    {
        isHeld = holds.load();
        while (holds)
            sleepMicroseconds(1'000);
    }
    std::atomic<bool> holds = false, isHeld = false;
};

// Another program with one port, which can disappear and return.
class Program {
public:
    Program(const std::string& server, const std::string& name) : m_jack(JackLibrary::forRunningServer(server))
    {
        // With the exact name demanded, JACK refuses a name that is taken instead of choosing
        // another. The tests rely on full names such as "recorder:track".
        constexpr auto options = JackNoStartServer | JackServerName | JackUseExactName;
        m_client = m_jack->client_open(name.c_str(), jack_options_t(options), nullptr, server.c_str());
        m_jack->set_process_callback(
            m_client, [](jack_nframes_t, void*) { return 0; }, nullptr);
        // JACK connects only the ports of active clients.
        m_jack->activate(m_client);
    }
    ~Program() { m_jack->client_close(m_client); }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    // Replaces the port of an earlier call, so close() has to come first. Opened again under the
    // same name, the port counts as one that has returned.
    void open(const std::string& port, JackPortFlags direction, const std::string& type = JACK_DEFAULT_AUDIO_TYPE)
    {
        m_port = m_jack->port_register(m_client, port.c_str(), type.c_str(), direction, 0);
    }
    void close() { m_jack->port_unregister(m_client, m_port); }
    void rename(const std::string& port) { m_jack->port_rename(m_client, m_port, port.c_str()); }
    // JACK wants the source first, so the direction of the own port decides the order. For an
    // input "recorder:track", connect("Corvina:1") connects Corvina:1 to recorder:track. A
    // connection that already exists also fails the test, since JACK then returns EEXIST instead
    // of 0.
    void connect(const std::string& other)
    {
        const std::string own = m_jack->port_name(m_port);
        const bool isOutput = (m_jack->port_flags(m_port) & JackPortIsOutput) != 0;
        EXPECT_EQ(m_jack->connect(m_client, (isOutput ? own : other).c_str(), (isOutput ? other : own).c_str()), 0);
    }
    std::set<std::string> connections() const
    {
        // JACK returns null instead of an empty list, hence the check of the pointer in the loop.
        // The names are copied before the list is freed.
        std::set<std::string> names;
        const char** list = m_jack->port_get_all_connections(m_client, m_port);
        for (const char** name = list; name && *name; ++name)
            names.insert(*name);
        m_jack->free(list);
        return names;
    }

private:
    const JackLibrary* const m_jack;
    jack_client_t* m_client = nullptr;
    jack_port_t* m_port = nullptr;
};

// How long a port is watched for connections that the client should not have added. A shorter
// watch would miss one that the client adds only after waiting for the other program.
constexpr auto longerThanAProgramHasToConnectItself = 1500ms;

}  // namespace

TEST(JackClient, callsItsPartsInEachCycle)
{
    const JackServer server(48000, 1024);
    JackClient client("Corvina", server.name());
    ASSERT_TRUE(client.isOnline());
    EXPECT_EQ(client.rate(), 48000);
    EXPECT_EQ(client.period(), 1024);

    CountingPart part;
    // Taken before the part is added, so the time of its cycles has to be later.
    const uint64_t start = microsecondsNow();
    client.add(part);
    // 24 cycles of 1024 frames at 48000 Hz take 512 ms.
    EXPECT_TRUE(eventually([&] { return part.cycles >= 24; }));
    client.remove(part);
    EXPECT_EQ(part.lastFrames, 1024);
    EXPECT_GT(part.lastTime, start) << "on the program's clock";
    EXPECT_LT(part.lastTime, microsecondsNow() + 100'000);
    // The count is copied when the lambda is made, after remove() has returned. From then on the
    // part may be destroyed, so no further cycle may reach it.
    EXPECT_TRUE(staysTrue([&, cycles = part.cycles.load()] { return part.cycles == cycles; }));
}

TEST(JackClient, keepsConnectionsWhenTheServerDies)
{
    JackServer server;
    JackClient client("Corvina", server.name());
    CountingPart part;
    client.add(part);
    const auto output = client.addPort("out", JackPortKind::AudioOutput, {"system:playback_1"});
    const auto input = client.addPort("in", JackPortKind::AudioInput);
    // Asked without eventually(): with a server running, addPort() is expected to have made the
    // connection when it returns.
    EXPECT_TRUE(server.areConnected("Corvina:out", "system:playback_1"));

    // These connections are made from outside, so the client has to learn of them before it can
    // restore them.
    server.run("jack_connect system:capture_2 Corvina:in; jack_connect Corvina:out system:playback_2");
    EXPECT_TRUE(eventually([&] { return input->connections().size() == 1 && output->connections().size() == 2; }));
    server.run("jack_disconnect Corvina:out system:playback_1");
    EXPECT_TRUE(eventually([&] { return output->connections().size() == 1; }));

    // A connection is forgotten when more than 1,000,000 µs have passed since it was taken off,
    // and this waits 1,200,000. Had the server died earlier, the client could have put the removal
    // down to that and restored playback_1, which the loop checks against.
    sleepMicroseconds(takenOffMemory + 200'000);  // or the server could have taken it off as it died
    for (const bool isKilled : {true, false}) {
        isKilled ? server.kill() : server.stop();
        EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
        // Read while the client is offline, so a higher count can only come from cycles of the new
        // server.
        const int before = part.cycles;
        server.start();
        EXPECT_TRUE(eventually([&] { return part.cycles > before; }));
        EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:in", "system:capture_2"); }));
        EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out", "system:playback_2"); }));
        EXPECT_FALSE(server.areConnected("Corvina:out", "system:playback_1"));
    }
    EXPECT_EQ(part.arrivals, 3);
    EXPECT_EQ(part.losses, 2);
    client.remove(part);
}

// JACK's library would stop its thread in the middle.
TEST(JackClient, playsACycleToItsEndWhenTheServerDies)
{
    // A cycle works for 300 ms, so that the server is killed in the middle of one. isPlaying is
    // cleared by the last statement of play(): if the thread were stopped before that, it would
    // stay true.
    struct LongCycles : CountingPart {
        void play(const JackCycle&) override
        {
            isPlaying = true;
            for (const uint64_t start = microsecondsNow(); microsecondsNow() - start < 300'000;) {}
            isPlaying = false;
        }
        std::atomic<bool> isPlaying = false;
    };
    JackServer server;
    JackClient client("Corvina", server.name());
    LongCycles part;
    client.add(part);
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(eventually([&] { return part.isPlaying.load(); }));
        server.kill();
        EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
        // Once the client reports that it is offline, no cycle may be under way.
        EXPECT_FALSE(part.isPlaying);
        // Otherwise a round that failed would let the next one kill the server without waiting for
        // a cycle.
        part.isPlaying = false;
        server.start();
    }
    client.remove(part);
}

// The server tells all its clients when one of them has cost sound.
TEST(JackClient, isOverloadedOnlyByItsOwnWork)
{
    struct Work : CountingPart {
        void play(const JackCycle& cycle) override
        {
            // The length of a cycle in nanoseconds: 1024 frames at 48000 Hz give 21,333,333, and
            // the loop then works for 42.7 ms. The product would overflow 32 bits, hence the cast.
            // The loop measures the thread's own processor time, so time in which other threads
            // run does not count as work.
            const uint64_t period = cycle.frames * uint64_t(1'000'000'000) / cycle.rate;
            for (const uint64_t start = threadNanoseconds(); isTooMuch && threadNanoseconds() - start < 2 * period;) {}
        }
        std::atomic<bool> isTooMuch = false;
    };
    const JackServer server;
    std::array<JackClient, 2> clients {JackClient("Corvina", server.name()), JackClient("Other", server.name())};
    std::array<Work, 2> work;
    for (size_t i = 0; i < work.size(); ++i)
        clients[i].add(work[i]);
    for (size_t i = 0; i < work.size(); ++i) {
        work[i].isTooMuch = true;
        int numOthers = 0;
        // Runs while the test waits for the overloaded client and adds up what the other one
        // reports in the meantime. One look at the end would not tell how often that happened.
        const auto watchOther = [&] { numOthers += clients[1 - i].takeOverload(); };
        // Twice, because an overload that has been taken must not keep the next one from being
        // reported.
        for (int overload = 0; overload < 2; ++overload)
            EXPECT_TRUE(eventually([&] { return clients[i].takeOverload(); }, watchOther));
        EXPECT_EQ(numOthers, 0);
        work[i].isTooMuch = false;
        // Lets 40 normal cycles pass, so that late reports of the overload have arrived, and then
        // discards them. In the next round this client is the one that must report nothing.
        EXPECT_TRUE(eventually([&, cycles = work[i].cycles.load()] { return work[i].cycles > cycles + 40; }));
        (void)clients[i].takeOverload();
    }
    for (size_t i = 0; i < work.size(); ++i)
        clients[i].remove(work[i]);
}

// The first cycles take longer, as all is prepared for the new rate.
TEST(JackClient, isNotOverloadedByTheReturnOfItsServer)
{
    // Exceeds the period in the first five cycles after the arrival of a server, as a part would
    // that prepares itself for a new rate.
    struct Start : CountingPart {
        void serverComes() override { numSlow = 5; }
        void play(const JackCycle& cycle) override
        {
            const uint64_t period = cycle.frames * uint64_t(1'000'000'000) / cycle.rate;
            for (const uint64_t start = threadNanoseconds(); numSlow > 0 && threadNanoseconds() - start < 2 * period;) {
            }
            // Subtracts one until zero is reached and then nothing, so the count cannot become
            // negative.
            numSlow -= numSlow > 0;
        }
        std::atomic<int> numSlow = 0;
    };
    JackServer server;
    JackClient client("Corvina", server.name());
    Start start;
    client.add(start);
    for (const uint32_t rate : {44100, 48000}) {
        server.stop();
        ASSERT_TRUE(eventually([&] { return !client.isOnline(); }));
        server.start(rate, 256);
        // Waits for numSlow to reach zero, so the slow cycles are over before the client is asked.
        // An overload that it had recorded during them has not been taken yet and would show in
        // the check that follows.
        ASSERT_TRUE(eventually([&] { return client.rate() == rate && client.isOnline() && start.numSlow == 0; }));
        EXPECT_TRUE(staysTrue([&] { return !client.takeOverload(); }));
    }
    client.remove(start);
}

TEST(JackClient, connectsPortsThatComeBack)
{
    JackServer server;
    JackClient client("Corvina", server.name());
    const auto port = client.addPort("in", JackPortKind::AudioInput, {"metro:440_bpm"});
    // The wanted connection is listed although no port of that name exists yet.
    EXPECT_THAT(port->connections(), ElementsAre("metro:440_bpm"));
    for (int i = 0; i < 3; ++i) {
        auto tool = server.launch("jack_metro -b 440 -n metro");
        EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:in", "metro:440_bpm"); }));
        tool.stop();
        EXPECT_TRUE(eventually([&] { return !server.areConnected("Corvina:in", "metro"); }));
        // Restarts the server while the other port is away. The client has to remember the
        // connection through both losses, or the last round would fail.
        if (i == 1) {
            server.stop();
            EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
            server.start();
        }
    }
}

TEST(JackClient, leavesToOtherProgramsWhatTheyConnect)
{
    const JackServer server;
    JackClient client("Corvina", server.name());
    std::vector<std::shared_ptr<JackPort>> ports;
    for (const auto kind : {JackPortKind::AudioOutput, JackPortKind::AudioInput, JackPortKind::MidiOutput}) {
        // The names start with the number of the kind: AudioOutput is 1, so its ports are "1 1"
        // and "1 2", while those of AudioInput are "0 1" and "0 2". The test puts the names
        // together in the same way further down.
        for (const char* number : {"1", "2"})
            ports.push_back(client.addPort(std::to_string(int(kind)) + " " + number, kind));
    }
    HoldingPart part;
    client.add(part);
    Program other(server.name(), "other");
    // What the other program's port must be like to fit the client's: the opposite direction and
    // the same type.
    for (const auto& [kind, direction, type] :
        {std::tuple {JackPortKind::AudioOutput, JackPortIsInput, JACK_DEFAULT_AUDIO_TYPE},
            {JackPortKind::AudioInput, JackPortIsOutput, JACK_DEFAULT_AUDIO_TYPE},
            {JackPortKind::MidiOutput, JackPortIsInput, JACK_DEFAULT_MIDI_TYPE}}) {
        // In the second round the client remembers "track" as the former peer of the first port.
        // It must not add that connection to the one with the second port, which the program has
        // chosen.
        for (const char* number : {"1", "2"}) {
            const std::string chosen = "Corvina:" + std::to_string(int(kind)) + " " + number;
            SCOPED_TRACE(chosen);
            // The client sees the port first without and then with its connection, however slowly the program makes it.
            part.isHeld = false;
            // isHeld is reset before this. In the other order, the client could stop in between
            // and its signal would be wiped out, so the test would wait in vain.
            part.holds = true;
            other.open("track", direction, type);
            EXPECT_TRUE(eventually([&] { return part.isHeld.load(); }));
            other.connect(chosen);
            part.holds = false;
            const auto hasChosenOnly = [&] { return other.connections() == std::set {chosen}; };
            EXPECT_TRUE(eventually(hasChosenOnly));  // the server shows it from its next period on
            EXPECT_TRUE(staysTrue(hasChosenOnly, longerThanAProgramHasToConnectItself));
            other.close();
            // The client has to notice that the port has gone before the next round opens it
            // again, or it would not be a return.
            EXPECT_TRUE(eventually([&] { return std::ranges::none_of(ports, &JackPort::isConnected); }));
        }
    }
    client.remove(part);
}

// Such as one that first loads a large session.
TEST(JackClient, leavesARecorderWhatItConnectsLate)
{
    const JackServer server;
    JackClient client("Corvina", server.name());
    const std::array ports {
        client.addPort("1", JackPortKind::AudioOutput), client.addPort("2", JackPortKind::AudioOutput)};
    Program recorder(server.name(), "recorder");
    recorder.open("track", JackPortIsInput);
    recorder.connect("Corvina:1");
    EXPECT_TRUE(eventually([&] { return ports[0]->isConnected(); }));
    recorder.close();
    EXPECT_TRUE(eventually([&] { return !ports[0]->isConnected(); }));
    recorder.open("track", JackPortIsInput);
    // The program has connected nothing yet, so it is the client that restores the former
    // connection.
    EXPECT_TRUE(eventually([&] { return recorder.connections() == std::set<std::string> {"Corvina:1"}; }));
    recorder.connect("Corvina:2");
    // The client has to take back what it restored, now that the program has made its own choice.
    // Otherwise the track would record both ports.
    EXPECT_TRUE(eventually([&] { return recorder.connections() == std::set<std::string> {"Corvina:2"}; }));
}

// The synthesizer connects itself to the loudspeakers only.
TEST(JackClient, connectsAgainWhatTheUserHasConnected)
{
    const JackServer server;
    JackClient client("Corvina", server.name());
    const auto port = client.addPort("in", JackPortKind::AudioInput);
    Program synthesizer(server.name(), "synthesizer");
    synthesizer.open("out", JackPortIsOutput);
    synthesizer.connect("system:playback_1");
    server.run("jack_connect synthesizer:out Corvina:in");
    EXPECT_TRUE(eventually([&] { return port->isConnected(); }));
    for (int i = 0; i < 2; ++i) {
        synthesizer.close();
        EXPECT_TRUE(eventually([&] { return !port->isConnected(); }));
        synthesizer.open("out", JackPortIsOutput);
        // The program had this connection before as well, so it is no sign that it now wants
        // something else, and the client still restores the one to Corvina:in.
        synthesizer.connect("system:playback_1");
        EXPECT_TRUE(eventually([&] { return port->isConnected(); }));
    }
}

TEST(JackClient, followsPortsThatAreRenamed)
{
    const JackServer server;
    JackClient client("Corvina", server.name());
    const auto port = client.addPort("out", JackPortKind::AudioOutput);
    Program recorder(server.name(), "recorder");
    recorder.open("Audio 1", JackPortIsInput);
    recorder.connect("Corvina:out");
    EXPECT_TRUE(eventually([&] { return port->isConnected(); }));
    recorder.rename("Piano");
    // Compares the whole list: the new name has to replace the old one, not to join it.
    EXPECT_TRUE(eventually([&] { return port->connections() == std::vector<std::string> {"recorder:Piano"}; }));
}

// A port that goes away takes its connections off first. The program may see only that, and have no time to look again.
TEST(JackClient, connectsPortsThatWentWhileItWasBusy)
{
    const JackServer server;
    JackClient client("Corvina", server.name());
    BusyPart part;
    part.port = client.addPort("in", JackPortKind::AudioInput, {"metro:440_bpm"});
    auto before = server.launch("jack_metro -b 440 -n metro");
    EXPECT_TRUE(eventually([&] { return part.port->isConnected(); }));
    client.add(part);
    // JACK announces a port a little after it can be connected. What is taken off before that is connected again.
    EXPECT_TRUE(eventually([&] {
        // Repeated until the part reports that it has seen a port without connections, which stops
        // the client there. Each attempt gives it 500 ms for that.
        server.run("jack_disconnect metro:440_bpm Corvina:in");
        return within(500ms, [&] { return part.isBusy.load(); });
    }));
    before.stop();
    // Half of takenOffMemory. In this time the other port disappears, while all that the client
    // has seen is a connection taken off.
    sleepMicroseconds(500'000);
    part.mayGoOn = true;
    // The client must now take the lost connection for the first sign of the port's end and keep
    // it, although it was a tool that removed it.
    EXPECT_TRUE(eventually([&] { return !part.port->connections().empty(); }));
    const auto after = server.launch("jack_metro -b 440 -n metro");
    EXPECT_TRUE(eventually([&] { return part.port->isConnected(); }));
    client.remove(part);
}

// A server takes connections off as it ends.
TEST(JackClient, connectsPortsAgainHoweverLateItNoticesThatTheServerHasDied)
{
    JackServer server;
    JackClient client("Corvina", server.name());
    BusyPart part;
    part.port = client.addPort("out", JackPortKind::AudioOutput, {"system:playback_1"});
    client.add(part);
    const auto isConnected = [&] { return server.areConnected("Corvina:out", "system:playback_1"); };
    // On a busy machine the server may live on for so long that the user could have done it.
    for (uint64_t livedOn = UINT64_MAX; livedOn > 200'000;) {
        // Asked for anew in each round, as the client may rightly have given up the connection in
        // a round that took too long.
        part.port->connect({"system:playback_1"});
        ASSERT_TRUE(eventually(isConnected));
        part.isBusy = part.mayGoOn = false;
        server.run("jack_disconnect Corvina:out system:playback_1");
        ASSERT_TRUE(eventually([&] { return part.isBusy.load(); }));
        server.kill();
        // Measured after kill() has returned, so the server lived no longer than this after the
        // client noticed the loss. At 200,000 µs or less the round counts. The starting value of
        // UINT64_MAX makes sure that there is at least one.
        livedOn = microsecondsNow() - part.noticedAt;
        sleepMicroseconds(500'000);
        part.mayGoOn = true;
        ASSERT_TRUE(eventually([&] { return !client.isOnline(); }));
        server.start();
    }
    // A tool took the connection off, but so shortly before the server's end that the client has
    // to put it down to that.
    EXPECT_TRUE(eventually(isConnected));
    client.remove(part);
}

TEST(JackClient, survivesWritingToAServerThatHasJustDied)
{
    const JackServer server;
    const JackClient client("Survivor", server.name());
    // By default SIGPIPE ends the process, and writing to a socket whose other end has gone raises
    // it. The call returns only if the signal is ignored or handled once a client exists.
    EXPECT_EQ(std::raise(SIGPIPE), 0);
}

TEST(JackClient, waitsForAServer)
{
    JackServer server;
    server.stop();
    JackClient client("Corvina", server.name());
    EXPECT_FALSE(client.isOnline());
    // Without a server, the port and its wanted connection are only noted, and are set up when one
    // comes.
    const auto port = client.addPort("out", JackPortKind::AudioOutput, {"system:playback_1"});
    server.start();
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out", "system:playback_1"); }));
    EXPECT_TRUE(client.isOnline());
}

TEST(JackClient, waitsForAServerThatDoesNotRespond)
{
    JackServer server;
    server.freeze();
    {
        // Both its constructor and its destructor have to return although the server does not
        // answer. What this client had asked for must not leave a "Brief" on the server after the
        // thaw, which the last line checks.
        const JackClient client("Brief", server.name());
        EXPECT_FALSE(client.isOnline());
    }
    JackClient client("Corvina", server.name());
    const auto port = client.addPort("out", JackPortKind::AudioOutput, {"system:playback_1"});
    EXPECT_FALSE(client.isOnline());
    server.thaw();
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out", "system:playback_1"); }));
    EXPECT_TRUE(eventually([&] { return server.run("jack_lsp").find("Brief") == std::string::npos; }));
}

TEST(JackClient, knowsWhetherItsServerHangs)
{
    JackServer server;
    const JackClient client("Corvina", server.name());
    EXPECT_FALSE(client.isServerHanging());
    server.freeze();
    EXPECT_TRUE(eventually([&] { return client.isServerHanging(); }));
    server.thaw();
    EXPECT_TRUE(eventually([&] { return !client.isServerHanging(); }));
    server.stop();
    EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
    EXPECT_FALSE(client.isServerHanging()) << "it has none";
}

// JACK's library shares among the clients of a program what it knows of a server.
TEST(JackClient, severalInOneProgramPlayOnWhenTheirServerIsReplaced)
{
    JackServer server;
    JackClient quick("Quick", server.name()), slow("Slow", server.name());
    CountingPart quickPart;
    HoldingPart slowPart;
    quick.add(quickPart);
    slow.add(slowPart);
    slowPart.holds = true;
    // The new port changes the graph. The slow client is told of that in portsChanged() and is
    // held there, so it misses the change of servers.
    const auto port = quick.addPort("out", JackPortKind::AudioOutput);
    ASSERT_TRUE(eventually([&] { return slowPart.isHeld.load(); }));

    server.kill();
    server.start();
    sleepMicroseconds(1'000'000);  // the quick one would be there by now
    slowPart.holds = false;
    // The first arrival was that of the server that has been killed, the second is that of its
    // replacement.
    EXPECT_TRUE(eventually([&] { return quickPart.arrivals == 2 && slowPart.arrivals == 2; }));
    // The cast gives both pointers the same type, which the list in braces needs.
    for (auto* part : {&quickPart, static_cast<CountingPart*>(&slowPart)}) {
        const uint64_t start = microsecondsNow();
        const int before = part->cycles;
        // 100 cycles within 20 s leave 200 ms for each on average, so a slow machine passes as
        // well.
        EXPECT_TRUE(eventually([&] { return part->cycles > before + 100; }));
        EXPECT_LT(microsecondsNow() - start, 20'000'000) << "the server waits for a client that it cannot wake";
    }
    quick.remove(quickPart);
    slow.remove(slowPart);
}

// Another program exports its song: until that has ended, the server takes off what is connected to the hardware.
TEST(JackClient, keepsItsConnectionsWhileTheServerRunsFreely)
{
    JackServer server;
    JackClient client("Corvina", server.name());
    const auto port = client.addPort("out", JackPortKind::AudioOutput, {"system:playback_1"});
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:out", "system:playback_1"); }));
    server.run("jack_freewheel y");
    const auto others = client.addPort("in", JackPortKind::AudioInput);  // has the client look at all connections
    // recentConnections() also contains what was taken off a moment ago, so this holds whether or
    // not the connection is established while the server runs freely.
    EXPECT_TRUE(staysTrue([&] { return port->recentConnections().size() == 1; }));
    server.run("jack_freewheel n");
    EXPECT_TRUE(eventually([&] { return port->isConnected(); }));
    // The connection has to be restored after this too: that the server took it off in between
    // must not count as a removal by the user.
    server.kill();
    EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
    server.start();
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out", "system:playback_1"); }));
}

TEST(JackClient, doesNotWaitForAServerThatHangsWhenTheProgramEnds)
{
    JackServer server;
    // With a server that responds, end() finishes its work and says so.
    EXPECT_TRUE(JackClient("Corvina", server.name()).end());
    static auto& client = *new JackClient("Corvina", server.name());  // a thread goes on using it
    ASSERT_TRUE(client.isOnline());
    server.freeze();
    // False means that a thread is still waiting for the server, so the client must not be
    // destroyed. It is created with `new` for that reason and stays until the program exits.
    EXPECT_FALSE(client.end());
    server.thaw();
    EXPECT_TRUE(eventually([&] { return !client.isOnline(); }));
}

// JACK's library believes whatever a server says, and ends the program if it says something wrong.
TEST(JackClient, asksNoServerOfAnotherUser)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only root can act as another user";
    const auto name = "stranger-" + std::to_string(getpid());
    // The name of the socket contains the name of the server and the number of its user, here 0
    // for root.
    const auto path = "/dev/shm/jack_" + name + "_0_0";
    sockaddr_un address {.sun_family = AF_UNIX, .sun_path = {}};
    // Leaves at least the last byte of the zeroed array as it is, so the path ends with a zero.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    // Imitates a server by a socket that only listens. The system completes a connection to it
    // without accept(), so a program that tries finds someone there. The file outlives the
    // descriptor and would make the next bind() fail, hence unlink().
    const auto libraryWhileListening = [&] {
        const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        EXPECT_EQ(bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(socket.get(), 1), 0);
        const auto* library = JackLibrary::forRunningServer(name);
        unlink(path.c_str());
        return library;
    };
    // First with a socket of the own user, which has to be found. Without this, the null pointer
    // at the end would prove nothing.
    const auto* library = libraryWhileListening();
    ASSERT_TRUE(library);
    if (!library->isJack2)
        GTEST_SKIP() << "this library has no such sockets";
    // While this exists, the socket is made by another user, under the same name as before.
    const AnotherUser user;
    EXPECT_FALSE(libraryWhileListening());
}

// The names of the library's files are known to all, and the first to use one can be another user.
TEST(JackClient, usesNoFilesOfAnotherUser)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only root can act as another user";
    const JackServer server;
    const auto name = "Corvina-" + std::to_string(getpid());
    const auto nameBesideFilesOf = [&](const std::vector<std::string>& names) {
        std::vector<std::string> files;
        // Takes turns between the two kinds of files, the socket of a client and its semaphore,
        // since either has to rule a name out. With two names, the first is blocked by a socket
        // and the second by a semaphore.
        for (size_t i = 0; i < names.size(); ++i)
            files.push_back(i % 2 == 0 ? "/dev/shm/jack_" + names[i] + "_0_0"
                                       : "/dev/shm/jack_sem.0_" + server.name() + "_" + names[i]);
        for (const auto& file : files)
            EXPECT_TRUE(
                Descriptor(open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600)).isOpen() && giveToStranger(file));
        std::string found;
        {
            JackClient client(name, server.name());
            const auto port = client.addPort("out", JackPortKind::AudioOutput);
            EXPECT_TRUE(eventually([&] {
                const auto ports = server.run("jack_lsp");
                const auto start = ports.find(name);
                // Cuts the client's name out of the list of ports: from "Corvina-123-02:out" it
                // takes "Corvina-123-02".
                found = start == std::string::npos ? "" : ports.substr(start, ports.find(':', start) - start);
                return !found.empty();
            }));
        }
        for (const auto& file : files)
            unlink(file.c_str());
        return found;
    };
    EXPECT_EQ(nameBesideFilesOf({name, name + "-01"}), name + "-02");
    std::vector<std::string> all {name};
    // Blocks the plain name and those from "-01" to "-99". The client then has to use a longer
    // ending, which is why the lengths are compared.
    for (int i = 1; i < 100; ++i)
        all.push_back(name + (i < 10 ? "-0" : "-") + std::to_string(i));
    EXPECT_GT(nameBesideFilesOf(all).size(), all.back().size()) << "a name that nobody can guess";

    const auto user = uid_t(100'000 + getpid());
    const auto socket = "/dev/shm/jack_" + server.name() + "_" + std::to_string(user) + "_0";
    const auto database = "/dev/shm/jack_db-" + std::to_string(user);
    const auto rootsSocket = "/dev/shm/jack_" + server.name() + "_0_0";
    std::filesystem::permissions(rootsSocket, std::filesystem::perms::all);
    // Lets the new user find root's server under the name that a server of its own would have. The
    // permissions set before allow it to connect.
    std::filesystem::create_symlink(rootsSocket, socket);
    // Ends the process with 1 if the server is found and with 0 if it is not. EXPECT_EXIT runs it
    // in a child, so the test itself remains root. The first call has to give 1, which also shows
    // that setuid() worked: its failure would look like a server that was not found.
    const auto findsServer = [&] { std::exit(setuid(user) == 0 && JackLibrary::forRunningServer(server.name())); };
    EXPECT_EXIT(findsServer(), testing::ExitedWithCode(1), "");
    // The test does not create this file. It is there because the first child used the library as
    // that user.
    EXPECT_EQ(chown(database.c_str(), stranger, gid_t(-1)), 0) << "the user has it now";
    EXPECT_EXIT(findsServer(), testing::ExitedWithCode(0), "");
    std::filesystem::remove(database);
    std::filesystem::remove(socket);
}

// JACK's library cancels a thread that is just ending when a server refuses the program, such as one whose device has
// gone. If that thread held a lock of the dynamic linker then, the program would hang for ever.
TEST(JackClient, endsThreadsWithoutTheDynamicLinker)
{
    const JackServer server;
    // pthread_exit() needs libgcc_s, which glibc loads at its first use, and that takes the
    // linker's lock. Whatever avoids this has to be done once this call has returned.
    ASSERT_TRUE(JackLibrary::forRunningServer(server.name()));
    Semaphore end;
    pthread_t ending {};
    const auto waitAndEnd = [](void* mayEnd) -> void* {
        static_cast<Semaphore*>(mayEnd)->wait();
        pthread_exit(nullptr);
    };
    ASSERT_EQ(pthread_create(&ending, nullptr, waitAndEnd, &end), 0);

    const TemporaryFolder folder;
    const auto pipe = folder.path() / "library.so";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // Opening a pipe to read blocks until someone opens it to write, and reading then blocks until
    // something is written or the writer closes it. So dlopen() stays inside the linker for as
    // long as the test needs.
    std::thread linking([&] { EXPECT_FALSE(dlopen(pipe.c_str(), RTLD_NOW)); });  // until the pipe is closed
    Descriptor writer(-1);
    EXPECT_TRUE(eventually([&] {
        // Without blocking, a pipe can be opened to write only when it has a reader. Success
        // therefore shows that dlopen() has reached the file.
        writer = Descriptor(open(pipe.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
        return writer.isOpen();
    }));
    end.post();
    // A successful attempt has already joined the thread, which may be done only once, hence the
    // condition at the end.
    const bool hasEnded = eventually([&] { return pthread_tryjoin_np(ending, nullptr) == 0; });
    EXPECT_TRUE(hasEnded);
    // Gives dlopen() an empty file, so it fails and leaves the linker. This has to come before the
    // threads are joined, or both could wait for ever.
    writer.close();
    linking.join();
    if (!hasEnded)
        pthread_join(ending, nullptr);
}

// JACK's library walks through a client's ports on a thread of its own whenever any program changes the graph.
TEST(JackClient, removesPortsWhileTheGraphChanges)
{
    // 64 frames at 48000 Hz make a period of 1.3 ms, so changes of the graph follow each other
    // quickly.
    const JackServer server(48000, 64);
    JackClient client("Corvina", server.name());
    ASSERT_TRUE(client.isOnline());
    const auto* library = JackLibrary::forRunningServer(server.name());
    auto* other = library->client_open(
        "Other", jack_options_t(JackNoStartServer | JackServerName), nullptr, server.name().c_str());
    ASSERT_TRUE(other);
    std::atomic<bool> ends = false;
    std::thread changes([&] {
        while (!ends)
            library->recompute_total_latencies(other);  // what the server does after each change
    });
    // The returned pointer is dropped at once, so each round registers a port and removes it again
    // while the other thread keeps the graph changing.
    for (int round = 0; round < 800; ++round)
        (void)client.addPort("from Keys", JackPortKind::MidiInput);
    ends = true;
    // The thread uses the other client, so it has to end before that is closed.
    changes.join();
    library->client_close(other);
    EXPECT_TRUE(client.isOnline());
}
