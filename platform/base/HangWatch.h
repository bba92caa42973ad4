// Aborts third-party code, such as a plug-in's, that hangs or throws, so that everything else keeps playing.
//
//     HangWatch watch;                                   // one for each plug-in
//     if (!watch.call([&] { plugIn.run(frames); }))      // failed: never use the plug-in again
//         passOn(input, output);
#pragma once

#include <atomic>
#include <chrono>
#include <csetjmp>
#include <csignal>
#include <cstdint>

class HangWatch {
public:
    // Not real-time safe.
    HangWatch();
    ~HangWatch();
    HangWatch(const HangWatch&) = delete;
    HangWatch& operator=(const HangWatch&) = delete;

    // Runs the work on the calling thread, which may be a real-time thread. Returns false if the work throws, or if it
    // has computed or waited for about two seconds: it is then aborted midway, without running destructors, and keeps
    // any locks that it holds, except that of the memory allocator. Code called by the dynamic
    // loader gets at least ten seconds, as no library could be loaded afterwards. One thread at a time.
    template <typename Work>
    [[nodiscard]] bool call(Work work)
    {
        return call([](void* context) { (*static_cast<Work*>(context))(); }, &work);
    }

private:
    class Watcher;

    bool call(void (*work)(void*), void* context);
    static void leave(int signal, siginfo_t* info, void* place);

    sigjmp_buf m_wayOut {};
    std::atomic<uint64_t> m_count = 0;  // incremented when a call begins and ends: odd during a call
    std::atomic<uint64_t> m_ended = 0;  // value of m_count for the call to abort
    std::atomic<bool> m_mayLeaveLoader = false;
    std::atomic<int> m_thread = 0;
    std::atomic<bool> m_isAsking = false;  // while the signal handler asks whether the thread may leave

    // Only used by the watchdog thread.
    uint64_t m_seen = 0;
    std::chrono::milliseconds m_lasted {};    // how long the same call has computed or waited
    std::chrono::milliseconds m_computed {};  // processor time of its thread at the last look
};
