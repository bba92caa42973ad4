#include "platform/testing/JackServer.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <stdexcept>

#include "platform/base/Clock.h"

extern char** environ;

namespace {

// JACK has room for eight servers on a machine. Tests, in whatever process, take six of these places.
int takePlace()
{
    constexpr int places = 6;
    for (int i = 0;; i = (i + 1) % places) {
        const auto path = std::filesystem::temp_directory_path() / ("corvina-jack-place-" + std::to_string(i));
        const int file = open(path.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0666);
        if (file < 0)
            throw std::runtime_error("cannot open " + path.string());
        if (flock(file, LOCK_EX | LOCK_NB) == 0)
            return file;
        close(file);
        if (i == places - 1)
            sleepMicroseconds(50'000);
    }
}

}  // namespace

JackServer::JackServer(uint32_t rate, uint32_t period) : m_rate(rate), m_period(period), m_place(takePlace())
{
    static std::atomic<int> count = 0;
    m_name = "corvina-" + std::to_string(getpid()) + "-" + std::to_string(++count);
    start();
}

JackServer::~JackServer()
{
    stop();
    close(m_place);
}

void JackServer::start()
{
    const auto rate = std::to_string(m_rate), period = std::to_string(m_period);
    const std::array<const char*, 15> arguments {"jackd", "-r", "-n", m_name.c_str(), "-d", "dummy", "-r", rate.c_str(),
        "-p", period.c_str(), "-C", "2", "-P", "2", nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    const int error = posix_spawnp(&m_process, arguments[0], &actions, nullptr,
        const_cast<char* const*>(arguments.data()), environ);
    posix_spawn_file_actions_destroy(&actions);
    for (int i = 0; error == 0 && i < 300; ++i) {
        if (run("jack_wait -c").find("not running") == std::string::npos)
            return;
        sleepMicroseconds(30'000);
    }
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
    const auto whole = "export JACK_DEFAULT_SERVER=" + m_name + "; " + command + " 2>&1";
    std::string text;
    auto* output = popen(whole.c_str(), "r");
    for (int letter = 0; output && (letter = std::fgetc(output)) != EOF;)
        text += static_cast<char>(letter);
    if (output)
        pclose(output);
    return text;
}
