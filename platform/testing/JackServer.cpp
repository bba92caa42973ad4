#include "platform/testing/JackServer.h"

#include <fcntl.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <stdexcept>

#include "platform/base/Clock.h"

extern char** environ;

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
    const auto rate = std::to_string(m_rate), period = std::to_string(m_period);
    // setpriv lets the server end when the test program dies.
    const std::array<const char*, 18> arguments {"setpriv", "--pdeathsig", "TERM", "jackd", "-r", "-n", m_name.c_str(),
        "-d", "dummy", "-r", rate.c_str(), "-p", period.c_str(), "-C", "2", "-P", "2", nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    const int error = posix_spawnp(&m_process, arguments[0], &actions, nullptr,
        const_cast<char* const*>(arguments.data()), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0)
        throw std::runtime_error("setpriv is not installed");

    while (waitpid(m_process, nullptr, WNOHANG) == 0) {
        if (run("jack_wait -c").find("not running") == std::string::npos)
            return;
        sleepMicroseconds(20'000);
    }
    m_process = 0;
    throw std::runtime_error("jackd does not start");
}

void JackServer::stop() { end(SIGTERM); }

void JackServer::kill() { end(SIGKILL); }

void JackServer::end(int signal)
{
    if (m_process == 0)
        return;
    ::kill(m_process, signal);
    waitpid(m_process, nullptr, 0);
    m_process = 0;
}

std::string JackServer::run(const std::string& command) const
{
    const auto whole = "exec 2>&1; export JACK_DEFAULT_SERVER=" + m_name + "; " + command;
    std::string text;
    auto* output = popen(whole.c_str(), "r");
    for (int letter = 0; output && (letter = std::fgetc(output)) != EOF;)
        text += static_cast<char>(letter);
    if (output)
        pclose(output);
    return text;
}
