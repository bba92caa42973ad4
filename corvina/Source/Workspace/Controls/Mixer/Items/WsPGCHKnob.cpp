/*
 * Sets up and draws two knobs that differ in mesh, type record, renderer and light intensity. The
 * round knob inherits the calculation of the directional one, which turns the cap with the value,
 * works out the ring of lights and queues the render item.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPGCHKnob.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderCHKnob.h"

namespace {

WsPMixerItemType knobType(const QString& subName, const WsRenderClass& typeClass)
{
    return {
        .pluginName = subName + " Knob",
        .objectType = {{WsPluginObjectNameKey, "Knob"}, {WsPluginObjectSubNameKey, subName}},
        .typeClass = typeClass,
        .unitSize = {12, 17},
        .controlSize = {measures::knob::width, measures::knob::height},
    };
}

}  // namespace

std::unique_ptr<WsRenderNode> WsPGCHKnob::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderCHKnob>(workspace, meshInWorkspace(workspace, "Directional Knob"));
}

const WsPMixerItemType& WsPGCHKnob::type() const
{
    static const auto type = knobType("Directional", WsRenderClass::of<WsPGCHKnob>());
    return type;
}

void WsPGCHKnob::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    using namespace measures::knob;
    m_renderItem.baseMatrix = displayMatrix * WsMatrix::translation(0, offsetY);
    // The middle of the range is the unturned position: value 0 turns by half the travel one way,
    // 0.5 not at all, and 1 by half the travel the other way.
    m_renderItem.knobMatrix = m_renderItem.baseMatrix * WsMatrix::rotationZ((0.5F - value()) * travel);
    // Virtual, so the round knob gets its own curve here: at an active brightness of 1 it yields
    // 2.35, the directional knob 2.87.
    m_renderItem.brightness = lightIntensity();
    calcDisplayLights(lightCount);
    queueRenderItem();
}

std::unique_ptr<WsRenderNode> WsPMSVeskKnob::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderRegularKnob>(workspace, meshInWorkspace(workspace, "Round Knob"));
}

const WsPMixerItemType& WsPMSVeskKnob::type() const
{
    static const auto type = knobType("Round", WsRenderClass::of<WsPMSVeskKnob>());
    return type;
}
