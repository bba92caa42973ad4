#include "platform/base/RealTimeThread.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>

#include <cerrno>
#include <csignal>

#include "platform/base/Clock.h"

#if defined(__SSE2__)
#include <immintrin.h>
#endif

namespace {

#if defined(__SSE2__)
constexpr uint64_t denormalsOffBits = 0x8040;  // flush results to zero, take operands as zero
uint64_t floatingPointControl() { return _mm_getcsr(); }
void setFloatingPointControl(uint64_t bits) { _mm_setcsr(static_cast<unsigned>(bits)); }
#elif defined(__aarch64__)
constexpr uint64_t denormalsOffBits = 1 << 24;  // flush to zero
uint64_t floatingPointControl()
{
    uint64_t bits;
    asm volatile("mrs %0, fpcr" : "=r"(bits));
    return bits;
}
void setFloatingPointControl(uint64_t bits) { asm volatile("msr fpcr, %0" : : "r"(bits)); }
#else
#error "Say here how this processor turns denormals off."
#endif

// Has the system send SIGXCPU halfway to the limit. With each signal, the system raises rlim_cur by a second.
void markHalfOfTimeLimit()
{
    rlimit limit {};
    if (getrlimit(RLIMIT_RTTIME, &limit) != 0 || limit.rlim_max == RLIM_INFINITY)
        return;
    limit.rlim_cur = limit.rlim_max / 2;
    (void)setrlimit(RLIMIT_RTTIME, &limit);
}

// Signal handler on the thread that computes.
void rest(int)
{
    const int error = errno;
    sleepMicroseconds(100);
    markHalfOfTimeLimit();
    errno = error;
}

}  // namespace

DenormalsOff::DenormalsOff() : m_saved(floatingPointControl()) { setFloatingPointControl(m_saved | denormalsOffBits); }

DenormalsOff::~DenormalsOff() { setFloatingPointControl(m_saved); }

bool becomeRealTime(int priority)
{
    sched_param parameters {};
    parameters.sched_priority = priority;
    return pthread_setschedparam(pthread_self(), SCHED_FIFO, &parameters) == 0;
}

void outliveOverloads()
{
    struct sigaction action {};
    action.sa_handler = rest;
    action.sa_flags = SA_RESTART;
    sigfillset(&action.sa_mask);  // HangWatch must not leave from here: it looks at what its signal has interrupted
    sigaction(SIGXCPU, &action, nullptr);
    markHalfOfTimeLimit();
}

RealTimeThread::RealTimeThread(std::string name, int priority, std::function<void()> run)
    : m_thread([name = std::move(name), priority, run = std::move(run)] {
          pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
          becomeRealTime(priority);
          const DenormalsOff denormalsOff;
          run();
      })
{
}

RealTimeThread::~RealTimeThread() { m_thread.join(); }
