/*
 * Owns the tuner and passes calculate and draw calls to it under one lock, so the two threads take
 * turns and teardown() cannot release it in the middle of a call.
 */
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"

#include <utility>

#include "platform/base/Log.h"

void WsLDHUD::initHUD(const MakeTuner& makeTuner)
{
    if (std::exchange(m_didInit, true))
        return;
    // Made before the lock is taken, so other threads do not wait for it.
    auto tuner = makeTuner();
    if (!tuner)
        logText("Error: Could not create Tuner plugin.");
    const std::scoped_lock guard(m_lock);
    m_tuner = std::move(tuner);
}

void WsLDHUD::teardown()
{
    // Makes a later initHUD() return at once.
    m_didInit = true;
    const std::scoped_lock guard(m_lock);
    m_tuner.reset();
}

void WsLDHUD::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& transform, bool regenerate)
{
    const std::scoped_lock guard(m_lock);
    if (m_tuner)
        m_tuner->calculateDynamicsWithIntervalTransformMatrixRegenerate(interval, transform, regenerate);
}

void WsLDHUD::drawInContext(GLContext& gl, WsGLRenderer& renderer)
{
    const std::scoped_lock guard(m_lock);
    if (m_tuner)
        m_tuner->draw(gl, renderer);
}
