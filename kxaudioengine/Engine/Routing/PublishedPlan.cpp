/*
 * Swaps plans atomically and keeps replaced ones in m_left until a wait for the players succeeds,
 * while a counter for each thread tells whether the caller is inside a pass.
 */
#include "kxaudioengine/Engine/Routing/PublishedPlan.h"

namespace {

constexpr uint64_t kTimeout = 500'000;  // microseconds
thread_local int t_passes = 0;

}  // namespace

PublishedPlan::~PublishedPlan() { delete m_plan.load(); }

bool PublishedPlan::publish(std::unique_ptr<const RoutingPlan> plan)
{
    m_left.emplace_back(m_plan.exchange(plan.release()));
    const bool passed = m_players.waitFor(kTimeout);
    if (passed)
        m_left.clear();
    return passed;
}

bool PublishedPlan::isPlaying() { return t_passes > 0; }

bool PublishedPlan::waitForPlayers() { return isPlaying() || m_players.waitFor(kTimeout); }

void PublishedPlan::collect()
{
    if (!m_left.empty() && m_players.waitFor(1000))
        m_left.clear();
}

// m_pass is initialised before the plan is loaded, so that publish() also waits for a thread that
// has just picked up the old plan.
PlanPass::PlanPass(PlanReader& reader) : m_pass(reader.m_reader), m_plan(*reader.m_plan.m_plan.load()) { ++t_passes; }
PlanPass::~PlanPass() { --t_passes; }
