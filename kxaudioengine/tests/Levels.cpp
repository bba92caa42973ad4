// Which levels are due, as the device plays on.
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/Playing/LevelScheduler.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

// Simulates the engine's threads: each finishes its blocks `answer` periods after it was woken.
class Simulation {
public:
    // Processing and skipping both move the level's position on by one block, so to the scheduler
    // a skipped block counts as done. The callbacks capture this, so a Simulation must stay where
    // it was built.
    Simulation(EngineParts& parts, int answer)
        : m_parts(parts), m_answer(answer),
          m_scheduler(parts, { .process = [this](eProcessLevel level) { process(level); },
                                 .wake = [this](eProcessLevel level) { return wake(level); },
                                 .skip = [this](eProcessLevel level) { process(level); } })
    {
        m_plan.levels[0].push_back(&m_stream);
    }

    Simulation& withoutStreams()
    {
        m_plan.levels[0].clear();
        return *this;
    }

    // Returns how many blocks level 7 has lost.
    int play(int periods)
    {
        int lost = 0;
        for (m_period = 0; m_period < periods; ++m_period) {
            // Threads finish before the scheduler runs, so a block that is done in this period
            // still counts for it. The dates in m_due are not reset here, which is why the tests
            // play each Simulation only once.
            for (size_t level = 0; level < kNumLevels; ++level) {
                if (m_due[level] == m_period)
                    finish(level);
            }
            lost += !m_scheduler.run(m_plan, m_period * m_parts.sizes.deviceBlock);
        }
        return lost;
    }

private:
    void process(eProcessLevel level)
    {
        m_parts.state.levelPos[size_t(level)] += m_parts.sizes.levelBlock[size_t(level)];
    }
    bool wake(eProcessLevel level)
    {
        // A thread that is still at work keeps its date. With an answer of 70, a wake in period 3
        // gives 73, wakes in periods 4 to 72 change nothing, and one in period 73 gives 143,
        // because finish() has already run by then.
        if (m_due[size_t(level)] <= m_period)
            m_due[size_t(level)] = m_period + m_answer;
        return true;
    }
    void finish(size_t level)
    {
        // Catches up with everything scheduled so far, including blocks that were added after the
        // wake.
        while (m_parts.state.levelPos[level] < m_parts.state.levelScheduled[level])
            process(eProcessLevel(level));
    }

    EngineParts& m_parts;
    PlannedStream m_stream;
    RoutingPlan m_plan;
    const int m_answer;
    int m_period = 0;
    std::array<int, kNumLevels> m_due {};  // the period in which a level's thread is done
    LevelScheduler m_scheduler;
};

TEST(Levels, loseNothingWhileTheThreadsKeepUp)
{
    EngineHost host;
    for (const int safetyBuffer : { 0, 1 }) {
        for (Long deviceBlock = 32; deviceBlock <= 2048; deviceBlock *= 2) {
            for (const int processors : { 0, 8 }) {
                auto engine = host.makeEngine();
                engine->deviceBlock = deviceBlock;
                engine->m_ownPreferences.options = uint8_t(safetyBuffer);
                ASSERT_EQ(engine->Init(1, false), 0);
                gCPU2InUse = processors;
                ASSERT_EQ(engine->PrepareForMonitoring(), 0);
                Simulation simulation(engine->parts(), safetyBuffer ? 1 : 2);
                EXPECT_EQ(simulation.play(5000), 0) << deviceBlock << " frames, " << processors << " processors";
            }
        }
    }
    // The processor count is global, so it goes back to 0 for the tests that follow.
    gCPU2InUse = 0;
}

TEST(Levels, aLateThreadThatHasNothingToPlayCostsNothing)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    gCPU2InUse = 0;
    ASSERT_EQ(engine->PrepareForMonitoring(), 0);
    EXPECT_EQ(Simulation(engine->parts(), 70).withoutStreams().play(1000), 0);
}

TEST(Levels, aLateThreadCostsBlocksAndTheTransport)
{
    EngineHost host;
    auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    gCPU2InUse = 0;
    ASSERT_EQ(engine->PrepareForMonitoring(), 0);
    auto& state = engine->parts().state;
    // The same delay of 70 periods as in the test without streams: only the stream in level 0
    // makes it cost blocks.
    EXPECT_GT(Simulation(engine->parts(), 70).play(1000), 0);
    EXPECT_EQ(engine->parts().errors.take(), engineError::kPeriodLost);
    EXPECT_EQ(state.lateCount, 0) << "live, the next block sounds again";

    // The first run has moved the level positions, so the engine is prepared again before a new
    // Simulation starts at period 0. The run state is set after that, and now each lost block adds
    // one to lateCount.
    ASSERT_EQ(engine->PrepareForMonitoring(), 0);
    state.runState = 1;
    const int lost = Simulation(engine->parts(), 70).play(1000);
    EXPECT_GT(lost, 0);
    EXPECT_EQ(state.lateCount, lost);
}

}  // namespace
