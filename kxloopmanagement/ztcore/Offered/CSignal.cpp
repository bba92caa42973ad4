/*
 * Replaces signal handlers through one helper, which reads the present action, changes its handler
 * and writes it back.
 */
#include "kxloopmanagement/ztcore/Offered/CSignal.h"

#include <cerrno>
#include <csignal>
#include <unistd.h>

#include "kxloopmanagement/ztcore/CException.h"

namespace ztcore {
namespace {

// Only replaces the handler, and keeps the mask of blocked signals.
void setHandler(int signal, void (*handler)(int))
{
    struct sigaction action {};
    if (::sigaction(signal, nullptr, &action) != 0)
        CException(ErrorType::Signal, SystemError {errno})
            .appendMessage("sigaction() failed to get old handler signalType = %d", signal)
            .raise();
    // With this flag, the system would expect a handler with three arguments in sa_sigaction.
    action.sa_flags &= ~SA_SIGINFO;
    action.sa_handler = handler;
    if (::sigaction(signal, &action, nullptr) != 0)
        CException(ErrorType::Signal, SystemError {errno})
            .appendMessage("sigaction() failed to set new handler for signalType = %d", signal)
            .raise();
}

}  // namespace

void CSignal::ignoreSignal(int signal) { setHandler(signal, SIG_IGN); }

void CSignal::exitOnSignal(int signal)
{
    // _exit() is allowed in a signal handler, whereas exit() would run exit handlers in the middle
    // of interrupted code. A waiting parent process sees the status 255.
    setHandler(signal, [](int) { ::_exit(-1); });
}

void CSignal::exitOnFatalSignals()
{
    for (const int signal : {SIGHUP, SIGILL, SIGABRT, SIGFPE, SIGBUS, SIGSEGV, SIGALRM})
        exitOnSignal(signal);
}

}  // namespace ztcore
