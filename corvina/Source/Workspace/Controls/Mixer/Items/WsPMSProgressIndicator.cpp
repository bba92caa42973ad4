/*
 * Turns the item's value into the matrices and the fill of a dial on each tick, then queues them
 * for drawing.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSProgressIndicator.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderProgressIndicator.h"

std::unique_ptr<WsRenderNode> WsPMSProgressIndicator::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderProgressIndicator>(workspace, meshInWorkspace(workspace, "Progress Indicator"));
}

const WsPMixerItemType& WsPMSProgressIndicator::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Progress Indicator",
        .objectType = {{WsPluginObjectNameKey, "Progress Indicator"}},
        .typeClass = WsRenderClass::of<WsPMSProgressIndicator>(),
        .unitSize = {12, 12},
    };
    return type;
}

void WsPMSProgressIndicator::calculateItemWithIntervalTransformMatrixRegenerate(
    double, const WsMatrix& displayMatrix, bool)
{
    m_renderItem.baseMatrix = displayMatrix;
    // Positive angles turn counterclockwise, so the angle shrinks as the value grows: 0.25 gives
    // 270 degrees, which looks like a quarter turn clockwise. Values 0 and 1 put the needle in the
    // same place, and only the fill tells them apart.
    m_renderItem.needleMatrix = displayMatrix * WsMatrix::rotationZ(360 * measures::degrees * (1 - value()));
    m_renderItem.percent = value();
    queueRenderItem();
}
