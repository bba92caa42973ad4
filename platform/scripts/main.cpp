// Scripthost: runs scripts for the program, which has started it, and sends requests through the socket at standard
// input. It ends when the program does, or when a script exceeds its time.
#include <fcntl.h>
#include <sched.h>
#include <sys/time.h>
#include <unistd.h>

#include <csignal>
#include <optional>

#include "platform/scripts/Confinement.h"
#include "platform/scripts/ScriptMessages.h"
#include "platform/scripts/ScriptSession.h"

namespace {

// A script that runs longer than this would keep a processor from real-time threads.
constexpr uint64_t kLongTime = 10'000;
// For a script to notice that its time is over. The message then tells the line.
constexpr uint64_t kGrace = 250'000;
constexpr uint64_t kSecond = 1'000'000;

volatile sig_atomic_t g_isLong = 0;

// The first alarm comes after kLongTime, the second one when the time is over.
void handleAlarm(int)
{
    if (g_isLong)
        _exit(kScriptTimeoutStatus);
    g_isLong = 1;
    const sched_param ordinary {};
    sched_setscheduler(0, SCHED_OTHER, &ordinary);
}

timeval timeOf(uint64_t microseconds) { return {time_t(microseconds / kSecond), suseconds_t(microseconds % kSecond)}; }

void setPriority(int priority)
{
    sched_param parameters {};
    parameters.sched_priority = priority;
    sched_setscheduler(0, priority > 0 ? SCHED_FIFO : SCHED_OTHER, &parameters);
}

// Limits the processor time of a request, whatever the script does: one that has to wait for a busy machine is not ended.
class Alarm {
public:
    Alarm(uint64_t time, int priority) : m_priority(priority)
    {
        const itimerval timer {.it_interval = timeOf(time + kGrace), .it_value = timeOf(kLongTime)};
        setitimer(ITIMER_PROF, &timer, nullptr);
    }
    ~Alarm()
    {
        const itimerval none {};
        setitimer(ITIMER_PROF, &none, nullptr);
        if (g_isLong && m_priority > 0)
            setPriority(m_priority);
        g_isLong = 0;
    }
    Alarm(const Alarm&) = delete;
    Alarm& operator=(const Alarm&) = delete;

private:
    const int m_priority;
};

void prepareProcess()
{
    close_range(STDERR_FILENO + 1, ~0U, 0);  // files of the program that it has not closed for others
    struct sigaction action {};
    action.sa_handler = handleAlarm;
    action.sa_flags = SA_RESTART;
    sigaction(SIGPROF, &action, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    confineProcess();
}

}  // namespace

int main()
{
    prepareProcess();
    ScriptSocket socket(STDIN_FILENO);
    ScriptSession::Limits limits;
    int priority = 0;
    std::optional<ScriptSession> session;
    while (const auto request = socket.receive()) {
        ByteReader reader(*request, ByteOrder::Little);
        const auto kind = ScriptRequest(reader.read<uint8_t>());
        if (kind == ScriptRequest::End) {
            session.reset();
            continue;
        }
        if (kind == ScriptRequest::Begin) {
            limits.time = reader.read<uint64_t>();
            limits.memory = size_t(reader.read<uint64_t>());
            priority = reader.read<int32_t>();
            setPriority(priority);
            session.emplace(limits, [&](std::string_view line) {
                ByteWriter printed(ByteOrder::Little);
                printed.write<uint8_t>(uint8_t(ScriptAnswer::Printed));
                writeScriptText(printed, line);
                if (!socket.send(printed))
                    _exit(1);
            });
            continue;
        }
        if (!session)
            return 1;
        std::optional<ByteWriter> answer;
        {
            const Alarm alarm(limits.time, priority);
            answer = session->answer(*request);
        }
        if (!socket.send(*answer))
            return 1;
    }
    _exit(0);  // the system frees the memory faster
}
