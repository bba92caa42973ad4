/*
 * Draws a button and passes mouse presses on to its control, without touching the value itself.
 * The look follows from the value at the next calculation, where a held display value can stand in
 * for it on the pad.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSButton.h"

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderAbstractPad.h"

std::unique_ptr<WsRenderNode> WsPMSButton::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderButton>(workspace, meshInWorkspace(workspace, "Button"));
}

const WsPMixerItemType& WsPMSButton::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Button",
        .objectType = {{WsPluginObjectNameKey, "Button"}},
        .typeClass = WsRenderClass::of<WsPMSButton>(),
        .unitSize = {12, 17},
        .minSize = {4, 2},
        .controlSize = {measures::pad::size, measures::pad::buttonHeight},
    };
    return type;
}

void WsPMSButton::setHoldValueDisplayValue(bool holds, float displayValue)
{
    // The display value is taken when a hold begins and dropped when it ends; a call that leaves
    // the hold state as it is changes nothing.
    if (holds == m_holdValue.has_value())
        return;
    m_holdValue = holds ? std::optional(displayValue) : std::nullopt;
    setNeedsCalculate();
}

void WsPMSButton::pressDownAtPointWithEvent(const QPointF&, const WsMouseEvent&) { control().pressButton(); }

void WsPMSButton::pressUpWithEvent(const WsMouseEvent&) { control().releaseButton(); }

void WsPMSButton::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    auto& item = m_renderItem;
    const auto& color = item.objectColor;
    item.lightColor = color.withAlpha(color.a * value());
    // During a hold the pad shows the held value while the light still follows the real one: with
    // a colour alpha of 0.8, a held 1 and a value of 0.25, the pad gets 0.8 and the light 0.2.
    item.padColor = color.withAlpha(color.a * m_holdValue.value_or(value()));
    // A hold counts as lit whatever its value, even 0, because only its presence is tested.
    item.isLit = !item.drawDimmed && (m_holdValue || value() >= 0.5F);
    item.padMatrix = displayMatrix;
    queueRenderItem();
}
