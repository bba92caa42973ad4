// Lets real-time threads read data without locks while other threads replace it (as RCU does). A real-time thread reads
// only inside a pass. To remove something: unlink it, wait until all readers have left the pass that they were in, then
// free it.
//
//     GracePeriod levels;                    // one for all threads that read the same things
//
//     Reader reader(levels);                 // one for each real-time thread
//     while (running) {
//         Pass pass(reader);                 // what is found in here stays until the pass ends
//         process(list.load());
//     }
//
//     auto* old = list.exchange(next);       // the editor
//     levels.wait();
//     delete old;
//
// Published.h does this for a whole value. Pointers that readers follow must be atomics with the default memory order.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class GracePeriod {
public:
    // Blocks until every pass that began before the call has ended; later passes are not waited for. Not real-time
    // safe. Never call it inside a pass, or while holding a lock that a pass could wait for.
    void wait();
    // Like wait(), but with a timeout. Returns false if a pass is still running, for instance in a plug-in that hangs.
    // What was unlinked must then be kept until a later call has returned true.
    [[nodiscard]] bool waitFor(uint64_t microseconds);

private:
    friend class Reader;
    struct alignas(64) Passes {
        // Counts begins and ends: odd inside a pass.
        std::atomic<uint64_t> count = 0;
    };

    std::mutex m_mutex;
    std::vector<std::shared_ptr<Passes>> m_readers;
};

// Represents one real-time thread as a reader. Create and destroy it where locking is allowed; use it from one thread
// at a time. Destroying it also ends its pass, in case its thread was killed inside one.
class Reader {
public:
    explicit Reader(GracePeriod& gracePeriod);
    ~Reader();
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    // Begin and end a pass without blocking. Passes can be nested; the outermost one counts. Prefer the scope guard
    // Pass.
    void begin()
    {
        if (m_depth++ == 0)
            m_passes->count.fetch_add(1);
    }
    void end()
    {
        if (--m_depth == 0)
            m_passes->count.fetch_add(1);
    }

private:
    GracePeriod& m_gracePeriod;
    std::shared_ptr<GracePeriod::Passes> m_passes;
    int m_depth = 0;
};

// Scope guard for a reader's pass.
class Pass {
public:
    explicit Pass(Reader& reader) : m_reader(reader) { m_reader.begin(); }
    ~Pass() { m_reader.end(); }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

private:
    Reader& m_reader;
};
