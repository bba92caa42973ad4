#include "platform/testing/JackServer.h"

#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <fstream>
#include <stdexcept>

#include "platform/base/Clock.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// JACK keeps what servers and clients share in /dev/shm: room for eight servers, and a data base that breaks, and every
// client with it, when servers come and go at the same time. So this thread, and all threads and processes that it
// starts from now on, get a /dev/shm of their own. Where the system refuses that, tests with servers better run one at
// a time.
void separateSharedMemory()
{
    if (unshare(CLONE_NEWNS) != 0) {
        const auto user = std::to_string(getuid()), group = std::to_string(getgid());
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0)
            return;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << user << " " << user << " 1";
        std::ofstream("/proc/self/gid_map") << group << " " << group << " 1";
    }
    if (mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0)
        mount("tmpfs", "/dev/shm", "tmpfs", 0, nullptr);
}

}  // namespace

JackServer::JackServer(uint32_t rate, uint32_t period) : m_rate(rate), m_period(period)
{
    static int count = 0;
    if (count++ == 0)
        separateSharedMemory();
    m_name = "corvina-" + std::to_string(getpid()) + "-" + std::to_string(count);
    start();
}

JackServer::~JackServer() { stop(); }

void JackServer::start()
{
    // In synchronous mode it gives each period ten times the timeout, in milliseconds. After 5 s the program would take
    // the server for hanging.
    m_server.emplace("jackd --no-realtime --sync --timeout 200 -n " + m_name + " -d dummy -r " + std::to_string(m_rate)
        + " -p " + std::to_string(m_period) + " -C 2 -P 2");
    const auto answers = [this] { return run("jack_wait -c").find("not running") == std::string::npos; };
    if (!eventually([&] { return !m_server->isRunning() || answers(); }) || !m_server->isRunning())
        throw std::runtime_error("jackd does not start: " + m_server->output());
}

void JackServer::start(uint32_t rate, uint32_t period)
{
    m_rate = rate;
    m_period = period;
    start();
}

void JackServer::stop() { m_server->stop(); }

void JackServer::kill() { m_server->stop(SIGKILL); }

void JackServer::freeze() { m_server->signal(SIGSTOP); }

void JackServer::thaw() { m_server->signal(SIGCONT); }

std::string JackServer::run(const std::string& command) const
{
    return outputOf("exec 2>&1; export JACK_DEFAULT_SERVER=" + m_name + "; " + command);
}

BackgroundCommand JackServer::launch(const std::string& command) const
{
    return BackgroundCommand("env JACK_DEFAULT_SERVER=" + m_name + " stdbuf -oL " + command);
}

bool JackServer::areConnected(const std::string& port, const std::string& other) const
{
    // JACK's tools can hang when they have told everything and end.
    if (run("timeout -k 1 15 jack_lsp -c '" + port + "'").find("\n   " + other) == std::string::npos)
        return false;
    // A new connection carries data from a later period on.
    constexpr int periods = 4;
    sleepMicroseconds(uint64_t(periods) * 1'000'000 * m_period / m_rate);
    return true;
}

Sound JackServer::record(const std::string& port) const
{
    const TemporaryFolder folder;
    const auto file = folder.path() / "recorded.wav";
    // Its buffer takes the whole second, in case the thread that writes the file gets no time.
    run("timeout -k 1 " + std::to_string(patience.count()) + " jack_rec -B 262144 -f " + file.string() + " -d 1 -b 16 '"
        + port + "'");
    return measureSound(file);
}
