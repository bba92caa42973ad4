/*
 * Starts helper processes, exchanges messages with them over a socket pair and ends them. begin()
 * takes the idle process or starts one, ask() sends a request and waits for its answer, and end()
 * puts the process back for the next script. When sending or receiving fails in ask(), finish()
 * kills and reaps the process and sets m_process to 0, which the other methods test before they
 * use it.
 */
#include "platform/model/scripting/ScriptProcess.h"

#include <fcntl.h>
#include <pthread.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <csignal>
#include <ctime>
#include <string>
#include <utility>

#include "platform/base/HelperProgram.h"
#include "platform/base/Log.h"
#include "platform/model/values/Guarded.h"

namespace {

constexpr uint64_t kSecond = 1'000'000;
// The process ends a script that takes too long. If even the process hangs, it is killed after this many more seconds.
constexpr uint64_t kExtraSeconds = kLongestScriptDelay / kSecond + 1;

// One place for the whole program, shared by all threads and therefore guarded.
Guarded<std::unique_ptr<ScriptProcess>>& idleProcess()
{
    static Guarded<std::unique_ptr<ScriptProcess>> process;
    return process;
}

int realTimePriority()
{
    int policy = SCHED_OTHER;
    sched_param parameters {};
    pthread_getschedparam(pthread_self(), &policy, &parameters);
    return policy == SCHED_FIFO ? parameters.sched_priority : 0;
}

}  // namespace

std::unique_ptr<ScriptProcess> ScriptProcess::begin(uint64_t timeOfCall, size_t memory)
{
    // Taking the process out in one step keeps two threads from getting the same one. If it no
    // longer accepts the request, a new one is started below.
    auto process = idleProcess().exchange(nullptr);
    if (process && process->beginInterpreter(timeOfCall, memory))
        return process;
    process = start();
    return process && process->beginInterpreter(timeOfCall, memory) ? std::move(process) : nullptr;
}

void ScriptProcess::end(std::unique_ptr<ScriptProcess> process)
{
    if (!process || process->m_process == 0)
        return;
    ByteWriter request(ByteOrder::Little);
    request.write<uint8_t>(uint8_t(ScriptRequest::End));
    // A process that was idle already comes back from exchange() and is destroyed, so at most one
    // is kept. If sending fails, this one is destroyed on return.
    if (process->m_socket.send(request))
        idleProcess().exchange(std::move(process));
}

std::unique_ptr<ScriptProcess> ScriptProcess::start()
{
    int sockets[2] {};
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0)
        return nullptr;
    // Closed at the end of this function, so that only the child holds the other end. The copy
    // made as its standard input lacks the close-on-exec flag and survives the start.
    const Descriptor theirs(sockets[1]);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, theirs.get(), STDIN_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    const pid_t process = startHelperProgram("scripthost", actions);
    return std::unique_ptr<ScriptProcess>(new ScriptProcess(sockets[0], process));
}

ScriptProcess::ScriptProcess(int socket, pid_t process) : m_descriptor(socket), m_socket(socket), m_process(process) {}

ScriptProcess::~ScriptProcess() { finish(); }

void ScriptProcess::finish()
{
    if (m_process == 0)
        return;
    int status = 0;
    // The process ID cannot pass to another process before waitpid() has reaped this one.
    kill(m_process, SIGKILL);  // without effect on one that has ended already
    waitpid(m_process, &status, 0);
    m_process = 0;
    // Death by SIGKILL means that it still ran when the wait was given up. Any other signal, such
    // as SIGSEGV, counts as a crash.
    m_hasTimedOut = WIFSIGNALED(status) ? WTERMSIG(status) == SIGKILL : WEXITSTATUS(status) == kScriptTimeoutStatus;
}

bool ScriptProcess::beginInterpreter(uint64_t timeOfCall, size_t memory)
{
    // The division drops the fraction, which the extra seconds, at least one, make up for:
    // 1'750'000 gives 1 + kExtraSeconds.
    const timeval timeout {.tv_sec = time_t(timeOfCall / kSecond + kExtraSeconds), .tv_usec = 0};
    setsockopt(m_descriptor.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    setsockopt(m_descriptor.get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    ByteWriter request(ByteOrder::Little);
    request.write<uint8_t>(uint8_t(ScriptRequest::Begin));
    request.write<uint64_t>(timeOfCall);
    request.write<uint64_t>(memory);
    request.write<int32_t>(realTimePriority());
    return m_process != 0 && m_socket.send(request);
}

uint64_t ScriptProcess::processorTime() const
{
    clockid_t clock {};
    timespec time {};
    if (m_process == 0 || clock_getcpuclockid(m_process, &clock) != 0 || clock_gettime(clock, &time) != 0)
        return 0;
    return uint64_t(time.tv_sec) * kSecond + uint64_t(time.tv_nsec) / 1000;
}

std::optional<std::span<const uint8_t>> ScriptProcess::ask(const ByteWriter& request)
{
    if (m_process != 0 && m_socket.send(request)) {
        // Printed lines arrive before the answer, so each is logged and the wait goes on.
        while (const auto answer = m_socket.receive()) {
            if (answer->empty() || ScriptAnswer(answer->front()) != ScriptAnswer::Printed)
                return answer;
            ByteReader reader(answer->subspan(1), ByteOrder::Little);
            logText(readScriptText(reader));
        }
    }
    // Also reached when the wait times out. Ending the process keeps a late answer from being
    // taken for that of the next request.
    finish();
    return std::nullopt;
}
