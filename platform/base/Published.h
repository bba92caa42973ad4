// A finished, immutable value that playing threads read while others replace it:
//
//     GracePeriod levels;
//     Published<Plan> plan(levels);
//
//     plan.publish(std::make_unique<Plan>(...));         // an editor
//
//     Reader reader(levels);                             // a playing thread
//     Pass pass(reader);
//     if (const Plan* now = plan.get())
//         play(*now);                                    // `now` stays until the pass ends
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
    // No reader is left when the object goes.
    ~Published() { delete m_value.load(); }
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;

    // The newest value, or null. Never waits. Inside a pass, or on the one thread that publishes.
    const T* get() const { return m_value.load(); }

    // Gives all passes that begin from now on the new value, waits until no reader can hold the old one, and frees it.
    // Where it may be called is where GracePeriod::wait() may.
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
