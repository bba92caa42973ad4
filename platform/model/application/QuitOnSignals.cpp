/*
 * Turns termination signals into an event of Qt's event loop: the handler adds to an eventfd
 * counter, whose notifier then calls `quit` outside the handler.
 */
#include "platform/model/application/QuitOnSignals.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <cerrno>
#include <csignal>

namespace {

int g_signalled = -1;

// Signal handlers may call very few functions. This one only wakes the event loop, which does the rest.
void wakeEventLoop(int)
{
    // write() can change errno, which the interrupted code may be about to check.
    const int error = errno;
    const uint64_t one = 1;
    [[maybe_unused]] const auto written = write(g_signalled, &one, sizeof one);
    errno = error;
}

}  // namespace

void quitOnSignals(const std::function<void()>& quit)
{
    g_signalled = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    auto* notifier = new QSocketNotifier(g_signalled, QSocketNotifier::Read, QCoreApplication::instance());
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [quit] {
        uint64_t count = 0;
        // Resets the counter, or the notifier would fire again and again. Signals that came in
        // between are taken together.
        [[maybe_unused]] const auto taken = read(g_signalled, &count, sizeof count);
        quit();
    });
    // Installed last, when the handler already has its descriptor.
    struct sigaction action = {};
    action.sa_handler = wakeEventLoop;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP})
        sigaction(signal, &action, nullptr);
}
