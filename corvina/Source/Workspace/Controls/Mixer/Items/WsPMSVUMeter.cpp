#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVUMeter.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderVUMeter.h"

std::unique_ptr<WsRenderNode> WsPMSVUMeter::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderVUMeter>(workspace, meshInWorkspace(workspace, "VU Meter"));
}

const WsPMixerItemType& WsPMSVUMeter::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "VU Meter",
        .objectType = {{WsPluginObjectNameKey, "VU Meter"}},
        .typeClass = WsRenderClass::of<WsPMSVUMeter>(),
        .unitSize = {40, 20},
        .controlSize = {measures::vuMeter::width, measures::vuMeter::height},
        .canHaveColor = false,
    };
    return type;
}

// One step of a state-variable low-pass filter.
void WsPMSVUMeter::moveNeedleTowards(float target)
{
    constexpr float cutoff = 3, stepTime = 0.05F, damping = 1;
    constexpr float fallShare = 0.2F;
    constexpr float stop = 46, bounce = 0.5F;
    static const float coefficient = 2 * std::sin(3.1415F * cutoff * stepTime);

    m_heldTarget = m_heldTarget > target ? m_heldTarget + (target - m_heldTarget) * fallShare : target;
    m_speed += coefficient * (m_heldTarget - damping * m_speed - m_angle);
    m_angle += coefficient * m_speed;
    if (std::abs(m_angle) > stop) {
        m_angle = std::copysign(stop, m_angle);
        m_speed *= -bounce;
    }
}

void WsPMSVUMeter::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    const float target = value() * 90 - 45;
    moveNeedleTowards(target);
    const float position = (m_angle + 45) / 90;
    // The needle can rest against a stop for one tick before it bounces back, so also compare it with its target.
    if (std::exchange(m_lastDispValue, position) != position || std::abs(m_angle - target) > 0.5F)
        setNeedsCalculate();

    // The needle's foot moves on an arc, as though it turned about a point below the meter.
    const float lift = 0.00021875F * (std::sin(std::numbers::pi_v<float> * position) - 1);
    m_renderItem.meterMatrix = displayMatrix;
    m_renderItem.needleMatrix = displayMatrix * WsMatrix::translation(0.00175F * position - 0.000905F, lift - 0.000975F)
        * WsMatrix::rotationZ((0.5F - position) * measures::vuMeter::travel);
    queueRenderItem();
}
