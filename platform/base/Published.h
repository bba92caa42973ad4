// An immutable value that real-time threads read without locks while other threads replace it:
//
//     GracePeriod levels;
//     Published<Plan> plan(levels);
//
//     plan.publish(std::make_unique<Plan>(...));         // an editing thread
//
//     Reader reader(levels);                             // a real-time thread
//     Pass pass(reader);
//     if (const Plan* now = plan.get())
//         play(*now);                                    // valid until the pass ends
#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "platform/base/GracePeriod.h"

template <typename T>
class Published {
public:
    explicit Published(GracePeriod& gracePeriod, std::unique_ptr<const T> first = nullptr)
        : m_gracePeriod(gracePeriod), m_value(first.release())
    {
    }
    // There must be no readers left.
    ~Published() { delete m_value.load(); }
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;

    // Returns the newest value, or null. Never blocks. Call it inside a pass or on the publishing thread.
    const T* get() const { return m_value.load(); }

    // Publishes the new value for all passes that begin from now on, waits until no reader uses the old one, and frees
    // that. The restrictions of GracePeriod::wait() apply.
    void publish(std::unique_ptr<const T> next)
    {
        const std::unique_ptr<const T> old(m_value.exchange(next.release()));
        if (old)
            m_gracePeriod.wait();
    }

private:
    GracePeriod& m_gracePeriod;
    std::atomic<const T*> m_value;
};
