// A lock for a file object: only one thread at a time can use it, and none once it is being closed.
#pragma once

#include <atomic>
#include <mutex>

#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamUseGate {
public:
    // Waits for the lock and returns the status of `use`. Once closing has begun, returns kXStreamClosing without
    // calling it.
    OSStatus pass(auto use)
    {
        const std::lock_guard lock(m_mutex);
        return m_closing ? kXStreamClosing : OSStatus(use());
    }

    // Rejects all waiting and later callers, waits for the current one, and returns the status of `close`.
    OSStatus passForClosing(auto close)
    {
        if (m_closing.exchange(true))
            return kXStreamClosing;
        const std::lock_guard lock(m_mutex);
        return close();
    }

private:
    std::mutex m_mutex;
    std::atomic<bool> m_closing = false;
};
