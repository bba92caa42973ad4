/*
 * Runs a shell command as a child process whose output goes to an anonymous file in memory, so it
 * never blocks on a full pipe. m_process is the child's id until isRunning() or stop() has reaped
 * it, then 0, which turns later signals into no-ops.
 */
#include "platform/testing/BackgroundCommand.h"

#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

#include "platform/testing/Eventually.h"

extern char** environ;

BackgroundCommand::BackgroundCommand(const std::string& command) : m_output(memfd_create("output", MFD_CLOEXEC))
{
    // With exec the program replaces the shell and keeps its process id, so signals reach the
    // program itself.
    const auto script = "exec " + command;
    // setpriv lets the program end when the test dies.
    const std::array<const char*, 7> arguments {"setpriv", "--pdeathsig", "TERM", "sh", "-c", script.c_str(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, m_output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, m_output, STDERR_FILENO);
    const int error =
        posix_spawnp(&m_process, arguments[0], &actions, nullptr, const_cast<char* const*>(arguments.data()), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0) {
        // The destructor does not run when the constructor throws.
        close(m_output);
        throw std::runtime_error("Could not start " + command);
    }
}

BackgroundCommand::~BackgroundCommand()
{
    stop();
    close(m_output);
}

std::string BackgroundCommand::output() const
{
    std::string text;
    char block[4096];
    // pread() leaves the file offset alone, which the child shares and writes at.
    for (ssize_t count = 0; (count = pread(m_output, block, sizeof block, off_t(text.size()))) > 0;)
        text.append(block, size_t(count));
    return text;
}

bool BackgroundCommand::isRunning()
{
    // waitpid() returns 0 while the child runs; a suspended child counts as running.
    if (m_process != 0 && waitpid(m_process, nullptr, WNOHANG) != 0)
        m_process = 0;
    return m_process != 0;
}

void BackgroundCommand::signal(int signal) const
{
    if (m_process != 0)
        kill(m_process, signal);
}

void BackgroundCommand::stop(int signal)
{
    if (!isRunning())
        return;
    kill(m_process, signal);
    // Each check also reaps the child if it has exited.
    if (within(std::chrono::seconds(5), [this] { return !isRunning(); }))
        return;
    kill(m_process, SIGKILL);
    // This wait can block because SIGKILL cannot be ignored.
    waitpid(m_process, nullptr, 0);
    m_process = 0;
}
