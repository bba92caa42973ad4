// Lets one thread at a time use a file object, and none once it is being closed.
#pragma once

#include <atomic>
#include <mutex>

#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamUseGate {
public:
    // Waits for its turn and returns the status of `use`; kXStreamClosing, without calling it, once closing has begun.
    OSStatus pass(auto use)
    {
        const std::lock_guard lock(m_mutex);
        return m_closing ? kXStreamClosing : OSStatus(use());
    }

    // Turns away all who wait or come later, waits for the one inside, and returns the status of `close`.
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
