// How playing threads read what others take away. A playing thread reads only inside a pass; whoever takes something
// away unlinks it, waits until every reader has ended the pass that it was in, and frees it then:
//
//     GracePeriod levels;                    // one for all threads that read the same things
//
//     Reader reader(levels);                 // one for each playing thread
//     while (running) {
//         Pass pass(reader);                 // what is found in here stays until the pass ends
//         process(list.load());
//     }
//
//     auto* old = list.exchange(next);       // the editor
//     levels.wait();
//     delete old;
//
// Published.h does this for a whole value. Links that readers follow are atomics with the default memory order.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class GracePeriod {
public:
    // Returns when every pass that had begun before the call has ended. Passes that begin later are not waited for.
    // From any thread but those that play, never inside a pass, and without a lock that a pass could wait for.
    void wait();
    // The same for at most `microseconds`; false when a pass still goes on, such as that of a plug-in that hangs. What
    // was unlinked must then stay until a later call has answered true.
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

// One playing thread as a reader. Made and destroyed on any thread that may lock; used by one thread at a time. A
// reader that goes counts as passed, also when its thread was stopped inside a pass.
class Reader {
public:
    explicit Reader(GracePeriod& gracePeriod);
    ~Reader();
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    // Begins and ends a pass; neither waits. Passes may nest: the outermost one counts. Better use Pass.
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

// A reader's pass, for as long as the object lives.
class Pass {
public:
    explicit Pass(Reader& reader) : m_reader(reader) { m_reader.begin(); }
    ~Pass() { m_reader.end(); }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

private:
    Reader& m_reader;
};
