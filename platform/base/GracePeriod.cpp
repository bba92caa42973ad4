/*
 * Waits for passes by polling: readers register a counter under the mutex, and a waiter watches
 * each one that is odd until it changes or the time is up.
 */
#include "platform/base/GracePeriod.h"

#include "platform/base/Clock.h"

void GracePeriod::wait()
{
    // Not the largest value, since adding the present time to that would overflow.
    constexpr uint64_t forever = uint64_t(1) << 62;
    (void)waitFor(forever);
}

bool GracePeriod::waitFor(uint64_t microseconds)
{
    std::vector<std::shared_ptr<Passes>> readers;
    {
        std::lock_guard lock(m_mutex);
        // The copies keep the counters alive if a reader is destroyed meanwhile, and the lock is
        // free during the wait.
        readers = m_readers;
    }
    const uint64_t end = microsecondsNow() + microseconds;
    for (const auto& reader : readers) {
        const uint64_t atStart = reader->count.load();
        const bool insidePass = atStart % 2 == 1;
        // Any change will do: after 7, both 8 and 9 mean that the pass has ended.
        while (insidePass && reader->count.load() == atStart) {
            if (microsecondsNow() >= end)
                return false;
            sleepMicroseconds(100);
        }
    }
    return true;
}

Reader::Reader(GracePeriod& gracePeriod)
    : m_gracePeriod(gracePeriod), m_passes(std::make_shared<GracePeriod::Passes>())
{
    std::lock_guard lock(m_gracePeriod.m_mutex);
    m_gracePeriod.m_readers.push_back(m_passes);
}

Reader::~Reader()
{
    if (m_depth > 0)
        m_passes->count.fetch_add(1);
    std::lock_guard lock(m_gracePeriod.m_mutex);
    std::erase(m_gracePeriod.m_readers, m_passes);
}
