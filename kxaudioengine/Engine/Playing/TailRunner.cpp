#include "kxaudioengine/Engine/Playing/TailRunner.h"

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/Clock.h"
#include "platform/base/RealTimeThread.h"

void TailRunner::wake()
{
    if (!m_thread.joinable()) {
        m_ends = false;
        m_thread = std::thread([this] { run(); });
    }
    m_wake.post();
}

void TailRunner::stop()
{
    if (!m_thread.joinable())
        return;
    m_ends = true;
    m_wake.post();
    m_thread.join();
}

void TailRunner::run()
{
    const DenormalsOff denormalsOff;
    PlanReader reader(m_parts.plan);
    while (!m_ends) {
        m_wake.wait();
        while (!m_ends && runPart(reader)) {}
    }
}

// Runs a part of each tail. Returns false if there is none, or if all plug-ins are in use: the host wakes this thread
// again.
bool TailRunner::runPart(PlanReader& reader) const
{
    const PlanPass pass(reader);
    bool hasRun = false;
    for (const auto& planned : pass.plan().streams) {
        for (const auto& node : planned.chain) {
            if (node.plug->isForgetting() && !planned.stream->isHeld && !m_ends)
                hasRun = node.plug->runOutTail(m_parts.state.sampleRate) || hasRun;
        }
    }
    return hasRun;
}
