/*
 * Turns MIDI events into a light that holds for a moment and then fades to black. An event sets a
 * flag in the MIDI model and asks for a calculation; the next tick takes the flag, restarts the
 * fade and asks for more ticks until the fade is over. Colour changes travel the same way: they
 * wait in m_newColor until a tick moves them to the render item.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityController.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityModel.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderActivity.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

namespace {

// In seconds after an event.
constexpr float fadeStart = 0.1F;
// Also the value at which m_litInterval stops, so it marks a lamp that is dark and needs no more
// ticks.
constexpr float fadeEnd = 0.4F;

}  // namespace

void WsPAMainModel::controllerEvent(const WsController& controller)
{
    // Since receivesAll() lets the events of other controllers through, the match with this
    // control's own assignment is made here. With no assigned controller, events are ignored.
    const auto assigned = m_pluginOwner.workspaceManager().controllerForPluginIdentity(identity());
    if (!assigned || !assigned->matchesController(controller))
        return;
    m_seenMIDIEvent = true;
    m_pluginOwner.setNeedsCalculate();
}

std::unique_ptr<WsRenderNode> WsPActivityPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderActivity>(
        workspace, WsGLMesh::meshForPath(workspace.meshPathInCurrentThemeForKey(pluginName())));
}

std::shared_ptr<WsPluginModel> WsPActivityPlugin::newModel() const { return make<WsPActivityModel>(); }

std::shared_ptr<WsPluginController> WsPActivityPlugin::newController() { return make<WsPActivityController>(*this); }

std::unique_ptr<WsPMIDIModel> WsPActivityPlugin::newMIDIModel() { return std::make_unique<WsPAMainModel>(*this); }

WsPActivityModel& WsPActivityPlugin::model() const { return static_cast<WsPActivityModel&>(*pluginModel()); }

void WsPActivityPlugin::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    WsPMIDIChannel::initWithModel(model);
    m_newColor = WsColorSource::objectColorFrom();
}

void WsPActivityPlugin::teardown()
{
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_activityItem);
    WsPMIDIChannel::teardown();
}

QVariantMap WsPActivityPlugin::objectType() const
{
    auto type = WsPMIDIChannel::objectType();
    type[WsPluginObjectNameKey] = pluginName();
    type[WsPluginImageNameKey] = pluginName();
    type[WsPluginObjectPrimaryLookupKey] = nodeColor::key;
    return type;
}

// ---- Colour ----

QColor WsPActivityPlugin::objectColor() const { return nodeColor::ownColor(performanceDict()); }

void WsPActivityPlugin::setObjectColor(const QColor& color)
{
    // The callback has the model register undo, which reads the old colour from the dictionary, so
    // it must run before the new one is stored.
    if (nodeColor::setOwnColor(performanceDict(), color, [&] { model().setObjectColor(color); }))
        resetObjectColor();
}

bool WsPActivityPlugin::overrideObjectColor() const { return nodeColor::overrides(performanceDict()); }

void WsPActivityPlugin::setOverrideObjectColor(bool overrides)
{
    if (nodeColor::setOverrides(performanceDict(), overrides, [&] { model().setOverrideObjectColor(overrides); }))
        resetObjectColor();
}

void WsPActivityPlugin::resetObjectColor()
{
    m_newColor = nodeColor::shownColor(performanceDict());
    setNeedsCalculate();
}

// ---- The lamp ----

void WsPActivityPlugin::advanceLamp(float interval)
{
    // Taking the flag also clears it, so several events between two ticks light the lamp once.
    const bool isLit = static_cast<WsPAMainModel&>(midiModel()).takeSeenMIDIEvent();
    // The fade darkens activityColor itself, so an event must fetch the full colour again. This
    // has to come before the exchange below, or the colour would wait for the next tick.
    if (isLit)
        resetObjectColor();
    auto& color = m_activityItem.activityColor;
    if (const auto newColor = m_newColor.exchange(std::nullopt))
        color = glColor::from(*newColor).withAlpha(1);

    // The limit keeps the factor below from turning negative once the fade has ended.
    m_litInterval = isLit ? 0 : std::min(m_litInterval + interval, fadeEnd);
    if (m_litInterval > fadeStart) {
        // Falls from 1 at 0.1 s to 0 at 0.4 s; at 0.25 s it is 0.15 / 0.3 = 0.5. It multiplies
        // what the tick before has left, so the fade is steeper than a straight line. A colour
        // that is set while the lamp is dark is multiplied by 0 and shows only at the next event.
        const float left = (fadeEnd - m_litInterval) / (fadeEnd - fadeStart);
        color = {color.r * left, color.g * left, color.b * left, 1};
    }
    if (m_litInterval < fadeEnd)
        setNeedsCalculate();
}

void WsPActivityPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    // Kept for the comparison below, which saves queueing an item that looks the same as before.
    const auto oldColor = m_activityItem.activityColor;
    advanceLamp(float(interval));
    if (regenerate) {
        const float blocks = scalingFactor() * float(prototypeUnitSize().width());
        m_activityItem.displayMatrix = drawMatrix * WsMatrix::scale(blocks);
        m_activityItem.isSelected = isSelectedPlugin();
    }
    if (regenerate || m_activityItem.activityColor != oldColor)
        queueRenderItem(m_activityItem, WsRenderClass::of<WsPActivityPlugin>());
}
