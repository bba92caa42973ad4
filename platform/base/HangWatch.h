// Gets a thread out of foreign code that never returns or throws, such as a plug-in's, so that all else plays on.
//
//     HangWatch watch;                                   // one for each plug-in
//     if (!watch.call([&] { plugIn.run(frames); }))      // it has failed: nobody may use it any more
//         passOn(input, output);
#pragma once

#include <atomic>
#include <csetjmp>
#include <csignal>
#include <cstdint>

class HangWatch {
public:
    // Not on a thread that plays.
    HangWatch();
    ~HangWatch();
    HangWatch(const HangWatch&) = delete;
    HangWatch& operator=(const HangWatch&) = delete;

    // Does the work on the calling thread, which may be one that plays. False when it has not returned after about two
    // seconds: then it ends in the middle, without destructors. It keeps the locks that it holds, but never that of the
    // program's memory. False as well when it throws. One thread at a time.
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
    std::atomic<uint64_t> m_count = 0;  // begins and ends of calls: odd inside one
    std::atomic<uint64_t> m_ended = 0;  // the count of a call that is to end
    std::atomic<int> m_thread = 0;

    // The watching thread's.
    uint64_t m_seen = 0;
    int m_looks = 0;  // at the same call
};
