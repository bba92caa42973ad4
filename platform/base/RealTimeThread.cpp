#include "platform/base/RealTimeThread.h"

#include <pthread.h>
#include <sched.h>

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

}  // namespace

DenormalsOff::DenormalsOff() : m_saved(floatingPointControl()) { setFloatingPointControl(m_saved | denormalsOffBits); }

DenormalsOff::~DenormalsOff() { setFloatingPointControl(m_saved); }

bool becomeRealTime(int priority)
{
    sched_param parameters {};
    parameters.sched_priority = priority;
    return pthread_setschedparam(pthread_self(), SCHED_FIFO, &parameters) == 0;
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
