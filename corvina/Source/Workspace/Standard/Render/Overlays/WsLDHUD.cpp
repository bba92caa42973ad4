#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"

#include <utility>

#include "platform/base/Log.h"

void WsLDHUD::initHUD()
{
    if (!m_makeTuner)
        return;
    auto tuner = std::exchange(m_makeTuner, nullptr)();
    if (!tuner)
        logText("Error: Could not create Tuner plugin.");
    const std::scoped_lock guard(m_lock);
    m_tuner = std::move(tuner);
}

void WsLDHUD::teardown()
{
    m_makeTuner = nullptr;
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
