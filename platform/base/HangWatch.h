// Aborts third-party code, such as a plug-in's, that hangs or throws, so that everything else keeps playing.
//
//     HangWatch watch;                                   // one for each plug-in
//     if (!watch.call([&] { plugIn.run(frames); }))      // failed: never use the plug-in again
//         passOn(input, output);
#pragma once

#include <atomic>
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
    // has not returned after about two seconds: it is then aborted midway, without running destructors, and keeps any
    // locks that it holds, except that of the memory allocator. One thread at a time.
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
    std::atomic<int> m_thread = 0;

    // Only used by the watchdog thread.
    uint64_t m_seen = 0;
    int m_looks = 0;  // how often it has found the same call running
};
