/*
 * Lays out a fader's track, lights and cap for its current length, and moves the cap with the
 * value. The layout runs only on a regeneration and leaves behind the track's matrix and the cap's
 * travel, which later ticks use to place the cap. The horizontal fader shares this code by turning
 * the track so that its y axis runs to the right.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVeskFader.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderFader.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"

std::unique_ptr<WsRenderNode> WsPMSVeskFader::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderFader>(workspace, meshInWorkspace(workspace, "Vertical Fader"));
}

const WsPMixerItemType& WsPMSVeskFader::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Vertical Fader",
        .objectType = {{WsPluginObjectNameKey, "Fader"}, {WsPluginObjectOrientationVerticalKey, true}},
        .typeClass = WsRenderClass::of<WsPMSVeskFader>(),
        .unitSize = {12, 34},
        .controlSize = {measures::fader::width, 0.04},
    };
    return type;
}

void WsPMSVeskFader::layOutTrack(const WsMatrix& displayMatrix)
{
    using namespace measures::fader;
    // The cap's centre stops short of the ends by half of this room, so that the cap stays on the
    // track.
    constexpr float capRoom = 0.008536F + 0.0005156F;
    constexpr float endRoom = 0.007F + 0.00025F;
    const auto lying = WsMatrix::translation(0, -0.0011464F) * WsMatrix::rotationZ(-90 * measures::degrees);
    const auto& matrix = m_faderDisplayMatrix = isVertical() ? displayMatrix : displayMatrix * lying;
    const float length = lengthInMesh(isVertical());
    m_travel = length - capRoom;

    auto& item = m_renderItem;
    // Only the middle piece is stretched; the end pieces keep their shape and are moved to meet
    // it.
    const float stretch = (length - endRoom) / (2 * trackHalfLength);
    item.scalerMatrix = WsMatrix::scale(1, stretch, 1);
    item.texMatrix = isVertical() ? item.scalerMatrix : WsMatrix::scale(stretch, 1, 1);
    item.sizeableMatrix = matrix * item.scalerMatrix;
    // At a stretch of 1.5 the bottom piece moves down by half of trackHalfLength, and the top
    // piece moves up by as much.
    item.bottomMatrix = matrix * WsMatrix::translation(0, trackHalfLength * (1 - stretch));
    item.topMatrix = matrix * WsMatrix::translation(0, trackHalfLength * (stretch - 1));

    // All but the middle light are drawn with an object that lies one step below the origin.
    const int middle = std::max(int(m_travel / lightStep) / 2, 1);
    // The number of lights is odd and at least 3, so one is in the centre: a travel of 11.4 steps
    // gives a middle index of 5 and 11 lights.
    item.lightMatrices.resize(size_t(2 * middle + 1));
    // The light after the middle is therefore shifted by two steps to appear one step above the
    // centre, and the one before it is not shifted at all.
    for (int light = 0; light < item.lightCount(); ++light)
        item.lightMatrices[size_t(light)] =
            light == middle ? matrix : matrix * WsMatrix::translation(0, float(light - middle + 1) * lightStep);
}

void WsPMSVeskFader::calculateItemWithIntervalTransformMatrixRegenerate(
    double, const WsMatrix& displayMatrix, bool regenerate)
{
    if (regenerate)
        layOutTrack(displayMatrix);
    // Value 0.5 is the centre of the track; 0 and 1 are half the travel below and above it.
    m_renderItem.knobMatrix = m_faderDisplayMatrix * WsMatrix::translation(0, m_travel * (value() - 0.5F));
    m_renderItem.brightness = activeBrightness() * 1.12F + 1.25F;
    // Must follow the layout, which can change the number of lights.
    calcDisplayLights(m_renderItem.lightCount());
    queueRenderItem();
}

const WsPMixerItemType& WsPMSVeskHFader::type() const
{
    // Names the vertical fader's class as its type class, so that both share one render node.
    static const WsPMixerItemType type {
        .pluginName = "Horizontal Fader",
        .objectType = {{WsPluginObjectNameKey, "Fader"}, {WsPluginObjectOrientationVerticalKey, false}},
        .typeClass = WsRenderClass::of<WsPMSVeskFader>(),
        .unitSize = {24, 17},
        .controlSize = {0.0415, 0.0077072},
    };
    return type;
}

float WsPMSVeskHFader::dragDistance(const WsMouseEvent& event) const { return event.deltaX(); }
