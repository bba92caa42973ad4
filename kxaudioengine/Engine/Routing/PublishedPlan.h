// The current plan and the real-time threads that use it. Like Published<T>, but also works if a plug-in hangs.
//
//     PlanReader reader(plan);             // one for each real-time thread
//     {
//         PlanPass pass(reader);           // for each block
//         play(pass.plan());
//     }
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Routing/RoutingPlan.h"
#include "platform/base/GracePeriod.h"

inline namespace kxaudioengine {

class PublishedPlan {
public:
    PublishedPlan() = default;
    ~PublishedPlan();
    PublishedPlan(const PublishedPlan&) = delete;
    PublishedPlan& operator=(const PublishedPlan&) = delete;

    // The current plan, for the host thread.
    const RoutingPlan& get() const { return *m_plan.load(); }

    // Publishes a plan, waits until no thread uses the old one, then destroys it and what only it owned. Returns false
    // if a real-time thread hangs; the old plan is then kept until collect() can free it. Host thread.
    bool publish(std::unique_ptr<const RoutingPlan> plan);

    // Waits until every real-time thread has finished its current block, at most half a second. Returns true if all
    // have. Thread-safe. On a real-time thread it returns at once, as that thread makes its changes between blocks.
    bool waitForPlayers();
    // True if the calling thread is processing a block.
    static bool isPlaying();

    // Frees old plans that publish() had to keep, if possible. Host thread; call it regularly.
    void collect();
    // True while such plans remain.
    bool isHanging() const { return !m_left.empty(); }

private:
    friend class PlanReader;
    friend class PlanPass;

    GracePeriod m_players;
    std::atomic<const RoutingPlan*> m_plan { new RoutingPlan };
    std::vector<std::unique_ptr<const RoutingPlan>> m_left;
};

// Represents a real-time thread. See Reader.
class PlanReader {
public:
    explicit PlanReader(PublishedPlan& plan) : m_plan(plan), m_reader(plan.m_players) {}

private:
    friend class PlanPass;
    PublishedPlan& m_plan;
    Reader m_reader;
};

// Scope guard for one block on a real-time thread: the plan and everything it refers to stay valid until it ends.
// Passes can be nested.
class PlanPass {
public:
    explicit PlanPass(PlanReader& reader);
    ~PlanPass();
    PlanPass(const PlanPass&) = delete;
    PlanPass& operator=(const PlanPass&) = delete;

    const RoutingPlan& plan() const { return m_plan; }

private:
    Pass m_pass;
    const RoutingPlan& m_plan;
};

}  // namespace kxaudioengine
