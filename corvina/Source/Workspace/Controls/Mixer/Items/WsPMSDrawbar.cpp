/*
 * Draws an organ drawbar whose position follows the value, or runs against it when the display is
 * inverted. Dragging and drawing both have to respect the inversion, or the bar would move away
 * from the mouse.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrawbar.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderDrawbar.h"

std::unique_ptr<WsRenderNode> WsPMSDrawbar::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderDrawbar>(workspace, meshInWorkspace(workspace, "Organ Drawbar"));
}

const WsPMixerItemType& WsPMSDrawbar::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Organ Drawbar",
        .objectType = {{WsPluginObjectNameKey, "Drawbar"}, {WsPluginObjectOrientationVerticalKey, true}},
        .typeClass = WsRenderClass::of<WsPMSDrawbar>(),
        .unitSize = {12, 34},
        .controlSize = {measures::drawbar::width, measures::drawbar::height},
    };
    return type;
}

float WsPMSDrawbar::dragDistance(const WsMouseEvent& event) const
{
    return WsPMixerItem::dragDistance(event) * (invertDisplay() ? -1.0F : 1.0F);
}

void WsPMSDrawbar::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    auto& item = m_renderItem;
    // Inverted, a value of 0.25 puts the bar at 0.75 of its travel.
    const float position = invertDisplay() ? 1 - value() : value();
    // The exchange stores the new position and returns the previous one, so a moved bar asks for
    // its selection to be rendered again. The |= keeps a request that is already pending.
    item.forceRerenderSelection |= std::exchange(item.position, position) != position;
    item.barMatrix = displayMatrix * WsMatrix::translation(0, position * measures::drawbar::travel);
    item.brightness = activeBrightness() * 1.12F + 1.25F;
    queueRenderItem();
}
