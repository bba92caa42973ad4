// The plan that the playing threads follow, and the threads that do. Published<T> with two differences: it outlives a
// plug-in that hangs, and it can take single things out of the running plan.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/RoutingPlan.h"
#include "platform/base/GracePeriod.h"

class PublishedPlan {
public:
    ~PublishedPlan();

    // The plan in force, never null. Playing threads: inside a Pass of a Reader of readers(). The host's thread: any time.
    const RoutingPlan& get() const { return *m_plan.load(); }
    GracePeriod& readers() { return m_readers; }

    // Puts a new plan in force and waits until nobody follows the old one, whose things that no one else owns end here.
    // False when a playing thread hangs: the old plan then waits for collect(). Host's thread.
    bool publish(std::unique_ptr<const RoutingPlan> plan);

    // Frees what publish() had to leave, if it can be. Host's thread, now and then.
    void collect();

private:
    GracePeriod m_readers;
    std::atomic<const RoutingPlan*> m_plan { new RoutingPlan };
    std::vector<std::unique_ptr<const RoutingPlan>> m_left;
};
