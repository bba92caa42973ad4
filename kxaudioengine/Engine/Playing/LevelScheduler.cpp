#include "kxaudioengine/Engine/Playing/LevelScheduler.h"

void LevelScheduler::schedule(size_t level)
{
    const Long frames = m_parts.sizes.levelBlock[level];
    m_parts.state.levelScheduled[level] += frames;
    m_parts.state.levelTrigger[level].add(frames);
}

// A level without streams only advances its position. That must happen immediately, as some levels have no lead and
// level 7 waits for all of them. If its thread is still behind, the thread continues on its own. Level 0 also has work
// while streams are processed on other machines.
bool LevelScheduler::runsHere(const RoutingPlan& plan, size_t level) const
{
    const auto& state = m_parts.state;
    const bool isIdle = state.levelPos[level] == state.levelScheduled[level];
    const bool isEmpty = plan.levels[level].empty() && !(level == 0 && m_parts.nodeMaster);
    return state.synchronous || (isEmpty && isIdle);
}

bool LevelScheduler::run(const RoutingPlan& plan, Position position)
{
    auto& state = m_parts.state;
    std::array<bool, kDeviceLevel> hasWork {};
    for (size_t level = 0; level < hasWork.size(); ++level) {
        while (state.levelTrigger[level] <= position) {
            if (level > 0 && state.levelScheduled[level] >= state.levelPos[level - 1]) {
                state.levelLate[level - 1] = true;
                break;
            }
            // If the block is processed here, schedule() must come afterwards, so that the level's thread does not
            // process it, too.
            if (runsHere(plan, level))
                m_levels.process(eProcessLevel(level));
            else
                hasWork[level] = true;
            schedule(level);
        }
    }
    for (size_t level = hasWork.size(); level-- > 0;) {
        if (!hasWork[level] || m_levels.wake(eProcessLevel(level)))
            continue;
        while (state.levelPos[level] < state.levelScheduled[level])
            m_levels.process(eProcessLevel(level));
    }

    if (plan.timeStretchBus)
        return !loses(state.levelPos[kDeviceLevel - 1] > position);
    if (state.levelPos[kDeviceLevel] > position)
        return true;
    const bool isReady = state.levelPos[kDeviceLevel] < state.levelPos[kDeviceLevel - 1];
    if (isReady)
        m_levels.process(kDeviceLevel);
    else
        m_levels.skip(kDeviceLevel);
    return !loses(isReady);
}

bool LevelScheduler::loses(bool isReady)
{
    auto& state = m_parts.state;
    if (!isReady) {
        if (!m_isLosing && state.lateCount == 0)
            m_parts.errors.write(engineError::kPeriodLost);
        if (state.runState >= 0)
            state.lateCount.add(1);
    }
    m_isLosing = !isReady;
    return m_isLosing;
}
