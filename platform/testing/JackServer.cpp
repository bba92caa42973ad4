#include "platform/testing/JackServer.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <regex>
#include <stdexcept>

#include "platform/base/Clock.h"

extern char** environ;

namespace {

// JACK has room for eight servers on a machine. Tests, in whatever process, take turns on these places. Each has its
// own name, as what a killed server leaves behind is only cleared by the next one of that name.
constexpr int places = 6;

// An open file, or -1 when the place is taken.
int takePlace(int place)
{
    const auto path = std::filesystem::temp_directory_path() / ("corvina-jack-place-" + std::to_string(place));
    const int file = open(path.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0666);
    if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0)
        return file;
    close(file);
    return -1;
}

}  // namespace

JackServer::JackServer(uint32_t rate, uint32_t period) : m_rate(rate), m_period(period)
{
    const uint64_t begin = microsecondsNow();
    for (int place = getpid() % places; microsecondsNow() - begin < 120'000'000; place = (place + 1) % places) {
        m_place = takePlace(place);
        if (m_place < 0) {
            sleepMicroseconds(20'000);
            continue;
        }
        m_name = "corvina-test-" + std::to_string(place);
        if (spawn())
            return;
        close(m_place);
    }
    throw std::runtime_error("jackd does not start");
}

JackServer::~JackServer()
{
    stop();
    close(m_place);
}

void JackServer::start()
{
    if (!spawn())
        throw std::runtime_error("jackd does not start again");
}

bool JackServer::spawn()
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
            return true;
        sleepMicroseconds(20'000);
    }
    m_process = 0;
    return false;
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
    // While servers of other tests come and go, JACK now and then refuses a client.
    static const std::regex refusal("Cannot open .* client|status = 0x21");
    for (int i = 0; i < 5 && (i == 0 || std::regex_search(text, refusal)); ++i) {
        text.clear();
        auto* output = popen(whole.c_str(), "r");
        for (int letter = 0; output && (letter = std::fgetc(output)) != EOF;)
            text += static_cast<char>(letter);
        if (output)
            pclose(output);
    }
    return text;
}
