// The plan in force, and the threads that follow it. Like Published<T>, but it outlives a plug-in that hangs.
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

    // The plan in force, for the host's thread.
    const RoutingPlan& get() const { return *m_plan.load(); }

    // Publishes a plan, waits until no thread uses the old one, then destroys it and what only it owned. False when a
    // real-time thread hangs: the old plan then stays for collect(). Host's thread.
    bool publish(std::unique_ptr<const RoutingPlan> plan);

    // Waits until every real-time thread has ended the block that it is in, at most half a second. True when all have.
    // On a real-time thread it returns at once: what that thread changes, it changes between two blocks. From any other
    // thread.
    bool waitForPlayers();
    // True on a thread that is in the middle of a block.
    static bool isPlaying();

    // Frees what publish() had to leave, if it can be. Host's thread, now and then.
    void collect();
    // True while something is left.
    bool isHanging() const { return !m_left.empty(); }

private:
    friend class PlanReader;
    friend class PlanPass;

    GracePeriod m_players;
    std::atomic<const RoutingPlan*> m_plan { new RoutingPlan };
    std::vector<std::unique_ptr<const RoutingPlan>> m_left;
};

// A real-time thread. See Reader.
class PlanReader {
public:
    explicit PlanReader(PublishedPlan& plan) : m_plan(plan), m_reader(plan.m_players) {}

private:
    friend class PlanPass;
    PublishedPlan& m_plan;
    Reader m_reader;
};

// One block of a real-time thread: the plan and all that it names stay until the pass ends. Passes may nest.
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
